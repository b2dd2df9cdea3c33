// Thrown if a player may not do something. The transaction is then undone, so nothing has changed.
#pragma once

#include <stdexcept>

namespace server {

struct Refusal : std::runtime_error {
  using std::runtime_error::runtime_error;
};
inline void rejectUnless(bool condition, const char* refusal) {
  if (!condition) throw Refusal(refusal);
}

// A refusal that is sent as the answer's "error", so that clients can show a message for this case
struct CodedRefusal : Refusal {
  using Refusal::Refusal;
};
inline void answerErrorUnless(bool condition, const char* error) {
  if (!condition) throw CodedRefusal(error);
}

}  // namespace server
