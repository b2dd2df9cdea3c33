// Makes calls that the device answers later, and calls back with each answer.
#pragma once

#include <functional>
#include <map>

#include "platform/native_extension.h"

namespace platform {

class NativeRequests {
 public:
  // `eventData` is null if the call failed or was cancelled.
  using AnswerCallback = std::function<void(const std::string* eventData)>;

  explicit NativeRequests(NativeExtension& extension);

  // Only one request of each kind can be pending; a new one replaces it.
  void ask(const std::string& call, const NativeExtension::Arguments& arguments, AnswerCallback answer);
  // The same for calls whose answer has no data. Calls back with false if the call failed or was cancelled.
  void perform(const std::string& call, const NativeExtension::Arguments& arguments,
               std::function<void(bool success)> answer);
  // Waits for the answer to a call that was already made.
  void setCallback(const std::string& call, AnswerCallback answer) { callbacks_[call] = std::move(answer); }
  bool isPending(const std::string& call) const { return callbacks_.contains(call); }

  // For calls that return the id of a later result. If the device returns none, this returns false and never
  // calls back.
  bool askForResult(const std::string& call, const NativeExtension::Arguments& arguments,
                    AnswerCallback answer);

 private:
  void handleEvent(const std::string& code, const std::string& eventData);

  NativeExtension& extension_;
  std::map<std::string, AnswerCallback> callbacks_;  // by call or result id
  runtime::Listener status_;
};

}  // namespace platform
