// What the loop waits for between two turns: sockets, answers, and whoever wakes it.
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

  void wait(double milliseconds);  // until then, or until there may be something to serve
  void wake();                     // ends this wait or else the next one; any thread may call it
  void serve();                    // lets requests go on and tells those that have ended

  // Other sockets that end the wait: when they can be read, or written if somebody has something to send
  void watch(int socket, bool writing) { sockets_[socket] = writing; }
  void forget(int socket) { sockets_.erase(socket); }

  // Requests, as handles of libcurl that their call keeps alive
  void start(void* easy, std::function<void(int result)> ended);
  void cancel(void* easy);
  void finish(double milliseconds);  // until then, or until all have ended, of which nobody hears any more

 private:
  Errors& errors_;
  std::shared_ptr<void> multi_;
  std::map<int, bool> sockets_;
  std::map<void*, std::function<void(int result)>> requests_;
};

}  // namespace runtime
