#include "server/new_duel.h"

#include <nlohmann/json.hpp>

#include "lobby/rules/user_keys.h"
#include "platform/static_config.h"
#include "runtime/compression.h"
#include "runtime/encodings.h"
#include "server/bot_deck.h"
#include "server/bots.h"
#include "server/game.h"
#include "server/secret.h"

using lobby::ItemKey, lobby::UserKey;
using platform::StaticConfig::GenerateDefaultAvatarUrl, platform::StaticConfig::GetAvatarUrl;
using runtime::member, runtime::Record, runtime::toText, runtime::toUnsigned;

namespace server {

// Draws cards and adds them to the hand.
static void addRandomCards(Game& game, Record& hand, std::vector<std::string> cards, std::size_t amount) {
  // A small deck may have fewer cards than are drawn, so some are repeated.
  static constexpr std::size_t mostDrawn = 4;  // the highest possible `amount`
  while (cards.size() < mostDrawn) cards.push_back(cards[game.randomBelow(cards.size())]);

  for (std::size_t i = 0; i < amount; ++i) {
    const auto card = cards.begin() + static_cast<std::ptrdiff_t>(game.randomBelow(cards.size()));
    hand.push_back(*card);
    cards.erase(card);
  }
}

// Draws three or four units, and fills the hand with other cards.
static Record drawHand(Game& game, const lobby::DeckPreset& deck) {
  static constexpr std::size_t handSize = 6;
  const std::size_t units = 3 + game.randomBelow(2);
  const std::size_t supports = handSize - units;
  Record hand = Record::array();
  addRandomCards(game, hand, deck.allUnitCardIds(), units);
  addRandomCards(game, hand, deck.allSupportCardIds(), supports);
  return hand;
}

// Returns the player's data for the battle module, with a new hand.
static Record describeForDuel(Game& game, const Player& player) {
  const lobby::DeckPreset deck = player.deck();
  Record cardLevels = Record::object();
  Record skilledCards = Record::array();
  for (const auto& [card, copies] : deck.allIds()) {
    // Special cards only have a level if they are black.
    const std::uint32_t level = player.itemValue(card, ItemKey::LEVEL);
    if (level > 0) cardLevels[card] = level;
    const bool hasSkill = player.itemValue(card, ItemKey::SKILL) > 0;
    if (hasSkill) skilledCards.push_back(card);
  }

  const Record& personalData = member(player.session(), UserKey::PERSONAL_DATA);
  const std::string picture = game.pictures.allowedOrDefault(toText(member(personalData, "avatar_url")));
  const std::uint32_t leaguesHealth = toUnsigned(game.rules.value("session.hp_tab").at(player.league()));
  const bool hasBonusHealth = toUnsigned(member(player.user(), UserKey::BONUS_HP)) > 0;
  const std::uint32_t health = hasBonusHealth ? leaguesHealth + 1 : leaguesHealth;
  return {{"name", member(personalData, "name")},
          {"avatar", GetAvatarUrl(player.id, picture)},
          {"rating", toUnsigned(member(player.user(), UserKey::RATING))},
          {"deck", deck.serialize()},
          {"grinds", cardLevels},
          {"hand", drawHand(game, deck)},
          {"hp", health},
          {"skilled_units", skilledCards}};
}

// Creates a bot with the name of a clan's bot that has a similar rating, and cards as strong as the player's.
static Record drawBot(Game& game, Player& player) {
  Record bot = describeForDuel(game, player);  // with the player's rating, which is replaced if possible
  const std::string clanBotId = drawClanBot(game, player);
  if (!clanBotId.empty()) {
    const Player& clanBot = game.player(clanBotId);
    const Record& personalData = member(clanBot.session(), UserKey::PERSONAL_DATA);
    const std::string picture = toText(member(personalData, "avatar_url"));
    bot["name"] = clanBot.name();
    bot["avatar"] = GetAvatarUrl(clanBotId, picture);
    bot["rating"] = toUnsigned(member(clanBot.user(), UserKey::RATING));
  } else {  // for example, the player has met all similar ones lately
    const Record& names = game.rules.value("rules.opponents");
    const std::string name = toText(names[game.randomBelow(names.size())]);
    bot["name"] = name;
    bot["avatar"] = GenerateDefaultAvatarUrl(name);
  }

  const BotDeck deck(game, player);
  bot["deck"] = deck.cards.serialize();
  bot["hand"] = drawHand(game, deck.cards);
  bot["grinds"] = deck.levels;
  bot["skilled_units"] = deck.skilledCards;
  bot["hp"] = game.rules.value("session.hp_tab").at(player.league());  // without the player's bonus
  return bot;
}

static constexpr std::string_view unfairMap = "l1_morv_4x4";  // the player who begins loses

// Players only meet on the unfair map if they have no other in common.
static std::string drawMap(Game& game, std::vector<std::string> maps, bool againstBot) {
  const bool hasOtherMaps = maps.size() > 1;
  if (!againstBot && hasOtherMaps) std::erase(maps, unfairMap);
  return maps[game.randomBelow(maps.size())];
}

// Returns the message that begins the battle on all clients.
static Record drawBattle(Game& game, const std::vector<Seeker>& players, const std::string& map,
                         const std::string& salt) {
  static constexpr const char* settings[] = {"air", "water", "earth", "fire"};
  const bool againstBot = players.size() == 1;
  const std::string uuid = randomSecret();
  const bool mustBotBegin = againstBot && map == unfairMap;
  const std::uint32_t firstSide = mustBotBegin ? 1 : game.randomBelow(2);
  const char* setting = settings[game.randomBelow(std::size(settings))];
  const std::uint32_t seed = game.randomBelow(1u << 31);
  Record battle = {{"__cmd", "matchmaker.group_has_complete"},
                   {"session_uuid", uuid},
                   {"bot_match", againstBot},
                   {"first_turn_player_index", firstSide},
                   {"salt", runtime::toBase64(runtime::deflate(salt))},
                   {"players", Record::array()},
                   {"snapshot_id", map},
                   {"snapshot_setting", setting},
                   {"turn_timeout", game.rules.value("session.turn_timeout")},
                   {"seed", seed}};

  // Each player's data is in a field with the player's id, or with "ai" for a bot.
  for (const Seeker& seeker : players) {
    battle["players"].push_back(seeker.player);
    battle[seeker.player] = describeForDuel(game, game.player(seeker.player));
  }
  if (againstBot) {
    Player& player = game.player(players.front().player);
    battle["players"].push_back("ai");
    battle["ai"] = drawBot(game, player);
  }
  return battle;
}

Duel::Setup drawDuel(Game& game, const std::vector<Seeker>& players, const std::vector<std::string>& maps) {
  const bool againstBot = players.size() == 1;
  const std::string map = drawMap(game, maps, againstBot);
  const std::string salt = randomSecret();
  return {.battle = runtime::share(drawBattle(game, players, map, salt)),
          .salt = salt,
          .againstBot = againstBot,
          .version = players.front().version,
          .checksum = players.front().checksum};
}

}  // namespace server
