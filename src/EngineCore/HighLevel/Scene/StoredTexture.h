#pragma once

#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Graphics/GFXTexture.h"
#include "EngineCore/LowLevel/Resource/ResourceFactory.h"

namespace Corvane::EngineCore {

/// A texture, stored by its name.
struct StoredTexture {
    Ref<GFXTexture>& texture;
    const char* warning;

    friend File& operator<<(File& file, const StoredTexture& stored) {
        return file << (stored.texture ? stored.texture->GetNameForSave() : String());
    }
    friend File& operator>>(File& file, const StoredTexture& stored) {
        String name;
        file >> name;
        if (name.IsEmpty()) return file;
        const auto texture = Resource::GetFactory()->GetReferenced<GFXTexture>(Resource::kTexture, name);
        if (texture)
            stored.texture = texture;
        else
            Log::Warning(Log::kLoadSave, stored.warning);
        return file;
    }
};

}  // namespace Corvane::EngineCore
