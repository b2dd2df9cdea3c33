// A part of the program that is built separately and only loaded while it is needed.
#pragma once

#include <string>

namespace runtime {

class Application;

// Opens a library in the application folder. `name` is a plain name; paths are rejected. Destroying this
// object closes the library at the end of the turn. Everything that the library's code has created must be
// destroyed by then.
class Module {
 public:
  Module(Application& application, const std::string& name);  // throws std::runtime_error
  ~Module();
  Module(const Module&) = delete;

  template <class Function>
  Function* function(const char* name) const {
    return reinterpret_cast<Function*>(address(name));
  }

 private:
  void* address(const char* name) const;  // throws std::runtime_error if there is no such function

  Application& application_;
  void* library_;
};

}  // namespace runtime
