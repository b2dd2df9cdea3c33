#include "net/channel_listeners.h"

#include <algorithm>

#include "runtime/lists.h"

namespace net {

bool ChannelListeners::remove(const ListenerPtr& listener) { return std::erase(listeners_, listener) > 0; }

void ChannelListeners::clearSubscriptions() {
  std::erase_if(listeners_, [](const ListenerPtr& listener) { return listener->isSubscription; });
}

void ChannelListeners::clearSubscriptionsTo(const std::string& channel) {
  std::erase_if(listeners_, [&](const ListenerPtr& listener) {
    return listener->isSubscription && listener->channel == channel;
  });
}

bool ChannelListeners::listensTo(const std::string& channel) const {
  return std::ranges::any_of(listeners_,
                             [&](const ListenerPtr& listener) { return listener->channel == channel; });
}

ChannelListeners::ListenerPtr ChannelListeners::find(const Subscription& subscription) const {
  const auto found = std::ranges::find(listeners_, subscription);  // a subscription points to its listener
  return found == listeners_.end() ? nullptr : *found;
}

// Returns the channels whose listeners get a message: for "/a/b" these are "/a/b", "/a/*", "/a/**" and "/**".
static std::vector<std::string> matchingPatterns(const std::string& channel) {
  std::vector<std::string> patterns{channel};
  std::string parent = channel;
  auto lastSlash = parent.rfind('/');
  while (lastSlash != parent.npos) {
    const bool isDirectParent = parent == channel;
    parent.resize(lastSlash);  // such as "/a", and after that ""
    if (isDirectParent) patterns.push_back(parent + "/*");
    patterns.push_back(parent + "/**");
    lastSlash = parent.rfind('/');
  }
  return patterns;
}

void ChannelListeners::notify(const std::string& channel, const runtime::RecordPtr& message) {
  for (const std::string& pattern : matchingPatterns(channel)) callListeners(pattern, message);
}

// Calls those listeners that were added for exactly this pattern, such as "/a/*".
void ChannelListeners::callListeners(const std::string& pattern, const runtime::RecordPtr& message) {
  const auto listeners = listeners_;  // a copy, since callbacks may change the list
  for (const ListenerPtr& listener : listeners) {
    if (listener->channel != pattern) continue;
    const bool wasRemoved = !runtime::holds(listeners_, listener);  // by the callback of a previous listener
    if (wasRemoved) continue;
    errors_.guard([&] { listener->callback(message); });
  }
}

}  // namespace net
