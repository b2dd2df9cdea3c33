// The lobby's views: dialogs above the top panel above the screens. Lays them out for the display and handles
// their clicks.
#pragma once

#include <array>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "gui/display_object_stack_controller.h"
#include "gui/symbol.h"
#include "lobby/frame/display_layout.h"
#include "runtime/signal.h"

namespace gui {
class DeveloperConsole;
}

namespace lobby {

class BackKey;
class Client;
class DialogQueue;
class Jukebox;
class Screen;

class Frame {
 public:
  using Callback = std::function<void()>;
  using Stack = gui::DisplayObjectStackController;

  static constexpr const char* background = "asset_morvane_background_jpg";  // picture behind all screens

  explicit Frame(Client& client);
  ~Frame();
  void initGUI();  // called after the first login, and again if building the rest of the lobby has failed
  void update();   // called once a frame

  // Callbacks for a screen or a dialog, used from its opening until it closes:
  //   frame.showScreen(screen, {.fill = [this] { fillup(); }, .onClosed = {on_close}});
  // `fill` is called each time the view becomes the top one, and after the player's data have been updated
  // from the server. So it must not send requests, must keep what the player has typed or chosen, and has to
  // close the view if there is nothing left to offer.
  using ViewCallbacks = Stack::ViewCallbacks;
  void refill();  // fills the top views again, as soon as no battle or transition is running

  // Dialogs. Opening and closing is queued, so that each transition ends before the next one begins. A dialog
  // that is closed while another one covers it disappears when it comes to the top again.
  enum Transition { animated, instantly };
  void showModalDialog(gui::Symbol& dialog, ViewCallbacks callbacks = {}, Transition transition = animated);
  void closeModalDialog(gui::Symbol& dialog, Callback on_close = {}, Transition transition = animated);
  void waitModalDialogInterstateFinish(Callback on_ready);
  // Calls `show`, which has to fill and show the dialog. If the dialog is already in use, waits until it has
  // been closed, so that messages don't replace each other.
  void showInTurn(gui::Symbol& dialog, Callback show);
  bool isIdle() const;               // true without a battle, dialog, transition or pending request
  gui::Symbol* modalDialog() const;  // the top dialog, or null
  // Whether a dialog or a screen is open, on top or covered. The second overload finds a screen by the name
  // of its layout.
  bool isOpen(const gui::Symbol& view) const;
  bool isOpen(std::string_view screen) const;

  // Screens. There is one instance of each. `fill` may also set the click handlers, except for BACK, which
  // calls leaveScreen. Opening the screen that is already on top replaces its callbacks, except for those
  // that wait until it closes. The lowest screen, the kingdom, is never closed.
  void showScreen(Screen& screen, ViewCallbacks callbacks);
  void leaveScreen(Callback on_closed = {});  // closes the top screen after its `beforeClose` step
  void closeScreen(Screen& screen, Callback on_closed = {});  // at once, even if other screens cover it
  // Closes all screens above this one, from the top, each as its BACK button does. Their `on_closed`
  // callbacks are cancelled. A screen that can't be saved stays open, and so do those below it.
  void closeScreensAbove(Screen& screen, Callback on_closed = {});
  // Closes all but the lowest screen, without their `beforeClose` steps, when the session ends.
  void forceCloseScreens();
  // Returns one callback that calls all `on_closed` callbacks of this screen. It is for a screen that
  // replaces this one; closing this one no longer calls them.
  runtime::Done takeCloseCallback(const Screen& screen);
  Screen* screen() const;  // the top screen, or null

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

  // To be called before and after a battle, a clan war or a video, since these have sounds of their own.
  void muteLobbyJukebox();
  void unmuteLobbyJukebox();

  // Announcements for lessons: what has just happened, and which control the player needs next. They are sent
  // even if no lesson is running.
  //   frame.announce("the notice is open", box.btn_close);
  using Moments = runtime::Signal<std::string_view, runtime::DisplayObject&>;
  Moments moments;
  void announce(std::string_view what, runtime::DisplayObject& control);
  std::string tutorial;  // the current lesson's stage ("tut_fd"), or ""
  bool tutorialRuns() const { return !tutorial.empty(); }

  // True while the player waits for the server's answer, or reads that there is none. The back key is ignored
  // then.
  bool player_waits = false;

 private:
  void createStacks();
  bool defersRefill() const;
  Stack::Clicks takeClicksSetInAdvance(const gui::Symbol& view);
  void cancelCloseCallbacks();
  void updatePanelAndBackground();  // shows or hides them, as the top screen needs it
  void recomputeVirtualViewport(int width, int height);

  Client& client_;
  std::unique_ptr<Stack> dialogs_stack_, screen_stack_;
  std::unique_ptr<DialogQueue> dialog_queue_;  // opens and closes the dialogs of their stack
  std::unique_ptr<BackKey> back_key_;          // null on devices without such a key
  bool needs_refill_ = false;
  std::shared_ptr<runtime::DisplayObject> wg_background_;
  Stack::Clicks clicks_set_in_advance_;  // click handlers of views that aren't shown yet
  DisplayLayout layout_;
  std::unique_ptr<Jukebox> lobby_jukebox_;
  std::vector<runtime::Listener> listeners_;
};

}  // namespace lobby
