// What is the same for every player: prices, cards, rewards.
#pragma once

#include <filesystem>
#include <string>

#include "core/language.h"
#include "lobby/data/all_items_database.h"
#include "lobby/data/server_variables.h"
#include "runtime/record.h"

namespace server {

class Rules {
  const core::Language language_{
      core::Language::english};  // the catalogue wants one, the server reads no texts

 public:
  explicit Rules(const std::filesystem::path& assets);  // throws std::runtime_error naming what is wrong

  const runtime::RecordPtr file;  // server.json
  const lobby::ServerVariables variables;
  const lobby::AllItemsDatabase items;

  // A value of the file, by names joined with points; throws if there is none
  const runtime::Record& of(const std::string& path) const;
  std::uint32_t number(const std::string& path) const;
};

}  // namespace server
