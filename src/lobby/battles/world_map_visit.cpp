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

static constexpr double almostDiscovered = 0.97;

WorldMapVisit::WorldMapVisit(Client& client)
    : client_(client),
      deactivated_(client.application.stage.deactivated.add([this] {
        if (worldmap_) report_queue(*worldmap_);
      })),
      resumed_(client.loop.resumed.add([this] { may_be_old_ = true; })),
      renewed_(client.session_renewed.add([this] { is_old_ |= worldmap_ && may_be_old_; })) {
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
  // The callback loads the map now, and again each time the player returns from another view. It waits until
  // no dialog is open and no answer is awaited.
  showMapLoading(client_, [this, isBack = false]() mutable {
    const bool isAlone = client_.frame.screen() == &client_.screens.get<Screen_WorldMapLoading>();
    if (isAlone && client_.frame.isIdle()) load(std::exchange(isBack, true));
  });
}

void WorldMapVisit::reenterWorldMap() {
  Screen_WorldMap& map = client_.screens.get<Screen_WorldMap>();
  client_.frame.isOpen(map) ? client_.frame.closeScreensAbove(map) : load(/*reenter=*/true);
}

void WorldMapVisit::load(bool reenter) {
  client_.screens.get<Screen_WorldMapLoading>().wg_panel.visible = true;
  Record params = Record::object();
  const std::optional<double> lost_to = client_.options.lost_to;
  if (lost_to) params["lost_to"] = static_cast<std::uint32_t>(*lost_to);
  client_.requests.modalCommand(
      "worldmap", "load", std::move(params), [this, reenter, lost_to](const RecordPtr& answer) {
        if (!answer) return closeMapLoading(client_);
        if (lost_to) client_.options.lost_to = std::nullopt;
        std::vector<std::uint32_t> storage;
        try {
          const Record& text = runtime::member(*answer, "storage");
          if (!text.is_null()) storage = CellWord::unpack(runtime::toText(text));
          encounters_.revived.clear();
          for (const Record& boss : runtime::member(*answer, "revived"))
            encounters_.revived.push_back(runtime::toUnsigned(boss));
        } catch (const std::runtime_error& error) {  // don't save an empty map over the player's own
          client_.application.log.write(std::string("invalid world map: ") + error.what());
          return closeMapLoading(client_);
        }
        const std::uint32_t cells = WorldMap::MAX_SIZE * WorldMap::MAX_SIZE;
        if (!reenter && WorldMap::CountKnownCells(storage) >= almostDiscovered * cells) {
          offerReset(std::move(storage));
        } else {
          actually_launch_map(storage, reenter);
        }
      });
}

void WorldMapVisit::offerReset(std::vector<std::uint32_t> storage) {
  client_.requests.showConfirmationBox(
      client_.language.tr("КАРТА МИРА", "WORLD MAP"),
      client_.language.tr(
          "Карта Мира практически полностью открыта. Хотите сбросить ее и начать заново?",
          "You have discovered almost the whole World Map. Do you want to reset it and begin from scratch?"),
      [this, storage = std::move(storage)](bool yes) {
        if (!yes) return actually_launch_map(storage);
        client_.requests.modalCommand("worldmap", "reset", Record::object(), [this](const RecordPtr& answer) {
          if (!answer) return closeMapLoading(client_);
          actually_launch_map({});
        });
      });
}

void WorldMapVisit::actually_launch_map(std::span<const std::uint32_t> storage, bool reenter) {
  GameSession& session = *client_.session;
  Screen_WorldMap& screen = client_.screens.get<Screen_WorldMap>();
  Frame& frame = client_.frame;
  frame.onClick(screen.btn_go_home, [this] { wg_map_->gotoCenter(); });
  const auto sellsMore = [&](runtime::DisplayObject& button, auto& shop, auto category) {
    frame.onClick(button,
                  [this, &shop, category] { exit_worldmap([&shop, category] { shop(category, {}); }); });
  };
  sellsMore(screen.btn_add_expts, client_.navigator.showShop, ShopItemType::CATEGORY_ELIXIRS);
  sellsMore(screen.btn_add_respts, client_.navigator.showClanShop, ClanShopItemType::CATEGORY_RESPOTIONS);

  // True only if the player returns from another view, not if the map was just updated
  const bool isBack = reenter && !is_old_;
  may_be_old_ = is_old_ = false;
  const bool ressurection = session.user.ressurectionPointsCap() > 0;
  wg_map_ = std::make_shared<WorldMapWidget>(client_.gui, client_.options, session.encounter_roll_rng,
                                             session.last_worldmap_viewport_target_ws);
  worldmap_ =
      wg_map_->fillupBossWorldmap(platform::StaticConfig::GenerateWorldMapSeed(session.user.qvuid()), storage,
                                  ressurection, isBack || !guest.find ? std::nullopt : guest.find(storage));
  wg_map_->object_picked = [this](const CustomObject& object) {
    guest.touched(object, [this] {
      if (wg_map_) wg_map_->removeCustomObject();
    });
  };
  wg_map_->discoverable_clicked = [this](int x, int y, const Cell&) { discover(x, y); };
  wg_map_->encounter_touched = [this](const Cell& cell, int x, int y, std::uint32_t slot, bool ressurecting) {
    const Encounter encounter{cell, x, y, slot, worldmap_};
    ressurecting ? encounters_.ressurectBoss(encounter) : encounters_.touched(encounter);
  };
  wg_map_->idle_clicked = [this, &screen](const Cell& cell) {
    screen.showHint(client_.language.tr(
        cell.state == Cell::STATE_DISCOVERABLE_LOCKED
            ? core::Text("Сначала победите босса по соседству.", "First defeat the boss next to it.")
            : core::Text("Исследуйте зеленые поля рядом с вашими землями.",
                         "Explore the green fields next to your lands.")));
  };
  screen.fillup(*wg_map_, ressurection);
  const auto tick = [this, &screen] {
    User& user = client_.session->user;
    wg_map_->update();
    // Sends changes soon, because the player may continue on another device, which ends this session.
    constexpr double pause = 3000;
    if (client_.application.clock->milliseconds() > explored_at_ + pause) report_queue(*worldmap_);
    screen.update(user.explorationPoints(), user.nextExplorationPointRegenTime(), user.ressurectionPoints(),
                  user.nextRessurectionPointRegenTime());
    if (is_old_) renewMap();
  };
  const auto leave = [this](const Callback& go) {
    commit_queue(*worldmap_, [this, go](bool) {
      closeMapLoading(client_);
      go();
    });
  };
  frame.showScreen(screen, {.on_tick = tick, .leave = leave, .on_end = [this] { putAway(); }});
  // Otherwise "LOADING THE MAP..." would flash up before and after boss fights.
  client_.screens.get<Screen_WorldMapLoading>().wg_panel.visible = false;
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
  if (isFree) exit_worldmap({});
}

void WorldMapVisit::enableMouseEvents(bool enable) {
  if (wg_map_) wg_map_->enableMouseEvents(enable);
}

// Leaving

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
  client_.requests.modalReport(
      "worldmap", "commit_queue", takeChanges(map),
      [callback = std::move(callback), isLate = std::make_shared<bool>()](const RecordPtr& answer) {
        if (!std::exchange(*isLate, true)) callback(answer != nullptr);
      });
}

void WorldMapVisit::report_queue(WorldMap& map) {
  if (map.storageQueue().empty()) return;
  client_.requests.report("worldmap.commands", takeChanges(map),
                          [this](const RecordPtr& answer) { may_be_old_ |= !answer; });
}

void WorldMapVisit::catchUp(const std::shared_ptr<WorldMap>& map, const Callback& next) {
  if (map != worldmap_ || is_old_) return;
  const auto again = [this, map, next] {
    // No renewal is scheduled if the session has survived standby. Then no other device was used, and the map
    // is up to date.
    may_be_old_ &= client_.requests.isRenewalScheduled();
    if (may_be_old_) client_.requests.renewSession();
    catchUp(map, next);
  };
  if (!client_.requests.waitForSync(again, may_be_old_)) next();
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

void WorldMapVisit::putAway() {
  wg_map_->removeFromParent();
  // The widget is destroyed later, because one of its callbacks may be running.
  client_.application.release(std::exchange(wg_map_, nullptr));
  worldmap_.reset();
}

}  // namespace lobby
