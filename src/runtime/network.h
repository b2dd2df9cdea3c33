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

  // Waits for this time, but at most a second, or until a socket is ready or `wake` is called.
  void wait(double milliseconds);
  void wake();   // ends the current wait, or the next one; can be called by any thread
  void serve();  // advances the requests, and reports those that have finished

  // Adds a socket that ends `wait` as soon as it can be read or, if `wantsToWrite` is set, written.
  void watch(int socket, bool wantsToWrite) { watchedSockets_[socket] = wantsToWrite; }
  void stopWatching(int socket) { watchedSockets_.erase(socket); }

  // Starts the HTTP request of a libcurl handle, which is kept until the request has ended. `onEnd` is then
  // called with libcurl's result code.
  void start(std::shared_ptr<void> easy, std::function<void(int result)> onEnd);
  void cancel(void* easy);  // ends the request of this handle, and doesn't call its `onEnd`
  // Waits until all requests have finished or the time is over. Their callbacks aren't called.
  void finish(double milliseconds);

 private:
  struct Request {
    std::shared_ptr<void> easy;  // its libcurl handle
    std::function<void(int result)> onEnd;
  };
  Request remove(void* easy);

  Errors& errors_;
  std::shared_ptr<void> multi_;         // libcurl's handle for all requests together
  std::map<int, bool> watchedSockets_;  // with whether `wait` also ends when they can be written
  std::map<void*, Request> requests_;   // those that are running, by their handle
};

}  // namespace runtime
