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
  while (!requests_.empty()) cancel(requests_.begin()->first);
}

void Network::wait(double milliseconds) {
  std::vector<curl_waitfd> sockets;
  for (const auto& [socket, wantsToWrite] : watchedSockets_) {
    const int events = wantsToWrite ? CURL_WAIT_POLLIN | CURL_WAIT_POLLOUT : CURL_WAIT_POLLIN;
    sockets.push_back({.fd = socket, .events = static_cast<short>(events), .revents = 0});
  }
  const int timeout = static_cast<int>(std::clamp(milliseconds, 0., 1000.));
  curl_multi_poll(multi_.get(), sockets.data(), static_cast<unsigned>(sockets.size()), timeout, nullptr);
}

void Network::wake() { curl_multi_wakeup(multi_.get()); }

void Network::serve() {
  int ignoredCount = 0;
  curl_multi_perform(multi_.get(), &ignoredCount);
  while (const CURLMsg* message = curl_multi_info_read(multi_.get(), &ignoredCount)) {
    // Copied, because `cancel` makes the message invalid.
    void* const easy = message->easy_handle;
    const int result = message->data.result;
    const auto onEnd = std::exchange(requests_[easy], {});
    cancel(easy);
    errors_.guard([&] { onEnd(result); });
  }
}

void Network::finish(double milliseconds) {
  using namespace std::chrono;
  const auto deadline = steady_clock::now() + duration<double, std::milli>(milliseconds);
  while (true) {
    int numRunning = 0;
    curl_multi_perform(multi_.get(), &numRunning);
    const double millisecondsLeft = duration<double, std::milli>(deadline - steady_clock::now()).count();
    if (numRunning == 0 || millisecondsLeft <= 0) return;
    wait(millisecondsLeft);
  }
}

void Network::start(void* easy, std::function<void(int)> onEnd) {
  requests_[easy] = std::move(onEnd);
  curl_multi_add_handle(multi_.get(), easy);
}

void Network::cancel(void* easy) {
  // Kept until the end of this function, because the callback owns the handle.
  const auto request = requests_.extract(easy);
  if (request) curl_multi_remove_handle(multi_.get(), easy);
}

}  // namespace runtime
