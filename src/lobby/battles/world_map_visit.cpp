#include "lobby/battles/world_map_visit.h"

#include <nlohmann/json.hpp>
#include <utility>

#include "lobby/client.h"
#include "lobby/screens/screen_worldmap.h"
#include "lobby/start/map_loading.h"
#include "runtime/text.h"

namespace lobby {

using core::Cell, core::CellWord;
using runtime::Record, runtime::RecordPtr;

static constexpr double almost_discovered = 0.97;  // the known share of a map that can be reset

// Other parts of the lobby open the map through the navigator.
WorldMapVisit::WorldMapVisit(Client& client) : client_(client) {
  client.navigator.showWorldMap = [this] { showWorldMap(); };
  client.navigator.reenterWorldMap = [this] { reenterWorldMap(); };
}

// Removing the map from the stage makes it save its settings.
WorldMapVisit::~WorldMapVisit() {
  if (wg_map_) wg_map_->removeFromParent();
}

// Loading the map

void WorldMapVisit::showWorldMap() {
  Screen_WorldMap& map = client_.screens.get<Screen_WorldMap>();
  if (client_.frame.isOpen(map)) return client_.frame.closeScreensAbove(map);
  client_.track.CustomEvent(platform::Metric::VISIT_WORLDMAP);
  client_.track.ScreenView("worldmap");
  showMapLoading(client_,
                 /*on_tick=*/[this, entry = Entry::begin_visit]() mutable { loadWhenIdle(entry); });
}

// Called in each frame in which no map covers the loading screen. Loads the map now, and again each time the
// player has left it for another view and returns. `entry` says which of the two is next.
void WorldMapVisit::loadWhenIdle(Entry& entry) {
  const bool is_on_top = client_.frame.screen() == &client_.screens.get<Screen_WorldMapLoading>();
  const bool is_idle = client_.frame.isIdle();  // no transition, dialog, battle or request
  if (!is_on_top || !is_idle) return;
  // The frame isn't idle again before the map covers the loading screen.
  load(std::exchange(entry, Entry::reenter));  // may close the loading screen, and so destroy `entry`
}

void WorldMapVisit::reenterWorldMap() {
  Screen_WorldMap& map = client_.screens.get<Screen_WorldMap>();
  if (client_.frame.isOpen(map)) {
    client_.frame.closeScreensAbove(map);
  } else {
    load(Entry::reenter);
  }
}

void WorldMapVisit::load(Entry entry) {
  client_.screens.get<Screen_WorldMapLoading>().wg_panel.visible = true;
  Record params = Record::object();
  const std::optional<std::uint32_t> defeat = revivals_.unreportedDefeat();
  if (defeat) params["lost_to"] = *defeat;

  const auto on_answer = [this, entry, defeat](const RecordPtr& answer) {
    if (!answer) return closeMapLoading(client_);
    if (defeat) revivals_.markDefeatReported();
    showLoadedMap(*answer, entry);
  };
  client_.requests.modalCommand("worldmap", "load", params, on_answer);
}

// The map's cells in the server's answer; empty before the first visit
static std::vector<std::uint32_t> savedCellsIn(const Record& answer) {
  const Record& text = runtime::member(answer, "storage");
  if (text.is_null()) return {};
  return CellWord::unpack(runtime::toText(text));
}

// Shows the map that the server has sent. At the beginning of a visit, an almost discovered map can be reset.
void WorldMapVisit::showLoadedMap(const Record& answer, Entry entry) {
  std::vector<std::uint32_t> saved_cells;
  try {
    saved_cells = savedCellsIn(answer);
    revivals_.readPaid(answer);
  } catch (const std::runtime_error& error) {  // don't save an empty map over the player's own
    client_.application.log.write(std::string("invalid world map: ") + error.what());
    return closeMapLoading(client_);
  }

  if (entry == Entry::begin_visit) {
    constexpr std::uint32_t num_cells = WorldMap::MAX_SIZE * WorldMap::MAX_SIZE;
    const std::uint32_t known_cells = WorldChanges::CountKnownCells(saved_cells);
    const bool is_almost_discovered = known_cells >= almost_discovered * num_cells;
    if (is_almost_discovered) return offerReset(saved_cells);
  }
  actually_launch_map(saved_cells);
}

// Shows the map after the player's decision.
void WorldMapVisit::offerReset(const std::vector<std::uint32_t>& saved_cells) {
  const auto on_decision = [this, saved_cells](bool yes) {
    if (yes) {
      resetMap();
    } else {
      actually_launch_map(saved_cells);
    }
  };
  const std::string_view question = client_.language.tr(
      "Карта Мира практически полностью открыта. Хотите сбросить ее и начать заново?",
      "You have discovered almost the whole World Map. Do you want to reset it and begin from scratch?");
  client_.messages.showConfirmationBox(client_.language.tr("КАРТА МИРА", "WORLD MAP"), question, on_decision);
}

void WorldMapVisit::resetMap() {
  const auto on_answer = [this](const RecordPtr& answer) {
    if (!answer) return closeMapLoading(client_);
    client_.session->last_worldmap_viewport_target_ws.reset();  // only the castle's surroundings are visible
    actually_launch_map(/*saved_cells=*/{});
  };
  client_.requests.modalCommand("worldmap", "reset", /*params=*/Record::object(), on_answer);
}

std::optional<CustomObject> WorldMapVisit::findGuest(std::span<const std::uint32_t> saved_cells) const {
  if (!guest_.find) return {};
  return guest_.find(saved_cells);
}

// Opening the map

// Opens the map's screen. `saved_cells` are the cells that the server has stored; a new map has none.
void WorldMapVisit::actually_launch_map(std::span<const std::uint32_t> saved_cells) {
  createMap(saved_cells);
  Screen_WorldMap& screen = client_.screens.get<Screen_WorldMap>();
  setClickHandlers(screen);
  const bool can_ressurect = client_.session->user.ressurectionPointsCap() > 0;
  screen.fillup(*wg_map_, can_ressurect);
  client_.frame.showScreen(screen, {.onTick = [this, &screen] { update(screen); },
                                    .beforeClose = [this](const Callback& leave) { saveAndLeave(leave); },
                                    .onEnd = [this] { destroyMap(); }});
  // Otherwise "LOADING THE MAP..." would flash up before and after boss fights.
  client_.screens.get<Screen_WorldMapLoading>().wg_panel.visible = false;
}

void WorldMapVisit::setClickHandlers(Screen_WorldMap& screen) {
  const auto buy_exploration_points = [this] {
    client_.navigator.showShop(ShopItemType::CATEGORY_ELIXIRS, /*on_close=*/{});
  };
  const auto buy_ressurection_points = [this] {
    client_.navigator.showClanShop(ClanShopItemType::CATEGORY_RESPOTIONS, /*on_close=*/{});
  };
  // The map is closed for the shops, and loaded again when the player returns.
  Frame& frame = client_.frame;
  frame.onClick(screen.btn_go_home, [this] { wg_map_->gotoCenter(); });
  frame.onClick(screen.btn_add_expts,
                [this, buy_exploration_points] { exit_worldmap(buy_exploration_points); });
  frame.onClick(screen.btn_add_respts,
                [this, buy_ressurection_points] { exit_worldmap(buy_ressurection_points); });
}

void WorldMapVisit::createMap(std::span<const std::uint32_t> saved_cells) {
  GameSession& session = *client_.session;
  // Begins at the place where the last visit ended.
  wg_map_ = std::make_shared<WorldMapWidget>(client_.gui, client_.options, session.encounter_roll_rng,
                                             session.last_worldmap_viewport_target_ws);
  const std::uint32_t seed = platform::StaticConfig::GenerateWorldMapSeed(session.user.qvuid());
  const bool can_ressurect = session.user.ressurectionPointsCap() > 0;
  sync_.open(wg_map_->fillupBossWorldmap(seed, saved_cells, can_ressurect, findGuest(saved_cells)));
  handleTouches();
}

// Sets what happens when the player touches the map.
void WorldMapVisit::handleTouches() {
  const auto remove_guest = [this] {
    if (wg_map_) wg_map_->removeCustomObject();
  };
  wg_map_->object_picked = [this, remove_guest](const CustomObject& touched_guest) {
    guest_.touched(touched_guest, /*leave=*/remove_guest);
  };
  wg_map_->discoverable_clicked = [this](int x, int y, const Cell&) { discover(x, y); };
  wg_map_->idle_clicked = [this](const Cell& cell) { explainIdleCell(cell); };
  wg_map_->encounter_touched = [this](const Cell& cell, int x, int y, std::uint32_t slot) {
    encounters_.handleTouch({.cell = cell, .x = x, .y = y, .slot = slot, .map = sync_.map()});
  };
  wg_map_->dead_boss_touched = [this](const Cell& cell, int x, int y) {
    encounters_.handleTouch({.cell = cell, .x = x, .y = y, .map = sync_.map(), .ressurecting_boss = true});
  };
}

// While the map is open

void WorldMapVisit::update(Screen_WorldMap& screen) {
  wg_map_->update();
  // Sends changes soon, because the player may continue on another device, which ends this session.
  constexpr double pause = 3000;  // milliseconds
  const bool has_paused = client_.application.clock->milliseconds() > explored_at_ + pause;
  if (has_paused) sync_.reportNewChanges(*sync_.map());  // does nothing if there are none

  User& user = client_.session->user;
  screen.update(
      /*expts=*/{user.explorationPoints(), user.nextExplorationPointRegenTime()},
      /*respts=*/{user.ressurectionPoints(), user.nextRessurectionPointRegenTime()});
  if (sync_.isOutdated()) renewOutdatedMap();
}

// Called when the player has touched a cell that can be discovered. Each discovery costs a point.
void WorldMapVisit::discover(int x, int y) {
  User& user = client_.session->user;
  if (user.explorationPoints() == 0) {
    client_.gui.sounds.Play("gui_cancel");
    client_.screens.get<Screen_WorldMap>().flashExplorationPoints();
    return;
  }

  const bool is_discovered = sync_.map()->discoverTile(x, y);
  if (!is_discovered) {
    client_.gui.sounds.Play("gui_cancel");
    return;
  }
  client_.gui.sounds.Play("gui_purchase_complete");
  user.consumeExplorationPoints(1);
  explored_at_ = client_.application.clock->milliseconds();
}

// Shows a hint when the player has touched a cell where nothing can be done now.
void WorldMapVisit::explainIdleCell(const Cell& cell) {
  core::Text hint{"Исследуйте зеленые поля или победите босса.",
                  "Explore the green fields, or defeat a boss."};
  const bool is_blocked_by_boss = cell.state == Cell::STATE_DISCOVERABLE_LOCKED;
  if (is_blocked_by_boss)
    hint = {"Сначала победите босса по соседству.", "First defeat the boss next to it."};
  client_.screens.get<Screen_WorldMap>().showHint(client_.language.tr(hint));
}

// Loads the map again, at the same place. Waits until no dialog is open and nobody touches the screen.
void WorldMapVisit::renewOutdatedMap() {
  const bool is_touched = !client_.application.stage.touches().empty();
  const bool is_busy = !client_.frame.isIdle() || client_.frame.tutorialRuns() || is_touched;
  if (is_busy) return;              // tries again in the next frame
  exit_worldmap(/*on_exited=*/{});  // the loading screen below then loads the map
}

void WorldMapVisit::enableMouseEvents(bool enable) {
  if (wg_map_) wg_map_->enableMouseEvents(enable);
}

// Leaving

// Called when the player leaves the map with its BACK button, which ends the visit. `leave` closes the map.
void WorldMapVisit::saveAndLeave(const Callback& leave) {
  const auto end_visit = [this, leave](bool /*isSaved*/) {
    closeMapLoading(client_);
    leave();  // even if the map isn't saved yet, since the request is repeated
  };
  sync_.commit_queue(*sync_.map(), end_visit);
}

void WorldMapVisit::exit_worldmap(Callback on_exited) {
  const auto close_map = [this, on_exited = std::move(on_exited)](bool /*isSaved*/) {
    client_.frame.closeScreen(client_.screens.get<Screen_WorldMap>(), on_exited);
  };
  sync_.commit_queue(*sync_.map(), close_map);
}

// Called when the map's screen has closed.
void WorldMapVisit::destroyMap() {
  wg_map_->removeFromParent();
  client_.application.destroyLater(wg_map_);  // one of its callbacks may be running
  wg_map_.reset();
  sync_.close();
}

}  // namespace lobby
