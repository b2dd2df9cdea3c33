// A cell of a world map in its stored form, and the list of all bosses.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "core/language.h"

namespace core {

// The position of a value in a packed number. Positions are counted from the lowest bit.
struct BitField {
  std::uint32_t position, length;

  constexpr std::uint32_t mask() const { return (1u << length) - 1; }
  constexpr std::uint32_t read(std::uint32_t word) const { return word >> position & mask(); }
  constexpr std::uint32_t shifted(std::uint32_t value) const { return value << position; }
  constexpr std::uint32_t replaceIn(std::uint32_t word, std::uint32_t value) const {
    const std::uint32_t otherBits = word & ~shifted(mask());
    return otherBits | shifted(value);
  }
};

struct Cell {
  enum Setting : std::uint32_t { SETTING_SAND, SETTING_GRASS, SETTING_LAVA, SETTING_SNOW, SETTING_NUM };
  enum State : std::uint32_t {
    STATE_FOGOFWAR,
    STATE_MISTYFOG,
    STATE_DISCOVERABLE,
    STATE_DISCOVERABLE_LOCKED,  // can be discovered after the adjacent boss is defeated
    STATE_DISCOVERED
  };
  // The states on the map of a clan war, where all cells are known and some can't be passed. Each state has a
  // highlighted variant (SHOWN), which differs in one bit.
  enum ClanWarState : std::uint32_t {
    STATE_CLANWAR_PASSABLE,
    STATE_CLANWAR_PASSABLE_SHOWN,
    STATE_CLANWAR_UNPASSABLE,
    STATE_CLANWAR_UNPASSABLE_SHOWN
  };
  static constexpr std::uint32_t HIGHLIGHT_BIT = 1;
  enum Content : std::uint32_t {
    CONTENT_WILDERNESS,
    CONTENT_ENCOUNTER,
    CONTENT_CONSUMED_ENCOUNTER,
    CONTENT_CASTLE
  };
  enum Encounter : std::uint32_t { NO_ENCOUNTER, ENCOUNTER_BOSS, ENCOUNTER_CHEST, ENCOUNTER_RESOURCE };

  // What `encounter_value` means depends on the encounter.
  enum ChestValue : std::uint32_t {
    ENCOUNTERVALUE_CHEST_SMALL,
    ENCOUNTERVALUE_CHEST_MEDIUM,
    ENCOUNTERVALUE_CHEST_BIG
  };
  enum ResourceValue : std::uint32_t {
    ENCOUNTERVALUE_RESOURCE_COINS,
    ENCOUNTERVALUE_RESOURCE_CATALYSTS,
    ENCOUNTERVALUE_RESOURCE_EMERALDS
  };
  // The reward for a boss is in the lowest bits. The bits above them are the boss's index.
  enum BossReward : std::uint32_t {
    ENCOUNTERVALUE_BOSS_RUNE,
    ENCOUNTERVALUE_BOSS_KEY,
    ENCOUNTERVALUE_BOSS_TOME,
    ENCOUNTERVALUE_BOSS_CARD_SHARD
  };
  static constexpr std::uint32_t ENCOUNTERVALUE_BOSS_BITS = 2;  // of the reward

  std::uint32_t setting_id = 0, tile_id = 0;
  std::uint32_t state = 0;  // a State, or on the map of a clan war a ClanWarState
  std::uint32_t content = 0, encounter = 0, encounter_value = 0;

  bool operator==(const Cell&) const = default;
  // Whether the cell's boss has been defeated
  bool isDeadBoss() const {
    const bool isUsedUp = state == STATE_DISCOVERED && content == CONTENT_CONSUMED_ENCOUNTER;
    return isUsedUp && encounter == ENCOUNTER_BOSS;
  }
  // These are only meaningful for the encounter with a boss.
  std::uint32_t bossIndex() const { return BOSS_INDEX.read(encounter_value); }
  std::uint32_t bossReward() const { return BOSS_REWARD.read(encounter_value); }

  // A cell is packed into 20 bits, in which its values have these places.
  static constexpr BitField SETTING_FIELD{.position = 0, .length = 2};
  static constexpr BitField TILE_FIELD{.position = 2, .length = 4};
  static constexpr BitField STATE_FIELD{.position = 6, .length = 3};
  static constexpr BitField CONTENT_FIELD{.position = 9, .length = 2};
  static constexpr BitField ENCOUNTER_FIELD{.position = 11, .length = 2};
  static constexpr BitField ENCOUNTER_VALUE_FIELD{.position = 13, .length = 7};
  static constexpr std::uint32_t BITS = 20, BITS_MASK = (1u << BITS) - 1;

  // Unpacks a cell.
  static constexpr Cell Decode(std::uint32_t word) {
    Cell cell;
    cell.setting_id = SETTING_FIELD.read(word);
    cell.tile_id = TILE_FIELD.read(word);
    cell.state = STATE_FIELD.read(word);
    cell.content = CONTENT_FIELD.read(word);
    cell.encounter = ENCOUNTER_FIELD.read(word);
    cell.encounter_value = ENCOUNTER_VALUE_FIELD.read(word);
    return cell;
  }
  // Returns the packed cell.
  constexpr std::uint32_t storageValue() const {
    return SETTING_FIELD.shifted(setting_id) | TILE_FIELD.shifted(tile_id) | STATE_FIELD.shifted(state) |
           CONTENT_FIELD.shifted(content) | ENCOUNTER_FIELD.shifted(encounter) |
           ENCOUNTER_VALUE_FIELD.shifted(encounter_value);
  }
  // These read or replace a single value of a packed cell.
  static constexpr std::uint32_t DecodeState(std::uint32_t word) { return STATE_FIELD.read(word); }
  static constexpr std::uint32_t DecodeContent(std::uint32_t word) { return CONTENT_FIELD.read(word); }
  static constexpr std::uint32_t EncodeState(std::uint32_t word, std::uint32_t state) {
    return STATE_FIELD.replaceIn(word, state);
  }
  static constexpr std::uint32_t EncodeContent(std::uint32_t word, std::uint32_t content) {
    return CONTENT_FIELD.replaceIn(word, content);
  }

  // The bosses by their index. The name of a boss's picture is also the boss's id.
  struct Boss {
    std::string_view filename;
    Text name;
  };
  static const std::array<Boss, 32> bosses;

 private:
  // The parts of a boss's `encounter_value`
  static constexpr BitField BOSS_REWARD{.position = 0, .length = ENCOUNTERVALUE_BOSS_BITS};
  static constexpr BitField BOSS_INDEX{.position = ENCOUNTERVALUE_BOSS_BITS, .length = 5};
};

// A cell with its coordinates, in the form in which maps are stored and sent. The lowest 6 bits are x, the
// next 6 are y, and the others are the cell.
struct CellWord {
  static constexpr std::uint32_t SHIFT_BITS = 6, MAX_SIZE = 1u << SHIFT_BITS, SIZE_BITS_MASK = MAX_SIZE - 1,
                                 COORD_BITS_MASK = MAX_SIZE * MAX_SIZE - 1;

  static constexpr std::uint32_t PackCoords(std::uint32_t x, std::uint32_t y) { return x | y << SHIFT_BITS; }
  // `cell` is a packed cell, as `Cell::storageValue` returns it.
  static constexpr std::uint32_t PackCellWithCoords(std::uint32_t cell, std::uint32_t x, std::uint32_t y) {
    return cell << 2 * SHIFT_BITS | PackCoords(x, y);
  }
  static constexpr std::uint32_t x(std::uint32_t word) { return word & SIZE_BITS_MASK; }
  static constexpr std::uint32_t y(std::uint32_t word) { return word >> SHIFT_BITS & SIZE_BITS_MASK; }
  static constexpr std::uint32_t cell(std::uint32_t word) { return word >> 2 * SHIFT_BITS; }

  // These convert cells with their coordinates to the text in which maps are stored and sent, and back. A
  // malformed text throws std::runtime_error.
  static std::string pack(std::span<const std::uint32_t> words);
  static std::vector<std::uint32_t> unpack(std::string_view text);
};

}  // namespace core
