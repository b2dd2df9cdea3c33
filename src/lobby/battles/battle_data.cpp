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
  if (kind == BattleKind::REPLAY) return 0;  // shown from the first player's side
  const unsigned index = players[0].id == qvuid ? 0 : 1;
  ASSERT(players[index].id == qvuid, "the player takes no part in this battle");
  return index;
}

bridge::Session BattleData::moduleInput(const GameSession& account, runtime::PRNG& chance,
                                        bool onSteam) const {
  const bridge::BattleRow& row = bridge::rowOf(kind);
  const unsigned my_index = myIndex(account.user.qvuid());
  bridge::Session session;
  session.gameMode = row.mode;
  session.duelBotMode = row.duelBotMode;
  const std::string fixed_board = row.map, fixed_setting = row.setting;  // "" if this kind of battle has none
  session.map_filename = fixed_board.empty() ? board : fixed_board;
  session.map_setting = fixed_setting.empty() ? setting : fixed_setting;
  static const std::array<std::string, 4> elements{"air", "earth", "fire", "water"};
  const bool hasRandomSetting = kind == BattleKind::RAID;
  if (hasRandomSetting) session.map_setting = elements[chance.Exclusive(elements.size())];
  ASSERT(session.map_setting == "dungeon" ||
             std::find(elements.begin(), elements.end(), session.map_setting) != elements.end(),
         "these surroundings are unknown");
  session.initial_seed = seed ? *seed : chance.Inclusive(9999999);
  // The first timeout that is set: this battle's, that of its kind, or the login data's
  session.turn_timeout = turn_timeout;
  if (session.turn_timeout == 0) session.turn_timeout = row.turnTimeout;
  if (session.turn_timeout == 0) session.turn_timeout = account.login->turn_timeout;
  session.first_turn_is_mine = first_turn_player_index == my_index;
  // The computer is a harder opponent on Steam.
  session.stupidMoveChance = onSteam ? stupid_move_chance / 2 : stupid_move_chance;
  session.replayContent = replay_content;
  session.dungeonConfig = dungeon_config;
  session.language = account.language.code();

  const auto nameOf = [&](const Player& player, core::Text default_name) {
    return player.name.empty() ? std::string(account.language.tr(default_name)) : player.name;
  };
  const auto cardsAndLevelsOf = [&](const Player& player) {
    DeckPreset deck(account.items);
    deck.deserialize(player.deck);
    return deck.extractGameplayForm(player.card_levels);
  };
  const Player& me = players[my_index];
  session.my_name = nameOf(me, {"Я", "Me"});
  session.my_hp = me.hp;
  session.my_rating = me.rating;
  std::tie(session.my_cards, session.my_grinds) = cardsAndLevelsOf(me);
  session.my_skilled_units = me.skilled_units;
  session.my_hand = me.hand;

  const Player& enemy = players[1 - my_index];
  session.enemy_name = nameOf(enemy, {"Противник", "Rival"});
  session.enemy_hp = enemy.hp;
  session.enemy_rating = enemy.rating;
  std::tie(session.enemy_cards, session.enemy_grinds) = cardsAndLevelsOf(enemy);
  session.enemy_skilled_units = enemy.skilled_units;
  session.enemy_hand = enemy.hand;
  return session;
}

// The matchmaker's duel message

static std::vector<std::string> toTexts(const runtime::Record& list) {
  std::vector<std::string> texts;
  for (const runtime::Record& text : list) texts.push_back(toText(text));
  return texts;
}

static void requireInDuel(bool isValid, const std::string& key) {
  if (!isValid) throw std::runtime_error("the matchmaker's duel: \"" + key + "\" is missing or wrong");
}

static BattleData::Player readDuelist(const std::string& id, const runtime::Record& record) {
  requireInDuel(record.is_object(), id);
  BattleData::Player player;
  player.id = id;
  player.name = toText(member(record, "name"));
  player.avatar = toText(member(record, "avatar"));
  player.rating = toUnsigned(member(record, "rating"));
  player.hp = toUnsigned(member(record, "hp"));
  player.deck = toText(member(record, "deck"));
  player.hand = toTexts(member(record, "hand"));
  player.skilled_units = toTexts(member(record, "skilled_units"));
  requireInDuel(player.hp > 0 && player.hp < 100, "hp");
  requireInDuel(player.hand.size() == handSize, "hand");
  if (const runtime::Record& grinds = member(record, "grinds"); grinds.is_object()) {
    for (const auto& [card_id, level] : grinds.items()) player.card_levels[card_id] = toUnsigned(level);
  }
  return player;
}

BattleData readDuel(const runtime::Record& push) {
  BattleData data;
  data.kind = member(push, "bot_match") == true ? BattleKind::BOTPVP : BattleKind::MULTIPLAYERPVP;
  data.session_uuid = toText(member(push, "session_uuid"));
  data.salt = toText(member(push, "salt"));
  data.board = toText(member(push, "snapshot_id"));
  data.setting = toText(member(push, "snapshot_setting"));
  data.turn_timeout = toUnsigned(member(push, "turn_timeout"));
  data.first_turn_player_index = toUnsigned(member(push, "first_turn_player_index"));
  if (push.contains("seed")) data.seed = toUnsigned(push["seed"]);
  requireInDuel(!data.session_uuid.empty(), "session_uuid");
  requireInDuel(!data.board.empty(), "snapshot_id");

  // "players" contains the two ids. The record of each player is a member of the message, with the id as key.
  const runtime::Record& ids = member(push, "players");
  requireInDuel(ids.is_array() && ids.size() == data.players.size(), "players");
  for (std::size_t i = 0; i < data.players.size(); ++i) {
    const std::string id = toText(ids[i]);
    data.players[i] = readDuelist(id, member(push, id));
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

CardLevels extract_server_grinds(const GameSession& session, const DeckPreset& deck) {
  CardLevels levels;
  for (const auto& [id, copies] : deck.allIds()) {
    const InventoryCard* card = session.user.inventoryCard(id);
    if (card && card->level > 0) levels[id] = card->level;
  }
  return levels;
}

static std::vector<std::string> extract_skilled_units(const GameSession& session, const DeckPreset& deck) {
  std::vector<std::string> units = deck.allUnitCardIds();
  std::erase_if(units, [&](const std::string& id) {
    const auto* card = dynamic_cast<const InventoryUnitCard*>(session.user.inventoryCard(id));
    const bool hasSkill = card && card->fused_skill_level != 0;
    return !hasSkill;
  });
  return units;
}

std::string takeRandomCard(std::vector<std::string>& from, runtime::PRNG& chance) {
  const auto card = from.begin() + chance.Exclusive(static_cast<std::uint32_t>(from.size()));
  std::string id = std::move(*card);
  from.erase(card);
  return id;
}

// Adds copies of random cards until there are `amount`. An empty list stays empty.
static void fillUpWithCopies(std::vector<std::string>& cards, std::size_t amount, runtime::PRNG& chance) {
  while (!cards.empty() && cards.size() < amount) {
    const std::string copy = cards[chance.Exclusive(static_cast<std::uint32_t>(cards.size()))];
    cards.push_back(copy);
  }
}

std::vector<std::string> form_hand(const DeckPreset& deck, runtime::PRNG& chance) {
  std::vector<std::string> units = deck.allUnitCardIds(), supports = deck.allSupportCardIds();
  constexpr std::size_t minChoice = 4;  // enough units, and enough other cards, for every hand
  fillUpWithCopies(units, minChoice, chance);
  fillUpWithCopies(supports, minChoice, chance);

  const auto numUnits = static_cast<std::size_t>(chance.InclusiveRange(3, 4));
  std::vector<std::string> hand;
  while (hand.size() < numUnits && !units.empty()) hand.push_back(takeRandomCard(units, chance));
  while (hand.size() < handSize && !supports.empty()) hand.push_back(takeRandomCard(supports, chance));
  // A deck without units or without other cards isn't enough for a hand, so the drawn cards are repeated.
  for (std::size_t i = 0; hand.size() < handSize && !hand.empty(); ++i) hand.push_back(hand[i]);
  return hand;
}

void addOwnDeck(BattleData& data, GameSession& session, runtime::PRNG& chance) {
  const DeckPreset& deck = session.user.currentDeck();
  BattleData::Player& player = data.players[0];
  player.deck = deck.serialize();
  player.card_levels = extract_server_grinds(session, deck);
  player.skilled_units = extract_skilled_units(session, deck);
  player.hand = form_hand(deck, chance);
}

}  // namespace lobby
