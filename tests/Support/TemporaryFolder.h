#pragma once

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>

namespace Corvane::Testing {

/// A folder of one test, gone with it.
class TemporaryFolder {
public:
    TemporaryFolder() {
        std::string name = std::filesystem::temp_directory_path() / "corvane-test-XXXXXX";
        m_path = std::string(mkdtemp(name.data())) + "/";
    }
    TemporaryFolder(const TemporaryFolder&) = delete;
    TemporaryFolder& operator=(const TemporaryFolder&) = delete;
    ~TemporaryFolder() {
        std::error_code ignored;
        std::filesystem::remove_all(m_path, ignored);
    }

    /// Ends with '/'.
    const std::string& GetPath() const { return m_path; }
    /// The path of a file or folder in it, for calls that take a text.
    std::string operator/(const std::string& name) const { return m_path + name; }

    /// Gives the file's path. Missing folders are made.
    std::string Write(const std::string& name, const std::string& content) const {
        std::filesystem::create_directories(std::filesystem::path(m_path + name).parent_path());
        // To write over a file makes some file systems wait for the disk.
        std::filesystem::remove(m_path + name);
        std::ofstream(m_path + name, std::ios::binary) << content;
        return m_path + name;
    }
    /// Empty for a missing file.
    std::string Read(const std::string& name) const {
        std::ifstream file(m_path + name, std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }
    /// How many files and folders lie directly in it.
    size_t Count() const { return size_t(std::distance(std::filesystem::directory_iterator(m_path), {})); }

private:
    std::string m_path;
};

}  // namespace Corvane::Testing
