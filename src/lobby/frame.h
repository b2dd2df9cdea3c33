// The lobby's views: dialogs above the top panel above the screens. Lays them out for the display and handles
// their clicks.
#pragma once

#include <array>
#include <deque>
#include <functional>
#include <limits>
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
  using Stack = gui::DisplayObjectStackController;

  static constexpr const char* background = "asset_morvane_background_jpg";  // behind all screens

  explicit Frame(Client& client);
  ~Frame();
  void initGUI();  // after the first login, and again if building the rest of the lobby fails
  void update();   // once a frame

  // What belongs to one showing of a screen or a dialog:
  //   frame.showScreen(screen, {.fill = [this] { fillup(); }, .waiting = {on_close}});
  // `fill` is called each time the view becomes the top one, and after the player's data have been updated
  // from the server. So it must not send requests, must keep what the player has typed or chosen, and has to
  // close the view if there is nothing left to offer.
  using Showing = Stack::Showing;
  void refill();  // fills the top views again, as soon as no battle or transition is running

  // Dialogs. Changes are queued: each waits until the transition before it has ended. A dialog that is closed
  // while another one covers it disappears when it comes to the top again.
  void showModalDialog(gui::Symbol& dialog, Showing showing = {}, bool instantly = false);
  void closeModalDialog(gui::Symbol& dialog, Callback on_close = {}, bool instantly = false);
  void waitModalDialogInterstateFinish(Callback on_ready);
  // For messages that mustn't replace each other: calls `show`, which fills and shows the dialog, at once or
  // as soon as the dialog has been closed.
  void showInTurn(gui::Symbol& dialog, Callback show);
  bool isIdle() const;               // no battle, dialog or transition, and no answer is awaited
  gui::Symbol* modalDialog() const;  // the top one, or null
  // Whether a dialog or a screen is open, on top or covered. Screens are also found by the name of their
  // layout.
  bool isOpen(const gui::Symbol& view) const;
  bool isOpen(std::string_view screen) const;

  // Screens. There is one instance of each. `fill` may also set the click handlers, except for BACK, which
  // calls leaveScreen. Opening the screen that is already on top replaces its showing, but keeps the
  // completions that wait for it to close. The lowest screen, the kingdom, is never closed.
  void showScreen(Screen& screen, Showing showing);
  void leaveScreen(Callback then = {});  // closes the top one after its `leave` step, such as saving
  void closeScreen(Screen& screen, Callback then = {});  // at once, even if others cover it
  // Closes all screens above this one, from the top, each as its BACK button does. Completions that wait for
  // them are dropped. A screen that can't be saved stays open, and so do those below it.
  void backTo(Screen& screen, Callback then = {});
  void endScreens();  // for the end of the session: closes all but the lowest, without their `leave` steps
  // For a screen that replaces this one: returns a completion that calls all completions waiting for this
  // screen to close.
  runtime::Done takeWaiting(const Screen& screen);
  Screen* screen() const;  // the top one, or null

  // Sets what a click on this control does until its view is hidden. Must be called again before each
  // showing.
  void onClick(runtime::DisplayObject& control, Callback handler);
  void closeOnClick(runtime::DisplayObject& control, gui::Symbol& dialog, Callback on_close = {});

  // The display
  void layoutGUI(int width, int height);
  bool isTablet() const;
  double dialogScale() const;
  std::array<unsigned, 4> safe_area_insets{};  // left, top, right, bottom, in pixels of the stage
  enum class Quality { best, high, medium } quality = Quality::best;  // lower on larger stages
  void turnFullscreenOn();
  std::shared_ptr<gui::DeveloperConsole> dev_console;  // null on phones, and if the player isn't a developer

  // The lobby's music, muted while a battle, a clan war or a video is heard
  void muteLobbyJukebox();
  void unmuteLobbyJukebox();

  // For lessons: announces what has just happened and which control comes next, whether a lesson is running
  // or not.
  //   frame.announce("the notice is open", box.btn_close);
  using Moments = runtime::Signal<std::string_view, runtime::DisplayObject&>;
  Moments moments;
  void announce(std::string_view what, runtime::DisplayObject& control);
  std::string tutorial;  // the current lesson's stage ("tut_fd"); "": none
  bool tutorialRuns() const { return !tutorial.empty(); }

  // The player is waiting for an answer, or being told that there is none. The back key does nothing then.
  bool locked = false;

 private:
  struct Close {
    gui::Symbol* dialog;
    Callback on_close;
    bool instantly;
  };
  void enqueueChange(Callback change);
  void runChanges();
  bool isBusy() const;
  void hide(Close close);
  Stack::Clicks takeClicks(const gui::Symbol& view);
  void showSurroundings();  // shows or hides the top panel and the background, as the top screen needs them
  void recomputeVirtualViewport(int width, int height);
  void layoutScreen(Screen& screen);
  void layoutTopPanel();
  void onBackKey();

  Client& client_;
  std::unique_ptr<Stack> dialogs_stack_, screen_stack_;
  std::deque<Callback> changes_;  // queued changes of dialogs
  std::vector<Close> covered_;    // dialogs to be closed once they are on top, one entry each
  // Messages that wait for their dialog to be closed. A dialog has an entry while it is in use.
  std::map<gui::Symbol*, std::deque<Callback>> in_turn_;
  bool fills_dialog_ = false;  // a dialog's `fill` is running; changes wait until it returns
  bool needs_refill_ = false;
  double last_back_ = -std::numeric_limits<double>::infinity();  // milliseconds
  std::shared_ptr<runtime::DisplayObject> wg_background_;
  Stack::Clicks collected_;  // click handlers of views that aren't shown yet
  runtime::Rectangle virtual_viewport_, safe_area_;
  std::unique_ptr<Jukebox> lobby_jukebox_;
  std::vector<runtime::Listener> listeners_;
};

}  // namespace lobby
