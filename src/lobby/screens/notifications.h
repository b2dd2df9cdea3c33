// The notifications of the home screen: events, daily quests, the first duel.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "lobby/screens/lobby_notification.h"

namespace lobby {

class GameSession;

// Returns true if the player can afford the first gold mine, but hasn't had the lesson about it.
bool needsGoldMineLesson(const GameSession& session);

// All notifications, in the order of the bar. Each session needs new ones. `running_lesson` is called once a
// frame, and returns the id of the current lesson or "".
std::vector<std::shared_ptr<LobbyNotification>> lobbyNotifications(
    gui::Gui& gui, const std::shared_ptr<GameSession>& session, bool with_lottery,
    std::function<std::string()> running_lesson);

}  // namespace lobby
