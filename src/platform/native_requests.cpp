#include "platform/native_requests.h"

#include <nlohmann/json.hpp>

namespace platform {

NativeRequests::NativeRequests(NativeExtension& extension)
    : extension_(extension),
      status_(extension.status.add(
          [this](const std::string& code, const std::string& eventData) { handleEvent(code, eventData); })) {}

void NativeRequests::ask(const std::string& call, const NativeExtension::Arguments& arguments,
                         AnswerCallback answer) {
  setCallback(call, std::move(answer));
  extension_.call(call, arguments);
}

void NativeRequests::perform(const std::string& call, const NativeExtension::Arguments& arguments,
                             std::function<void(bool)> answer) {
  const auto answerSuccess = [answer = std::move(answer)](const std::string* eventData) {
    const bool hasSucceeded = eventData != nullptr;
    answer(hasSucceeded);
  };
  ask(call, arguments, answerSuccess);
}

bool NativeRequests::askForResult(const std::string& call, const NativeExtension::Arguments& arguments,
                                  AnswerCallback answer) {
  const runtime::Record id = extension_.call(call, arguments);  // such as "result1"
  if (!id.is_string()) return false;
  setCallback(id.get<std::string>(), std::move(answer));
  return true;
}

// Whether an event with this code means that the request has succeeded. `request` is the name of a call, such
// as "Login", or the id of a later result, such as "result1".
static bool isSuccessOf(const std::string& request, const std::string& code) {
  const NativeCall* call = NativeCall::find(request);
  if (call && call->success) return code == call->success;
  return code == request;  // the event with a result has the result's id as its code
}

// Whether an event with this code means that the request has failed or was cancelled.
static bool isFailureOf(const std::string& request, const std::string& code) {
  const NativeCall* call = NativeCall::find(request);
  if (!call) return false;  // it is the id of a result, and no event reports that a result has failed
  const bool hasFailed = call->failure && code == call->failure;
  const bool wasCancelled = call->cancel && code == call->cancel;
  return hasFailed || wasCancelled;
}

// Calls the callback of the request that the event answers. Other events are ignored.
void NativeRequests::handleEvent(const std::string& code, const std::string& eventData) {
  for (auto entry = callbacks_.begin(); entry != callbacks_.end(); ++entry) {
    const std::string& request = entry->first;
    const bool hasSucceeded = isSuccessOf(request, code);
    const bool isAnswered = hasSucceeded || isFailureOf(request, code);
    if (!isAnswered) continue;

    const AnswerCallback callback = std::move(entry->second);
    callbacks_.erase(entry);  // erased before the callback, which may make the same request again
    callback(hasSucceeded ? &eventData : nullptr);
    return;
  }
}

}  // namespace platform
