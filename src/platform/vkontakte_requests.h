// Requests to VKontakte. The device reports each result later, as an event with the number of its request.
#pragma once

#include <functional>
#include <map>
#include <string>

#include "platform/native_extension.h"

namespace platform {

class VkontakteRequests {
 public:
  explicit VkontakteRequests(NativeExtension& extension);

  using ResultCallback = std::function<void(const runtime::Record& result)>;  // null after a failure
  // Calls a method such as "users.get". `parameters` contains keys and values in turn.
  void api(const std::string& method, const NativeExtension::Arguments& parameters, ResultCallback callback);

 private:
  void handleEvent(const std::string& code, const std::string& eventData);

  NativeExtension& extension_;
  std::map<int, ResultCallback> callbacks_;  // by number, which the events call "listenerID"
  int nextNumber_ = 0;
  runtime::Listener status_;
};

}  // namespace platform
