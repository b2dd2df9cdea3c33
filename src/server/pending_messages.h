// The messages for one client, until it has acknowledged them.
//
// Clients get messages with the answers to their polls. These answers are numbered, and each poll contains
// the number of the last one that has arrived. If an answer was lost, its messages are sent again.
#pragma once

#include <cstddef>
#include <string>
#include <vector>

#include "runtime/record.h"

namespace server {

class PendingMessages {
 public:
  enum class Kind { news, urgent };  // news can wait for the player's turn; see NewsTurns

  // `bytesOfAll` is the size of all clients' messages, in which those of this client are included.
  explicit PendingMessages(std::size_t& bytesOfAll) : bytesOfAll_(bytesOfAll) {}

  void add(const std::string& message, Kind kind);  // does nothing if `isFull`
  std::size_t bytes() const { return bytes_; }
  bool isFull() const;  // the client doesn't fetch its messages
  bool hasWaiting() const { return !waiting_.empty(); }
  bool hasUrgent() const { return hasWaiting() && isUrgent_; }

  // Returns the messages for the next answer, whose number is `answerNumber` from then on.
  const std::vector<std::string>& startAnswer();
  int answerNumber() const { return answerNumber_; }
  // Called for each poll, with the number that it contains; null if there is none.
  void acknowledge(const runtime::Record& lastReceived);
  void clear();

 private:
  void forget(std::vector<std::string>& messages);

  std::size_t& bytesOfAll_;
  std::size_t bytes_ = 0;             // size of the two lists below
  std::vector<std::string> waiting_;  // for the next answer
  std::vector<std::string> sent_;     // with the last answer, and not acknowledged yet
  bool isUrgent_ = false;             // not only news is waiting
  int answerNumber_ = 0;
};

}  // namespace server
