#include "battle/replay_data.h"

#include <ctime>
#include <nlohmann/json.hpp>
#include <stdexcept>

#include "battle/checked_reader.h"
#include "battle/game.h"
#include "runtime/prng.h"
#include "runtime/text.h"

namespace battle {

namespace {

using runtime::Record;

const CheckedReader reader("replay_content");

const Record& needed(const Record& record, std::string_view key) {
  const Record& value = runtime::member(record, key);
  if (value.is_null()) reader.fail(std::string(key), "missing");
  return value;
}

std::string textOf(const Record& record, const std::string& key) {
  const Record& value = needed(record, key);
  if (!value.is_string()) reader.fail(key, "no text");
  return value.get<std::string>();
}

// Reads the upgrades of a player's cards, such as {"units": {"c_red_pirate": [1, 0, 2, 0]}, "spells":
// {"d_red_flame": 3}}. A unit has one for each corner, any other card has only one.
bridge::Grinds readUpgrades(const Record& record) {
  constexpr const char* sections[] = {"units", "spells", "special", "weapons"};
  bridge::Grinds grinds;
  for (std::size_t kind = 0; kind < grinds.size(); ++kind) {
    for (const auto& [card, levels] : runtime::member(record, sections[kind]).items()) {
      bridge::Corners& corners = grinds[kind][card];
      if (!levels.is_array()) {
        corners[0] = reader.integer(card, levels, 0, mostUpgrade);
        continue;
      }
      for (std::size_t i = 0; i < corners.size() && i < levels.size(); ++i) {
        corners[i] = reader.integer(card, levels[i], 0, mostUpgrade);
      }
    }
  }
  return grinds;
}

constexpr int mostRating = 1'000'000;

std::string dateOf(const Record& creation) {
  const auto seconds = static_cast<std::time_t>(runtime::toNumber(creation) / 1000);
  std::tm date{};
  localtime_r(&seconds, &date);
  return std::to_string(date.tm_mday) + "." + std::to_string(date.tm_mon + 1) + "." +
         std::to_string(date.tm_year + 1900) + " " + std::to_string(date.tm_hour) + ":" +
         std::to_string(date.tm_min);
}

}  // namespace

void ReplayData::Init(runtime::RecordPtr record) {
  if (!record) throw std::runtime_error("the session has no replay record");
  content = std::move(record);
  for (std::size_t side = 0; side < players.size(); ++side) ReadPlayer(side);
  timeData = dateOf(runtime::member(*content, "creation"));
  seed = runtime::toUnsigned(needed(*content, "initial_seed"));
  map = textOf(*content, "map");
  firstTurn = reader.integer("first_turn", needed(*content, "first_turn"), 0, 1);
  result = textOf(*content, "result");
  ReadLog(textOf(*content, "log"));
  game_.prng = std::make_unique<runtime::PRNG>(seed);
}

void ReplayData::ReadPlayer(std::size_t side) {
  // "gamestart" contains a pair of values for each key, such as {"hp": [20, 15], ...}.
  const Record& start = needed(*content, "gamestart");
  const auto atStart = [&](const char* key) -> const Record& {
    static const Record missing;
    const Record& pair = needed(start, key);
    return pair.is_array() && side < pair.size() ? pair[side] : missing;
  };
  Player& player = players[side];
  player.name = reader.text("nm", atStart("nm"));
  player.hp = reader.integer("hp", atStart("hp"), 0, mostHealth);
  player.rating = reader.integer("r", atStart("r"), -mostRating, mostRating);

  const std::string prefix = side == 0 ? "p1_init_" : "p2_init_";
  player.hand = runtime::split(textOf(*content, prefix + "hand"), ",");
  player.skills = runtime::split(textOf(*content, prefix + "skills"), ";");
  player.grinds = readUpgrades(runtime::member(*content, prefix + "grinds"));
  player.drawn.clear();  // filled by ReadLog
  if (!player.avatar) player.avatar = side == 0 ? game_.session.my_avatar : game_.session.enemy_avatar;
}

// Moves are separated by ";", their fields by ",": turn, player, event, card, its place in the hand, then the
// cell of a placed card, then the card that was drawn.
void ReplayData::ReadLog(const std::string& text) {
  log.clear();
  for (const std::string& entry : runtime::split(text, ";")) {
    const auto fields = runtime::split(entry, ",");
    if (fields.size() < 2) continue;
    std::size_t index = 0;
    const auto readText = [&] { return index < fields.size() ? fields[index++] : std::string(); };
    const auto readNumber = [&] { return runtime::toInteger(std::string_view(readText())); };

    Move move;
    move.turn = readNumber();
    move.player = readNumber() == 0 ? 0 : 1;
    move.event = readText();
    if (move.event == "turn" || move.event == "pass") {
      move.cardID = readText();
      move.cardIndex = readNumber();
      if (move.event == "turn") move.cellID = readNumber();
      move.fetchedCardID = readText();
      if (!move.fetchedCardID.empty()) players[move.player].drawn.push_back(move.fetchedCardID);
    }
    log.push_back(std::move(move));
  }
}

void ReplayData::Clear(bool restarting) {
  for (Player& player : players) {
    const runtime::PicturePtr avatar = restarting ? player.avatar : nullptr;
    player = {};
    player.avatar = avatar;
  }
  log.clear();
}

}  // namespace battle
