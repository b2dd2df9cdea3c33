// What players see while they wait for the server's answer. At first, only the dialog that has sent the
// request turns grey. Later a box says that they have to wait, and after a failure it becomes a notice that
// they close.
#pragma once

#include <functional>
#include <memory>

#include "gui/symbol.h"
#include "runtime/shape.h"
#include "runtime/signal.h"

namespace lobby {

class Client;
class Dialog_Process;

class WaitingView {
 public:
  explicit WaitingView(Client& client);  // blocks all input until `showFailure` or `close`

  void greyOutDialog();  // the one that has sent the request; does nothing if it was a screen
  void showBox();        // says that the player has to wait
  bool isBoxShown() const;
  // Shows the notice. `refused` is true if the server has rejected the request, otherwise it hasn't answered.
  // `on_closed` is called when the player has closed the notice, and has to call `close`.
  void showFailure(bool refused, std::function<void()> on_closed);
  void close();  // makes the views usable again, as they were before the request

 private:
  void setDialogTouchable(bool touchable);
  void placeBox();
  void darkenViews();
  void blockOtherViews();
  bool isBlocked(const runtime::DisplayObject& object) const;
  void removeNotice();

  Client& client_;
  gui::Symbol* const requesting_dialog_;  // null if a screen has sent the request
  Dialog_Process& box_;
  // Blocks all input as long as it exists, which is until there is an answer or the notice of the failure.
  // Then `pointer_filter_` blocks only the other views, so that the player can close the notice.
  std::shared_ptr<void> input_block_;
  bool is_dialog_grey_ = false;            // whether `requesting_dialog_` is
  std::shared_ptr<runtime::Shape> shade_;  // darkens the views below the notice
  runtime::Listener close_listener_, pointer_filter_, resize_listener_;
};

}  // namespace lobby
