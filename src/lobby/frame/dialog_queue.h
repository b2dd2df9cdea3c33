// Opens and closes dialogs in the order in which this was requested. The dialogs are on a stack, which can't
// begin a transition during another one, so changes wait in a queue.
#pragma once

#include <deque>
#include <functional>
#include <map>
#include <vector>

#include "gui/display_object_stack_controller.h"
#include "gui/symbol.h"

namespace lobby {

class DialogQueue {
 public:
  using Callback = std::function<void()>;
  using Stack = gui::DisplayObjectStackController;
  explicit DialogQueue(Stack& dialogs) : dialogs_(dialogs) {}

  // `timescale` is a factor for the duration of the transition. If the dialog is already on top, its
  // callbacks are replaced. If another one covers it, nothing happens, since a dialog can't be open twice.
  void open(gui::Symbol& dialog, Stack::ViewCallbacks callbacks, double timescale);
  // If another dialog covers this one, it disappears when it is on top again. If it isn't open, only
  // `on_close` is called.
  void close(gui::Symbol& dialog, Callback on_close, double timescale);
  void callAfterChanges(Callback callback) { enqueue(std::move(callback)); }
  // Calls `show`, which has to open the dialog. If an earlier message is still using it, first waits until
  // the dialog has been closed.
  void showInTurn(gui::Symbol& dialog, Callback show);

  bool empty() const { return changes_.empty(); }  // whether no change is waiting for a transition
  // Carries out changes until a transition begins or nothing is left to do. Called once a frame, and whenever
  // the dialogs have been filled again.
  void run();

 private:
  struct Closing {
    gui::Symbol* dialog;
    Callback on_close;
    double timescale;
  };
  void enqueue(Callback change);
  bool closeUncovered();
  bool runNext();
  bool showNextMessage();
  bool mayBeOpen(const gui::Symbol& dialog) const;
  void closeOrPostpone(Closing closing);
  void postpone(Closing closing);

  Stack& dialogs_;
  std::deque<Callback> changes_;
  std::vector<Closing> postponed_closings_;  // of covered dialogs, until they are on top
  // Dialogs in which messages take turns, from the first message until `showNextMessage` finds that the
  // dialog has been closed. Each with the messages that wait for that.
  std::map<gui::Symbol*, std::deque<Callback>> message_dialogs_;
};

}  // namespace lobby
