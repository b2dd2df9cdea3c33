// A TCP connection to a program, usually on this machine.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

#include "runtime/signal.h"

namespace runtime {

class Application;

// The callbacks are called in later turns of the loop, before input and timers. Each of them may destroy this
// object.
class TcpClient {
 public:
  // `host` should be an address, such as "127.0.0.1": looking up a name would stop the loop for that time. If
  // a name has several addresses, only the first one is tried.
  TcpClient(Application& application, const std::string& host, std::uint16_t port);
  ~TcpClient();
  TcpClient(const TcpClient&) = delete;

  bool connected() const { return state_ == State::open; }
  // Sends the bytes in order, as soon as the connection is open. Does nothing once it is closed.
  void send(std::string_view bytes);

  std::function<void()> opened;
  std::function<void(const std::string& bytes)> received;  // a message may arrive in several pieces
  // Called once when the connection ends or can't be opened.
  std::function<void(const std::string& reason)> closed;

 private:
  enum class State { opening, open, closed };
  void advance();  // called in each turn of the loop
  void finishOpening();
  void sendWaiting();
  void receive();
  void close(std::string reason);

  class Network& network_;
  int socket_ = -1;
  State state_ = State::opening;
  std::string unsent_;
  std::string error_;  // why the connection has failed; `advance` then closes it
  Listener pollListener_;
};

}  // namespace runtime
