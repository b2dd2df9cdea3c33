// A connection to a server.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

#include "runtime/signal.h"

namespace runtime {

class Application;

// Everything that happens to it is told in a later turn of the loop, before input and timers. It may end
// inside any of these calls.
class TcpClient {
 public:
  TcpClient(Application& application, const std::string& host, std::uint16_t port);
  ~TcpClient();
  TcpClient(const TcpClient&) = delete;

  bool connected() const { return state_ == State::open; }
  void send(std::string_view bytes);  // in order, as soon as the connection stands; nothing once it is closed

  std::function<void()> opened;
  std::function<void(const std::string& bytes)> received;  // as they arrive: a message may come in pieces
  std::function<void(const std::string& reason)> closed;   // once, also when nobody answers

 private:
  enum class State { opening, open, closed };
  void advance();
  void open();
  void transmit();
  void receive();
  void close(const std::string& reason);

  class Network& network_;
  int socket_ = -1;
  State state_ = State::opening;
  std::string unsent_, fault_;
  Listener turn_;
};

}  // namespace runtime
