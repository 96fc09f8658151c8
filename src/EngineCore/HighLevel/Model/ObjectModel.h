#pragma once

#include "EngineCore/HighLevel/Object/Object.h"
#include "EngineCore/LowLevel/Resource/RefCounter.h"

namespace Corvane::EngineCore {

class ObjectModelFactory;

/// A named template from which objects are made. They keep a link to it.
class ObjectModel : public RefCounter, public Allocated<Memory::kGeneral> {
public:
    struct FileHeader {
        uint8_t version;
    };

    /// For the model factory, from which everybody else gets models.
    ObjectModel();
    static ObjectModelFactory* GetFactory();

    const String& GetName() const { return m_name; }
    void SetName(const String& name);
    /// Objects of a model that is not ready are not drawn.
    bool IsReady() const { return m_ready; }
    void SetReady(bool ready) { m_ready = ready; }
    /// While its file is read.
    bool IsLoading() const { return m_loading; }

    /// The template, or null.
    Object* GetDefaultObject() const { return m_defaultObject; }
    bool CreateDefaultObject(uint32_t types);
    void DestroyDefaultObject();
    /// Makes the template like another object, at the origin.
    bool UpdateDefaultObject(const Object& source);
    bool Copy(const ObjectModel& other);
    /// False when a member of the template is made from this very model. With `fix` it loses that link.
    bool CheckIntegrity(bool fix);
    void LogLoopFixed() const;

    /// Append what the template refers to; tell whether they added any.
    bool SearchReferencedResources(uint32_t type, ResourceRefs& refs, bool onlyModified) const;
    bool SearchReferencedObjectModels(ObjectModels& models) const;

    /// Into "Models/", whatever folders are in the model's name.
    bool SaveToDisk();
    bool Reload();
    /// A whole file. While it is read, names in it are relative to the model's folder.
    bool Load(File& file);
    bool LoadHeader(File& file, FileHeader& header);
    /// What follows the header.
    bool Load(File& file, uint8_t version);
    bool Save(File& file);

private:
    ~ObjectModel() override;

    bool CheckMembers(const Object& object, bool fix);

    String m_name;
    Object* m_defaultObject = nullptr;
    uint32_t m_valueA = 0;  ///< both values are stored for the authoring tool
    uint32_t m_valueB = 0;
    uint8_t m_headerKind;
    bool m_ready = false;
    bool m_loading = false;
};

}  // namespace Corvane::EngineCore
