// The services that all views of a lobby share, such as sounds, pictures and layouts.
#pragma once

#include <functional>
#include <string>

#include "core/frame_loop.h"
#include "core/language.h"
#include "gui/baked_objects_cache.h"
#include "gui/display_priority_list.h"
#include "gui/image_loader_cache.h"
#include "gui/layouts.h"
#include "gui/looks.h"
#include "gui/picture_cache.h"
#include "gui/sound_manager.h"
#include "gui/tap_filter.h"
#include "gui/tweener.h"
#include "runtime/application.h"
#include "runtime/font.h"
#include "runtime/http_client.h"

namespace gui {

class Gui {
 public:
  Gui(runtime::Application& application, runtime::HttpClient& http, core::FrameLoop& loop,
      const core::Language& language);
  ~Gui();

  runtime::Application& application;
  runtime::HttpClient& http;
  core::FrameLoop& loop;  // contains the game clock and the jobs
  const core::Language& language;
  const bool mobile;  // on a phone or tablet; buttons then light up when they are touched
  const runtime::PointerEvent::Kind click;  // the event that clicks: a press of the mouse, or a finger's tap

  SoundManager sounds;
  Tweener tween;            // usage: tween(object).alpha(0)
  ImageLoaderCache images;  // pictures from the net
  PictureCache pictures;    // those of the game itself
  BackedObjectsCache baked_objects;

  DisplayPriorityList displayList;  // contains everything that the lobby shows
  TapFilter taps;                   // to be paused when something in `displayList` changes suddenly

  runtime::FontPtr font;
  const Looks looks;
  Layouts layouts;

  // A shortcut, since almost every view uses it. Returns null for an unknown name.
  runtime::TexturePtr picture(const std::string& name) { return pictures.get(name); }

  // Plays the sound of a click and calls the handler. For a disabled button, or another symbol that isn't
  // clickable, it only plays a sound of rejection. Null and objects that aren't symbols are treated like
  // enabled buttons with the sound "gui_click_hard".
  void ClickHandlerShim(const runtime::DisplayObject* clicked, const std::function<void()>& handler);
};

}  // namespace gui
