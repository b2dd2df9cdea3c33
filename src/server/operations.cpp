#include "server/operations.h"

#include <algorithm>
#include <map>

namespace server {

std::string Request::idOf(const runtime::Record& uid) const {
  const std::string id = runtime::toText(uid);
  return id.find('@') == std::string::npos ? sender.substr(0, sender.find('@') + 1) + id : id;
}

std::uint32_t Request::amount(const char* name, std::uint32_t most) const {
  const double value = runtime::toNumber((*this)[name]);
  return value > 0 ? static_cast<std::uint32_t>(std::min<double>(value, most)) : 0;  // 0 for all other values
}

static std::map<std::string_view, const OperationRow*> joined() {
  std::map<std::string_view, const OperationRow*> all;
  for (const auto& area : {peopleOperations, cardOperations, kingdomOperations, eventOperations,
                           lessonOperations, clanOperations, battleOperations, raidOperations, shopOperations,
                           worldMapOperations, mailOperations, adminOperations}) {
    for (const OperationRow& row : area) all[row.name] = &row;
  }
  return all;
}

const OperationRow* findOperation(const std::string& name) {
  static constexpr OperationRow duel{"duel: ", [](const Request& request) {
                                       return request.game.duels.command(request.sender, request.data);
                                     }};
  if (name.starts_with(duel.name)) return &duel;
  static const std::map<std::string_view, const OperationRow*> operations = joined();
  const auto found = operations.find(name);
  return found == operations.end() ? nullptr : found->second;
}

}  // namespace server
