// Writes down what a session knows, so that nothing of a login stays unread.
#pragma once

#include <ostream>

#include "lobby/data/game_session.h"

void report(lobby::GameSession& session, std::ostream& out);
