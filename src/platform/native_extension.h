// Whatever only the device can do: its store, its push and analytics services, its social networks.
#pragma once

#include <string>
#include <vector>

#include "runtime/record.h"
#include "runtime/signal.h"

namespace platform {

// A call that the device can be asked. What it answers later arrives as one of two status events.
struct NativeCall {
  const char* name;
  const char* success = nullptr;  // none: all is said at once
  const char* failure = nullptr;
  const char* cancel = nullptr;  // a failure too

  static const NativeCall* find(const std::string& name);  // none for an unknown name
};

class NativeExtension {
 public:
  using Arguments = std::vector<runtime::Record>;
  static const Arguments none;

  virtual ~NativeExtension() = default;
  // Null where the device has nothing to say. Pictures travel as JPEG in binary values.
  virtual runtime::Record call(const std::string& name, const Arguments& arguments = none) = 0;

  // Gets an event's code and what it carries; never inside a call.
  runtime::Signal<const std::string&, const std::string&> status;
};

}  // namespace platform
