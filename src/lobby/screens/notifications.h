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

// The player could build his first mine, but hasn't had the lesson about it.
bool needsGoldMineLesson(const GameSession& session);

// All notifications, in the order in which the bar shows those that are due. Make new ones for each session.
// `lesson` is the lesson that runs, "" for none.
std::vector<std::shared_ptr<LobbyNotification>> lobbyNotifications(
    gui::Gui& gui, const std::shared_ptr<GameSession>& session, bool with_lottery, const std::string& lesson);

}  // namespace lobby
