// What all views of one lobby share.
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
  core::FrameLoop& loop;  // with the game clock and the jobs
  const core::Language& language;
  const bool mobile;  // buttons react when they are pressed, not when the pointer lies over them
  const runtime::PointerEvent::Kind click;  // a mouse clicks by its press, a finger by its tap

  SoundManager sounds;
  Tweener tween;            // tween(object).alpha(0)
  ImageLoaderCache images;  // from the net
  BackedObjectsCache baked_objects;

  DisplayPriorityList displayList;  // everything that the lobby shows

  // A tap is meant for what its finger saw. Whoever shows something at once, or takes it away, says so, and
  // for a moment after the next frame has begun nothing in the list takes a press. A finger that goes on
  // tapping in one place waits anew, but not on what only closes a view.
  void pauseTaps();
  void pauseRepeatedTaps();  // only those in the last one's place: he may know his way
  bool ignoresTap(runtime::Point place) const;
  bool ignoresClick() const { return ignoresClick_; }  // the one that is being heard

  // Plays the sound of a click and calls the handler, or only refuses with a sound: a disabled button, a
  // symbol that isn't in button mode. Without an object it is a hard click.
  void ClickHandlerShim(const runtime::DisplayObject* clicked, const std::function<void()>& handler);

  // Looks, from assets/gui/, assets/cards/ and assets/layouts/
  runtime::TexturePtr picture(const std::string& name);                  // none for an unknown name
  std::vector<runtime::TexturePtr> pictures(const std::string& prefix);  // of a clip, in name order
  void forgetUnusedPictures();                                           // whose views have ended
  std::vector<runtime::TexturePtr> loadedPictures() const;
  long loadedPixels() const;  // of all of them
  runtime::FontPtr font;
  const Looks looks;
  Layouts layouts;

 private:
  std::map<std::string, runtime::TexturePtr> pictures_;
  void filterPointer(runtime::PointerEvent& event);
  void beginPauses();
  bool isRepeated(runtime::Point place) const;

  double tapsIgnoredUntil_ = 0, repeatedTapsIgnoredUntil_ = 0;  // milliseconds
  int framesUntilVisible_ = 0;                                  // what has just been shown or taken away
  bool ignoresClick_ = false;                                   // the press whose tap may follow
  std::optional<runtime::Point> lastTap_, repeatedTap_;         // the second one as it was at the pause
  runtime::Listener taps_, frames_;
};

}  // namespace gui
