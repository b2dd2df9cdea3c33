// Something that wants the player's attention, such as an event, a quest or a lesson. It is an icon on the
// home screen.
#pragma once

#include <functional>
#include <memory>
#include <string>

#include "gui/symbol.h"

namespace lobby {

class GameSession;

class LobbyNotification {
 public:
  enum class State {
    shown,
    urgent,   // has priority if there is too little room: a reward, or an event that can be played now
    hidden,   // not shown, but may be shown later
    finished  // removed until the next login or update of the session
  };
  static bool isVisible(State state) { return state == State::shown || state == State::urgent; }

  using GetState = std::function<State(GameSession& session)>;
  using UpdateIcon = std::function<void(GameSession& session, gui::Symbol& icon)>;
  // `id` determines what a click does, `layout` is that of the icon. `update_icon` is called once a frame
  // while the notification is visible; it is empty for icons that never change.
  LobbyNotification(gui::Gui& gui, std::weak_ptr<GameSession> session, std::string id, std::string layout,
                    GetState get_state, UpdateIcon update_icon = {});

  const std::string& id() const { return id_; }
  State evalState();  // once a frame; also updates the icon
  // Returns the icon, which the first call creates in this size.
  std::shared_ptr<runtime::DisplayObject> getIcon(double size);

 private:
  gui::Gui& gui_;
  const std::weak_ptr<GameSession> session_;
  const std::string id_, layout_;
  const GetState get_state_;
  const UpdateIcon update_icon_;
  std::shared_ptr<gui::Symbol> icon_;  // null until it is needed
};

}  // namespace lobby
