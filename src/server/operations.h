// What clients may ask of the server: one table, and a function for each row.
#pragma once

#include <string>

#include "server/game.h"

namespace server {

struct Request {
  Game& game;
  const std::string& sender;
  const runtime::Record& data;

  Player& player() const { return game.player(sender); }
  const runtime::Record& operator[](const char* name) const { return runtime::member(data, name); }
};

// Gives the answer's own fields. What it throws is a refusal, and nothing has changed then.
using Operation = runtime::Record (*)(const Request& request);

// By the request's name; in the families "….commands" the command follows: "misc: practice_reward". None for
// an unknown one.
Operation findOperation(const std::string& name);

// Each group in a file of its own: raids, the world map
runtime::Record searchRaid(const Request& request);
runtime::Record beginRaid(const Request& request);
runtime::Record endRaid(const Request& request);
runtime::Record renewRaids(const Request& request);
runtime::Record loadWorldMap(const Request& request);
runtime::Record resetWorldMap(const Request& request);
runtime::Record commitWorldMap(const Request& request);
runtime::Record consumeEncounter(const Request& request);
runtime::Record consumeRessurectedBoss(const Request& request);

}  // namespace server
