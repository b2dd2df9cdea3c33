// Something that wants the player's attention: an icon in the bar of the lobby screen.
#pragma once

#include <memory>
#include <string>

#include "lobby/data/user.h"
#include "runtime/display_object.h"

namespace lobby {

class LobbyNotification {
 public:
  enum class State {
    shown,
    urgent,   // has priority if the bar is full: a reward, or an event of a few days
    hidden,   // not shown, but may be shown later
    finished  // removed until the next login or update of the session
  };

  virtual ~LobbyNotification() = default;
  virtual const std::string& id() const = 0;  // determines what a click does
  virtual State evalState(User& user) = 0;    // called once a frame; also updates the icon
  // Creates an icon of this size. Later calls return the same icon.
  virtual std::shared_ptr<runtime::DisplayObject> getIcon(unsigned width, unsigned height) = 0;
};

}  // namespace lobby
