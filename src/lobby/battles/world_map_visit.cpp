#include "lobby/battles/world_map_visit.h"

#include <algorithm>
#include <nlohmann/json.hpp>
#include <utility>

#include "lobby/client.h"
#include "lobby/map_loading.h"
#include "lobby/screens/screen_worldmap.h"
#include "runtime/text.h"

namespace lobby {

using core::Cell, core::CellWord;
using runtime::Record, runtime::RecordPtr;

static constexpr double almostDiscovered = 0.97;

WorldMapVisit::WorldMapVisit(Client& client)
    : client_(client),
      deactivation_listener_(client.application.stage.deactivated.add([this] {
        if (worldmap_) reportNewChanges(*worldmap_);
      })),
      // After standby, the map may be outdated, because the player may have used another device. If so, the
      // session is renewed next, and then the map is loaded again too.
      resume_listener_(
          client.loop.resumed.add([this] { map_state_ = std::max(map_state_, MapState::unconfirmed); })),
      renewal_listener_(client.session_renewed.add([this] {
        if (worldmap_ && map_state_ == MapState::unconfirmed) map_state_ = MapState::outdated;
      })) {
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
  const auto loadWhenIdle = [this, was_loaded = false]() mutable {
    const bool isOnTop = client_.frame.screen() == &client_.screens.get<Screen_WorldMapLoading>();
    if (!isOnTop || !client_.frame.isIdle()) return;  // during a transition, dialog, battle or request
    const bool reenter = was_loaded;
    was_loaded = true;
    load(reenter);  // the frame isn't idle again before the map covers the loading screen
  };
  showMapLoading(client_, loadWhenIdle);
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

void WorldMapVisit::readRevivedBosses(const Record& answer) {
  encounters_.paid_revivals.clear();
  for (const Record& cell : runtime::member(answer, "revived")) {
    encounters_.paid_revivals.push_back(runtime::toUnsigned(cell));
  }
}

// `reenter`: the player returns from another view, or the map was outdated. Otherwise a visit begins.
void WorldMapVisit::load(bool reenter) {
  client_.screens.get<Screen_WorldMapLoading>().wg_panel.visible = true;
  Record params = Record::object();
  // Cell of a revived boss who has defeated the player since the last load. Options store it as double.
  const std::optional<double> unreported_defeat = client_.options.lost_to;
  if (unreported_defeat) params["lost_to"] = static_cast<std::uint32_t>(*unreported_defeat);
  client_.requests.modalCommand(
      "worldmap", "load", std::move(params), [this, reenter, unreported_defeat](const RecordPtr& answer) {
        if (!answer) return closeMapLoading(client_);
        if (unreported_defeat) client_.options.lost_to = std::nullopt;
        std::vector<std::uint32_t> saved_cells;
        try {
          saved_cells = savedCellsIn(*answer);
          readRevivedBosses(*answer);
        } catch (const std::runtime_error& error) {  // don't save an empty map over the player's own
          client_.application.log.write(std::string("invalid world map: ") + error.what());
          return closeMapLoading(client_);
        }
        constexpr std::uint32_t num_cells = WorldMap::MAX_SIZE * WorldMap::MAX_SIZE;
        if (!reenter && WorldMap::CountKnownCells(saved_cells) >= almostDiscovered * num_cells) {
          offerReset(std::move(saved_cells));
        } else {
          const bool returns_from_view = reenter && map_state_ != MapState::outdated;
          // Guests, such as goblins, leave the map while the player is in another view.
          actually_launch_map(saved_cells, /*can_have_guest=*/!returns_from_view);
        }
      });
}

void WorldMapVisit::offerReset(std::vector<std::uint32_t> saved_cells) {
  client_.requests.showConfirmationBox(
      client_.language.tr("КАРТА МИРА", "WORLD MAP"),
      client_.language.tr(
          "Карта Мира практически полностью открыта. Хотите сбросить ее и начать заново?",
          "You have discovered almost the whole World Map. Do you want to reset it and begin from scratch?"),
      [this, saved_cells = std::move(saved_cells)](bool yes) {
        if (!yes) return actually_launch_map(saved_cells);
        client_.requests.modalCommand("worldmap", "reset", Record::object(), [this](const RecordPtr& answer) {
          if (!answer) return closeMapLoading(client_);
          actually_launch_map({});
        });
      });
}

void WorldMapVisit::actually_launch_map(std::span<const std::uint32_t> saved_cells, bool can_have_guest) {
  Screen_WorldMap& screen = client_.screens.get<Screen_WorldMap>();
  Frame& frame = client_.frame;
  frame.onClick(screen.btn_go_home, [this] { wg_map_->gotoCenter(); });
  frame.onClick(screen.btn_add_expts, [this] {  // exploration points
    exit_worldmap([this] { client_.navigator.showShop(ShopItemType::CATEGORY_ELIXIRS, {}); });
  });
  frame.onClick(screen.btn_add_respts, [this] {  // resurrection points
    exit_worldmap([this] { client_.navigator.showClanShop(ClanShopItemType::CATEGORY_RESPOTIONS, {}); });
  });

  map_state_ = MapState::current;  // the server has just sent these cells
  createMap(saved_cells, can_have_guest);
  screen.fillup(*wg_map_, client_.session->user.ressurectionPointsCap() > 0);
  const auto saveAndLeave = [this](const Callback& leave) {
    commit_queue(*worldmap_, [this, leave](bool) {  // even without an answer, since the request is repeated
      closeMapLoading(client_);
      leave();
    });
  };
  frame.showScreen(screen, {.on_tick = [this, &screen] { update(screen); },
                            .leave = saveAndLeave,
                            .on_end = [this] { destroyMap(); }});
  // Otherwise "LOADING THE MAP..." would flash up before and after boss fights.
  client_.screens.get<Screen_WorldMapLoading>().wg_panel.visible = false;
}

void WorldMapVisit::createMap(std::span<const std::uint32_t> saved_cells, bool can_have_guest) {
  GameSession& session = *client_.session;
  // Begins at the place where the last visit ended.
  wg_map_ = std::make_shared<WorldMapWidget>(client_.gui, client_.options, session.encounter_roll_rng,
                                             session.last_worldmap_viewport_target_ws);
  const std::uint32_t seed = platform::StaticConfig::GenerateWorldMapSeed(session.user.qvuid());
  const bool canRessurect = session.user.ressurectionPointsCap() > 0;
  std::optional<CustomObject> guest_on_map;  // such as a goblin
  if (can_have_guest && guest.find) guest_on_map = guest.find(saved_cells);
  worldmap_ = wg_map_->fillupBossWorldmap(seed, saved_cells, canRessurect, guest_on_map);

  const auto removeGuest = [this] {
    if (wg_map_) wg_map_->removeCustomObject();
  };
  wg_map_->object_picked = [this, removeGuest](const CustomObject& touched_guest) {
    guest.touched(touched_guest, removeGuest);
  };
  wg_map_->discoverable_clicked = [this](int x, int y, const Cell&) { discover(x, y); };
  wg_map_->encounter_touched = [this](const Cell& cell, int x, int y, std::uint32_t slot, bool ressurecting) {
    const Encounter encounter{cell, x, y, slot, worldmap_};
    if (ressurecting) return encounters_.ressurectBoss(encounter);
    encounters_.handleTouch(encounter);
  };
  wg_map_->idle_clicked = [this](const Cell& cell) {
    const bool isLocked = cell.state == Cell::STATE_DISCOVERABLE_LOCKED;
    client_.screens.get<Screen_WorldMap>().showHint(client_.language.tr(
        isLocked ? core::Text("Сначала победите босса по соседству.", "First defeat the boss next to it.")
                 : core::Text("Исследуйте зеленые поля рядом с вашими землями.",
                              "Explore the green fields next to your lands.")));
  };
}

void WorldMapVisit::update(Screen_WorldMap& screen) {
  User& user = client_.session->user;
  wg_map_->update();
  // Sends changes soon, because the player may continue on another device, which ends this session.
  constexpr double pause = 3000;  // milliseconds
  const bool hasPaused = client_.application.clock->milliseconds() > explored_at_ + pause;
  if (hasPaused) reportNewChanges(*worldmap_);  // does nothing if there are none
  screen.update(user.explorationPoints(), user.nextExplorationPointRegenTime(), user.ressurectionPoints(),
                user.nextRessurectionPointRegenTime());
  if (map_state_ == MapState::outdated) renewMap();
}

// Exploring

void WorldMapVisit::discover(int x, int y) {
  User& user = client_.session->user;
  if (user.explorationPoints() == 0) {
    client_.gui.sounds.Play("gui_cancel");
    client_.screens.get<Screen_WorldMap>().expts_flash = 1;
  } else if (worldmap_->discoverTile(x, y)) {
    client_.gui.sounds.Play("gui_purchase_complete");
    user.consumeExplorationPoints(1);
    explored_at_ = client_.application.clock->milliseconds();
  } else {
    client_.gui.sounds.Play("gui_cancel");
  }
}

// Loads the map again, at the same place. Waits until no dialog is open and nobody touches the screen.
void WorldMapVisit::renewMap() {
  const bool isFree =
      client_.frame.isIdle() && !client_.frame.tutorialRuns() && client_.application.stage.touches().empty();
  if (isFree) exit_worldmap(/*on_exited=*/{});  // the loading screen below then loads the map
}

void WorldMapVisit::enableMouseEvents(bool enable) {
  if (wg_map_) wg_map_->enableMouseEvents(enable);
}

// Leaving

// Returns the parameters of a request with all unsent changes. After that, the map counts them as sent.
static Record takeChanges(WorldMap& map) {
  Record changes = {{"command", "commit_queue"},
                    {"queue", map.storageQueueText()},
                    {"expts_used", map.explorationPointsUsed()},
                    {"respt_used", map.ressurectionPointUsed()}};
  map.flushStorageQueue();
  return changes;
}

void WorldMapVisit::commit_queue(WorldMap& map, std::function<void(bool)> callback) {
  if (map.storageQueue().empty()) return callback(true);
  // If the first attempts fail, `modalReport` calls back with null, and later again with the answer.
  const auto callBackOnce = [callback = std::move(callback),
                             was_called = std::make_shared<bool>(false)](const RecordPtr& answer) {
    if (*was_called) return;
    *was_called = true;
    callback(answer != nullptr);
  };
  client_.requests.modalReport("worldmap", "commit_queue", takeChanges(map), callBackOnce);
}

void WorldMapVisit::reportNewChanges(WorldMap& map) {
  if (map.storageQueue().empty()) return;
  client_.requests.report("worldmap.commands", takeChanges(map), [this](const RecordPtr& answer) {
    if (!answer) map_state_ = std::max(map_state_, MapState::unconfirmed);
  });
}

// Waits for the server, and then calls itself to check again, until all is saved or the map is outdated.
void WorldMapVisit::catchUp(const std::shared_ptr<WorldMap>& map, const Callback& on_synced) {
  const bool isOutdated = map != worldmap_ || map_state_ == MapState::outdated;
  if (isOutdated) return;  // without `on_synced`, which would use the old map
  const auto checkAgain = [this, map, on_synced] {
    // If the player has used another device, the server's answer has scheduled a renewal of the session.
    const bool mustRenewSession = map_state_ != MapState::current && client_.requests.isRenewalScheduled();
    if (mustRenewSession) {
      client_.requests.renewSession();  // now; the next call waits for it, and it marks the map as outdated
    } else if (map_state_ == MapState::unconfirmed) {
      map_state_ = MapState::current;
    }
    catchUp(map, on_synced);
  };
  const bool mustAskServer = map_state_ == MapState::unconfirmed;
  const bool isWaiting = client_.requests.waitForSync(checkAgain, /*even_if_synced=*/mustAskServer);
  if (!isWaiting) on_synced();
}

void WorldMapVisit::deductUnsentPoints() {
  const std::uint32_t points = worldmap_ ? worldmap_->explorationPointsUsed() : 0;
  if (points > 0) client_.session->user.consumeExplorationPoints(points);
}

void WorldMapVisit::exit_worldmap(Callback on_exited) {
  commit_queue(*worldmap_, [this, on_exited = std::move(on_exited)](bool) {
    client_.frame.closeScreen(client_.screens.get<Screen_WorldMap>(), on_exited);
  });
}

void WorldMapVisit::destroyMap() {
  wg_map_->removeFromParent();
  client_.application.destroyLater(wg_map_);  // one of its callbacks may be running
  wg_map_.reset();
  worldmap_.reset();
}

}  // namespace lobby
