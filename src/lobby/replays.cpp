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

// Converts card levels such as "c_red_monk:2;d_red_arrow:1" to the form that the battle module reads.
static Record unwrap_grinds(const AllItemsDatabase& items, const Record& packed) {
  if (packed.is_object()) return packed;
  const Record none = Record::object();
  Record grinds = {{"units", none}, {"spells", none}, {"weapons", none}, {"special", none}};
  for (const std::string& element : split(toText(packed), ";")) {
    const std::vector<std::string> parts = split(element, ":");
    if (parts[0].empty()) continue;
    const std::uint32_t level = parts.size() > 1 ? toUnsigned(Record(parts[1])) : 0;
    const InventorySKU* kind = items.find(parts[0]);
    if (const auto* unit = dynamic_cast<const InventoryUnitCardSKU*>(kind)) {
      Record corners = Record::array();
      for (const std::uint32_t corner : unit->default_corners) corners.push_back(corner > 0 ? level : 0);
      grinds["units"][parts[0]] = std::move(corners);
    } else {
      const bool isSpell = dynamic_cast<const InventorySpellCardSKU*>(kind);
      const bool isWeapon = dynamic_cast<const InventoryWeaponCardSKU*>(kind);
      grinds[isSpell ? "spells" : isWeapon ? "weapons" : "special"][parts[0]] = level;
    }
  }
  return grinds;
}

RecordPtr parseAndPrepareDuelForReplay(const AllItemsDatabase& items, const std::string& uuid,
                                       const std::string& duel_json) {
  Record duel = runtime::parse(duel_json);
  duel["session_uuid"] = uuid;
  for (const char* player : {"p1_init_", "p2_init_"}) {
    const std::string skills = std::string(player) + "skills", grinds = std::string(player) + "grinds";
    if (!duel.contains(skills)) duel[skills] = "";
    duel[grinds] = unwrap_grinds(items, member(duel, grinds));
  }
  if (Record& log = duel["log_debug"]; !log.is_array()) {
    Record entries = Record::array();
    if (!log.is_null()) {
      for (const std::string& entry : split(toText(log), ",")) {
        entries.push_back(log == "" ? Record("") : core::DecompressJSON(entry));
      }
    }
    log = std::move(entries);
  }
  return runtime::share(std::move(duel));
}

// The battle

BattleData replayOf(const AllItemsDatabase& items, const RecordPtr& replay_content) {
  const Record& record = *replay_content;
  const auto fail = [](const std::string& key) {
    throw std::runtime_error("replay: \"" + key + "\" is missing or wrong");
  };
  // The decks built here only list all cards that occur in the replay. The battle module reads the real decks
  // from the record.
  std::set<std::string> logged;
  const auto note = [&](std::set<std::string>& cards, const std::string& card, const std::string& key) {
    if (card.empty()) return;  // no card was left to draw
    if (!items.find<InventoryCardSKU>(card)) fail(key);
    cards.insert(card);
  };
  for (const std::string& entry : split(toText(member(record, "log")), ";")) {
    const std::vector<std::string> fields = split(entry, ",");
    if (fields.size() < 2 || (fields.size() > 2 && fields[2] == "skip")) continue;
    if (fields.size() < 4) fail("log");
    note(logged, fields[3], "log");
    const std::size_t drawn = fields[2] == "turn" ? 6 : 5;
    if (fields.size() > drawn) note(logged, fields[drawn], "log");
  }

  BattleData data;
  data.kind = BattleKind::REPLAY;
  data.session_uuid = toText(member(record, "session_uuid"));
  data.seed = toUnsigned(member(record, "initial_seed"));
  data.replay_content = replay_content;
  const Record& start = member(record, "gamestart");
  for (std::size_t i = 0; i < data.players.size(); ++i) {
    const auto atStart = [&](const char* key) -> const Record& {
      const Record& pair = member(start, key);
      if (!pair.is_array() || pair.size() != data.players.size()) fail(std::string("gamestart.") + key);
      return pair[i];
    };
    const std::string number = std::to_string(i + 1), hand = "p" + number + "_init_hand";
    BattleData::Player& player = data.players[i];
    player.id = toText(member(record, "player" + number));
    player.name = toText(atStart("nm"));
    player.avatar = toText(atStart("av"));
    player.rating = toUnsigned(atStart("r"));
    player.hp = toUnsigned(atStart("hp"));
    player.hand = split(toText(member(record, hand)), ",");
    std::set<std::string> cards = logged;
    for (const std::string& card : player.hand) note(cards, card, hand);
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
    if (duel.contains("duel")) duel = runtime::parse(toText(duel["duel"]));
    launchReplay(client, parseAndPrepareDuelForReplay(client.items, toText(member(duel, "session_uuid")),
                                                      duel.dump()));
  } catch (const std::exception& error) {
    client.application.log.write(file.string() + ": " + error.what());
  }
}

}  // namespace lobby
