#include "lobby/battles/battle_data.h"

#include <nlohmann/json.hpp>
#include <stdexcept>

#include "bridge/battle_kinds.h"
#include "lobby/battles/battle_cards.h"
#include "lobby/data/game_session.h"
#include "lobby/data/login_data.h"
#include "platform/static_config.h"
#include "runtime/lists.h"
#include "runtime/log.h"

namespace lobby {

using runtime::member, runtime::toText, runtime::toUnsigned;

const char* BattleData::mode() const { return bridge::rowOf(kind).mode; }

unsigned BattleData::myIndex(const std::string& qvuid) const {
  if (kind == BattleKind::REPLAY) return 0;  // shown from the first player's side
  const bool is_first = players[0].id == qvuid;
  const unsigned index = is_first ? 0 : 1;
  ASSERT(players[index].id == qvuid, "the player takes no part in this battle");
  return index;
}

// Returns what surrounds the board: an element, such as "fire", or "dungeon".
static std::string surroundingsOf(const BattleData& battle, runtime::PRNG& chance) {
  static const std::array<std::string, 4> elements{"air", "earth", "fire", "water"};
  const bool is_random = battle.kind == BattleKind::RAID;
  if (is_random) return elements[chance.Exclusive(elements.size())];

  std::string surroundings = bridge::rowOf(battle.kind).setting;
  if (surroundings.empty()) surroundings = battle.setting;  // this kind of battle has no fixed ones
  const bool is_known = surroundings == "dungeon" || runtime::holds(elements, surroundings);
  ASSERT(is_known, "these surroundings are unknown");
  return surroundings;
}

// Returns the first timeout that is set: this battle's, that of its kind, or the one in the login data.
static std::uint32_t turnTimeoutOf(const BattleData& battle, const GameSession& account) {
  if (battle.turn_timeout > 0) return battle.turn_timeout;
  const std::uint32_t timeout_of_kind = bridge::rowOf(battle.kind).turnTimeout;
  if (timeout_of_kind > 0) return timeout_of_kind;
  return account.login->turn_timeout;
}

// Returns the player's name, or `default_name` if the player has none.
static std::string nameOf(const BattleData::Player& player, const core::Language& language,
                          const core::Text& default_name) {
  if (player.name.empty()) return std::string(language.tr(default_name));
  return player.name;
}

// Returns the cards of the player's deck, and their levels, in the battle module's format.
static std::pair<bridge::CardCounts, bridge::Grinds> cardsAndLevelsOf(const BattleData::Player& player,
                                                                      const AllItemsDatabase& items) {
  DeckPreset deck(items);
  deck.deserialize(player.deck);
  return deck.extractGameplayForm(player.card_levels);
}

bridge::Session BattleData::moduleInput(const GameSession& account, runtime::PRNG& chance,
                                        bool on_steam) const {
  const bridge::BattleRow& row = bridge::rowOf(kind);
  const unsigned my_index = myIndex(account.user.qvuid());
  bridge::Session session;
  session.gameMode = row.mode;
  session.duelBotMode = row.duelBotMode;
  session.map_filename = row.map;
  if (session.map_filename.empty()) session.map_filename = board;  // this kind of battle has no fixed board
  session.map_setting = surroundingsOf(*this, chance);
  session.initial_seed = seed ? *seed : chance.Inclusive(9999999);
  session.turn_timeout = turnTimeoutOf(*this, account);
  session.first_turn_is_mine = first_turn_player_index == my_index;
  session.stupidMoveChance = stupid_move_chance;
  if (on_steam) session.stupidMoveChance /= 2;  // the computer is a harder opponent on Steam
  session.replayContent = replay_content;
  session.dungeonConfig = dungeon_config;
  session.language = account.language.code();

  const Player& me = players[my_index];
  session.my_name = nameOf(me, account.language, {"Я", "Me"});
  session.my_hp = me.hp;
  session.my_rating = me.rating;
  std::tie(session.my_cards, session.my_grinds) = cardsAndLevelsOf(me, account.items);
  session.my_skilled_units = me.skilled_units;
  session.my_hand = me.hand;

  const unsigned enemy_index = 1 - my_index;
  const Player& enemy = players[enemy_index];
  session.enemy_name = nameOf(enemy, account.language, {"Противник", "Rival"});
  session.enemy_hp = enemy.hp;
  session.enemy_rating = enemy.rating;
  std::tie(session.enemy_cards, session.enemy_grinds) = cardsAndLevelsOf(enemy, account.items);
  session.enemy_skilled_units = enemy.skilled_units;
  session.enemy_hand = enemy.hand;
  return session;
}

// Returns the player without cards and health.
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
  auto& [player, computer] = data.players;
  player = playerForBattle(session);
  player.hp = row.health;

  computer.id = "ai";
  computer.name = session.language.tr(row.computer.ru, row.computer.en);
  computer.avatar = row.computer.avatar;
  computer.rating = row.computer.rating;
  computer.hp = row.health;
  return data;
}

// Returns the units of the deck whose special skill the player has unlocked.
static std::vector<std::string> extract_skilled_units(const GameSession& session, const DeckPreset& deck) {
  std::vector<std::string> skilled_units;
  for (const std::string& id : deck.allUnitCardIds()) {
    const auto* card = dynamic_cast<const InventoryUnitCard*>(session.user.inventoryCard(id));
    const bool has_skill = card && card->fused_skill_level != 0;
    if (has_skill) skilled_units.push_back(id);
  }
  return skilled_units;
}

void addOwnDeck(BattleData& data, GameSession& session, runtime::PRNG& chance) {
  const DeckPreset& deck = session.user.currentDeck();
  BattleData::Player& player = data.players[0];
  player.deck = deck.serialize();
  player.card_levels = extract_server_grinds(session, deck);
  player.skilled_units = extract_skilled_units(session, deck);
  player.hand = form_hand(deck, chance);
}

// The matchmaker's duel message

static std::vector<std::string> toTexts(const runtime::Record& list) {
  std::vector<std::string> texts;
  for (const runtime::Record& text : list) texts.push_back(toText(text));
  return texts;
}

// Throws an error that names the key whose value is missing or wrong.
static void requireInDuel(bool is_valid, const std::string& key) {
  if (!is_valid) throw std::runtime_error("the matchmaker's duel: \"" + key + "\" is missing or wrong");
}

// Reads the record of one of the two players.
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
  const bool is_health_valid = player.hp > 0 && player.hp < 100;
  requireInDuel(is_health_valid, "hp");
  requireInDuel(player.hand.size() == hand_size, "hand");

  const runtime::Record& levels = member(record, "grinds");  // by card id
  if (levels.is_object()) {
    for (const auto& [card_id, level] : levels.items()) player.card_levels[card_id] = toUnsigned(level);
  }
  return player;
}

BattleData readDuel(const runtime::Record& push) {
  BattleData data;
  const bool is_against_bot = member(push, "bot_match") == true;
  data.kind = is_against_bot ? BattleKind::BOTPVP : BattleKind::MULTIPLAYERPVP;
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
  const bool has_two_players = ids.is_array() && ids.size() == data.players.size();
  requireInDuel(has_two_players, "players");
  for (std::size_t i = 0; i < data.players.size(); ++i) {
    const std::string id = toText(ids[i]);
    data.players[i] = readDuelist(id, member(push, id));
  }
  return data;
}

}  // namespace lobby
