#include "lobby/battles/world_map_visit.h"

#include <nlohmann/json.hpp>
#include <utility>

#include "lobby/client.h"
#include "lobby/map_loading.h"
#include "lobby/screens/screen_worldmap.h"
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

// Entering

void WorldMapVisit::showWorldMap() {
  Screen_WorldMap& map = client_.screens.get<Screen_WorldMap>();
  if (client_.frame.isOpen(map)) return client_.frame.closeScreensAbove(map);
  client_.track.CustomEvent(platform::Metric::VISIT_WORLDMAP);
  client_.track.ScreenView("worldmap");

  // Called in each frame. Loads the map now, and again each time the player has left it for another view and
  // returns to the loading screen.
  const auto load_when_idle = [this, was_loaded = false]() mutable {
    const bool is_on_top = client_.frame.screen() == &client_.screens.get<Screen_WorldMapLoading>();
    const bool is_idle = client_.frame.isIdle();  // no transition, dialog, battle or request
    if (!is_on_top || !is_idle) return;
    const bool reenter = was_loaded;
    was_loaded = true;
    load(reenter);  // the frame isn't idle again before the map covers the loading screen
  };
  showMapLoading(client_, load_when_idle);
}

void WorldMapVisit::reenterWorldMap() {
  Screen_WorldMap& map = client_.screens.get<Screen_WorldMap>();
  if (client_.frame.isOpen(map)) {
    client_.frame.closeScreensAbove(map);
  } else {
    load(/*reenter=*/true);
  }
}

// The map's cells in the server's answer; empty before the first visit
static std::vector<std::uint32_t> savedCellsIn(const Record& answer) {
  const Record& text = runtime::member(answer, "storage");
  if (text.is_null()) return {};
  return CellWord::unpack(runtime::toText(text));
}

// `reenter`: the player returns from another view, or the map was outdated. Otherwise a visit begins.
void WorldMapVisit::load(bool reenter) {
  client_.screens.get<Screen_WorldMapLoading>().wg_panel.visible = true;
  Record params = Record::object();
  // The cell of a revived boss who has defeated the player since the map was last loaded. The server doesn't
  // know about this defeat yet.
  const std::optional<double> unreported_defeat = client_.options.lost_to;
  // The options contain the cell's number as a double, but the server expects an integer.
  if (unreported_defeat) params["lost_to"] = static_cast<std::uint32_t>(*unreported_defeat);

  const auto on_answer = [this, reenter, unreported_defeat](const RecordPtr& answer) {
    if (!answer) return closeMapLoading(client_);
    if (unreported_defeat) client_.options.lost_to = std::nullopt;
    showLoadedMap(*answer, reenter);
  };
  client_.requests.modalCommand("worldmap", "load", params, on_answer);
}

// Shows the map that the server has sent. At the beginning of a visit, an almost discovered map can be reset.
void WorldMapVisit::showLoadedMap(const Record& answer, bool reenter) {
  std::vector<std::uint32_t> saved_cells;
  try {
    saved_cells = savedCellsIn(answer);
    encounters_.readRevivedBosses(answer);
  } catch (const std::runtime_error& error) {  // don't save an empty map over the player's own
    client_.application.log.write(std::string("invalid world map: ") + error.what());
    return closeMapLoading(client_);
  }

  constexpr std::uint32_t num_cells = WorldMap::MAX_SIZE * WorldMap::MAX_SIZE;
  const std::uint32_t known_cells = WorldMap::CountKnownCells(saved_cells);
  const bool is_almost_discovered = known_cells >= almost_discovered * num_cells;
  const bool is_new_visit = !reenter;
  if (is_new_visit && is_almost_discovered) return offerReset(saved_cells);

  // Guests, such as goblins, leave the map while the player is in another view.
  const bool returns_from_view = reenter && !sync_.isOutdated();
  actually_launch_map(saved_cells, /*can_have_guest=*/!returns_from_view);
}

// Shows the map after the player's decision.
void WorldMapVisit::offerReset(const std::vector<std::uint32_t>& saved_cells) {
  const auto reset_map = [this] {
    const auto on_answer = [this](const RecordPtr& answer) {
      if (!answer) return closeMapLoading(client_);
      actually_launch_map(/*saved_cells=*/{});
    };
    client_.requests.modalCommand("worldmap", "reset", /*params=*/Record::object(), on_answer);
  };
  const auto on_decision = [this, saved_cells, reset_map](bool yes) {
    if (yes) {
      reset_map();
    } else {
      actually_launch_map(saved_cells);
    }
  };
  const std::string_view question = client_.language.tr(
      "Карта Мира практически полностью открыта. Хотите сбросить ее и начать заново?",
      "You have discovered almost the whole World Map. Do you want to reset it and begin from scratch?");
  client_.requests.showConfirmationBox(client_.language.tr("КАРТА МИРА", "WORLD MAP"), question, on_decision);
}

// Opens the map's screen. `saved_cells` are the cells that the server has stored; a new map has none.
void WorldMapVisit::actually_launch_map(std::span<const std::uint32_t> saved_cells, bool can_have_guest) {
  createMap(saved_cells, can_have_guest);
  Screen_WorldMap& screen = client_.screens.get<Screen_WorldMap>();
  setClickHandlers(screen);
  const bool can_ressurect = client_.session->user.ressurectionPointsCap() > 0;
  screen.fillup(*wg_map_, can_ressurect);

  const auto save_and_leave = [this](const Callback& leave) {
    const auto close_loading_and_leave = [this, leave](bool /*isSaved*/) {
      closeMapLoading(client_);
      leave();  // even if the map isn't saved yet, since the request is repeated
    };
    sync_.commit_queue(*sync_.map(), close_loading_and_leave);
  };
  const auto tick = [this, &screen] { update(screen); };
  const auto on_end = [this] { destroyMap(); };
  client_.frame.showScreen(screen, {.onTick = tick, .beforeClose = save_and_leave, .onEnd = on_end});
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

// `can_have_guest`: a figure, such as a goblin, may be on the map.
void WorldMapVisit::createMap(std::span<const std::uint32_t> saved_cells, bool can_have_guest) {
  GameSession& session = *client_.session;
  // Begins at the place where the last visit ended.
  wg_map_ = std::make_shared<WorldMapWidget>(client_.gui, client_.options, session.encounter_roll_rng,
                                             session.last_worldmap_viewport_target_ws);
  const std::uint32_t seed = platform::StaticConfig::GenerateWorldMapSeed(session.user.qvuid());
  const bool can_ressurect = session.user.ressurectionPointsCap() > 0;
  std::optional<CustomObject> guest_on_map;  // such as a goblin
  if (can_have_guest && guest.find) guest_on_map = guest.find(saved_cells);
  sync_.open(wg_map_->fillupBossWorldmap(seed, saved_cells, can_ressurect, guest_on_map));
  handleTouches();
}

// Sets what happens when the player touches the map.
void WorldMapVisit::handleTouches() {
  const auto remove_guest = [this] {
    if (wg_map_) wg_map_->removeCustomObject();
  };
  wg_map_->object_picked = [this, remove_guest](const CustomObject& touched_guest) {
    guest.touched(touched_guest, /*leave=*/remove_guest);
  };
  wg_map_->discoverable_clicked = [this](int x, int y, const Cell&) { discover(x, y); };
  wg_map_->idle_clicked = [this](const Cell& cell) { explainIdleCell(cell); };
  wg_map_->encounter_touched = [this](const Cell& cell, int x, int y, std::uint32_t slot, bool ressurecting) {
    encounters_.handleTouch(
        {.cell = cell, .x = x, .y = y, .slot = slot, .map = sync_.map(), .ressurected = ressurecting});
  };
}

// Shows a hint when the player has touched a cell where nothing can be done now.
void WorldMapVisit::explainIdleCell(const Cell& cell) {
  core::Text hint{"Исследуйте зеленые поля рядом с вашими землями.",
                  "Explore the green fields next to your lands."};
  const bool is_blocked_by_boss = cell.state == Cell::STATE_DISCOVERABLE_LOCKED;
  if (is_blocked_by_boss)
    hint = {"Сначала победите босса по соседству.", "First defeat the boss next to it."};
  client_.screens.get<Screen_WorldMap>().showHint(client_.language.tr(hint));
}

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
  if (sync_.isOutdated()) renewMap();
}

// Exploring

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

// Loads the map again, at the same place. Waits until no dialog is open and nobody touches the screen.
void WorldMapVisit::renewMap() {
  const bool is_touched = !client_.application.stage.touches().empty();
  const bool is_busy = !client_.frame.isIdle() || client_.frame.tutorialRuns() || is_touched;
  if (is_busy) return;              // tries again in the next frame
  exit_worldmap(/*on_exited=*/{});  // the loading screen below then loads the map
}

void WorldMapVisit::enableMouseEvents(bool enable) {
  if (wg_map_) wg_map_->enableMouseEvents(enable);
}

// Leaving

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
