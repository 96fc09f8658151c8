#pragma once

#include "EngineCore/HighLevel/Object/ObjectFactory.h"
#include "tests/Support/ResourcesTest.h"

namespace Corvane::Testing {

/// Fixture of tests with the attributes of objects and their records.
class AttributesTest : public ResourcesTest {
protected:
    EngineCore::Ref<EngineCore::Object> Create(uint32_t types) {
        return EngineCore::Ref<EngineCore::Object>::Adopt(m_objects.CreateObject(types, 0));
    }

    /// The bytes that a function writes into a file.
    template <typename Write>
    std::string GetBytes(Write write) {
        m_file.OpenForSave((m_folder / "record").c_str());
        write(m_file);
        m_file.Close();
        return m_folder.Read("record");
    }
    /// The same as a section.
    template <typename Write>
    std::string GetSection(Write write) {
        return GetBytes([&](EngineCore::File& file) {
            file.BeginWriteSection();
            write(file);
            file.EndWriteSection();
        });
    }
    std::string Save(EngineCore::ObjectAttributes* attributes) {
        return GetBytes([&](EngineCore::File& file) { attributes->Save(file); });
    }
    /// Reads a record, and leaves the file open behind it.
    bool Load(EngineCore::ObjectAttributes* attributes, const std::string& record, uint8_t version = 43) {
        m_folder.Write("record", record);
        m_file.OpenForLoad((m_folder / "record").c_str());
        return attributes->Load(m_file, version);
    }

    EngineCore::ObjectFactory m_objects;
    EngineCore::File m_file;
};

}  // namespace Corvane::Testing
