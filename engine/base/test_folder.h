#pragma once

#include <cstdlib>
#include <filesystem>
#include <string>

namespace Quellex {

// For tests: an empty folder of their own, removed with all it holds.
class TestFolder {
 public:
  TestFolder() {
    std::string pattern = std::filesystem::temp_directory_path() / "quellex-test-XXXXXX";
    path_ =
        mkdtemp(pattern.data()) ? pattern : throw std::filesystem::filesystem_error("mkdtemp", pattern, {});
  }
  ~TestFolder() {
    std::error_code ignored;
    std::filesystem::remove_all(path_, ignored);
  }
  TestFolder(const TestFolder&) = delete;
  TestFolder& operator=(const TestFolder&) = delete;

  const std::string& path() const { return path_; }
  // The path of a file in it.
  std::string operator/(const std::string& name) const { return path_ + '/' + name; }

 private:
  std::string path_;
};

}  // namespace Quellex
