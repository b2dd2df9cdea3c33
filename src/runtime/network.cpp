/*
 * Runs HTTP requests side by side on one libcurl multi handle. Requests enter through start,
 * progress when serve or finish is called, and leave through remove, which takes them out of both
 * the map and libcurl. Between these calls, wait sleeps until there is something to do.
 */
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
  // Each cancel erases the first entry, so the loop starts again from begin(). All handles are
  // detached before multi_ is cleaned up.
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
  // 2500 becomes 1000, a negative time 0. Fractions are cut off, so 0.4 doesn't wait at all.
  const int timeout = static_cast<int>(std::clamp(milliseconds, 0., 1000.));
  curl_multi_poll(multi_.get(), sockets.data(), numSockets, timeout, /*ret=*/nullptr);
}

void Network::wake() { curl_multi_wakeup(multi_.get()); }

void Network::serve() {
  int ignoredCount = 0;
  curl_multi_perform(multi_.get(), &ignoredCount);
  while (const CURLMsg* message = curl_multi_info_read(multi_.get(), &ignoredCount)) {
    // A message reports that a request has ended. Removing the request makes it invalid.
    const int result = message->data.result;
    // The local request keeps the handle alive during onEnd. As it has already left the map, the
    // callback can start or cancel requests.
    const Request request = remove(message->easy_handle);
    errors_.guard([&] { request.onEnd(result); });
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
    // One wait lasts at most a second, so 2500 ms can take several rounds.
    wait(timeLeft.count());
  }
}

void Network::start(std::shared_ptr<void> easy, std::function<void(int)> onEnd) {
  void* const handle = easy.get();
  requests_[handle] = {std::move(easy), std::move(onEnd)};
  curl_multi_add_handle(multi_.get(), handle);
}

void Network::cancel(void* easy) { remove(easy); }

// Stops the request of this handle, and returns it. The result is empty if the request has already ended.
Network::Request Network::remove(void* easy) {
  // The extracted entry still owns the handle while libcurl detaches it. A handle that isn't in
  // the map never reaches libcurl.
  auto request = requests_.extract(easy);
  if (request.empty()) return {};
  curl_multi_remove_handle(multi_.get(), easy);
  return std::move(request.mapped());
}

}  // namespace runtime
