// Speaks HTTP. Requests may wait for their answers without a thread each.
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
  // One request, and the way to answer it: at once or later, but once. Whoever asked may be gone by then.
  class Exchange {
   public:
    std::string method, path, body;
    bool isTooLong = false;                         // the rest of its body is missing
    std::string header(const char* name) const;     // "": there is none
    std::string parameter(const char* name) const;  // of the address
    // The body; throws std::runtime_error if it would cost more to read than its length, or std::exception
    runtime::Record json() const;
    // The machine that asks, or its network; "" for this one. A proxy on this machine says for whom it asks.
    std::string origin() const;
    bool isOfThisMachine() const;  // and no proxy asks, whomever it names

    void answer(std::string body, int status = 200);
    std::map<std::string, std::string> headers;  // of the answer

   private:
    friend class HttpServer;
    void respond();
    std::string network(std::size_t bytes) const;

    MHD_Connection* connection_;  // none once it has ended
    std::string countedOrigin_;   // whose connection it counts as, if a proxy asks
    bool handedOver_ = false, suspended_ = false, answered_ = false;
    std::string answer_;
    int status_ = 0;
    std::size_t leaving_ = 0;  // bytes of the answer that the network has to take
  };
  using ExchangePtr = std::shared_ptr<Exchange>;

  // Port 0: any that is free. Throws std::runtime_error. The clock is the network's, whatever time the game
  // has.
  HttpServer(const std::string& address, std::uint16_t port, std::function<void(ExchangePtr)> onRequest,
             std::shared_ptr<const runtime::Clock> clock = std::make_shared<runtime::SystemClock>());
  ~HttpServer();
  HttpServer(const HttpServer&) = delete;

  std::uint16_t port() const;
  void turn(int milliseconds);  // serves what has come, or waits for something to come

  // Somebody holds as many connections as he may, and gets no more.
  std::function<void(const std::string& origin)> onTooManyConnections = [](const auto&) {};

 private:
  bool receive(const ExchangePtr& exchange, const char* part, std::size_t* size);
  bool addConnection(const std::string& origin);  // one more connection; false: too many
  void removeConnection(const std::string& origin);
  void startTimeout(MHD_Connection* connection);
  void closeSlow();
  void closeFullest();
  void forget(const ExchangePtr& exchange);

  std::function<void(ExchangePtr)> onRequest_;
  const std::shared_ptr<const runtime::Clock> clock_;
  std::map<MHD_Connection*, double> awaited_;        // connections without a whole request, and since when
  double looked_ = 0;                                // for slow ones among them
  unsigned newcomers_ = 0;                           // connections that the last run has let in
  std::map<std::string, unsigned> connections_;      // of each origin; through a proxy, its requests
  std::set<ExchangePtr> suspended_, leaving_;        // leaving_: have their answers, but not taken them yet
  std::size_t leavingBytes_ = 0, arrivedBytes_ = 0;  // of answers, and of requests that have none yet
  MHD_Daemon* daemon_;
};

}  // namespace server
