// Passes a session's messages on to those who listen to their channels.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "runtime/log.h"
#include "runtime/record.h"

namespace net {

using Subscription = std::shared_ptr<void>;  // held by the listener; destroying it unsubscribes

// Callbacks may add and remove listeners, even while a message is being passed on.
class ChannelListeners {
 public:
  struct Listener {
    std::string channel;  // may end in "/*" (one more segment) or "/**" (any number)
    // Whether the server only sends these messages on request. It forgets such requests when a session ends.
    bool isSubscription;
    std::function<void(const runtime::RecordPtr& message)> callback;
  };
  using ListenerPtr = std::shared_ptr<Listener>;

  explicit ChannelListeners(runtime::Errors& errors) : errors_(errors) {}

  void add(ListenerPtr listener) { listeners_.push_back(std::move(listener)); }
  bool remove(const ListenerPtr& listener);  // returns false if it was removed before
  void clear() { listeners_.clear(); }
  void clearSubscriptions();
  void clearSubscriptionsTo(const std::string& channel);

  bool listensTo(const std::string& channel) const;  // whether a listener was added for exactly this channel
  ListenerPtr find(const Subscription& subscription) const;  // null if its listener was removed

  // Calls those who listen to this channel, first the ones that name it exactly.
  void notify(const std::string& channel, const runtime::RecordPtr& message);

 private:
  void callListeners(const std::string& pattern, const runtime::RecordPtr& message);

  runtime::Errors& errors_;
  std::vector<ListenerPtr> listeners_;
};

}  // namespace net
