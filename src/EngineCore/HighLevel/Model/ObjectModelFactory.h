#pragma once

#include "EngineCore/HighLevel/Model/ObjectModel.h"
#include "EngineCore/LowLevel/Core/HashTable.h"

namespace Corvane::EngineCore {

/// The registry of all models. It holds no references.
class ObjectModelFactory : public Allocated<Memory::kGeneral> {
public:
    ObjectModelFactory();
    ~ObjectModelFactory();
    static ObjectModelFactory* GetInstance();

    /// The path of a model's file below the work path. In a game, the folders in its name stand before
    /// "Models/". What was saved since lies where `GetSavePath` says, and comes first.
    static String GetFilePath(const String& name);
    static String GetSavePath(const String& name) { return "Models/" + name + ".mdo"; }
    static bool OpenForLoad(File& file, const String& name);

    // These give a model with one reference for the caller, or null.

    /// Loaded when needed. Names are complete.
    ObjectModel* GetObjectModel(const String& name);
    /// A new model whose template is of these types.
    ObjectModel* CreateObjectModel(uint32_t types);
    ObjectModel* LoadObjectModel(const String& name);
    ObjectModel* CloneObjectModel(const ObjectModel& original);

    /// The complete name of what a file refers to. See `EngineEnvironment::FindName`.
    String GetReferencedName(const String& name) const;
    /// The loaded model or null; adds no reference.
    ObjectModel* SearchObjectModel(const String& name) const;
    const ObjectModels& GetObjectModels() const { return m_models; }

    /// For the models themselves.
    void AddObjectModel(ObjectModel* model);
    void RemoveObjectModel(ObjectModel* model);
    void RenameObjectModel(ObjectModel* model, const String& name);

    void DumpContent() const;

private:
    void AddName(ObjectModel* model, const String& name);
    void RemoveName(ObjectModel* model);

    ObjectModels m_models;
    /// Clones have the name of their original.
    StringHashTable<ObjectModels> m_modelsByName;
};

}  // namespace Corvane::EngineCore
