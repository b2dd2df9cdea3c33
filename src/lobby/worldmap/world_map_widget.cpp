#include "lobby/worldmap/world_map_widget.h"

#include <algorithm>

#include "runtime/log.h"

namespace lobby {

using core::Cell, runtime::Point;

WorldMapWidget::WorldMapWidget(gui::Gui& gui, platform::OptionsManager& options, runtime::PRNG& encounter_rng,
                               std::optional<Point>& last_target)
    : HexMapWidget(gui), options_(options), encounter_rng_(encounter_rng), last_target_(last_target) {}

// Returns the sound that is played when the player discovers this.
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
  WorldMap::ExtraChances extra_chances{};
  const std::vector<std::uint32_t> saved_chances = options_.worldmap_encounter_generators;
  const bool are_saved = saved_chances.size() == extra_chances.size();  // false before the first visit
  if (are_saved) std::ranges::copy(saved_chances, extra_chances.begin());

  const auto boss_picture_rng = runtime::PRNG::seededBy(*gui_.application.clock);
  map_ = std::make_shared<WorldMap>(gui_.loop.clock, encounter_rng_, boss_picture_rng);
  map_->on_encounter_found = [&gui = gui_](Cell::Encounter encounter) {
    gui.taps.pauseRepeated();  // otherwise, another quick tap would start a fight
    gui.sounds.Play(soundOf(encounter));
  };
  map_->fillup(tile_seed, extra_chances, storage);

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

// Called when the map is closed.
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
  const core::OffsetCoord cell = cellAt(viewport_.toWorld(stage_point));
  return object_ && object_->cell == cell;
}

// Whether the cell contains something to collect or to fight.
static bool hasUnusedEncounter(const Cell& cell) {
  return cell.state == Cell::STATE_DISCOVERED && cell.content == Cell::CONTENT_ENCOUNTER;
}

// Returns the cell for which a tap is meant; not set outside the map. A boss's picture covers part of the
// cell behind it, or of the area beyond the map's edge. Taps there are meant for the boss, unless that cell
// can be used itself or is under clouds.
std::optional<HexMapWidget::Picked> WorldMapWidget::pickCellOrBoss(Point stage_point) const {
  const std::optional<Picked> picked = pickTile(stage_point);
  if (picked) {
    const std::uint32_t state = picked->cell.state;
    const bool is_under_clouds = state == Cell::STATE_FOGOFWAR || state == Cell::STATE_MISTYFOG;
    const bool is_usable = actionFor(picked->cell) != Action::explain_idle_cell;
    if (is_under_clouds || is_usable) return picked;
  }

  constexpr double covered_height = 60;
  const Point point_in_front = viewport_.toWorld(stage_point) + Point{0, covered_height};
  const core::OffsetCoord place = cellAt(point_in_front);
  if (!map_->contains(place.col, place.row)) return picked;
  const Cell cell_in_front = Cell::Decode(map_->storageCell(place.col, place.row));
  const bool has_boss = hasUnusedEncounter(cell_in_front) && cell_in_front.encounter == Cell::ENCOUNTER_BOSS;
  if (!has_boss) return picked;
  return Picked{place, cell_in_front};
}

// Returns what a tap there does.
WorldMapWidget::TapTarget WorldMapWidget::targetAt(Point stage_point) const {
  if (isOnCompass(stage_point)) return {};
  if (isOnObject(stage_point)) return {.action = Action::pick_object};
  const std::optional<Picked> picked = pickCellOrBoss(stage_point);
  if (!picked) return {};
  return {.action = actionFor(picked->cell), .picked = *picked};
}

// Returns what the player can do in this cell.
WorldMapWidget::Action WorldMapWidget::actionFor(const Cell& cell) const {
  if (cell.state == Cell::STATE_DISCOVERABLE) return Action::discover;
  if (cell.isDeadBoss() && boss_ressurection_allowed_) return Action::revive_boss;
  if (hasUnusedEncounter(cell)) return Action::use_encounter;
  return Action::explain_idle_cell;
}

// Called when the mouse moves.
bool WorldMapWidget::clickable(Point stage_point) const {
  const Action action = targetAt(stage_point).action;
  return action != Action::none && action != Action::explain_idle_cell;
}

// Called when the player taps the map.
void WorldMapWidget::tap(Point stage_point) {
  const auto [action, picked] = targetAt(stage_point);
  const auto& [place, cell] = picked;
  switch (action) {
    case Action::none:
      return;
    case Action::pick_object:
      return pickObject();
    case Action::discover:
      if (discoverable_clicked) discoverable_clicked(place.col, place.row, cell);
      return;
    case Action::use_encounter:
      return tapEncounter(picked);
    case Action::revive_boss:
      if (dead_boss_touched) dead_boss_touched(cell, place.col, place.row);
      return;
    case Action::explain_idle_cell:
      return tapIdleCell(cell);
  }
}

void WorldMapWidget::pickObject() {
  const CustomObject object = *object_;  // a copy, since the callback may remove the object
  if (object_picked) object_picked(object);
}

// Called when the player taps a chest, a mine or a living boss.
void WorldMapWidget::tapEncounter(const Picked& picked) {
  const auto [x, y] = picked.place;
  const std::uint32_t slot = map_->changes().findEncounterCellIndex(x, y);
  const std::string place = std::to_string(x) + ", " + std::to_string(y);
  ASSERT(slot != WorldChanges::NO_SLOT, ("unknown encounter cell at: " + place).c_str());
  if (encounter_touched) encounter_touched(picked.cell, x, y, slot);
}

// Called when the player taps a cell where nothing can be done now.
void WorldMapWidget::tapIdleCell(const Cell& cell) {
  const bool is_discovered = cell.state == Cell::STATE_DISCOVERED;
  const bool is_used_up = is_discovered && cell.content == Cell::CONTENT_CONSUMED_ENCOUNTER;
  const bool is_blocked_by_boss = cell.state == Cell::STATE_DISCOVERABLE_LOCKED;
  if (is_used_up || is_blocked_by_boss) gui_.sounds.Play("gui_cancel");
  if (idle_clicked) idle_clicked(cell);
}

}  // namespace lobby
