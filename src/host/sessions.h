// Creates sessions for battles without the lobby.
#pragma once

#include <string>
#include <vector>

#include "bridge/session.h"
#include "runtime/application.h"
#include "runtime/typeface.h"

namespace host {

// Loads what every session contains: the card database, pictures and sounds. Throws std::runtime_error.
bridge::Session loadFiles(runtime::Application& application,
                          std::shared_ptr<const bridge::CardDatabase> cards = nullptr);

class Sessions {
 public:
  explicit Sessions(runtime::Application& application);

  // The session that the lobby would create for this kind of battle. Throws std::runtime_error if there is no
  // such kind.
  bridge::Session make(const std::string& name = "practice");  // such as "pvp", see bridge::battles
  // Draws the name plates and avatars of both sides. In a replay, the names become those of its players.
  void drawPlayers(bridge::Session& session);

 private:
  runtime::Application& application_;
  bridge::Session sessionTemplate_;
  const runtime::Typeface typeface_;
};

}  // namespace host
