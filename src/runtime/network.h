// Waits for data from the network between two turns of the loop, and runs HTTP requests.
#pragma once

#include <functional>
#include <map>
#include <memory>

#include "runtime/log.h"

namespace runtime {

class Network {
 public:
  explicit Network(Errors& errors);
  ~Network();
  Network(const Network&) = delete;

  // Waits for this time, or until a socket is ready or `wake` is called.
  void wait(double milliseconds);
  void wake();   // ends the current wait, or the next one; can be called by any thread
  void serve();  // advances the requests, and reports those that have finished

  // Adds a socket that ends `wait` as soon as it can be read or, if `wantsToWrite` is set, written.
  void watch(int socket, bool wantsToWrite) { watchedSockets_[socket] = wantsToWrite; }
  void stopWatching(int socket) { watchedSockets_.erase(socket); }

  // Starts an HTTP request. `easy` is its libcurl handle, which must be owned by `onEnd`. `onEnd` is called
  // with libcurl's result code.
  void start(void* easy, std::function<void(int result)> onEnd);
  void cancel(void* easy);  // ends the request with this handle, and doesn't call its `onEnd`
  // Waits until all requests have finished or the time is over. Their callbacks aren't called.
  void finish(double milliseconds);

 private:
  Errors& errors_;
  std::shared_ptr<void> multi_;         // libcurl's handle for all requests together
  std::map<int, bool> watchedSockets_;  // with whether `wait` also ends when they can be written
  std::map<void*, std::function<void(int result)>> requests_;  // the `onEnd` of each handle
};

}  // namespace runtime
