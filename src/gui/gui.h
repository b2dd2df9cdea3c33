// The services that all views of a lobby share, such as sounds, pictures and layouts.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "core/frame_loop.h"
#include "core/language.h"
#include "gui/baked_objects_cache.h"
#include "gui/display_priority_list.h"
#include "gui/image_loader_cache.h"
#include "gui/layouts.h"
#include "gui/looks.h"
#include "gui/sound_manager.h"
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
  BackedObjectsCache baked_objects;

  DisplayPriorityList displayList;  // contains everything that the lobby shows

  // Ignores taps on everything in `displayList` until shortly after the next frame. Call this when something
  // appears or disappears suddenly, since a tap right after that was meant for what the player saw before.
  // Repeated taps in one place prolong the pause, except on buttons that only close a view.
  void pauseTaps();
  // Like `pauseTaps`, but only ignores taps in the same place as the last one. Players who know the way may
  // already tap the next control, which is elsewhere.
  void pauseRepeatedTaps();
  bool ignoresTap(runtime::Point place) const;
  bool ignoresClick() const { return ignoresClick_; }  // whether the current click is ignored

  // Plays the sound of a click and calls the handler. For a disabled button, or another symbol that isn't
  // clickable, it only plays a sound of rejection. Null and objects that aren't symbols are treated like
  // enabled buttons with the sound "gui_click_hard".
  void ClickHandlerShim(const runtime::DisplayObject* clicked, const std::function<void()>& handler);

  // Pictures from assets/gui/, assets/cards/ and assets/ui/, and layouts from assets/layouts/
  runtime::TexturePtr picture(const std::string& name);  // null for an unknown name
  // All pictures whose names begin with the prefix, sorted by name
  std::vector<runtime::TexturePtr> pictures(const std::string& prefix);
  void forgetUnusedPictures();  // frees pictures that no view uses any more
  std::vector<runtime::TexturePtr> loadedPictures() const;
  long loadedPixels() const;  // the number of pixels in all loaded pictures
  runtime::FontPtr font;
  const Looks looks;
  Layouts layouts;

 private:
  std::map<std::string, runtime::TexturePtr> pictures_;
  runtime::TexturePtr loadPicture(const std::string& name) const;
  void filterPointer(runtime::PointerEvent& event);
  void limitTapPauses();
  void prolongPauseIfRepeated(const runtime::PointerEvent& press);
  bool isIgnoredRepetition(runtime::Point place) const;

  double tapsIgnoredUntil_ = 0, repeatedTapsIgnoredUntil_ = 0;  // milliseconds
  int framesUntilVisible_ = 0;  // frames until the last sudden change is visible to the player
  bool ignoresClick_ = false;   // whether the current press, and the tap that may follow it, are ignored
  std::optional<runtime::Point> lastPress_, pressBeforePause_;
  runtime::Listener taps_, frames_;
};

}  // namespace gui
