// Names and pictures of players whom the lobby doesn't know otherwise.
#pragma once

#include <functional>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "lobby/rules/player_records.h"

namespace lobby {

class Client;

class PersonalData {
 public:
  explicit PersonalData(Client& client) : client_(client) {}

  using People = std::vector<std::optional<UserPersonalData>>;
  // Calls back with the data of these players, in the same order. An entry isn't set if the server doesn't
  // know the player, and the list isn't set if the server didn't answer. Only players who aren't cached yet
  // are requested.
  void modalRequestPersonalData(const std::vector<std::string>& qvuids, bool only_names,
                                std::function<void(const std::optional<People>& people)> on_result);

 private:
  const UserPersonalData* cachedPerson(const std::string& qvuid, bool only_names) const;
  Client& client_;
  std::map<std::string, UserPersonalData> personal_data_cache_;
};

}  // namespace lobby
