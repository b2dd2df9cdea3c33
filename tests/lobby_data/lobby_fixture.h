// The game server's file, and what a lobby needs to make players of it.
#pragma once

#include <gmock/gmock.h>

#include <fstream>
#include <nlohmann/json.hpp>

#include "core/game_clock.h"
#include "core/language.h"
#include "lobby/data/all_items_database.h"
#include "lobby/data/game_session.h"
#include "lobby/data/server_variables.h"
#include "lobby/data/user.h"
#include "runtime/log.h"

namespace lobby {

using runtime::Record;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

inline const Record& serverFile() {
  static const Record file = Record::parse(std::ifstream(APPLICATION_FOLDER "/assets/data/server.json"));
  return file;
}

inline std::shared_ptr<const bridge::CardDatabase> cardDatabase() {
  static const auto cards = bridge::loadCardDatabase(APPLICATION_FOLDER "/assets/data/cards.json");
  return cards;
}

// Writes down what players earn.
struct HeardNews : PlayerNews {
  void earned(const std::string& resource, std::uint32_t amount) override {
    heard.push_back(resource + " " + std::to_string(amount));
  }
  void rated(std::uint32_t rating, std::uint32_t league) override {
    heard.push_back("rating " + std::to_string(rating) + " in " + std::to_string(league));
  }
  void entered(std::uint32_t league) override { heard.push_back("league " + std::to_string(league)); }

  std::vector<std::string> heard;
};

}  // namespace lobby
