// An HTTP server. Requests can wait for their answers without a thread each.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <set>
#include <string>

#include "runtime/clock.h"
#include "runtime/record.h"

struct MHD_Connection;
struct MHD_Daemon;

namespace server {

class HttpServer {
 public:
  // One request. It is answered only once, immediately or later; the client may have disconnected by then.
  class Exchange {
   public:
    std::string method, path, body;
    bool isTooLong = false;                         // its body was discarded
    std::string header(const char* name) const;     // "" if it is missing
    std::string parameter(const char* name) const;  // of the URL
    // The parsed body. Throws std::exception if it is invalid, or too expensive to parse for its length
    runtime::Record json() const;
    // The client's address, or its network; "" for this machine. If a proxy on this machine has forwarded the
    // request, this is the address that the proxy names.
    std::string origin() const;
    // Whether the request comes from this machine, and wasn't forwarded by a proxy
    bool isFromThisMachine() const;

    void answer(std::string body, int status = 200);
    std::map<std::string, std::string> headers;  // of the answer

   private:
    friend class HttpServer;
    std::string clientAddress(std::size_t ipv6Bytes) const;
    void sendAnswer();

    MHD_Connection* connection_;  // null once the request has ended
    enum class State { receiving, handled, suspended, answered } state_ = State::receiving;
    // If a proxy on this machine has forwarded the request, it counts as a connection of this address.
    std::string forwardedFrom_;
    std::string answer_;
    int status_ = 0;
    std::size_t sentBytes_ = 0;  // size of the whole answer; 0 until sending begins
  };
  using ExchangePtr = std::shared_ptr<Exchange>;

  // With port 0, the server uses any free port. Throws std::runtime_error if it can't use the port. The clock
  // is for network timeouts, and independent of the game's.
  HttpServer(const std::string& address, std::uint16_t port, std::function<void(ExchangePtr)> onRequest,
             std::shared_ptr<const runtime::Clock> clock = std::make_shared<runtime::SystemClock>());
  ~HttpServer();
  HttpServer(const HttpServer&) = delete;

  std::uint16_t port() const;
  void turn(int milliseconds);  // handles requests; if there are none, waits this long for one

  // Called when a connection is rejected because its origin already has too many.
  std::function<void(const std::string& origin)> onTooManyConnections = [](const auto&) {};

 private:
  struct LibraryCallbacks;

  // Connections
  void beginConnection(MHD_Connection* connection);
  void endConnection(MHD_Connection* connection);
  bool countConnection(const std::string& address);
  void stopCountingConnection(const std::string& address);
  void startTimeout(MHD_Connection* connection);
  void closeSlowConnections();

  // Requests, in the order of their steps
  bool beginRequest(const ExchangePtr& exchange);
  void receivePart(Exchange& exchange, const char* part, std::size_t size);
  void handleOrAnswer(const ExchangePtr& exchange);
  void sendAnswer(const ExchangePtr& exchange);
  void endRequest(const ExchangePtr& exchange);
  void limitSentBytes();
  void stopCountingAnswer(const ExchangePtr& exchange);

  std::function<void(ExchangePtr)> onRequest_;
  const std::shared_ptr<const runtime::Clock> clock_;

  unsigned newConnections_ = 0;                       // accepted in the last run
  std::map<std::string, unsigned> connectionCounts_;  // by address; forwarded requests count as connections
  std::map<MHD_Connection*, double> waitingSince_;  // connections without a complete request, and since when
  double lastSlowCheck_ = 0;  // when slow connections were last looked for, in milliseconds

  std::set<ExchangePtr> suspended_, sent_;         // requests without an answer, and those being answered
  std::size_t receivedBytes_ = 0, sentBytes_ = 0;  // of current requests, and of answers being sent
  MHD_Daemon* daemon_;
};

}  // namespace server
