// The requests of clients: each has a name, and a function that answers it.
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
  const runtime::Record& number() const { return (*this)["__once"]; }  // the same if the client repeats it
  // A player's full id. If the client omits the platform, it is that of the sender.
  std::string idOf(const runtime::Record& uid) const;
  const runtime::Record& operator[](const char* name) const { return runtime::member(data, name); }
  std::uint32_t amount(const char* name, std::uint32_t most) const;  // 0 to `most`, whatever the client sends
};

// Returns the fields of the answer. If it throws, the request is rejected and nothing has changed.
using Operation = runtime::Record (*)(const Request& request);

// What happens if a client repeats a request because its answer got lost
enum class OnRepeat {
  sendFirstAnswer,  // the operation doesn't run again
  runAgain,         // for operations that are harmless and cost nothing
};

// Each area of the lobby has a source file for its operations, with their table at the end.
struct OperationRow {
  const char* name;
  Operation run;
  OnRepeat onRepeat = OnRepeat::sendFirstAnswer;
  // Called if the operation has run, but its answer got lost. Gives back what the player has lost by that.
  void (*compensate)(Game& game, Player& player, const std::string& number) = nullptr;
};
extern const std::span<const OperationRow> clientOperations, peopleOperations, cardOperations,
    kingdomOperations, mineOperations, chestOperations, eventOperations, giftOperations, lessonOperations,
    clanOperations, battleOperations, dungeonOperations, raidOperations, shopOperations, worldMapOperations,
    mailOperations, adminOperations;

// Returns the operation with the name of a request, or null if it is unknown. For requests such as
// "misc.commands", the name contains the command: "misc: practice_reward".
const OperationRow* findOperation(const std::string& name);

}  // namespace server
