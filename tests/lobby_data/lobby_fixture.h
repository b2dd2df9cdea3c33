// The game server's data file, and a lobby into which its sample players can log in.
#pragma once

#include <gmock/gmock.h>

#include <nlohmann/json.hpp>

#include "core/game_clock.h"
#include "core/language.h"
#include "lobby/data/game_session.h"
#include "lobby/data/login_data.h"
#include "lobby/data/user.h"
#include "lobby/rules/all_items_database.h"
#include "lobby/rules/server_variables.h"
#include "runtime/file.h"
#include "runtime/log.h"
#include "server/login_record.h"
#include "tests/folders.h"

namespace lobby {

using runtime::Record;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

inline const Record& serverFile() {
  static const Record file =
      runtime::parse(runtime::readFile(applicationFolder() / "assets/data/server.json"));
  return file;
}

inline std::shared_ptr<const bridge::CardDatabase> cardDatabase() {
  static const auto cards = bridge::loadCardDatabase(applicationFolder() / "assets/data/cards.json");
  return cards;
}

// Records what players earn.
struct HeardNews : PlayerNews {
  void onEarned(const std::string& resource, std::uint32_t amount) override {
    heard.push_back(resource + " " + std::to_string(amount));
  }
  void onRatingChanged(std::uint32_t rating, std::uint32_t league) override {
    heard.push_back("rating " + std::to_string(rating) + " in " + std::to_string(league));
  }
  void onLeagueEntered(std::uint32_t league) override { heard.push_back("league " + std::to_string(league)); }

  std::vector<std::string> heard;
};

// One lobby: its own clock, language and catalogue, and the session of its last login.
struct Lobby {
  explicit Lobby(core::Language::Index index = core::Language::english) : language(index) {
    device.startedAt = 1.8e12;
  }

  Record record(const char* player, bool packed = false) const {
    return server::loginRecord(serverFile(), server::modelPlayer(serverFile(), player),
                               std::string("se@") + player, device.unixTime(),
                               packed ? server::packedConfig(serverFile()) : "");
  }
  GameSession& login(const Record& bootstrap) {
    auto next = std::make_shared<GameSession>(clock, language, items, news, log, device);
    next->init(bootstrap);
    session = next;
    clock.setGametime(session->login->login_time);
    return *session;
  }
  GameSession& login(const char* player) { return login(record(player)); }
  std::string faultsOf(const Record& bootstrap) {
    try {
      login(bootstrap);
    } catch (const std::exception& error) {
      return error.what();
    }
    return "";
  }

  core::GameClock clock;
  runtime::ManualClock device;
  const core::Language language;
  AllItemsDatabase items{cardDatabase()};
  HeardNews news;
  runtime::Log log;
  std::shared_ptr<GameSession> session;
};

// Damages the values of a record, one at a time, and calls `tryOut` after each change. Each value is replaced
// by one of another kind, and strings are also truncated. Every run of the test continues with other values,
// so --gtest_repeat=11 tries them all.
inline void damage(Record& value, const std::function<void()>& tryOut) {
  static const Record others[] = {nullptr,          -1,     1e300, "",  "x;1,2\n=+:", Record::array(),
                                  Record::object(), {1, 2}, true,  4e9, "3000000000"};
  static std::size_t next = 0;
  if (value.is_structured()) {
    for (Record& inner : value) damage(inner, tryOut);
  }
  Record original = value;
  value = others[next++ % std::size(others)];
  tryOut();
  if (original.is_string()) {
    const std::string& text = original.get_ref<const std::string&>();
    value = text.substr(0, text.size() / 2);
    tryOut();
  }
  value = std::move(original);
}

}  // namespace lobby
