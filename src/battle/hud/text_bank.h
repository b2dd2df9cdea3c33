// The battle's fixed texts by key, each as "English;Russian". Game::Text gives one to show.
#pragma once

#include <string>
#include <unordered_map>

#include "runtime/application.h"

namespace battle {

class TextBank {
 public:
  explicit TextBank(runtime::Application& application);
  const std::string& find(const std::string& key) const;  // an unknown one is logged and gives nothing

  // The keys that code names
  // clang-format off
#define TEXT(key) static constexpr const char* key = #key;
  TEXT(CARD_ELEMENT_BLACK) TEXT(CARD_LEVEL) TEXT(CARD_SKILL) TEXT(CARD_SKILL_LOCKED) TEXT(CARD_NO_SKILL)
  TEXT(CLOSE) TEXT(YES) TEXT(NO) TEXT(PASS_ACTIVED)
  TEXT(OPPONENT_WAITING) TEXT(OPPONENT_NOT_LOADED)
  TEXT(BATTLE_TURN_SWITCH_MY) TEXT(BATTLE_TURN_SWITCH_ENEMY) TEXT(BATTLE_TURN_PHASE)
  TEXT(RAID_ROUND) TEXT(RAID_ATTACK) TEXT(MODE_TITAN_BATTLE)
  TEXT(RETREAT_TITLE) TEXT(RETREAT_CONFIRM) TEXT(EXIT_TITLE) TEXT(EXIT_CONFIRM) TEXT(RESTART_TITLE)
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
  TEXT(BATTLE_ENEMY_AUTO_DEFEAT)
  TEXT(EMOTIONS)
  TEXT(UNDER_CURSE_TEXT) TEXT(UNDER_DEBUFFS_TEXT) TEXT(UNDER_DEBUFFS_TEXT_ADD)
#undef TEXT
      // clang-format on

      // Beginnings of others
      static constexpr const char* CARD_ELEMENT = "CARD_ELEMENT_";  // and the element in capitals
  static constexpr const char* CARD_TYPES = "CARD_TYPES_";          // and the card's kind
  static constexpr const char* EMOTION = "EMOTION_";                // and the emote's name in capitals

 private:
  runtime::Log& log_;
  std::unordered_map<std::string, std::string> texts_;
};

}  // namespace battle
