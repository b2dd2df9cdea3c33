#include "lobby/worldmap/world_map_widget.h"

#include <algorithm>

#include "runtime/log.h"

namespace lobby {

using core::Cell, runtime::Point;

WorldMapWidget::WorldMapWidget(gui::Gui& gui, platform::OptionsManager& options, runtime::PRNG& encounter_rng,
                               std::optional<Point>& last_target)
    : HexMapWidget(gui), options_(options), encounter_rng_(encounter_rng), last_target_(last_target) {}

static const char* soundOf(Cell::Encounter encounter) {
  if (encounter == Cell::ENCOUNTER_BOSS) return "boss_encounter";
  if (encounter == Cell::ENCOUNTER_CHEST) return "chest_encounter";
  return "mine_encounter";
}

std::shared_ptr<WorldMap> WorldMapWidget::fillupBossWorldmap(std::uint32_t tile_seed,
                                                             std::span<const std::uint32_t> storage,
                                                             bool boss_ressurection_allowed,
                                                             std::optional<CustomObject> object) {
  boss_ressurection_allowed_ = boss_ressurection_allowed;
  object_ = object;

  // What players haven't found for long becomes likelier. onLeftStage saves these chances.
  WorldMap::ExtraChances extraChances{};
  const std::vector<std::uint32_t> saved = options_.worldmap_encounter_generators;
  if (saved.size() == extraChances.size()) std::ranges::copy(saved, extraChances.begin());

  const auto bossPictureRng = runtime::PRNG::seededBy(*gui_.application.clock);
  map_ = std::make_shared<WorldMap>(gui_.loop.clock, encounter_rng_, bossPictureRng);
  map_->on_encounter_found = [&gui = gui_](Cell::Encounter encounter) {
    gui.pauseRepeatedTaps();  // otherwise, another quick tap would start a fight
    gui.sounds.Play(soundOf(encounter));
  };
  map_->fillup(tile_seed, extraChances, storage);

  if (last_target_) {
    viewport_.target = *last_target_;
  } else {
    gotoCenter();
  }
  return map_;
}

std::unique_ptr<HexMapRenderer> WorldMapWidget::makeRenderer() {
  return std::make_unique<WorldMapRenderer>(gui_, *map_, viewport_, object_);
}

void WorldMapWidget::onLeftStage() {
  if (!map_) return;
  // What the player hasn't found for long stays likelier on the next map.
  const WorldMap::ExtraChances& chances = map_->extraChances();
  options_.worldmap_encounter_generators = std::vector(chances.begin(), chances.end());
}

bool WorldMapWidget::isOnCompass(Point stage_point) const {
  return WorldMapRenderer::compassOf(gui_.application).covers(stage_point);
}

bool WorldMapWidget::isOnObject(Point stage_point) const {
  return object_ && object_->cell == cellAt(viewport_.toWorld(stage_point));
}

static bool hasUnusedEncounter(const Cell& cell) {
  return cell.state == Cell::STATE_DISCOVERED && cell.content == Cell::CONTENT_ENCOUNTER;
}

// Returns the cell for which a tap is meant; not set outside the map. A boss's picture covers part of the
// cell behind it. Taps there are meant for the boss, unless that cell can be used itself.
std::optional<HexMapWidget::Picked> WorldMapWidget::pickCellOrBoss(Point stage_point) const {
  const auto picked = pickTile(stage_point);
  const bool isIdle = picked && picked->cell.state == Cell::STATE_DISCOVERED &&
                      !hasUnusedEncounter(picked->cell) && !picked->cell.isDeadBoss();
  if (!isIdle) return picked;

  constexpr double coveredHeight = 60;
  const auto [col, row] = cellAt(viewport_.toWorld(stage_point) + Point{0, coveredHeight});
  if (!map_->contains(col, row)) return picked;
  const Cell cellInFront = Cell::Decode(map_->storageCell(col, row));
  const bool hasBoss = hasUnusedEncounter(cellInFront) && cellInFront.encounter == Cell::ENCOUNTER_BOSS;
  return hasBoss ? Picked{{col, row}, cellInFront} : picked;
}

bool WorldMapWidget::clickable(Point stage_point) const {
  if (isOnCompass(stage_point)) return false;
  if (isOnObject(stage_point)) return true;
  const auto picked = pickCellOrBoss(stage_point);
  if (!picked) return false;
  const Cell& cell = picked->cell;
  return cell.state == Cell::STATE_DISCOVERABLE || hasUnusedEncounter(cell) ||
         (cell.isDeadBoss() && boss_ressurection_allowed_);
}

void WorldMapWidget::tap(Point stage_point) {
  if (isOnCompass(stage_point)) return;
  if (isOnObject(stage_point)) {
    // A copy, since the callback may remove the object.
    if (object_picked) object_picked(CustomObject(*object_));
    return;
  }
  const auto picked = pickCellOrBoss(stage_point);
  if (picked) tapCell(*picked);
}

void WorldMapWidget::tapCell(const Picked& picked) {
  const auto& [place, cell] = picked;
  const auto [x, y] = place;
  if (cell.state == Cell::STATE_DISCOVERABLE) {
    if (discoverable_clicked) discoverable_clicked(x, y, cell);
  } else if (cell.isDeadBoss() && boss_ressurection_allowed_) {
    if (encounter_touched) encounter_touched(cell, x, y, 0, /*ressurecting_boss=*/true);
  } else if (hasUnusedEncounter(cell)) {
    const std::uint32_t slot = map_->findEncounterCellIndex(x, y);
    ASSERT(slot != WorldMap::NO_SLOT,
           ("unknown encounter cell at: " + std::to_string(x) + ", " + std::to_string(y)).c_str());
    if (encounter_touched) encounter_touched(cell, x, y, slot, /*ressurecting_boss=*/false);
  } else {
    const bool isUsedUp =
        cell.state == Cell::STATE_DISCOVERED && cell.content == Cell::CONTENT_CONSUMED_ENCOUNTER;
    const bool isBlocked = cell.state == Cell::STATE_DISCOVERABLE_LOCKED;
    if (isUsedUp || isBlocked) gui_.sounds.Play("gui_cancel");
    if (idle_clicked) idle_clicked(cell);
  }
}

}  // namespace lobby
