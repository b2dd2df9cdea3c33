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
    if (application.framesDrawn() > 0) goOn();  // the preloader comes first
  });
}

static int sizeOf(const runtime::TexturePtr& texture) {
  return texture->picture()->width() * texture->picture()->height();
}

// Many small ones may turn out to be hidden, and take no time. But all together would make the way home from
// a battle long, if they had given their room to its pictures.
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

// A player who is let in at once hardly waits for it: he would have waited for the same pictures later.
void Preparation::goOn() {
  constexpr double atOnce = 4;  // milliseconds
  runtime::Application& application = client_.application;
  if (pictures_.empty()) collect();
  const double start = application.clock->milliseconds();
  while (!pictures_.empty() && application.clock->milliseconds() - start < atOnce) {
    // Whatever is drawn, however small, lies in the graphics memory from then on.
    const runtime::Image image(pictures_.back());
    application.draw(image, 1, 1);
    pictures_.pop_back();
  }
  if (pictures_.empty()) frame_ = {};
}

}  // namespace lobby
