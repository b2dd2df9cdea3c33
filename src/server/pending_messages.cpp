#include "server/pending_messages.h"

#include <nlohmann/json.hpp>

namespace server {

bool PendingMessages::isFull() const {
  static constexpr std::size_t mostBytes = 8 << 20;
  return bytes_ > mostBytes;
}

void PendingMessages::add(const std::string& message, Kind kind) {
  if (kind == Kind::urgent) isUrgent_ = true;
  if (isFull()) return;
  waiting_.push_back(message);
  bytes_ += message.size();
  bytesOfAll_ += message.size();
}

const std::vector<std::string>& PendingMessages::startAnswer() {
  ++answerNumber_;
  sent_ = std::move(waiting_);
  waiting_.clear();
  isUrgent_ = false;
  return sent_;
}

void PendingMessages::acknowledge(const runtime::Record& lastReceived) {
  const bool isAnswerLost = lastReceived.is_number() && lastReceived != answerNumber_;
  if (isAnswerLost) {
    waiting_.insert(waiting_.begin(), sent_.begin(), sent_.end());  // before all newer messages
    isUrgent_ = true;
    sent_.clear();
  } else {
    forget(sent_);
  }
}

void PendingMessages::clear() {
  forget(sent_);
  forget(waiting_);
}

// Removes the messages, which no longer need memory.
void PendingMessages::forget(std::vector<std::string>& messages) {
  for (const std::string& message : messages) {
    bytes_ -= message.size();
    bytesOfAll_ -= message.size();
  }
  messages.clear();
}

}  // namespace server
