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

struct Cell {
  enum Setting : std::uint32_t { SETTING_SAND, SETTING_GRASS, SETTING_LAVA, SETTING_SNOW, SETTING_NUM };
  enum State : std::uint32_t {
    STATE_FOGOFWAR,
    STATE_MISTYFOG,
    STATE_DISCOVERABLE,
    STATE_DISCOVERABLE_LOCKED,  // can be discovered after the adjacent boss is defeated
    STATE_DISCOVERED,
    // The states of a cell on the map of a clan war, which reuse the values above. They say whether the cell
    // can be passed.
    STATE_CLANWAR_PASSABLE = 0,
    STATE_CLANWAR_PASSABLE_SHOWN,
    STATE_CLANWAR_UNPASSABLE,
    STATE_CLANWAR_UNPASSABLE_SHOWN
  };
  // In a clan war, each state has a highlighted variant (SHOWN), which differs in this bit.
  static constexpr std::uint32_t HIGHLIGHT_BIT = 1;
  enum Content : std::uint32_t {
    CONTENT_WILDERNESS,
    CONTENT_ENCOUNTER,
    CONTENT_CONSUMED_ENCOUNTER,
    CONTENT_CASTLE
  };
  enum Encounter : std::uint32_t { NO_ENCOUNTER, ENCOUNTER_BOSS, ENCOUNTER_CHEST, ENCOUNTER_RESOURCE };
  enum EncounterValue : std::uint32_t {
    ENCOUNTERVALUE_CHEST_SMALL = 0,
    ENCOUNTERVALUE_CHEST_MEDIUM,
    ENCOUNTERVALUE_CHEST_BIG,
    ENCOUNTERVALUE_RESOURCE_COINS = 0,
    ENCOUNTERVALUE_RESOURCE_CATALYSTS,
    ENCOUNTERVALUE_RESOURCE_EMERALDS,
    ENCOUNTERVALUE_BOSS_RUNE = 0,  // the reward for a boss; the higher bits contain the boss's index
    ENCOUNTERVALUE_BOSS_KEY,
    ENCOUNTERVALUE_BOSS_TOME,
    ENCOUNTERVALUE_BOSS_CARD_SHARD,
    ENCOUNTERVALUE_BOSS_BITS = 2
  };

  std::uint32_t setting_id = 0, tile_id = 0, state = 0, content = 0, encounter = 0, encounter_value = 0;

  bool operator==(const Cell&) const = default;
  // Whether the cell's boss has been defeated
  bool isDeadBoss() const {
    const bool isUsedUp = state == STATE_DISCOVERED && content == CONTENT_CONSUMED_ENCOUNTER;
    return isUsedUp && encounter == ENCOUNTER_BOSS;
  }
  // For a boss, the lowest two bits of `encounter_value` are the reward, and the others are the boss's index.
  std::uint32_t bossIndex() const { return encounter_value >> ENCOUNTERVALUE_BOSS_BITS & 31; }
  std::uint32_t bossReward() const { return encounter_value & 3; }

  // A cell is packed into 20 bits. Starting at the lowest bit: setting (2 bits), tile (4), state (3), content
  // (2), encounter (2), encounter value (7).
  static constexpr std::uint32_t BITS = 20, BITS_MASK = (1u << BITS) - 1;
  // Unpacks a cell. For example, the state is in three bits (a mask of 7) above the lowest six.
  static constexpr Cell Decode(std::uint32_t word) {
    Cell cell;
    cell.setting_id = word & 3;
    cell.tile_id = word >> 2 & 15;
    cell.state = word >> 6 & 7;
    cell.content = word >> 9 & 3;
    cell.encounter = word >> 11 & 3;
    cell.encounter_value = word >> 13 & 127;
    return cell;
  }
  // Returns the packed cell.
  constexpr std::uint32_t storageValue() const {
    return setting_id | tile_id << 2 | state << 6 | content << 9 | encounter << 11 | encounter_value << 13;
  }
  // These read or replace a single value of a packed cell.
  static constexpr std::uint32_t DecodeState(std::uint32_t word) { return word >> 6 & 7; }
  static constexpr std::uint32_t DecodeContent(std::uint32_t word) { return word >> 9 & 3; }
  static constexpr std::uint32_t EncodeState(std::uint32_t word, std::uint32_t state) {
    const std::uint32_t withoutState = word & ~(7u << 6);
    return withoutState | state << 6;
  }
  static constexpr std::uint32_t EncodeContent(std::uint32_t word, std::uint32_t content) {
    const std::uint32_t withoutContent = word & ~(3u << 9);
    return withoutContent | content << 9;
  }

  // The bosses by their index. The name of a boss's picture is also the boss's id.
  struct Boss {
    std::string_view filename;
    Text name;
  };
  static const std::array<Boss, 32> bosses;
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
