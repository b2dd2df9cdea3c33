#include "net/pending_requests.h"

#include <algorithm>

namespace net {

void PendingRequest::answer(const runtime::RecordPtr& answer) const {
  const AnswerCallback called = callback;  // a copy, since the call may reset it with `ignoreAnswer`
  if (called) called(answer);
}

bool SentRequest::wasRejected() const {
  const PendingRequestPtr request = request_.lock();
  return request && request->wasRejected;
}

void SentRequest::ignoreAnswer() {
  if (const PendingRequestPtr request = request_.lock()) request->callback = nullptr;
}

PendingRequestPtr PendingRequests::take(const std::string& channel, int id) {
  const auto found = std::ranges::find_if(requests_, [&](const PendingRequestPtr& request) {
    return request->channel == channel && request->id == id;
  });
  if (found == requests_.end()) return nullptr;
  PendingRequestPtr taken = std::move(*found);
  requests_.erase(found);
  return taken;
}

bool PendingRequests::remove(const PendingRequestPtr& request) { return std::erase(requests_, request) > 0; }

}  // namespace net
