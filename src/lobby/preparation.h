// While the login waits for its answers, the pictures of the first screen are made ready, a few in each
// frame.
#pragma once

#include <vector>

#include "runtime/signal.h"
#include "runtime/texture.h"

namespace lobby {

class Client;

class Preparation {
 public:
  explicit Preparation(Client& client);

 private:
  void goOn();
  void collect();

  Client& client_;
  std::vector<runtime::TexturePtr> pictures_;  // those that are left, the largest at the end
  runtime::Listener frame_;
};

}  // namespace lobby
