// Prints all data of a session, so that every part of its login record is read.
#pragma once

#include <ostream>

#include "lobby/data/game_session.h"

void report(lobby::GameSession& session, std::ostream& out);
