#include "lobby/replays.h"

#include <fstream>
#include <iterator>
#include <nlohmann/json.hpp>
#include <set>
#include <stdexcept>

#include "bridge/battle_kinds.h"
#include "core/formats.h"
#include "lobby/battles/battle_host.h"
#include "lobby/client.h"
#include "runtime/text.h"

namespace lobby {

using runtime::member, runtime::Record, runtime::RecordPtr, runtime::split, runtime::toText,
    runtime::toUnsigned;

// Preparation

// Converts card levels such as "c_red_monk:2;d_red_arrow:1" to the form that the battle module reads. It
// contains the levels of a unit's four corners:
//   {"units": {"c_red_monk": [2, 2, 0, 2]}, "spells": {"d_red_arrow": 1}, "weapons": {}, "special": {}}
static Record unwrap_grinds(const AllItemsDatabase& items, const Record& packed) {
  if (packed.is_object()) return packed;  // has this form already
  const Record none = Record::object();
  Record grinds = {{"units", none}, {"spells", none}, {"weapons", none}, {"special", none}};
  for (const std::string& element : split(toText(packed), ";")) {
    const std::vector<std::string> id_and_level = split(element, ":");
    const std::string& id = id_and_level[0];
    if (id.empty()) continue;
    const std::uint32_t level = id_and_level.size() > 1 ? toUnsigned(Record(id_and_level[1])) : 0;
    const InventorySKU* card = items.find(id);
    if (const auto* unit = dynamic_cast<const InventoryUnitCardSKU*>(card)) {
      Record corner_levels = Record::array();
      for (const std::uint32_t corner : unit->default_corners)
        corner_levels.push_back(corner > 0 ? level : 0);
      grinds["units"][id] = std::move(corner_levels);
    } else if (dynamic_cast<const InventorySpellCardSKU*>(card)) {
      grinds["spells"][id] = level;
    } else if (dynamic_cast<const InventoryWeaponCardSKU*>(card)) {
      grinds["weapons"][id] = level;
    } else {
      grinds["special"][id] = level;
    }
  }
  return grinds;
}

// Unpacks the diagnostic records of a duel's moves, which are compressed and joined by commas.
static Record unpackDebugLog(const Record& packed) {
  if (packed.is_array()) return packed;  // unpacked already
  Record entries = Record::array();
  if (packed.is_null()) return entries;
  if (packed == "") return Record::array({""});  // an empty text can't be decompressed
  for (const std::string& entry : split(toText(packed), ",")) entries.push_back(core::DecompressJSON(entry));
  return entries;
}

RecordPtr parseAndPrepareDuelForReplay(const AllItemsDatabase& items, const std::string& uuid,
                                       const std::string& duel_json) {
  Record duel = runtime::parse(duel_json);
  duel["session_uuid"] = uuid;
  for (const std::string player : {"p1_init_", "p2_init_"}) {
    const std::string skills = player + "skills", card_levels = player + "grinds";
    if (!duel.contains(skills)) duel[skills] = "";
    duel[card_levels] = unwrap_grinds(items, member(duel, card_levels));
  }
  duel["log_debug"] = unpackDebugLog(member(duel, "log_debug"));
  return runtime::share(std::move(duel));
}

// The battle

[[noreturn]] static void rejectReplay(const std::string& key) {
  throw std::runtime_error("replay: \"" + key + "\" is missing or wrong");
}

// Adds a card to `cards`. Throws an error that names the record's `key` if the card doesn't exist.
static void addReplayCard(const AllItemsDatabase& items, const std::string& card, const std::string& key,
                          std::set<std::string>& cards) {
  if (card.empty()) return;  // no card was left to draw
  if (!items.find<InventoryCardSKU>(card)) rejectReplay(key);
  cards.insert(card);
}

// Returns all cards that the players have played, passed or drawn. The entries of the log are separated by
// semicolons:
//   turn,player,"turn",card,place in the hand,cell,drawn card
//   turn,player,"pass",card,place in the hand,drawn card
//   turn,player,"skip"
static std::set<std::string> cardsInLog(const AllItemsDatabase& items, const Record& record) {
  constexpr std::size_t EVENT = 2, CARD = 3, DRAWN_AFTER_PASS = 5, DRAWN_AFTER_TURN = 6;
  std::set<std::string> cards;
  for (const std::string& entry : split(toText(member(record, "log")), ";")) {
    const std::vector<std::string> fields = split(entry, ",");
    const bool is_empty = fields.size() < 2;  // such as the text after the last semicolon
    const bool is_skip = fields.size() > EVENT && fields[EVENT] == "skip";
    if (is_empty || is_skip) continue;
    if (fields.size() <= CARD) rejectReplay("log");
    addReplayCard(items, fields[CARD], "log", cards);
    const std::size_t drawn = fields[EVENT] == "turn" ? DRAWN_AFTER_TURN : DRAWN_AFTER_PASS;
    if (fields.size() > drawn) addReplayCard(items, fields[drawn], "log", cards);
  }
  return cards;
}

BattleData replayOf(const AllItemsDatabase& items, const RecordPtr& replay_content) {
  const Record& record = *replay_content;
  const std::set<std::string> logged_cards = cardsInLog(items, record);

  BattleData data;
  data.kind = BattleKind::REPLAY;
  data.session_uuid = toText(member(record, "session_uuid"));
  data.seed = toUnsigned(member(record, "initial_seed"));
  data.replay_content = replay_content;
  const Record& start = member(record, "gamestart");
  for (std::size_t i = 0; i < data.players.size(); ++i) {
    // Each member of "gamestart" is a list with one value for each player.
    const auto atStart = [&](const char* key) -> const Record& {
      const Record& values = member(start, key);
      const bool is_valid = values.is_array() && values.size() == data.players.size();
      if (!is_valid) rejectReplay(std::string("gamestart.") + key);
      return values[i];
    };
    const std::string number = std::to_string(i + 1), hand_key = "p" + number + "_init_hand";
    BattleData::Player& player = data.players[i];
    player.id = toText(member(record, "player" + number));
    player.name = toText(atStart("nm"));
    player.avatar = toText(atStart("av"));
    player.rating = toUnsigned(atStart("r"));
    player.hp = toUnsigned(atStart("hp"));
    player.hand = split(toText(member(record, hand_key)), ",");

    std::set<std::string> cards = logged_cards;
    for (const std::string& card : player.hand) addReplayCard(items, card, hand_key, cards);
    // The battle module takes the played cards from the record, so this deck may contain the opponent's, too.
    DeckPreset deck(items);
    for (const std::string& card : cards) deck.setCardsNumber(card, 1);
    player.deck = deck.serialize();
  }
  return data;
}

void launchReplay(Client& client, const RecordPtr& replay_content) {
  client.battles.bootstrapGameplayModule(replayOf(client.items, replay_content), {});
}

void launchReplay(Client& client, const std::filesystem::path& file) {
  try {
    std::ifstream stream(file);
    if (!stream) throw std::runtime_error("it can't be read");
    Record duel = Record::parse(stream);
    const bool is_whole_answer = duel.contains("duel");
    if (is_whole_answer) duel = runtime::parse(toText(duel["duel"]));
    const std::string uuid = toText(member(duel, "session_uuid"));
    launchReplay(client, parseAndPrepareDuelForReplay(client.items, uuid, duel.dump()));
  } catch (const std::exception& error) {
    client.application.log.write(file.string() + ": " + error.what());
  }
}

}  // namespace lobby
