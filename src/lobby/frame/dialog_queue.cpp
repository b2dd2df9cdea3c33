#include "lobby/frame/dialog_queue.h"

#include <algorithm>

#include "runtime/lists.h"

namespace lobby {

using gui::Symbol;

void DialogQueue::enqueue(Callback change) {
  changes_.push_back(std::move(change));
  run();
}

// What a dialog's `fill` requests is done after `fill` has returned.
void DialogQueue::run() {
  while (!dialogs_.inTransition() && !dialogs_.isFilling()) {
    bool has_changed = closeUncovered();
    if (!has_changed) has_changed = runNext();
    if (!has_changed) has_changed = showNextMessage();
    if (!has_changed) return;
  }
}

// Closes the top dialog if this was requested while another one covered it. Returns false if it wasn't.
bool DialogQueue::closeUncovered() {
  const Stack::Element* top = dialogs_.objectOnTop();
  const auto is_of_top_dialog = [top](const Closing& closing) { return closing.dialog == top; };
  const auto found = std::ranges::find_if(postponed_closings_, is_of_top_dialog);
  if (found == postponed_closings_.end()) return false;

  const Closing closing = *found;
  postponed_closings_.erase(found);
  closeOrPostpone(closing);
  return true;
}

// Returns false if no change is queued.
bool DialogQueue::runNext() {
  if (changes_.empty()) return false;
  const Callback change = runtime::takeFirst(changes_);
  change();
  return true;
}

// Opening

void DialogQueue::open(Symbol& dialog, Stack::ViewCallbacks callbacks, double timescale) {
  enqueue([this, &dialog, callbacks = std::move(callbacks), timescale] {
    const bool is_on_top = dialogs_.objectOnTop() == &dialog;
    const bool is_covered = !is_on_top && dialogs_.hasObject(dialog);
    if (is_covered) return;
    if (is_on_top) {
      dialogs_.replace(callbacks);
    } else {
      dialogs_.show(dialog, callbacks, timescale);
    }
  });
}

void DialogQueue::showInTurn(Symbol& dialog, Callback show) {
  const auto message_dialog = message_dialogs_.find(&dialog);
  const bool has_shown_message = message_dialog != message_dialogs_.end();
  if (has_shown_message && mayBeOpen(dialog)) {
    message_dialog->second.push_back(std::move(show));  // for `showNextMessage`
  } else {
    message_dialogs_.try_emplace(&dialog);  // first, because `show` may request the next message
    show();
  }
}

// Whether the dialog is open or may be about to open. Any queued change could be the one that opens it; if
// none does, the next message only waits until they have been carried out.
bool DialogQueue::mayBeOpen(const Symbol& dialog) const {
  return dialogs_.hasObject(dialog) || dialogs_.inTransition() || !changes_.empty();
}

// Looks for a dialog that has been closed, and shows the first message that has waited for it. Returns false
// if there is no such dialog.
bool DialogQueue::showNextMessage() {
  const auto is_closed = [this](const auto& entry) {
    const Symbol* dialog = entry.first;
    return !dialogs_.hasObject(*dialog);
  };
  const auto closed = std::ranges::find_if(message_dialogs_, is_closed);
  if (closed == message_dialogs_.end()) return false;

  Symbol& dialog = *closed->first;
  const std::deque<Callback> messages = closed->second;
  message_dialogs_.erase(closed);
  // The first one uses the dialog again, so the others continue to wait.
  for (const Callback& show : messages) showInTurn(dialog, show);
  return true;
}

// Closing

void DialogQueue::close(Symbol& dialog, Callback on_close, double timescale) {
  const Closing closing{&dialog, std::move(on_close), timescale};
  enqueue([this, closing] { closeOrPostpone(closing); });
}

void DialogQueue::closeOrPostpone(Closing closing) {
  const bool is_on_top = dialogs_.objectOnTop() == closing.dialog;
  const bool is_covered = !is_on_top && dialogs_.hasObject(*closing.dialog);
  if (is_on_top) {
    dialogs_.hide(std::move(closing.on_close), closing.timescale);
  } else if (is_covered) {
    postpone(std::move(closing));
  } else if (closing.on_close) {
    closing.on_close();
  }
}

// Lets `closeUncovered` close the dialog once it is on top again.
void DialogQueue::postpone(Closing closing) {
  const auto earlier = std::ranges::find(postponed_closings_, closing.dialog, &Closing::dialog);
  const bool is_postponed_already = earlier != postponed_closings_.end();
  if (!is_postponed_already) {
    postponed_closings_.push_back(std::move(closing));
    return;
  }
  // The dialog only closes once, and then calls the callbacks of both requests.
  if (!closing.on_close) return;
  earlier->on_close = [first = earlier->on_close, second = closing.on_close] {
    if (first) first();
    second();
  };
}

}  // namespace lobby
