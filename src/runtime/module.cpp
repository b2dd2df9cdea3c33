#include "runtime/module.h"

#include <dlfcn.h>

#include <stdexcept>

#include "runtime/application.h"

namespace runtime {

Module::Module(Application& application, const std::string& name) : application_(application) {
  const bool isPlainName = !name.empty() && name.find('/') == name.npos;
  if (!isPlainName) throw std::runtime_error("module \"" + name + "\": not a plain name");
  const std::filesystem::path file = application.files.path("lib" + name + ".so");
  constexpr int flags = RTLD_NOW | RTLD_LOCAL;  // fails at once if something is missing, and shares no names
  library_ = dlopen(file.c_str(), flags);
  if (!library_) throw std::runtime_error("module \"" + name + "\": " + dlerror());
}

Module::~Module() {
  // Some of the library's objects may still exist until the end of the turn.
  application_.afterDestruction([library = library_] { dlclose(library); });
}

void* Module::address(const char* name) const {
  void* address = dlsym(library_, name);
  if (!address) throw std::runtime_error(std::string("module function \"") + name + "\" is missing");
  return address;
}

}  // namespace runtime
