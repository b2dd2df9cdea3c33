/*
 * Passes logins and API calls to the device through NativeRequests, which holds the callbacks
 * until an event answers them.
 */
#include "platform/odnoklassniki_api.h"

#include <nlohmann/json.hpp>

namespace platform {

using runtime::Record;

void OdnoklassnikiAPI::OdnoklassnikiLogin(std::function<void(bool)> answer) {
  // A second request would replace the first one's callback, which would then never be called.
  if (requests_.isPending("OK_login")) return answer(/*logged_in=*/false);
  requests_.perform("OK_login", {}, std::move(answer));
}

bool OdnoklassnikiAPI::OdnoklassnikiApiCall(std::function<void(const Record&)> answer,
                                            const std::string& method, const Record& params) {
  // Names and values alternate in one flat list, such as "method", "users.getInfo", "fields",
  // "name".
  NativeExtension::Arguments namesAndValues{"method", method};
  for (const auto& [name, value] : params.items()) {
    namesAndValues.push_back(name);
    namesAndValues.push_back(runtime::toText(value));
  }
  const auto parseResult = [answer](const std::string* eventData) {
    const std::string& json = *eventData;  // never null, since results have no failure event
    answer(runtime::parseOrNull(json));
  };
  return requests_.askForResult("OK_request", namesAndValues, parseResult);
}

}  // namespace platform
