/*
 * Gives each request a number and keeps its callback in a map until an event of the device brings
 * that number back, so results may arrive in any order. `api` fills the map, and `handleEvent`,
 * which the constructor registers as a listener, empties it.
 */
#include "platform/vkontakte_requests.h"

#include <nlohmann/json.hpp>

#include "runtime/log.h"

namespace platform {

using runtime::member, runtime::Record;

VkontakteRequests::VkontakteRequests(NativeExtension& extension)
    : extension_(extension),
      status_(extension.status.add(
          [this](const std::string& code, const std::string& eventData) { handleEvent(code, eventData); })) {}

void VkontakteRequests::api(const std::string& method, const NativeExtension::Arguments& parameters,
                            ResultCallback callback) {
  const int number = nextNumber_;
  nextNumber_++;
  // Stored before the device is called, so that an answer arriving during the call would find it.
  callbacks_[number] = std::move(callback);

  Record parameterList;  // null if there are none
  if (!parameters.empty()) parameterList = parameters;
  extension_.call("VK_request", {method, parameterList, number});
}

// Called for every event of the device. Passes the result of a request on to its callback.
void VkontakteRequests::handleEvent(const std::string& code, const std::string& eventData) {
  const NativeCall& call = *NativeCall::find("VK_request");
  const bool isSuccess = code == call.success;
  const bool isFailure = code == call.failure;
  if (!isSuccess && !isFailure) return;  // another event

  const Record answer = runtime::parseOrNull(eventData);
  const Record& listenerId = member(answer, "listenerID");
  int number = -1;  // no request has this number
  if (listenerId.is_number()) number = runtime::toInteger(listenerId);
  const auto entry = callbacks_.find(number);
  ASSERT(entry != callbacks_.end(), "VKontakte answered a request that wasn't sent");

  // Removed from the map before it is called, since a callback may send the next request through
  // `api`, as the lookup of users does after each hundred.
  const ResultCallback callback = std::move(entry->second);
  callbacks_.erase(entry);
  callback(isSuccess ? member(answer, "response") : Record());
}

}  // namespace platform
