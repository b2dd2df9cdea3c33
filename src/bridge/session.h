// What the lobby tells the battle module before a battle.
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "bridge/card_database.h"
#include "runtime/mixer.h"
#include "runtime/picture.h"
#include "runtime/record.h"

namespace bridge {

// Decks and upgrades are kept by card kind: 0 units, 1 spells, 2 specials, 3 weapons.
struct CardCount {
  std::string id;
  int count = 0;
};
using CardCounts = std::array<std::vector<CardCount>, 4>;
int kindOf(const std::string& cardID);  // -1 for what is no card
void add(CardCounts& deck, const std::string& cardID, int copies = 1);
using Corners = std::array<int, 4>;  // top, right, bottom, left; other cards have one value, the first
using Grinds = std::array<std::map<std::string, Corners>, 4>;

// A new one names nothing.
struct Session {
  // The values of a module that nobody gave a session.
  static Session standAlone();

  // The battle
  std::string gameMode;
  bool duelBotMode = false;  // the computer poses as a human
  std::string map_filename;  // none: the mode chooses
  std::string map_setting;   // "fire", "water", "earth", "air" or "dungeon"
  std::uint32_t initial_seed = 0;
  unsigned turn_timeout = 0;  // seconds
  bool first_turn_is_mine = false;
  double stupidMoveChance = 0;                      // of a random move of the computer opponent
  runtime::RecordPtr replayContent, dungeonConfig;  // none in other battles
  std::uint16_t harnessPort = 0;  // of the developers' relay on this machine; the lobby never names one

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
