// The frame in which all of the lobby hangs: dialogs over the panel over the screens, how they follow the
// display, and what a press does.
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
  void initGUI();  // after the first login, and again if what follows fails
  void update();   // once a frame

  // Screens and dialogs alike: what belongs to one showing of it.
  //   frame.showScreen(screen, {.fill = [this] { fillup(); }, .waiting = {on_close}});
  // `fill` runs again whenever the view comes back to the top, and when the server has told anew what the
  // player has. So it asks the server nothing and leaves what he has typed or chosen; and where it has
  // nothing to offer any more, it closes the view.
  using Showing = Stack::Showing;
  void refill();  // what lies on top, as soon as nothing moves there

  // Dialogs. A change waits until the transition before it has ended; all happen in the order of the calls.
  // A dialog that is closed beneath another one goes when it comes to the top again.
  void showModalDialog(gui::Symbol& dialog, Showing showing = {}, bool instantly = false);
  void closeModalDialog(gui::Symbol& dialog, Callback on_close = {}, bool instantly = false);
  void waitModalDialogInterstateFinish(Callback on_ready);
  // For what must be told: `show` fills and shows this dialog, at once or when it has been closed.
  void showInTurn(gui::Symbol& dialog, Callback show);
  bool isIdle() const;  // no battle, no dialog, nothing that comes or goes, and no answer that is awaited
  gui::Symbol* modalDialog() const;  // on top, or none
  // Dialog or screen, on top or covered; a screen also by the name of its layout
  bool isOpen(const gui::Symbol& view) const;
  bool isOpen(std::string_view screen) const;

  // Screens. Each is one object, whoever opens it. Its `fill` may also say what the buttons do. BACK needs no
  // handler: it does what leaveScreen does. Opened while it is on top, a screen takes the place of its old
  // showing, and who waits for that one goes on waiting. The lowest one, the kingdom, is never closed.
  void showScreen(Screen& screen, Showing showing);
  void leaveScreen(Callback then = {});  // the one on top, when it has done what it must before
  void closeScreen(Screen& screen, Callback then = {});  // at once, also beneath others
  // Ends all that lies above this one, from the top, each as with its own BACK. Whoever waits for them is
  // told that it won't happen. One that keeps the player, because it can't be saved, ends the way back, too.
  void backTo(Screen& screen, Callback then = {});
  void endScreens();  // the same without BACK: the session is over
  // For whoever leads the player on from this screen: who waits for its end waits for that instead.
  runtime::Done takeWaiting(const Screen& screen);
  Screen* screen() const;  // on top, or none

  // What a press of this control does, until the view that holds it is hidden: said anew before each showing.
  void onClick(runtime::DisplayObject& control, Callback handler);
  void closeOnClick(runtime::DisplayObject& control, gui::Symbol& dialog, Callback on_close = {});

  // The display
  void layoutGUI(int width, int height);
  bool isTablet() const;
  double dialogScale() const;
  std::array<unsigned, 4> safe_area_insets{};  // left, top, right, bottom, in pixels of the stage
  enum class Quality { best, high, medium } quality = Quality::best;  // larger stages get the coarser one
  void turnFullscreenOn();
  std::shared_ptr<gui::DeveloperConsole> dev_console;  // none: he is no developer, or on a phone

  // The lobby's music, while others play theirs
  void muteLobbyJukebox();
  void unmuteLobbyJukebox();

  // For lessons: what has just happened, and the control that comes next. Nobody needs to listen.
  //   frame.moment("the notice is open", box.btn_close);
  using Moments = runtime::Signal<std::string_view, runtime::DisplayObject&>;
  Moments moments;
  void announce(std::string_view what, runtime::DisplayObject& control);
  std::string tutorial;  // the stage that runs ("tut_fd"); "": none
  bool tutorialRuns() const { return !tutorial.empty(); }

  bool locked = false;  // the back key does nothing: an answer or its failure notice is awaited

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
  void showSurroundings();  // of the screen on top
  void recomputeVirtualViewport(int width, int height);
  void layoutScreen(Screen& screen);
  void layoutTopPanel();
  void onBackKey();

  Client& client_;
  std::unique_ptr<Stack> dialogs_stack_, screen_stack_;
  std::deque<Callback> changes_;                          // of dialogs, until their turn comes
  std::vector<Close> covered_;                            // to be closed once on top, one for each dialog
  std::map<gui::Symbol*, std::deque<Callback>> in_turn_;  // an entry for each dialog that tells something
  bool fills_dialog_ = false;                             // changes wait until it is filled
  bool needs_refill_ = false;                             // the views on top show what was
  double last_back_ = -std::numeric_limits<double>::infinity();  // milliseconds
  std::shared_ptr<runtime::DisplayObject> wg_background_;
  Stack::Clicks collected_;  // for views that will be shown
  runtime::Rectangle virtual_viewport_, safe_area_;
  std::unique_ptr<Jukebox> lobby_jukebox_;
  std::vector<runtime::Listener> listeners_;
};

}  // namespace lobby
