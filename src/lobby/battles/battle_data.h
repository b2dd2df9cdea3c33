// Describes a battle before it begins. Created by the battle's launcher, or from the matchmaker's message.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "bridge/session.h"
#include "lobby/rules/deck_preset.h"
#include "runtime/prng.h"

namespace bridge {
enum class BattleKind : unsigned;  // its header isn't included, because it changes with each new kind
}

namespace lobby {

class GameSession;
using bridge::BattleKind;
using CardLevels = DeckPreset::Cards;  // by card id; 0 for cards that aren't listed

struct BattleData {
  struct Player {
    std::string id;  // player id, unique across platforms; for the computer a word such as "ai"
    std::string name, avatar;
    std::uint32_t rating = 0, hp = 0;
    std::string deck = {};  // how many of each card: "c_red_monk:2;d_red_arrow:1"
    CardLevels card_levels = {};
    std::vector<std::string> hand = {}, skilled_units = {};
  };

  BattleKind kind{};
  std::array<Player, 2> players;  // in battles against the computer, the first one is the player
  unsigned first_turn_player_index = 0;
  std::string board, setting;  // such as "l1_morv_4x4" and "fire", if the kind of battle has no fixed ones
  std::uint32_t turn_timeout = 0;  // seconds; 0 for the default of the battle's kind or of the login data
  double stupid_move_chance = 0;
  std::optional<std::uint32_t> seed;
  std::string session_uuid, salt;  // `salt` is only set for duels that the server referees
  runtime::RecordPtr replay_content, dungeon_config;

  const char* mode() const;  // the battle module's name for this kind of battle
  // Index of the player's own side. Throws runtime::AssertionError if the player isn't in this battle.
  unsigned myIndex(const std::string& qvuid) const;

  // Returns the input of the battle module, without pictures and sounds.
  bridge::Session moduleInput(const GameSession& account, runtime::PRNG& chance, bool on_steam) const;
};

// Returns a battle of the player against the computer, with the default values of this kind, but without
// cards.
BattleData battleAgainstComputer(BattleKind kind, const GameSession& session);
// Adds the player's deck with the levels and skills of its cards, and draws a hand.
void addOwnDeck(BattleData& data, GameSession& session, runtime::PRNG& chance);

// Parses the matchmaker's duel message. Throws std::runtime_error that says what is wrong with it.
BattleData readDuel(const runtime::Record& push);

}  // namespace lobby
