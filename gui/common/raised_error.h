#pragma once

#include <cerrno>
#include <cstdint>
#include <cstring>
#include <stdexcept>
#include <string>

namespace Quellex {

// How the classes of the window programs fail: with a number and a description, which logs and
// message boxes show side by side. The action that the user asked for catches it.
class RaisedError : public std::runtime_error {
 public:
  RaisedError(int32_t number, const std::string& description)
      : std::runtime_error(description), number_(number) {}

  // What errno says about a file: 28, "/a/b: No space left on device".
  static RaisedError ofFile(const std::string& path) {
    const int number = errno;
    return {number, path + ": " + std::strerror(number)};
  }
  static RaisedError typeMismatch() { return {13, "Type mismatch"}; }

  int32_t number() const { return number_; }
  // "13 : Type mismatch"
  std::string text() const { return std::to_string(number_) + " : " + what(); }

 private:
  int32_t number_;
};

}  // namespace Quellex
