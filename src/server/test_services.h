// Services for tests, which run elsewhere for real players: the store, the payment gateway and the image
// server. In this store, purchases are free.
#pragma once

#include <functional>
#include <string>

#include "runtime/record.h"
#include "server/http_server.h"
#include "server/image_cache.h"

namespace server {

class Game;

class TestServices {
 public:
  explicit TestServices(Game& game) : game_(game) {}

  // Answers the request. Returns false if it is for none of these services, or for an unknown picture.
  bool serve(HttpServer::Exchange& exchange);

 private:
  bool serveImages(HttpServer::Exchange& exchange);
  void serveStore(HttpServer::Exchange& exchange,
                  const std::function<std::string(const runtime::Record& report)>& saveReport);

  Game& game_;
  ImageCache images_;
};

}  // namespace server
