// A separately built part of the program that is loaded while it is needed.
#pragma once

#include <string>

namespace runtime {

class Application;

// Opened by its plain name from the application folder, never by a path out of data. The library is closed in
// the last step of the turn in which this object ends. Nothing made by its code may be left by then.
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
  void* address(const char* name) const;  // throws std::runtime_error for an unknown one

  Application& application_;
  void* library_;
};

}  // namespace runtime
