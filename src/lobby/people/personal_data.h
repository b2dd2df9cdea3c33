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

  // One for each id, in their order; none: the server doesn't know him, and without any list it didn't
  // answer. Only what isn't known yet is asked for.
  using People = std::vector<std::optional<UserPersonalData>>;
  void modalRequestPersonalData(const std::vector<std::string>& qvuids, bool only_names,
                                std::function<void(const std::optional<People>& people)> on_result);

 private:
  Client& client_;
  std::map<std::string, UserPersonalData> personal_data_cache_;
};

}  // namespace lobby
