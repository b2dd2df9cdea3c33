#include "lobby/screens/lobby_notification.h"

namespace lobby {

LobbyNotification::LobbyNotification(gui::Gui& gui, std::weak_ptr<GameSession> session, std::string id,
                                     std::string layout, GetState get_state, UpdateIcon update_icon)
    : gui_(gui),
      session_(std::move(session)),
      id_(std::move(id)),
      layout_(std::move(layout)),
      get_state_(std::move(get_state)),
      update_icon_(std::move(update_icon)) {}

LobbyNotification::State LobbyNotification::evalState() {
  const std::shared_ptr<GameSession> session = session_.lock();
  if (!session) return State::finished;  // a login has replaced the session
  const State state = get_state_(*session);
  const bool has_changing_icon = icon_ && update_icon_;
  if (has_changing_icon && isVisible(state)) update_icon_(*session, *icon_);
  return state;
}

std::shared_ptr<runtime::DisplayObject> LobbyNotification::getIcon(double size) {
  if (icon_) return icon_;
  icon_ = std::make_shared<gui::Symbol>(gui_, layout_);
  constexpr double size_in_layout = 80;  // without the timer below the icon
  icon_->setScale(size / size_in_layout);
  icon_->setClickable(true);
  icon_->touchableChildren = false;
  evalState();  // fills the new icon
  return icon_;
}

}  // namespace lobby
