#include "platform/native_requests.h"

#include <nlohmann/json.hpp>

namespace platform {

NativeRequests::NativeRequests(NativeExtension& extension)
    : extension_(extension),
      status_(extension.status.add(
          [this](const std::string& code, const std::string& eventData) { handleEvent(code, eventData); })) {}

void NativeRequests::ask(const std::string& call, const NativeExtension::Arguments& arguments,
                         AnswerCallback answer) {
  await(call, std::move(answer));
  extension_.call(call, arguments);
}

bool NativeRequests::askForResult(const std::string& call, const NativeExtension::Arguments& arguments,
                                  AnswerCallback answer) {
  const runtime::Record id = extension_.call(call, arguments);
  if (!id.is_string()) return false;
  await(id.get<std::string>(), std::move(answer));
  return true;
}

void NativeRequests::handleEvent(const std::string& code, const std::string& eventData) {
  for (auto request = waiting_.begin(); request != waiting_.end(); ++request) {
    const NativeCall* call = NativeCall::find(request->first);
    const bool succeeded = code == (call && call->success ? call->success : request->first);
    const auto is = [&](const char* event) { return event && code == event; };
    if (!succeeded && !(call && (is(call->failure) || is(call->cancel)))) continue;
    const AnswerCallback answer = std::move(request->second);
    waiting_.erase(request);  // erased before the callback, which may make the same request again
    answer(succeeded ? &eventData : nullptr);
    return;
  }
}

}  // namespace platform
