/*
 * Keeps every request that has a callback in a list until its outcome is known. `publish` adds
 * entries, while `take`, the handler for a refused reply and `failAll` remove them before a
 * callback runs, so whichever comes first settles the request. The list owns the entries; handles
 * and reply handlers only hold weak pointers.
 */
#include "net/pending_requests.h"

#include <algorithm>
#include <nlohmann/json.hpp>
#include <utility>

#include "net/bayeux_client.h"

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
  // The request stays in the list, so `take` still finds it when its answer arrives, and `answer`
  // then does nothing.
  if (const PendingRequestPtr request = request_.lock()) request->callback = nullptr;
}

SentRequest PendingRequests::publish(BayeuxClient* session, const std::string& channel, runtime::Record data,
                                     int id, AnswerCallback callback) {
  const bool isSent = session != nullptr;
  // Nothing is stored here, so `take` won't find an entry for this request.
  if (!callback) {
    if (isSent) session->publish(channel, std::move(data));
    return {isSent, /*request=*/nullptr};
  }

  const auto request = std::make_shared<PendingRequest>(channel, id, std::move(callback));
  requests_.push_back(request);
  if (isSent) {
    // The reply only says whether the server has accepted the data. The answer follows as a separate message.
    const auto handleReply = [this, sent = std::weak_ptr(request)](const runtime::RecordPtr& reply) {
      const bool willBeAnswered = runtime::member(*reply, "successful") == true;
      if (willBeAnswered) return;
      const PendingRequestPtr rejected = sent.lock();
      // Nothing is erased if `take` or `failAll` has already removed the request, so it isn't
      // answered a second time.
      const bool isPending = rejected && std::erase(requests_, rejected) > 0;
      if (isPending) rejected->answer(nullptr);
    };
    session->publish(channel, std::move(data), handleReply);
  }
  return {isSent, request};
}

PendingRequestPtr PendingRequests::take(const std::string& channel, int id) {
  const auto found = std::ranges::find_if(requests_, [&](const PendingRequestPtr& request) {
    return request->channel == channel && request->id == id;
  });
  if (found == requests_.end()) return nullptr;
  PendingRequestPtr taken = std::move(*found);
  // Keeps the order of the others, so two requests with the same channel and `noId` are taken in
  // the order they were sent.
  requests_.erase(found);
  return taken;
}

void PendingRequests::failAll(runtime::Errors& errors) {
  // Requests that a callback publishes go into the emptied list and aren't failed by this loop.
  const std::vector<PendingRequestPtr> requests = std::exchange(requests_, {});
  for (const PendingRequestPtr& request : requests) errors.guard([&] { request->answer(nullptr); });
}

}  // namespace net
