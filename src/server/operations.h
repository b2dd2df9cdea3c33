// What clients may ask of the server: a name, and a function that answers.
#pragma once

#include <span>
#include <string>

#include "server/game.h"

namespace server {

struct Request {
  Game& game;
  const std::string& sender;
  const runtime::Record& data;

  Player& player() const { return game.player(sender); }
  // Clients may name a player without his platform, which is the sender's then.
  std::string idOf(const runtime::Record& uid) const;
  const runtime::Record& operator[](const char* name) const { return runtime::member(data, name); }
  std::uint32_t amount(const char* name, std::uint32_t most) const;  // whatever the client says
};

// Gives the answer's own fields. What it throws is a refusal, and nothing has changed then.
using Operation = runtime::Record (*)(const Request& request);

// What is asked again, because its answer got lost
enum class Repeated {
  once,  // changes nothing a second time
  anew,  // may be done as often as one likes, and costs nothing
};

// What belongs to an area of the lobby lies in a file of its own, with its table at the end.
struct OperationRow {
  const char* name;
  Operation run;
  Repeated repeated = Repeated::once;
  // It was done, but the player will never know, or has lost what it brought: what he gets back
  void (*compensate)(Player& player, const std::string& number) = nullptr;
};
extern const std::span<const OperationRow> peopleOperations, cardOperations, kingdomOperations,
    eventOperations, lessonOperations, clanOperations, battleOperations, raidOperations, shopOperations,
    worldMapOperations, mailOperations, adminOperations;

// By the request's name; in the families "….commands" the command follows: "misc: practice_reward". None for
// an unknown one.
const OperationRow* findOperation(const std::string& name);

void refillRaids(Player& player);  // all his attempts are back

}  // namespace server
