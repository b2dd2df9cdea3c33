/*
 * Assigns a slot number to each changed cell and queues slot and word pairs for the next request.
 * Loading the stored words sets up the slot bookkeeping per cell, which add() then reads and
 * updates. flush() empties the queue and the used points but keeps the encounter slots and the
 * slot counter, so numbering continues across requests. It has to come after the queue has been
 * read, as the queued changes are gone afterwards.
 */
#include "lobby/worldmap/world_changes.h"

#include <bitset>

#include "lobby/worldmap/tiles.h"
#include "runtime/log.h"

namespace lobby {

using core::Cell, core::CellWord;

bool isKnownCell(const Cell& cell) {
  // Lands differ in their number of tiles: id 11 is the last one of sand, but unknown in snow,
  // which ends at 10.
  const bool is_tile_known = cell.tile_id < tilesOf(cell.setting_id).size();
  const bool is_state_known = cell.state <= Cell::STATE_DISCOVERED;
  if (!is_tile_known || !is_state_known) return false;

  const bool lacks_encounter =
      cell.content == Cell::CONTENT_ENCOUNTER && cell.encounter == Cell::NO_ENCOUNTER;
  if (lacks_encounter) return false;

  // There are three kinds of chests and three of resources. For other cells, any value is allowed.
  const bool is_chest = cell.encounter == Cell::ENCOUNTER_CHEST;
  const bool is_resource = cell.encounter == Cell::ENCOUNTER_RESOURCE;
  if (is_chest) return cell.encounter_value <= Cell::ENCOUNTERVALUE_CHEST_BIG;
  if (is_resource) return cell.encounter_value <= Cell::ENCOUNTERVALUE_RESOURCE_EMERALDS;
  return true;
}

// Returns the position of the word's cell in a map that is stored row by row.
static std::size_t indexOf(std::uint32_t word) { return word & CellWord::COORD_BITS_MASK; }

WorldChanges::WorldChanges(std::span<const std::uint32_t> stored_words) {
  for (const std::uint32_t word : stored_words) {
    // A word's slot is its position in `stored_words`, so unknown cells have to be counted too, or
    // all later numbers would shift.
    const std::uint32_t slot = next_free_slot_;
    ++next_free_slot_;
    CellSlots& slots = slots_[indexOf(word)];
    slots.next_change = slot;  // even if the cell is unknown

    const Cell cell = Cell::Decode(CellWord::cell(word));
    if (isKnownCell(cell) && cell.content == Cell::CONTENT_ENCOUNTER) slots.encounter = slot;
  }
}

// For example, if slots 0 to 2 are stored and slot 2 has this cell, the first change overwrites
// slot 2. After flush(), the next change gets slot 3, and so does another one before the following
// flush().
void WorldChanges::add(int x, int y, std::uint32_t cell) {
  const std::uint32_t word = CellWord::PackCellWithCoords(cell, x, y);
  CellSlots& slots = slots_[indexOf(word)];
  if (slots.next_change == NO_SLOT) {
    slots.next_change = next_free_slot_;  // further changes reuse it until the next request
    ++next_free_slot_;
  }
  const std::uint32_t slot = slots.next_change;

  // When the player has found something and uses it up, the request has to name the slot.
  const std::uint32_t content = Cell::DecodeContent(cell);
  if (content == Cell::CONTENT_ENCOUNTER) slots.encounter = slot;
  if (content == Cell::CONTENT_CONSUMED_ENCOUNTER) slots.encounter = NO_SLOT;

  // An earlier change of the same cell stays in the queue, with the same slot but ahead of this
  // one.
  queue_.push_back(slot);
  queue_.push_back(word);
}

void WorldChanges::useExplorationPoint(double now) {
  if (!exploring_since_) exploring_since_ = now;
  ++exploration_points_used_;
}

void WorldChanges::useRessurectionPoint() {
  ASSERT(!is_ressurection_point_used_);
  is_ressurection_point_used_ = true;
}

std::string WorldChanges::storageQueueText() const {
  std::string text;
  for (const std::uint32_t value : queue_) {
    if (!text.empty()) text += ";";
    text += std::to_string(value);
  }
  return text;
}

void WorldChanges::flush() {
  queue_.clear();
  // Without a slot here, the next change of a cell takes a new number instead of overwriting a
  // slot from an earlier request.
  for (CellSlots& slots : slots_) slots.next_change = NO_SLOT;
  exploration_points_used_ = 0;
  exploring_since_.reset();
  is_ressurection_point_used_ = false;
}

std::uint32_t WorldChanges::findEncounterCellIndex(int x, int y) const {
  // Needed because an `x` of MAX_SIZE would otherwise read the first cell of the next row.
  const bool is_on_map = x >= 0 && x < MAX_SIZE && y >= 0 && y < MAX_SIZE;
  if (!is_on_map) return NO_SLOT;
  return slots_[y * MAX_SIZE + x].encounter;
}

std::uint32_t WorldChanges::CountKnownCells(std::span<const std::uint32_t> words,
                                            std::vector<std::uint32_t>* cells) {
  std::bitset<MAX_SIZE * MAX_SIZE> is_counted;
  for (const std::uint32_t word : words) {
    const std::size_t index = indexOf(word);
    const bool is_first_of_cell = !is_counted[index];
    if (cells && is_first_of_cell) cells->push_back(word);
    is_counted.set(index);
  }
  return static_cast<std::uint32_t>(is_counted.count());
}

}  // namespace lobby
