// The frame in which all of the lobby hangs: dialogs over the panel over the screens, how they follow the
// display, and what a press does.
#pragma once

#include <array>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <string_view>

#include "gui/display_object_stack_controller.h"
#include "gui/symbol.h"
#include "runtime/signal.h"

namespace gui {
class DeveloperConsole;
}

namespace lobby {

class Client;
class Jukebox;
class Screen;

class Frame {
 public:
  using Callback = std::function<void()>;

  explicit Frame(Client& client);
  ~Frame();
  void initGUI();  // once, after the first login
  void update();   // once a frame

  // Dialogs. A change waits until the transition before it has ended; all happen in the order of the calls.
  // A dialog that is closed beneath another one goes when it comes to the top again.
  void showModalDialog(gui::Symbol& dialog, Callback on_open = {}, Callback on_tick = {},
                       bool instantly = false);
  void closeModalDialog(gui::Symbol& dialog, Callback on_close = {}, bool instantly = false);
  void waitModalDialogInterstateFinish(Callback on_ready);
  gui::Symbol* modalDialog() const;  // on top, or none
  // Dialog or screen, on top or covered; a screen also by the name of its layout
  bool isOpen(const gui::Symbol& view) const;
  bool isOpen(std::string_view screen) const;

  // Screens. The lowest one is never closed.
  void showScreen(Screen& screen, Callback on_open = {}, Callback on_tick = {});
  void closeScreen(Callback on_close = {});
  Screen* screen() const;  // on top, or none

  // What a press of this control does, until the view that holds it is hidden: said anew before each showing.
  void onClick(runtime::DisplayObject& control, Callback handler);

  // The display
  void layoutGUI(int width, int height);
  bool isTablet() const;
  double dialogScale() const;
  std::array<unsigned, 4> safe_area_insets{};  // left, top, right, bottom, in pixels of the stage
  enum class Quality { best, high, medium } quality = Quality::best;  // larger stages get the coarser one
  void turnFullscreenOn();
  std::shared_ptr<runtime::DisplayObject> wg_background;  // whoever hides it shows it again
  std::shared_ptr<gui::DeveloperConsole> dev_console;     // none: he is no developer, or on a phone

  // The lobby's music, while others play theirs
  void muteLobbyJukebox();
  void unmuteLobbyJukebox();

  // For lessons: what has just happened, and the control that comes next. Nobody needs to listen.
  //   frame.moment("the notice is open", box.btn_close);
  using Moments = runtime::Signal<std::string_view, runtime::DisplayObject&>;
  Moments moments;
  void moment(std::string_view what, runtime::DisplayObject& control);
  std::string tutorial;  // the stage that runs ("tut_fd"); "": none
  bool tutorialRuns() const { return !tutorial.empty(); }

  bool locked = false;  // the back key does nothing: an answer or its failure notice is awaited

 private:
  using Stack = gui::DisplayObjectStackController;
  using Clicks = std::map<runtime::DisplayObject*, Callback>;
  struct Close {
    gui::Symbol* dialog;
    Callback on_close;
    bool instantly;
  };
  void change(Callback change);
  void goOn();
  void hide(Close close);
  Clicks takeClicks(const gui::Symbol& view);
  Stack::ClickHandlers handlersOf(Clicks clicks);
  void recomputeVirtualViewport(int width, int height);
  void layoutScreen(Screen& screen);
  void layoutTopPanel();
  void pressBack();

  Client& client_;
  std::unique_ptr<Stack> dialogs_stack_, screen_stack_;
  std::deque<Callback> changes_;  // of dialogs, until their turn comes
  std::vector<Close> covered_;    // to be closed once they are on top
  Clicks collected_;              // for views that will be shown
  runtime::Rectangle virtual_viewport_, safe_area_;
  std::unique_ptr<Jukebox> lobby_jukebox_;
  std::vector<runtime::Listener> listeners_;
};

}  // namespace lobby
