// Everything that the lobby passes to the battle module before a battle.
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "bridge/card_database.h"
#include "runtime/mixer.h"
#include "runtime/picture.h"
#include "runtime/record.h"

namespace bridge {

enum CardKind { UNITS, SPELLS, SPECIALS, WEAPONS };     // in the order in which decks and upgrades are stored
std::optional<CardKind> kindOf(const std::string& id);  // not set if it isn't the id of a card

// The cards of a deck by their kind
struct CardCount {
  std::string id;
  int count = 0;
};
using CardCounts = std::array<std::vector<CardCount>, 4>;
void add(CardCounts& deck, const std::string& cardID, int copies = 1);

// The values of a unit: top, right, bottom, left. Other cards have only one value, the first.
using Corners = std::array<int, 4>;
// The upgrades of a player's cards, by kind and id. The battle adds them to the values of the card.
using Grinds = std::array<std::map<std::string, Corners>, 4>;

// Everything is empty or 0 by default.
struct Session {
  // Default values for a module that is started without a session.
  static Session standAlone();

  // The battle
  std::string gameMode;
  bool duelBotMode = false;  // true: the computer opponent poses as a player
  std::string map_filename;  // empty: the mode chooses
  std::string map_setting;   // "fire", "water", "earth", "air" or "dungeon"
  std::uint32_t initial_seed = 0;
  unsigned turn_timeout = 0;  // seconds
  bool first_turn_is_mine = false;
  double stupidMoveChance = 0;  // probability that the computer opponent makes a random move
  runtime::RecordPtr replayContent, dungeonConfig;  // null in battles that don't use them
  std::uint16_t harnessPort = 0;  // port of the developers' relay on this computer; never set by the lobby

  // The sides
  std::string my_name, enemy_name;
  unsigned my_hp = 0, enemy_hp = 0;
  unsigned my_rating = 0, enemy_rating = 0;
  runtime::PicturePtr my_avatar, enemy_avatar;
  CardCounts my_cards, enemy_cards;
  Grinds my_grinds, enemy_grinds;
  std::vector<std::string> my_skilled_units, enemy_skilled_units;
  std::vector<std::string> my_hand, enemy_hand;

  // Texts, pictures and sounds
  std::string language;  // "ru" or "en"
  std::shared_ptr<const CardDatabase> cardDatabase;
  std::map<std::string, runtime::PicturePtr> cardImages, gameplayImages;
  std::map<std::string, runtime::SoundPtr> sounds;

  // The device
  std::array<unsigned, 4> safeAreaInsets{};  // left, top, right, bottom, in pixels
  bool useMipmapping = false, touchScreenMode = false, lowEndDevice = false;
};

}  // namespace bridge
