#include "lobby/start/preparation.h"

#include <algorithm>

#include "lobby/client.h"
#include "lobby/screens/panel_lobby_top.h"
#include "lobby/screens/screen_lobby.h"
#include "runtime/image.h"

namespace lobby {

Preparation::Preparation(Client& client) : client_(client) {
  runtime::Application& application = client.application;
  if (!application.draws()) return;  // such as in tests
  const auto on_frame = [this, &application](double) {
    const bool is_loading_screen_visible = application.framesDrawn() > 0;
    if (is_loading_screen_visible) loadSomePictures();
  };
  frames_ = application.stage.frame.add(on_frame);
}

static int pixelsOf(const runtime::TexturePtr& texture) {
  return texture->picture()->width() * texture->picture()->height();
}

// Finds the lobby's pictures. All of them stay in graphics memory, since loading them again would delay the
// return from a battle. Only large ones are loaded in advance: small ones take no time, and many are hidden.
void Preparation::collectPictures() {
  constexpr int max_small = 200 * 200;  // pixels
  gui::Gui& gui = client_.gui;
  const std::vector<runtime::TexturePtr> of_loading_screen = gui.pictures.loaded();
  client_.screens.get<Screen_Lobby>();  // creates the screen, which adds its pictures to the cache
  client_.screens.get<Panel_LobbyTop>();
  // Behind all of the lobby's screens, so it counts as theirs even if the loading screen has loaded it
  // already.
  const runtime::TexturePtr background = gui.picture(Frame::background);
  for (const runtime::TexturePtr& texture : gui.pictures.loaded()) {
    const bool is_of_loading_screen = std::ranges::count(of_loading_screen, texture) > 0;
    if (is_of_loading_screen && texture != background) continue;
    texture->picture()->staysInGraphicsMemory = true;
    if (pixelsOf(texture) > max_small) pictures_.push_back(texture);
  }
  std::ranges::sort(pictures_, {}, pixelsOf);  // by size; `loadSomePictures` begins with the last
}

// Loads some pictures in each frame. This hardly delays a fast login, because the same pictures would have to
// be loaded after it.
void Preparation::loadSomePictures() {
  constexpr double time_per_frame = 4;  // milliseconds
  runtime::Application& application = client_.application;
  if (pictures_.empty()) collectPictures();  // only in the first call

  const double start = application.clock->milliseconds();
  while (!pictures_.empty()) {
    const double time_used = application.clock->milliseconds() - start;
    if (time_used >= time_per_frame) break;
    // Drawing a picture in any size loads it into graphics memory.
    const runtime::Image image(pictures_.back());
    application.draw(image, /*width=*/1, /*height=*/1);
    pictures_.pop_back();
  }
  if (pictures_.empty()) frames_ = {};  // ends the calls
}

}  // namespace lobby
