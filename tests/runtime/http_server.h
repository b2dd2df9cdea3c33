// A local HTTP server for tests and benchmarks, which define its responses.
#pragma once

#include <arpa/inet.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <functional>
#include <map>
#include <string>
#include <thread>
#include <vector>

// A single thread accepts connections, reads requests and calls the handler, so a slow handler
// delays all connections. What the handler uses must outlive the server, whose destructor asks the
// thread to stop and waits for it.
class HttpServer {
 public:
  // Returns the response to a request. Both include their headers.
  using Handler = std::function<std::string(const std::string& request)>;

  // `answer` is called in a thread of the server.
  explicit HttpServer(Handler answer) : handler_(std::move(answer)) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof address;
    // The port is still 0 here, so the system picks a free one, which getsockname() then reads
    // back.
    bind(listener_, reinterpret_cast<sockaddr*>(&address), size);
    listen(listener_, 16);
    getsockname(listener_, reinterpret_cast<sockaddr*>(&address), &size);
    port_ = ntohs(address.sin_port);
    // The thread starts last, when the listener is ready and the port is known.
    thread_ = std::jthread([this](const std::stop_token& stop) { serve(stop); });
  }

  std::string url(const std::string& path) const {
    return "http://127.0.0.1:" + std::to_string(port_) + path;
  }
  static std::string ok(const std::string& body) {
    return "HTTP/1.1 200 OK\r\nContent-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body;
  }

 private:
  void serve(const std::stop_token& stop) {
    std::map<int, std::string> connections;  // by socket: the part of the request that has arrived so far
    while (!stop.stop_requested()) {
      std::vector<pollfd> sockets = {{listener_, POLLIN, 0}};
      for (const auto& [socket, bytes] : connections) sockets.push_back({socket, POLLIN, 0});
      // The timeout of 20 ms lets the loop notice a stop request even if nothing arrives.
      poll(sockets.data(), sockets.size(), 20);
      // This adds the new socket with an empty buffer. It is polled from the next round on, as the
      // loop below covers just the sockets polled in this one.
      if (sockets[0].revents) connections[accept(listener_, nullptr, nullptr)];
      for (std::size_t i = 1; i < sockets.size(); ++i) {
        if (sockets[i].revents && !receive(sockets[i].fd, connections[sockets[i].fd])) {
          close(sockets[i].fd);
          connections.erase(sockets[i].fd);
        }
      }
    }
    for (const auto& [socket, bytes] : connections) close(socket);
    close(listener_);
  }

  bool receive(int socket, std::string& bytes) {
    char buffer[65536];
    const ssize_t size = recv(socket, buffer, sizeof buffer, 0);
    // The other side has closed the connection, or reading failed. The caller then closes the
    // socket.
    if (size <= 0) return false;
    bytes.append(buffer, static_cast<std::size_t>(size));
    const auto headers = bytes.find("\r\n\r\n"), length = bytes.find("Content-Length: ");
    if (headers == bytes.npos) return true;
    // Without a length, find() returns npos, which isn't below `headers`, so the body counts as
    // empty. The number begins 16 characters after the start of "Content-Length: ", and stoul()
    // stops at the line break.
    const std::size_t body = length < headers ? std::stoul(bytes.substr(length + 16)) : 0;
    if (bytes.size() < headers + 4 + body) return true;
    // Emptying the buffer lets the next request on this connection start afresh.
    const std::string answer = handler_(std::exchange(bytes, {}));
    // MSG_NOSIGNAL turns writing to a closed connection into an error. Otherwise, a client that
    // hangs up early could end the process by a signal.
    return send(socket, answer.data(), answer.size(), MSG_NOSIGNAL) == static_cast<ssize_t>(answer.size());
  }

  const Handler handler_;
  const int listener_ = socket(AF_INET, SOCK_STREAM, 0);
  int port_ = 0;
  std::jthread thread_;
};
