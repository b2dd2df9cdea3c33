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
    urgent,   // shown even if the bar has no room for all: a reward, or an event of a few days
    hidden,   // keeps its place
    finished  // gone until the next login
  };

  virtual ~LobbyNotification() = default;
  virtual const std::string& id() const = 0;  // says what a click does
  virtual State evalState(User& user) = 0;    // asked in each frame; also renews what the icon tells
  // Made once to fit the box, and the same one ever after
  virtual std::shared_ptr<runtime::DisplayObject> getIcon(unsigned width, unsigned height) = 0;
};

}  // namespace lobby
