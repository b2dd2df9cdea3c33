#include "lobby/battles/battle_data.h"

#include <algorithm>
#include <nlohmann/json.hpp>
#include <stdexcept>

#include "bridge/battle_kinds.h"
#include "lobby/data/game_session.h"
#include "lobby/data/login_data.h"
#include "platform/static_config.h"
#include "runtime/log.h"

namespace lobby {

using runtime::member, runtime::toText, runtime::toUnsigned;

const char* BattleData::mode() const { return bridge::rowOf(kind).mode; }

unsigned BattleData::myIndex(const std::string& qvuid) const {
  if (kind == BattleKind::REPLAY) return 0;
  const unsigned index = players[0].id == qvuid ? 0 : 1;
  ASSERT(players[index].id == qvuid, "the player takes no part in this battle");
  return index;
}

bridge::Session BattleData::session(const GameSession& account, runtime::PRNG& chance, bool onSteam) const {
  const bridge::BattleRow& row = bridge::rowOf(kind);
  const unsigned me = myIndex(account.user.qvuid());
  bridge::Session session;
  session.gameMode = row.mode;
  session.duelBotMode = row.duelBotMode;
  session.map_filename = *row.map ? row.map : snapshot_id;
  session.map_setting = *row.setting ? row.setting : setting;
  static const std::array<std::string, 4> elements{"air", "earth", "fire", "water"};
  if (kind == BattleKind::RAID) session.map_setting = elements[chance.Exclusive(elements.size())];
  ASSERT(session.map_setting == "dungeon" ||
             std::find(elements.begin(), elements.end(), session.map_setting) != elements.end(),
         "these surroundings are unknown");
  session.initial_seed = seed ? *seed : chance.Inclusive(9999999);
  session.turn_timeout = turn_timeout      ? turn_timeout
                         : row.turnTimeout ? row.turnTimeout
                                           : account.login->turn_timeout;
  session.first_turn_is_mine = first_turn_player_index == me;
  session.stupidMoveChance = onSteam ? stupid_move_chance / 2 : stupid_move_chance;
  session.replayContent = replay_content;
  session.dungeonConfig = dungeon_config;

  const auto side = [&](const Player& player, core::Text unnamed, std::string& name, unsigned& hp,
                        unsigned& rating, bridge::CardCounts& cards, bridge::Grinds& grinds) {
    name = player.name.empty() ? std::string(account.language.tr(unnamed)) : player.name;
    hp = player.hp;
    rating = player.rating;
    DeckPreset deck(account.items);
    deck.deserialize(player.deck);
    std::tie(cards, grinds) = deck.extractGameplayForm(player.grinds);
  };
  const Player &mine = players[me], &other = players[1 - me];
  side(mine, {"Я", "Me"}, session.my_name, session.my_hp, session.my_rating, session.my_cards,
       session.my_grinds);
  side(other, {"Противник", "Rival"}, session.enemy_name, session.enemy_hp, session.enemy_rating,
       session.enemy_cards, session.enemy_grinds);
  session.my_skilled_units = mine.skilled_units;
  session.enemy_skilled_units = other.skilled_units;
  session.my_hand = mine.hand;
  session.enemy_hand = other.hand;
  session.language = account.language.code();
  return session;
}

// The matchmaker's duel message

static std::vector<std::string> texts(const runtime::Record& list) {
  std::vector<std::string> all;
  for (const runtime::Record& text : list) all.push_back(toText(text));
  return all;
}

BattleData readDuel(const runtime::Record& push) {
  const auto need = [&](bool there, const char* key) {
    if (!there)
      throw std::runtime_error(std::string("the matchmaker's duel: \"") + key + "\" is missing or wrong");
  };
  BattleData data;
  data.kind = member(push, "bot_match") == true ? BattleKind::BOTPVP : BattleKind::MULTIPLAYERPVP;
  data.session_uuid = toText(member(push, "session_uuid"));
  data.salt = toText(member(push, "salt"));
  data.snapshot_id = toText(member(push, "snapshot_id"));
  data.setting = toText(member(push, "snapshot_setting"));
  data.turn_timeout = toUnsigned(member(push, "turn_timeout"));
  data.first_turn_player_index = toUnsigned(member(push, "first_turn_player_index"));
  if (push.contains("seed")) data.seed = toUnsigned(push["seed"]);
  need(!data.session_uuid.empty(), "session_uuid");
  need(!data.snapshot_id.empty(), "snapshot_id");

  const runtime::Record& players = member(push, "players");
  need(players.is_array() && players.size() == 2, "players");
  for (std::size_t i = 0; i < 2; ++i) {
    BattleData::Player& player = data.players[i];
    player.id = toText(players[i]);
    const runtime::Record& record = member(push, player.id);
    need(record.is_object(), player.id.c_str());
    player.name = toText(member(record, "name"));
    player.avatar = toText(member(record, "avatar"));
    player.rating = toUnsigned(member(record, "rating"));
    player.hp = toUnsigned(member(record, "hp"));
    player.deck = toText(member(record, "deck"));
    player.hand = texts(member(record, "hand"));
    player.skilled_units = texts(member(record, "skilled_units"));
    need(player.hp > 0 && player.hp < 100, "hp");
    need(player.hand.size() == handSize, "hand");
    if (const runtime::Record& grinds = member(record, "grinds"); grinds.is_object()) {
      for (const auto& [id, level] : grinds.items()) player.grinds[id] = toUnsigned(level);
    }
  }
  return data;
}

// Functions that all launchers of battles share

static BattleData::Player playerForBattle(const GameSession& session) {
  const User& user = session.user;
  BattleData::Player player;
  player.id = user.qvuid();
  player.name = user.personalData().name;
  player.avatar = platform::StaticConfig::GetAvatarUrl(user.qvuid(), user.personalData().avatar_url);
  player.rating = user.rating();
  return player;
}

BattleData battleAgainstComputer(BattleKind kind, const GameSession& session) {
  const bridge::BattleRow& row = bridge::rowOf(kind);
  BattleData data;
  data.kind = kind;
  data.players = {playerForBattle(session),
                  {.id = "ai",
                   .name = std::string(session.language.tr(row.computer.ru, row.computer.en)),
                   .avatar = row.computer.avatar,
                   .rating = row.computer.rating}};
  for (BattleData::Player& player : data.players) player.hp = row.health;
  return data;
}

DeckPreset::Cards extract_server_grinds(const GameSession& session, const DeckPreset& deck) {
  DeckPreset::Cards grinds;
  for (const auto& [id, copies] : deck.allIds()) {
    if (const InventoryCard* card = session.user.inventoryCard(id); card && card->level > 0) {
      grinds[id] = card->level;
    }
  }
  return grinds;
}

static std::vector<std::string> extract_skilled_units(const GameSession& session, const DeckPreset& deck) {
  std::vector<std::string> units = deck.allUnitCardIds();
  std::erase_if(units, [&](const std::string& id) {
    const auto* card = dynamic_cast<const InventoryUnitCard*>(session.user.inventoryCard(id));
    return !card || card->fused_skill_level == 0;
  });
  return units;
}

std::string drawCard(std::vector<std::string>& from, runtime::PRNG& chance) {
  const auto card = from.begin() + chance.Exclusive(static_cast<std::uint32_t>(from.size()));
  std::string id = std::move(*card);
  from.erase(card);
  return id;
}

std::vector<std::string> form_hand(const DeckPreset& deck, runtime::PRNG& chance) {
  // The smallest number of units, and of other cards, to draw from. If the deck has fewer, copies are added.
  constexpr std::size_t least = 4;
  std::vector<std::string> units = deck.allUnitCardIds(), supports = deck.allSupportCardIds(), hand;
  for (auto* cards : {&units, &supports}) {
    while (!cards->empty() && cards->size() < least) {
      cards->push_back(std::string((*cards)[chance.Exclusive(static_cast<std::uint32_t>(cards->size()))]));
    }
  }
  const auto numUnits = static_cast<std::size_t>(chance.InclusiveRange(3, 4));
  while (hand.size() < numUnits && !units.empty()) hand.push_back(drawCard(units, chance));
  while (hand.size() < handSize && !supports.empty()) hand.push_back(drawCard(supports, chance));
  for (std::size_t i = 0; hand.size() < handSize && !hand.empty(); ++i) hand.push_back(hand[i]);
  return hand;
}

void addOwnDeck(BattleData& data, GameSession& session, runtime::PRNG& chance) {
  const DeckPreset& deck = session.user.currentDeck();
  BattleData::Player& me = data.players[0];
  me.deck = deck.serialize();
  me.grinds = extract_server_grinds(session, deck);
  me.skilled_units = extract_skilled_units(session, deck);
  me.hand = form_hand(deck, chance);
}

}  // namespace lobby
