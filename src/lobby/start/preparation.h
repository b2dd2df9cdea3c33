// Loads the pictures of the first screen into graphics memory while the login waits for answers, a few in
// each frame. `Client` creates this object at the start, and destroys it when the lobby is shown.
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
  void loadSomePictures();
  void collectPictures();

  Client& client_;
  std::vector<runtime::TexturePtr> pictures_;  // still to be loaded, the largest at the end
  runtime::Listener frames_;
};

}  // namespace lobby
