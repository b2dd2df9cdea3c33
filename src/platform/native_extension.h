// The functions that a device provides: its store, its push and analytics services, its social networks.
#pragma once

#include <string>
#include <vector>

#include "runtime/record.h"
#include "runtime/signal.h"

namespace platform {

// A call to the device. If the answer arrives later, it is one of these status events.
struct NativeCall {
  const char* name;
  const char* success = nullptr;  // null if the call returns its answer directly
  const char* failure = nullptr;
  const char* cancel = nullptr;  // sent if the player cancels, which also counts as a failure

  static const NativeCall* find(const std::string& name);  // null for an unknown name
};

class NativeExtension {
 public:
  using Arguments = std::vector<runtime::Record>;
  static const Arguments none;

  virtual ~NativeExtension() = default;
  // Returns null if the device has no answer. Pictures are passed as binary values that contain a JPEG.
  virtual runtime::Record call(const std::string& name, const Arguments& arguments = none) = 0;

  // Sends events of the device: a code and its data. Never sent inside `call`.
  runtime::Signal<const std::string&, const std::string&> status;
  // Sent when an iPhone's push service has assigned its token to this device.
  runtime::Signal<const std::string& /*token*/> pushSubscribed;
};

}  // namespace platform
