#include "server/operations.h"

#include <algorithm>
#include <map>

namespace server {

std::string Request::idOf(const runtime::Record& uid) const {
  const std::string id = runtime::toText(uid);
  const bool hasPlatform = id.find('@') != std::string::npos;
  if (hasPlatform) return id;
  const std::string platform = sender.substr(0, sender.find('@') + 1);  // such as "fb@"
  return platform + id;
}

std::uint32_t Request::amount(const char* name, std::uint32_t most) const {
  const double sent = runtime::toNumber((*this)[name]);
  const bool isPositive = sent > 0;
  if (!isPositive) return 0;
  return static_cast<std::uint32_t>(std::min<double>(sent, most));
}

// Collects the operations of all areas of the game.
static std::map<std::string_view, const OperationRow*> operationsByName() {
  std::map<std::string_view, const OperationRow*> operations;
  for (const auto& area : {clientOperations, peopleOperations, cardOperations, kingdomOperations,
                           mineOperations, chestOperations, eventOperations, giftOperations, lessonOperations,
                           clanOperations, battleOperations, dungeonOperations, raidOperations,
                           shopOperations, worldMapOperations, mailOperations, adminOperations}) {
    for (const OperationRow& row : area) operations[row.name] = &row;
  }
  return operations;
}

static runtime::Record runDuelCommand(const Request& request) {
  return request.game.duels.command(request.sender, request.data);
}

const OperationRow* findOperation(const std::string& name) {
  // All commands of duels, such as "duel: turn", are one operation, since duels handle them themselves.
  static constexpr OperationRow duelCommands{"duel: ", runDuelCommand};
  if (name.starts_with(duelCommands.name)) return &duelCommands;

  static const std::map<std::string_view, const OperationRow*> operations = operationsByName();
  const auto found = operations.find(name);
  if (found == operations.end()) return nullptr;
  return found->second;
}

}  // namespace server
