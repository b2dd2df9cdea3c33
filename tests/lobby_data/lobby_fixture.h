// The game server's data file, and the lobby's data without its views: the session of a player who has logged
// in. There is no connection; tests pass the login record to the lobby themselves.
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
#include "server/model_players.h"
#include "tests/folders.h"

namespace lobby {

using runtime::Record;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

// The settings and sample players of the shipped game server
inline const Record& serverFile() {
  static const Record file =
      runtime::parse(runtime::readFile(applicationFolder() / "assets/data/server.json"));
  return file;
}

inline std::shared_ptr<const bridge::CardDatabase> cardDatabase() {
  static const auto cards = bridge::loadCardDatabase(applicationFolder() / "assets/data/cards.json");
  return cards;
}

// Collects reports of the player's progress, such as "coins 40" for 40 coins that were earned.
struct CollectedNews : PlayerNews {
  void onEarned(const std::string& resource, std::uint32_t amount) override {
    reports.push_back(resource + " " + std::to_string(amount));
  }
  void onRatingChanged(std::uint32_t rating, std::uint32_t league) override {
    reports.push_back("rating " + std::to_string(rating) + " in league " + std::to_string(league));
  }
  void onLeagueEntered(std::uint32_t league) override {
    reports.push_back("league " + std::to_string(league));
  }

  std::vector<std::string> reports;
};

// The parts of a login record, such as "user" and "session", are JSON texts, which may be compressed.
enum class Parts { plain, packed };
inline Record partOf(const Record& loginRecord, const std::string& part) {
  return runtime::parse(loginRecord.at(part).get<std::string>());
}
// Changes values in a part of a plain login record. Other values stay as they are, and null removes a value.
inline void changePart(Record& loginRecord, const std::string& part, const Record& changes) {
  Record content = partOf(loginRecord, part);
  content.merge_patch(changes);
  loginRecord[part] = content.dump();
}

// One lobby: its own clocks, language and catalogue of items, and the session of its last login. The sample
// player "new" has just begun; "rich" has one of everything. A login sets the game clock.
struct Lobby {
  explicit Lobby(core::Language::Index index = core::Language::english) : language(index) {
    deviceClock.startedAt = 1.8e12;
  }

  // What the server sends when this sample player logs in
  Record loginRecord(const char* player, Parts parts = Parts::plain) const {
    const Record& file = serverFile();
    const Record model = server::modelPlayer(file, player);
    const std::string id = std::string("se@") + player;
    const double now = deviceClock.unixTime();
    if (parts == Parts::plain) return server::loginRecord(file, model, id, now);
    return server::packedLoginRecord(file, model, id, now, server::packConfig(file));
  }
  GameSession& logInWith(const Record& loginRecord) {
    auto next = std::make_shared<GameSession>(gameClock, language, items, news, log, deviceClock);
    next->init(loginRecord);
    session = next;
    gameClock.setGametime(session->login->login_time);
    return *session;
  }
  GameSession& logInAs(const char* player) { return logInWith(loginRecord(player)); }
  // Logs in, and returns the error, or "" if the login succeeds.
  std::string errorOfLogin(const Record& loginRecord) {
    try {
      logInWith(loginRecord);
    } catch (const std::exception& error) {
      return error.what();
    }
    return "";
  }

  void disableLog() {
    log.sink = [](const std::string&) {};
  }

  core::GameClock gameClock;  // in seconds
  runtime::ManualClock deviceClock;
  const core::Language language;
  AllItemsDatabase items{cardDatabase()};
  CollectedNews news;
  runtime::Log log;
  std::shared_ptr<GameSession> session;
};

// Damages the values of a record, one at a time, and calls `test` after each change. Each value is replaced
// by one of another kind, and strings are also truncated. Every run of the test continues with other values,
// so --gtest_repeat=11 tries them all.
inline void damageEachValue(Record& value, const std::function<void()>& test) {
  static const Record others[] = {nullptr,          -1,     1e300, "",  "x;1,2\n=+:", Record::array(),
                                  Record::object(), {1, 2}, true,  4e9, "3000000000"};
  static std::size_t next = 0;
  if (value.is_structured()) {
    for (Record& inner : value) damageEachValue(inner, test);
  }
  Record original = value;
  value = others[next++ % std::size(others)];
  test();
  if (original.is_string()) {
    const std::string& text = original.get_ref<const std::string&>();
    value = text.substr(0, text.size() / 2);
    test();
  }
  value = std::move(original);
}

}  // namespace lobby
