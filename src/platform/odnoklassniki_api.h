// Odnoklassniki, a social network.
#pragma once

#include "platform/native_requests.h"

namespace platform {

class OdnoklassnikiAPI {
 public:
  explicit OdnoklassnikiAPI(NativeExtension& extension) : requests_(extension) {}

  // Fails if another login is pending.
  void OdnoklassnikiLogin(std::function<void(bool loggedIn)> answer);
  // Calls a method such as "users.getInfo". Returns false, and doesn't call back, if the device rejects the
  // call.
  bool OdnoklassnikiApiCall(std::function<void(const runtime::Record& result)> answer,
                            const std::string& method, const runtime::Record& params);

 private:
  NativeRequests requests_;
};

}  // namespace platform
