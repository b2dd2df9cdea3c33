#include "lobby/preparation.h"

#include <algorithm>

#include "lobby/client.h"
#include "lobby/screens/panel_lobby_top.h"
#include "lobby/screens/screen_lobby.h"
#include "runtime/image.h"

namespace lobby {

Preparation::Preparation(Client& client) : client_(client) {
  runtime::Application& application = client.application;
  if (!application.draws()) return;
  frame_ = application.stage.frame.add([this, &application](double) {
    if (application.framesDrawn() > 0) goOn();  // not before the loading screen has been drawn
  });
}

static int sizeOf(const runtime::TexturePtr& texture) {
  return texture->picture()->width() * texture->picture()->height();
}

// All pictures stay in memory, since loading them again would delay the return from a battle. Only large ones
// are loaded in advance: small ones take no time, and many of them are hidden.
void Preparation::collect() {
  constexpr int large = 200 * 200;
  gui::Gui& gui = client_.gui;
  const std::vector<runtime::TexturePtr> preloaders = gui.loadedPictures();
  client_.screens.get<Screen_Lobby>();
  client_.screens.get<Panel_LobbyTop>();
  const runtime::TexturePtr background = gui.picture(Frame::background);
  for (const runtime::TexturePtr& texture : gui.loadedPictures()) {
    if (std::ranges::count(preloaders, texture) > 0 && texture != background) continue;
    texture->picture()->staysInGraphicsMemory = true;
    if (sizeOf(texture) > large) pictures_.push_back(texture);
  }
  std::ranges::sort(pictures_, {}, sizeOf);
}

// Loads some pictures in each frame. This hardly delays a fast login, because the same pictures would have to
// be loaded after it.
void Preparation::goOn() {
  constexpr double atOnce = 4;  // milliseconds per frame
  runtime::Application& application = client_.application;
  if (pictures_.empty()) collect();
  const double start = application.clock->milliseconds();
  while (!pictures_.empty() && application.clock->milliseconds() - start < atOnce) {
    // Drawing a picture in any size loads it into graphics memory.
    const runtime::Image image(pictures_.back());
    application.draw(image, 1, 1);
    pictures_.pop_back();
  }
  if (pictures_.empty()) frame_ = {};
}

}  // namespace lobby
