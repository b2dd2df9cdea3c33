// What the server has to know about the player's world: the cells that the player has changed, and the points
// that were used for this. Collects them for the next request.
//
// The server stores changed cells in numbered slots. Each contains one word: a cell and its coordinates. If
// several slots contain the same cell, the last one counts.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "core/cell.h"

namespace lobby {

class WorldChanges {
 public:
  static constexpr std::uint32_t NO_SLOT = ~0u;

  // `stored_words` are the contents of the server's slots.
  explicit WorldChanges(std::span<const std::uint32_t> stored_words = {});

  void add(int x, int y, std::uint32_t cell);
  void useExplorationPoint(double now);  // `now` is the time on the game clock
  void useRessurectionPoint();           // only allowed once for each request

  // The next request
  std::span<const std::uint32_t> storageQueue() const { return queue_; }  // slot, word, slot, word ...
  std::string storageQueueText() const;                                   // "slot;word;slot;word ..."
  std::uint32_t explorationPointsUsed() const { return exploration_points_used_; }
  // When the first of these points was used, on the game clock; not set if there is none
  std::optional<double> exploringSince() const { return exploring_since_; }
  bool ressurectionPointUsed() const { return is_ressurection_point_used_; }
  void flush();  // begins with the next request

  // The server's slots
  std::uint32_t knownCellsNumber() const { return next_free_slot_; }  // number of slots in use
  // Returns the slot of an encounter that hasn't been used up; NO_SLOT if there is none in this cell.
  std::uint32_t findEncounterCellIndex(int x, int y) const;
  // Returns how many different cells the words describe. The first word of each cell is added to `cells`.
  static std::uint32_t CountKnownCells(std::span<const std::uint32_t> words,
                                       std::vector<std::uint32_t>* cells = nullptr);

 private:
  static constexpr int MAX_SIZE = core::CellWord::MAX_SIZE;
  struct CellSlots {
    std::uint32_t next_change = NO_SLOT;  // will be overwritten by it; without a slot, it gets a new one
    std::uint32_t encounter = NO_SLOT;
  };

  std::array<CellSlots, MAX_SIZE * MAX_SIZE> slots_;
  std::uint32_t next_free_slot_ = 0;
  std::vector<std::uint32_t> queue_;
  std::uint32_t exploration_points_used_ = 0;
  std::optional<double> exploring_since_;
  bool is_ressurection_point_used_ = false;
};

// Returns false for stored cells with an unknown tile, state or value. They are ignored, since they would be
// drawn as something else.
bool isKnownCell(const core::Cell& cell);

}  // namespace lobby
