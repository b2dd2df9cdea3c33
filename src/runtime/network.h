// What the loop waits for between two turns: sockets, responses, and calls of `wake`.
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

  void wait(double milliseconds);  // returns early if a socket is ready, or after `wake`
  void wake();                     // ends the current wait, or the next one; can be called by any thread
  void serve();                    // advances the requests, and reports those that have finished

  // Other sockets that end the wait when they can be read, or written if `writing` is set
  void watch(int socket, bool writing) { sockets_[socket] = writing; }
  void forget(int socket) { sockets_.erase(socket); }

  // HTTP requests. `easy` is a handle of libcurl, which must be owned by `ended`.
  void start(void* easy, std::function<void(int result)> ended);
  void cancel(void* easy);
  // Waits until all requests have finished, but not longer than this. Their results aren't reported.
  void finish(double milliseconds);

 private:
  Errors& errors_;
  std::shared_ptr<void> multi_;
  std::map<int, bool> sockets_;
  std::map<void*, std::function<void(int result)>> requests_;
};

}  // namespace runtime
