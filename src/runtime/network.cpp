#include "runtime/network.h"

#include <curl/curl.h>

#include <algorithm>
#include <chrono>
#include <new>
#include <utility>
#include <vector>

namespace runtime {

Network::Network(Errors& errors) : errors_(errors), multi_(curl_multi_init(), curl_multi_cleanup) {
  if (!multi_) throw std::bad_alloc();
}

Network::~Network() {
  while (!requests_.empty()) {
    void* const easy = requests_.begin()->first;  // the key of each request is its handle
    cancel(easy);
  }
}

void Network::wait(double milliseconds) {
  std::vector<curl_waitfd> sockets;
  for (const auto& [socket, wantsToWrite] : watchedSockets_) {
    short events = CURL_WAIT_POLLIN;
    if (wantsToWrite) events |= CURL_WAIT_POLLOUT;
    sockets.push_back({.fd = socket, .events = events, .revents = 0});
  }
  const auto numSockets = static_cast<unsigned>(sockets.size());
  const int timeout = static_cast<int>(std::clamp(milliseconds, 0., 1000.));
  curl_multi_poll(multi_.get(), sockets.data(), numSockets, timeout, /*ret=*/nullptr);
}

void Network::wake() { curl_multi_wakeup(multi_.get()); }

void Network::serve() {
  int ignoredCount = 0;
  curl_multi_perform(multi_.get(), &ignoredCount);
  while (const CURLMsg* message = curl_multi_info_read(multi_.get(), &ignoredCount)) {
    // A message reports that a request has ended. `cancel` makes it invalid, so its values are copied.
    void* const easy = message->easy_handle;
    const int result = message->data.result;
    const auto onEnd = std::exchange(requests_[easy], {});
    cancel(easy);  // removes the request
    errors_.guard([&] { onEnd(result); });
  }
}

void Network::finish(double milliseconds) {
  using std::chrono::steady_clock;
  using Milliseconds = std::chrono::duration<double, std::milli>;
  const auto deadline = steady_clock::now() + Milliseconds(milliseconds);
  while (true) {
    int numRunning = 0;
    curl_multi_perform(multi_.get(), &numRunning);
    if (numRunning == 0) return;
    const Milliseconds timeLeft = deadline - steady_clock::now();
    if (timeLeft.count() <= 0) return;
    wait(timeLeft.count());
  }
}

void Network::start(void* easy, std::function<void(int)> onEnd) {
  requests_[easy] = std::move(onEnd);
  curl_multi_add_handle(multi_.get(), easy);
}

void Network::cancel(void* easy) {
  const auto request = requests_.extract(easy);  // keeps the callback, which owns the handle, until the end
  const bool isKnown = !request.empty();
  if (isKnown) curl_multi_remove_handle(multi_.get(), easy);
}

}  // namespace runtime
