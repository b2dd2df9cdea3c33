// What is the same for every player: prices, cards, rewards.
#pragma once

#include <filesystem>
#include <map>
#include <string>

#include "lobby/rules/all_items_database.h"
#include "lobby/rules/server_variables.h"
#include "runtime/record.h"

namespace server {

class Rules {
 public:
  // Throws std::runtime_error naming what is wrong. `overrides` is a file that contains only values to
  // override in server.json.
  explicit Rules(const std::filesystem::path& assets, const std::filesystem::path& overrides = {});

  const std::filesystem::path assets;
  const runtime::RecordPtr file;   // server.json with the values of `overrides`
  const std::string packedConfig;  // as sent to clients
  const lobby::ServerVariables variables;
  const lobby::AllItemsDatabase items;
  const std::map<std::string, int> maps;  // number of cells of each battle map

  // A value of the file, by a path such as `rules.duel.coins`; throws if there is none
  const runtime::Record& value(const std::string& path) const;
  std::uint32_t number(const std::string& path) const;
};

}  // namespace server
