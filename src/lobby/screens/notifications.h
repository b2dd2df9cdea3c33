// What may want the player's attention on the home screen: events, today's quests, his first duel.
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "lobby/screens/lobby_notification.h"

namespace gui {
class Gui;
class Symbol;
}  // namespace gui

namespace lobby {

class GameSession;

// He could build his first mine, and hasn't learned it.
bool needsGoldMineLesson(const GameSession& session);

// In the order of the bar; `lesson` is the one that runs, if any. They belong to this session; who makes new
// ones forgets the old.
std::vector<std::shared_ptr<LobbyNotification>> lobbyNotifications(
    gui::Gui& gui, const std::shared_ptr<GameSession>& session, bool with_lottery, const std::string& lesson);

}  // namespace lobby
