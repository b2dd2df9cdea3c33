#include "lobby/requests/waiting_view.h"

#include <algorithm>

#include "gui/looks.h"
#include "lobby/client.h"
#include "lobby/dialogs/dialog_process.h"

namespace lobby {

using gui::LAYER, gui::Symbol;

WaitingView::WaitingView(Client& client)
    : client_(client),
      requesting_dialog_(client.frame.modalDialog()),
      box_(client.dialogs.get<Dialog_Process>()),
      input_block_(client.application.stage.blockInput()) {
  client.frame.player_waits = true;
  setDialogTouchable(false);
}

// While the dialog's controls don't react, the pointer isn't shown as a hand above them.
void WaitingView::setDialogTouchable(bool touchable) {
  if (requesting_dialog_) requesting_dialog_->touchableChildren = touchable;
}

void WaitingView::greyOutDialog() {
  if (!requesting_dialog_) return;
  is_dialog_grey_ = true;
  gui::SetDialogAvailabilityDisplayState(client_.gui.looks, *requesting_dialog_, /*available=*/false);
}

bool WaitingView::isBoxShown() const { return client_.gui.displayList.has(box_); }

void WaitingView::showBox() {
  placeBox();
  box_.onShow();
  resize_listener_ = client_.application.stage.resized.add([this] { placeBox(); });
}

// Shows the box in the middle of the stage. Called again after the window was resized.
void WaitingView::placeBox() {
  if (isBoxShown()) client_.gui.displayList.remove(box_);
  // Like other dialogs, it takes up at most 85% of the stage's width.
  const double scale_for_width = 0.85 * client_.application.stage.stageWidth() / box_.bounds().width;
  box_.rescale(std::min(client_.frame.dialogScale(), scale_for_width));
  client_.gui.displayList.insertCentered(box_, LAYER::GUI_MODAL_DIALOG + 1);
}

void WaitingView::showFailure(bool refused, std::function<void()> on_closed) {
  input_block_.reset();       // `blockOtherViews` replaces it
  setDialogTouchable(false);  // again, since a transition of the dialog may have changed it

  box_.onFailure(refused);
  darkenViews();
  placeBox();  // in a layer above the shade
  blockOtherViews();
  const auto on_resize = [this] {
    client_.gui.displayList.remove(*shade_);
    darkenViews();
    placeBox();
  };
  resize_listener_ = client_.application.stage.resized.add(on_resize);

  client_.gui.sounds.Play("window_flyout");
  client_.gui.taps.pause();
  const auto on_pointer = [this, on_closed = std::move(on_closed)](const runtime::PointerEvent& event) {
    if (event.kind != runtime::PointerEvent::tap) return;
    removeNotice();
    on_closed();
  };
  close_listener_ = box_.btn_close.pointer().add(on_pointer);
}

// Called when the player closes the notice. The box itself is removed by `close`.
void WaitingView::removeNotice() {
  client_.gui.sounds.Play("gui_click_close");
  pointer_filter_.remove();
  client_.gui.displayList.remove(*shade_);
}

// Covers everything below the notice.
void WaitingView::darkenViews() {
  const runtime::Stage& stage = client_.application.stage;
  const double width = stage.stageWidth();
  const double height = stage.stageHeight();
  shade_ = std::make_shared<runtime::Shape>();
  shade_->rectangle({0, 0, width, height}, /*color=*/0x8A8A8A);
  shade_->blendMode = runtime::BlendMode::multiply;  // makes the views about half as bright
  client_.gui.displayList.insert(*shade_, LAYER::GUI_MODAL_DIALOG - 1);
}

// While the notice is open, the player can only use it, a dialog that was opened after the request, and
// alerts of the device, which aren't among the lobby's views.
void WaitingView::blockOtherViews() {
  const auto stop_if_blocked = [this](runtime::PointerEvent& event) {
    if (!event.target || !isBlocked(*event.target)) return;
    event.stop();
  };
  pointer_filter_ = client_.application.stage.pointerFilter.add(stop_if_blocked);
}

// Whether the player can't use this object while the notice is open.
bool WaitingView::isBlocked(const runtime::DisplayObject& object) const {
  const runtime::Container& lobby_views = client_.gui.displayList.container();
  if (!lobby_views.contains(object)) return false;
  if (box_.contains(object)) return false;

  const Symbol* top_dialog = client_.frame.modalDialog();
  const bool was_opened_later = top_dialog && top_dialog != requesting_dialog_;
  const bool is_in_later_dialog = was_opened_later && top_dialog->contains(object);
  return !is_in_later_dialog;
}

void WaitingView::close() {
  close_listener_.remove();
  resize_listener_.remove();
  input_block_.reset();
  if (is_dialog_grey_) {
    is_dialog_grey_ = false;
    gui::SetDialogAvailabilityDisplayState(client_.gui.looks, *requesting_dialog_, /*available=*/true);
  }
  setDialogTouchable(true);
  if (isBoxShown()) {
    client_.gui.displayList.remove(box_);
    client_.gui.taps.pause();  // for a moment, since the next tap may still be meant for the box
  }
  client_.frame.player_waits = false;
}

}  // namespace lobby
