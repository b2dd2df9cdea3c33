// Requests to the game server, and the answers that belong to them.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "runtime/log.h"
#include "runtime/record.h"

namespace net {

class BayeuxClient;

// Called once: with the answer, or with null if there won't be one. In that case the server has rejected the
// request or was busy, or the connection was lost.
using AnswerCallback = std::function<void(const runtime::RecordPtr& answer)>;

struct PendingRequest {
  static constexpr int noId = -1;

  std::string channel;
  int id;  // the answer contains the same number; `noId` if only the channel shows what it answers
  AnswerCallback callback;  // null if the sender ignores the answer
  bool wasRejected = false;

  void answer(const runtime::RecordPtr& answer) const;
};
using PendingRequestPtr = std::shared_ptr<PendingRequest>;

// A handle to a request, for senders that want to ignore its answer or to know why it failed. Destroying the
// handle has no effect on the request.
class SentRequest {
 public:
  SentRequest() = default;  // a request that wasn't sent
  SentRequest(bool sent, const PendingRequestPtr& request) : sent_(sent), request_(request) {}

  // Whether the request was sent. Even if it wasn't, its callback may be called with null when the connection
  // ends, so call `ignoreAnswer` before you retry.
  bool sent() const { return sent_; }
  // For callbacks that are called with null: returns true if the server has rejected the request, and false
  // if it was busy or the connection was lost.
  bool wasRejected() const;
  void ignoreAnswer();  // makes sure that the callback is never called

 private:
  bool sent_ = false;
  std::weak_ptr<PendingRequest> request_;  // freed after the callback
};

// The requests that haven't been answered yet. A request is removed before it is answered, since its callback
// may send others or destroy the connection.
class PendingRequests {
 public:
  // Sends the data, or drops it if `session` is null because there is no connection. The callback is stored
  // in both cases. If it is still waiting at the next `failAll`, it is called with null.
  SentRequest publish(BayeuxClient* session, const std::string& channel, runtime::Record data, int id,
                      AnswerCallback callback);
  // Removes the oldest request with this channel and id, and returns it; null if there is none.
  PendingRequestPtr take(const std::string& channel, int id);
  void failAll(runtime::Errors& errors);  // calls all callbacks with null
  void clear() { requests_.clear(); }     // the callbacks are never called

 private:
  std::vector<PendingRequestPtr> requests_;
};

}  // namespace net
