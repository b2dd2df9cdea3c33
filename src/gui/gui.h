// What all views of one lobby share.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "core/frame_loop.h"
#include "core/language.h"
#include "gui/layouts.h"
#include "gui/sound_manager.h"
#include "gui/tweener.h"
#include "runtime/application.h"
#include "runtime/http_client.h"

namespace gui {

class Gui {
 public:
  Gui(runtime::Application& application, runtime::HttpClient& http, core::FrameLoop& loop,
      const core::Language& language);

  runtime::Application& application;
  runtime::HttpClient& http;
  core::FrameLoop& loop;  // with the game clock and the jobs
  const core::Language& language;
  const bool mobile;  // buttons react when they are pressed, not when the pointer lies over them

  SoundManager sounds;
  Tweener tween;  // tween(object).alpha(0)

  // Looks, from assets/gui/, assets/cards/ and assets/layouts/
  runtime::TexturePtr picture(const std::string& name);                  // none for an unknown name
  std::vector<runtime::TexturePtr> pictures(const std::string& prefix);  // of a clip, in name order
  runtime::FontPtr font;
  Layouts layouts;

 private:
  std::map<std::string, runtime::TexturePtr> pictures_;
};

}  // namespace gui
