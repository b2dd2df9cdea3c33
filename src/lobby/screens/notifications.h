// The notifications of the home screen: events, daily quests, the first duel.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "lobby/screens/lobby_notification.h"

namespace lobby {

class GameSession;

// Returns true if the player can afford the first gold mine, but hasn't had the lesson about it.
bool needsGoldMineLesson(const GameSession& session);

// All notifications, in the order of the bar. Each session needs new ones. `lesson` is the id of the current
// lesson or "", and must exist as long as they do.
std::vector<std::shared_ptr<LobbyNotification>> lobbyNotifications(
    gui::Gui& gui, const std::shared_ptr<GameSession>& session, bool with_lottery, const std::string& lesson);

}  // namespace lobby
