#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXOcclusionQuery.h"

#include <GLES2/gl2.h>
#include <GLES2/gl2ext.h>
#include <SDL.h>

#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDevice.h"

namespace Corvane::EngineCore {

namespace {

template <typename Function>
Function Find(const char* name) {
    return reinterpret_cast<Function>(SDL_GL_GetProcAddress(name));
}

/// Of the extension that the capability `occlusionQueries` stands for.
struct Functions {
    PFNGLGENQUERIESEXTPROC create = Find<PFNGLGENQUERIESEXTPROC>("glGenQueriesEXT");
    PFNGLDELETEQUERIESEXTPROC destroy = Find<PFNGLDELETEQUERIESEXTPROC>("glDeleteQueriesEXT");
    PFNGLBEGINQUERYEXTPROC begin = Find<PFNGLBEGINQUERYEXTPROC>("glBeginQueryEXT");
    PFNGLENDQUERYEXTPROC end = Find<PFNGLENDQUERYEXTPROC>("glEndQueryEXT");
    PFNGLGETQUERYOBJECTUIVEXTPROC get = Find<PFNGLGETQUERYOBJECTUIVEXTPROC>("glGetQueryObjectuivEXT");

    bool AreThere() const { return create && destroy && begin && end && get; }
};

const Functions& GetFunctions() {
    static const Functions functions;
    return functions;
}

}  // namespace

bool GFXOcclusionQuery::Begin() {
    const GFXDevice* device = GFXDevice::GetInstance();
    if (!device || !device->GetCapabilities().occlusionQueries || !GetFunctions().AreThere()) return false;
    if (m_name == 0) GetFunctions().create(1, &m_name);
    if (m_name == 0) return false;
    GetFunctions().begin(GL_ANY_SAMPLES_PASSED_EXT, m_name);
    return true;
}

void GFXOcclusionQuery::End() {
    GetFunctions().end(GL_ANY_SAMPLES_PASSED_EXT);
}

GFXOcclusionQuery::Answer GFXOcclusionQuery::GetAnswer() {
    if (m_name == 0) return kSeen;
    GLuint value = 0;
    GetFunctions().get(m_name, GL_QUERY_RESULT_AVAILABLE_EXT, &value);
    if (!value) return kPending;
    GetFunctions().get(m_name, GL_QUERY_RESULT_EXT, &value);
    return value ? kSeen : kHidden;
}

void GFXOcclusionQuery::FreeDeviceData() {
    if (m_name) GetFunctions().destroy(1, &m_name);
    m_name = 0;
}

}  // namespace Corvane::EngineCore
