#include "lobby/replays.h"

#include <fstream>
#include <iterator>
#include <nlohmann/json.hpp>
#include <set>
#include <stdexcept>

#include "bridge/battle_kinds.h"
#include "core/packed_records.h"
#include "lobby/battles/battle_host.h"
#include "lobby/client.h"
#include "runtime/text.h"

namespace lobby {

using runtime::member, runtime::Record, runtime::RecordPtr, runtime::split, runtime::toText,
    runtime::toUnsigned;

// Preparation

// Adds a card with its level to `grinds`, which `unwrap_grinds` returns. `card` is null if the card is
// unknown.
static void addCardLevel(Record& grinds, const InventoryCardSKU* card, const std::string& id,
                         std::uint32_t level) {
  if (const auto* unit_kind = dynamic_cast<const InventoryUnitCardSKU*>(card)) {
    InventoryUnitCard unit(*unit_kind);
    unit.setLevel(level);
    grinds["units"][id] = unit.corners_grind;
    return;
  }
  const std::uint32_t category = card ? card->category() : CardCategoryType::SPECIAL;
  if (category == CardCategoryType::SPELL) {
    grinds["spells"][id] = level;
  } else if (category == CardCategoryType::WEAPON) {
    grinds["weapons"][id] = level;
  } else {
    grinds["special"][id] = level;
  }
}

// Converts card levels ("grinds") such as "c_red_monk:2;d_red_arrow:1" to the form that the battle module
// reads. It contains the levels of a unit's four corners:
//   {"units": {"c_red_monk": [2, 2, 0, 2]}, "spells": {"d_red_arrow": 1}, "weapons": {}, "special": {}}
static Record unwrap_grinds(const AllItemsDatabase& items, const Record& packed) {
  if (packed.is_object()) return packed;  // has this form already
  const Record none = Record::object();
  Record grinds = {{"units", none}, {"spells", none}, {"weapons", none}, {"special", none}};
  for (const std::string& element : split(toText(packed), ";")) {
    const std::vector<std::string> id_and_level = split(element, ":");
    const std::string& id = id_and_level[0];
    if (id.empty()) continue;  // such as the text after a last semicolon
    std::uint32_t level = 0;
    if (id_and_level.size() > 1) level = toUnsigned(Record(id_and_level[1]));
    addCardLevel(grinds, items.find<InventoryCardSKU>(id), id, level);
  }
  return grinds;
}

// Unpacks the diagnostic records of a duel's moves, which are compressed and joined by commas.
static Record unpackDebugLog(const Record& packed) {
  if (packed.is_array()) return packed;  // unpacked already
  if (packed.is_null()) return Record::array();
  if (packed == "") return Record::array({""});  // an empty entry, which can't be decompressed

  Record entries = Record::array();
  for (const std::string& entry : split(toText(packed), ",")) {
    entries.push_back(core::DecompressJSON(entry));
  }
  return entries;
}

// Converts the fields of the record that the server packs.
static RecordPtr prepared(const AllItemsDatabase& items, Record duel) {
  for (const std::string player : {"p1_init_", "p2_init_"}) {
    const std::string skills_key = player + "skills";
    const std::string levels_key = player + "grinds";
    if (!duel.contains(skills_key)) duel[skills_key] = "";  // the battle module requires this field
    duel[levels_key] = unwrap_grinds(items, member(duel, levels_key));
  }
  duel["log_debug"] = unpackDebugLog(member(duel, "log_debug"));
  return runtime::share(std::move(duel));
}

RecordPtr parseAndPrepareDuelForReplay(const AllItemsDatabase& items, const std::string& uuid,
                                       const std::string& duel_json) {
  Record duel = runtime::parse(duel_json);
  duel["session_uuid"] = uuid;
  return prepared(items, std::move(duel));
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

    const bool is_turn = fields[EVENT] == "turn";  // otherwise the player has passed
    const std::size_t drawn = is_turn ? DRAWN_AFTER_TURN : DRAWN_AFTER_PASS;
    if (fields.size() > drawn) addReplayCard(items, fields[drawn], "log", cards);
  }
  return cards;
}

// Returns a value of the first (0) or second player (1) at the start of the duel. Each member of "gamestart"
// is a list with one value for each player.
static const Record& valueAtStart(const Record& record, const char* key, std::size_t player) {
  const Record& values = member(member(record, "gamestart"), key);
  const bool has_both_players = values.is_array() && values.size() == 2;
  if (!has_both_players) rejectReplay(std::string("gamestart.") + key);
  return values[player];
}

// Returns the first (0) or second player (1) of the recorded duel. `logged_cards` are all cards in its log.
static BattleData::Player replayedPlayer(const AllItemsDatabase& items, const Record& record,
                                         std::size_t index, const std::set<std::string>& logged_cards) {
  const std::string number = std::to_string(index + 1);
  const std::string hand_key = "p" + number + "_init_hand";
  BattleData::Player player;
  player.id = toText(member(record, "player" + number));
  player.name = toText(valueAtStart(record, "nm", index));
  player.avatar = toText(valueAtStart(record, "av", index));
  player.rating = toUnsigned(valueAtStart(record, "r", index));
  player.hp = toUnsigned(valueAtStart(record, "hp", index));
  player.hand = split(toText(member(record, hand_key)), ",");

  // The battle module takes the played cards from the record, so this deck may contain the opponent's, too.
  std::set<std::string> cards = logged_cards;
  for (const std::string& card : player.hand) addReplayCard(items, card, hand_key, cards);
  DeckPreset deck(items);
  for (const std::string& card : cards) deck.setCardsNumber(card, 1);
  player.deck = deck.serialize();
  return player;
}

BattleData replayOf(const AllItemsDatabase& items, const RecordPtr& replay_content) {
  const Record& record = *replay_content;
  const std::set<std::string> logged_cards = cardsInLog(items, record);

  BattleData data;
  data.kind = BattleKind::REPLAY;
  data.session_uuid = toText(member(record, "session_uuid"));
  data.seed = toUnsigned(member(record, "initial_seed"));
  data.replay_content = replay_content;
  data.players[0] = replayedPlayer(items, record, 0, logged_cards);
  data.players[1] = replayedPlayer(items, record, 1, logged_cards);
  return data;
}

void launchReplay(Client& client, const RecordPtr& replay_content) {
  const BattleData battle = replayOf(client.items, replay_content);
  client.battles.bootstrapGameplayModule(battle, /*on_close=*/{});
}

void launchReplay(Client& client, const std::filesystem::path& file) {
  try {
    std::ifstream stream(file);
    if (!stream) throw std::runtime_error("it can't be read");
    Record duel = Record::parse(stream);
    const bool is_whole_answer = duel.contains("duel");
    if (is_whole_answer) duel = runtime::parse(toText(duel["duel"]));
    duel["session_uuid"] = toText(member(duel, "session_uuid"));  // "" if the file contains none
    launchReplay(client, prepared(client.items, std::move(duel)));
  } catch (const std::exception& error) {
    client.application.log.write(file.string() + ": " + error.what());
  }
}

}  // namespace lobby
