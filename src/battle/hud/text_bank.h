// The battle's fixed texts by key, each as "English;Russian". Game::Text returns one in the player's
// language.
#pragma once

#include <string>
#include <unordered_map>

#include "runtime/application.h"

namespace battle {

class TextBank {
 public:
  explicit TextBank(runtime::Application& application);
  const std::string& find(const std::string& key) const;  // logs an unknown key and returns an empty text

  // The keys that are used in the code
  // clang-format off
#define TEXT(key) static constexpr const char* key = #key;
  TEXT(CARD_ELEMENT_BLACK) TEXT(CARD_LEVEL) TEXT(CARD_SKILL) TEXT(CARD_SKILL_LOCKED) TEXT(CARD_NO_SKILL)
  TEXT(CLOSE) TEXT(YES) TEXT(NO) TEXT(PASS_ACTIVED)
  TEXT(OPPONENT_WAITING) TEXT(OPPONENT_NOT_LOADED)
  TEXT(BATTLE_TURN_SWITCH_MY) TEXT(BATTLE_TURN_SWITCH_ENEMY) TEXT(BATTLE_TURN_PHASE)
  TEXT(RAID_ROUND) TEXT(RAID_SIDEWAYS) TEXT(RAID_UP_AND_DOWN) TEXT(RAID_ATTACK) TEXT(MODE_TITAN_BATTLE)
  TEXT(RETREAT_TITLE) TEXT(RETREAT_CONFIRM) TEXT(DUNGEON_RETREAT_CONFIRM) TEXT(EXIT_TITLE) TEXT(EXIT_CONFIRM) TEXT(RESTART_TITLE)
  TEXT(RESTART_CONFIRM)
  TEXT(REPLAY_RESULT) TEXT(REPLAY_PLAYER) TEXT(REPLAY_WINS) TEXT(REPLAY_RETREAT) TEXT(REPLAY_GONE)
  TEXT(REPLAY_EXIT) TEXT(REPLAY_NOT_STARTED) TEXT(REPLAY_AUTO_DEFEAT)
  TEXT(BATTLE_RESULT_DEFEAT) TEXT(BATTLE_RESULT_DRAW) TEXT(BATTLE_RESULT_VICTORY)
  TEXT(BATTLE_RESULT_ENEMY_LOST_CONNECTION) TEXT(BATTLE_RESULT_LOST_CONNECTION)
  TEXT(BATTLE_RESULT_ENEMY_RETREAT) TEXT(BATTLE_RESULT_INFO) TEXT(BATTLE_LOST_CONNECTION_TEXT)
  TEXT(BATTLE_ENEMY_RETREAT_TEXT) TEXT(BATTLE_ENEMY_LOST_CONNECTION_TEXT) TEXT(BATTLE_VICTORY_TEXT)
  TEXT(BATTLE_DEFEAT_TEXT) TEXT(BATTLE_DRAW_TEXT) TEXT(BATTLE_VICTORY_FULL_FIELD_TEXT)
  TEXT(BATTLE_DEFEAT_FULL_FIELD_TEXT) TEXT(BATTLE_DRAW_FULL_FIELD_TEXT) TEXT(BATTLE_VICTORY_POWER_TEXT)
  TEXT(BATTLE_VICTORY_POWER_TEXT_END) TEXT(BATTLE_POWER_COUNTER_TEXT) TEXT(BATTLE_AUTO_DEFEAT)
  TEXT(BATTLE_ENEMY_AUTO_DEFEAT) TEXT(BATTLE_EVEN_FULL_FIELD_TEXT) TEXT(BATTLE_TIMEOUTS_VICTORY_TEXT) TEXT(BATTLE_TIE_IS_LOST_TEXT)
  TEXT(EMOTIONS)
  TEXT(DUNGEON_ROOM) TEXT(DUNGEON_PHASE) TEXT(DUNGEON_PASS)
  TEXT(DUNGEON_HIT_TYPE_0) TEXT(DUNGEON_HIT_TYPE_1) TEXT(DUNGEON_HIT_TYPE_3)
  TEXT(DUNGEON_END_VICTORY_BOSS) TEXT(DUNGEON_END_VICTORY_DROP_RECIPE) TEXT(DUNGEON_END_VICTORY_DROP_CHEST)
  TEXT(DUNGEON_SELECT) TEXT(DUNGEON_HIRE) TEXT(DUNGEON_NOBODY_ENTERS) TEXT(DUNGEON_SKILL) TEXT(DUNGEON_BOSS) TEXT(DUNGEON_CLASS_HP)
  TEXT(DUNGEON_STAT_HEALTH) TEXT(DUNGEON_STAT_DAMAGE) TEXT(DUNGEON_STAT_RANGE) TEXT(DUNGEON_STAT_SPEED)
  TEXT(DUNGEON_STAT_CRITICAL) TEXT(DUNGEON_STAT_EVASION) TEXT(DUNGEON_STAT_BLOCK)
  TEXT(DUNGEON_KEY_TITLE) TEXT(DUNGEON_KEY_ELE_FIRE) TEXT(DUNGEON_KEY_ELE_WATER) TEXT(DUNGEON_KEY_ELE_EARTH)
  TEXT(DUNGEON_KEY_ELE_AIR)
  TEXT(DUNGEON_END_DEFEAT) TEXT(DUNGEON_TREASURE_FOUNDED_TITLE) TEXT(DUNGEON_TREASURE_FOUNDED_TEXT)
  TEXT(UNDER_CURSE_TEXT) TEXT(UNDER_DEBUFFS_TEXT) TEXT(UNDER_DEBUFFS_TEXT_ADD)
#undef TEXT
      // clang-format on

      // Prefixes of further keys
      static constexpr const char* CARD_ELEMENT = "CARD_ELEMENT_";  // followed by the element in capitals
  static constexpr const char* CARD_TYPES = "CARD_TYPES_";          // followed by the CardInfo::Kind
  static constexpr const char* EMOTION = "EMOTION_";              // followed by the emote's name in capitals
  static constexpr const char* DUNGEON_CLASS = "DUNGEON_CLASS_";  // followed by the number of the class
  static constexpr const char* DUNGEON_SKILL_OF =
      "DUNGEON_SKILL_";  // followed by class, "_", number, and "_NAME" or "_DESCR"
  // Followed by the boss's word in capitals
  static constexpr const char* DUNGEON_BOSS_SKILL = "DUNGEON_BOSS_SKILL_";

 private:
  runtime::Log& log_;
  std::unordered_map<std::string, std::string> texts_;
};

// Returns the form of a Russian noun that follows the number `value`. The arguments are the forms that
// follow 1, 2 and 5, such as "карта", "карты" and "карт".
std::string GetWordDecline(int value, const std::string& form1, const std::string& form2,
                           const std::string& form3);

}  // namespace battle
