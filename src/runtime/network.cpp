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
  for (const auto& [socket, writing] : sockets_) {
    sockets.push_back({socket, static_cast<short>(CURL_WAIT_POLLIN | (writing ? CURL_WAIT_POLLOUT : 0)), 0});
  }
  curl_multi_poll(multi_.get(), sockets.data(), static_cast<unsigned>(sockets.size()),
                  static_cast<int>(std::clamp(milliseconds, 0., 1000.)), nullptr);
}

void Network::wake() { curl_multi_wakeup(multi_.get()); }

void Network::serve() {
  int count = 0;
  curl_multi_perform(multi_.get(), &count);
  while (const CURLMsg* message = curl_multi_info_read(multi_.get(), &count)) {
    void* const easy = message->easy_handle;
    const int result = message->data.result;
    const auto ended = std::exchange(requests_[easy], {});
    cancel(easy);
    errors_.guard([&] { ended(result); });
  }
}

void Network::finish(double milliseconds) {
  using namespace std::chrono;
  const auto end = steady_clock::now() + duration<double, std::milli>(milliseconds);
  for (int running = 0;;) {
    curl_multi_perform(multi_.get(), &running);
    const double left = duration<double, std::milli>(end - steady_clock::now()).count();
    if (running == 0 || left <= 0) return;
    wait(left);
  }
}

void Network::start(void* easy, std::function<void(int)> ended) {
  requests_[easy] = std::move(ended);
  curl_multi_add_handle(multi_.get(), easy);
}

void Network::cancel(void* easy) {
  const auto request = requests_.extract(easy);
  if (request) curl_multi_remove_handle(multi_.get(), easy);
}

}  // namespace runtime
