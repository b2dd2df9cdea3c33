// Calls that the device answers later, each with the function that waits for its answer.
#pragma once

#include <functional>
#include <map>

#include "platform/native_extension.h"

namespace platform {

class NativeRequests {
 public:
  using AnswerCallback = std::function<void(const std::string* carried)>;  // none: it failed or was cancelled

  explicit NativeRequests(NativeExtension& extension);

  // One request of a kind waits at a time; a new one takes the place of the old.
  void ask(const std::string& call, const NativeExtension::Arguments& arguments, AnswerCallback answer);
  void await(const std::string& call, AnswerCallback answer) {
    waiting_[call] = std::move(answer);
  }  // already asked
  bool isPending(const std::string& call) const { return waiting_.contains(call); }

  // For calls that answer the id of a result to come; false and no answer at all if the device refuses.
  bool askForResult(const std::string& call, const NativeExtension::Arguments& arguments,
                    AnswerCallback answer);

 private:
  void handleEvent(const std::string& code, const std::string& carried);

  NativeExtension& extension_;
  std::map<std::string, AnswerCallback> waiting_;  // by call, results by their id
  runtime::Listener status_;
};

}  // namespace platform
