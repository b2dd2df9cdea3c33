#include "lobby/clans/clan_war_visit.h"

#include <limits>
#include <nlohmann/json.hpp>
#include <utility>

#include "lobby/clans/clan_records.h"
#include "lobby/client.h"
#include "lobby/dialogs/avatars.h"
#include "lobby/start/map_loading.h"
#include "platform/static_config.h"

namespace lobby {

using platform::Metric;
using runtime::member, runtime::RecordPtr, runtime::toText;

ClanWarVisit::ClanWarVisit(Client& client) : client_(client) {
  client.navigator.showClanWar = [this](const std::string& war_id) { showClanWar(war_id); };
}

ClanWarVisit::~ClanWarVisit() {
  if (map_) map_->widget->removeFromParent();  // the game is closed during a visit
}

Screen_WorldMap_ClanWar& ClanWarVisit::screen() const {
  return client_.screens.get<Screen_WorldMap_ClanWar>();
}

// Entering

void ClanWarVisit::showClanWar(const std::string& war_id) {
  // Only one map can be open. An earlier one is still open below if, for example, a purchase that was
  // credited late has led the player from there to another screen.
  if (map_) {
    client_.frame.closeScreen(screen());
    closeMapLoading(client_);
  }

  client_.track.CustomEvent(Metric::VISIT_CLANWAR);
  client_.track.GameplayModeChosen("clanwar");
  watched_turns_ = 0;
  load(war_id);
}

// Opens a war's map: fetches the war, then the players' pictures.
void ClanWarVisit::load(const std::string& war_id) {
  showMapLoading(client_);
  const auto on_fetched = [this](const std::shared_ptr<ClanWar>& clanwar) { load_avatars(clanwar); };
  modalFetchFullClanWar(client_, war_id, on_fetched, /*on_failed=*/[this] { loadingFailed(); });
}

// Called if the war or its map couldn't be loaded. Returns to the screen below.
void ClanWarVisit::loadingFailed() {
  if (is_turn_changing_) endMusic();  // still plays from the previous turn
  is_turn_changing_ = false;
  closeMapLoading(client_);
}

// Loads the players' pictures; after that, the map opens. Missing pictures are replaced by the default one.
void ClanWarVisit::load_avatars(const std::shared_ptr<ClanWar>& clanwar) {
  const std::size_t count = clanwar->players.size();
  Loading loading;
  loading.clanwar = clanwar;
  loading.block = client_.application.stage.blockInput();
  loading.pictures.resize(count);
  loading_ = std::move(loading);

  constexpr double size = 240;
  for (std::size_t i = 0; i < count; ++i) {
    const ClanWarPlayer& player = clanwar->players[i];
    const std::string url = platform::StaticConfig::GetAvatarUrl(player.qvuid, player.avatar);
    const auto on_load = [this, i](const runtime::PicturePtr& picture) {
      if (picture) loading_.pictures[i] = std::make_shared<runtime::Texture>(picture);
      ++loading_.finished_loaders;
      openMapOnceLoaded();
    };
    // Calls `on_load` at once if the picture is cached.
    loading_.loaders.push_back(createSquareAvatarWidget(client_.gui, url, size, size, on_load));
  }
  openMapOnceLoaded();  // for the case that all pictures were cached
}

// Does nothing while pictures are missing.
void ClanWarVisit::openMapOnceLoaded() {
  const std::size_t count = loading_.pictures.size();
  const bool are_all_requested = loading_.loaders.size() == count;
  const bool is_complete = are_all_requested && loading_.finished_loaders == count;
  if (!is_complete) return;

  const auto loaded = std::make_shared<Loading>(std::move(loading_));
  client_.application.destroyLater(loaded);  // the last picture's loader is calling this function
  const auto create_map = [&] { map_ = createMap(*loaded); };
  client_.application.errors.guard(create_map);  // logs exceptions; `map_` then stays null
  if (map_) return openMap();
  loadingFailed();
  showClanWarLoadingError(client_);
}

// Throws if the war's map is missing or broken.
std::shared_ptr<ClanWarVisit::OpenMap> ClanWarVisit::createMap(const Loading& loaded) const {
  const ClanWar& clanwar = *loaded.clanwar;
  if (!clanwar.map_raw) throw std::runtime_error("the war has no map");
  const auto map = std::make_shared<OpenMap>();
  map->clanwar = loaded.clanwar;
  map->widget = std::make_shared<WorldMapWidgetClanWar>(client_.gui, clanwar, loaded.pictures);
  map->widget->fillupClanwar(*clanwar.map_raw);
  return map;
}

void ClanWarVisit::openMap() {
  ClanWarPlayer* player = findOwnPlayer();  // null if the player only watches
  map_->widget->marks.self = player;
  if (player) {
    showCellOf(*player);
    map_->orders.emplace(client_, *map_->clanwar, *player, *map_->widget,
                         /*on_war_over=*/[this] { offerResults(); });
  }
  const bool is_new_visit = !is_turn_changing_;
  is_turn_changing_ = false;
  if (is_new_visit && !player) client_.track.CustomEvent(Metric::CLANWAR_SPECTATING);
  if (is_new_visit) startMusic();

  fillScreen();
  const auto begin_orders = [this] { map_->orders->begin(); };
  map_->replay.emplace(client_, *map_->clanwar, player, /*on_end=*/begin_orders);
  const bool has_past_turns = map_->clanwar->turns_data_available > 0;
  if (player && !has_past_turns) {
    map_->orders->begin();
  } else {
    map_->replay->start(watched_turns_);  // then leads participants to the current turn
  }
  showMapScreen();
}

// After the war, even its participants only watch.
ClanWarPlayer* ClanWarVisit::findOwnPlayer() const {
  const bool is_over = map_->clanwar->final_results.has_value();
  if (is_over) return nullptr;
  return map_->clanwar->findPlayer(client_.session->user.qvuid());
}

// Scrolls the map until the player's cell is visible below the clans' banners.
void ClanWarVisit::showCellOf(const ClanWarPlayer& player) {
  const runtime::Stage& stage = client_.application.stage;
  // On a wide stage, the cell may be between the two banners, far above the stage's middle. On a narrow one,
  // there is no room between them.
  const bool is_narrow = stage.stageWidth() < 1.5 * stage.stageHeight();
  const double most_above_middle = is_narrow ? 0.08 : 0.32;  // as a fraction of the stage's height
  const ClanWarPlayerState& state = player.state();
  const core::OffsetCoord cell{.col = static_cast<int>(state.x), .row = static_cast<int>(state.y)};
  map_->widget->reveal(cell, most_above_middle);
}

// Passes the map to the screen, which shows its controls above it.
void ClanWarVisit::fillScreen() {
  std::optional<Screen_WorldMap_ClanWar::Actions> actions;  // stays unset for spectators
  if (map_->orders) actions = map_->orders->availableActions();
  const std::int32_t honor_for_action = client_.session->server_vars.CLANWAR_ACTION_REWARD;
  screen().fillup(*map_->widget, *map_->clanwar, honor_for_action, actions);
}

// Opens the screen above the loading screen.
void ClanWarVisit::showMapScreen() {
  const auto close_loading_screen_and_leave = [this](const std::function<void()>& leave) {
    closeMapLoading(client_);  // still open below the map, and would be visible after leaving it
    leave();
  };
  client_.frame.showScreen(screen(), {.onTick = [this] { update(); },
                                      .beforeClose = close_loading_screen_and_leave,
                                      .onEnd = [this] { closeMap(); }});
}

void ClanWarVisit::startMusic() {
  client_.frame.muteLobbyJukebox();
  music_ = Jukebox::play(client_.gui, "clanwar.mp3", /*desired_volume=*/0.4);
  if (!music_) client_.application.log.write("cannot load music");
}

// Draws the map and updates the controls. When the current turn is over, waits for the next one.
void ClanWarVisit::update() {
  if (!map_) return;  // the map has closed
  std::array<std::uint32_t, 2> team_health{}, team_damage{};
  for (const ClanWarPlayer& player : map_->clanwar->players) {
    team_health[player.team] += player.hp();
    team_damage[player.team] += player.damage_done();
  }
  map_->widget->update();

  const double now = client_.session->serverTime();
  const std::optional<double> ms_until_next_turn = map_->clanwar->nextTurnIsMs(now);
  screen().update(team_damage[0], team_damage[1], ms_until_next_turn);
  screen().showPower(team_health[0], team_health[1]);
  if (!isShownTurnOver(now)) return;
  showTurnIsOver(/*has_next_turn=*/ms_until_next_turn.has_value());  // not set after the last turn
  awaitNextTurn(now);
}

// Called when the map's screen has closed.
void ClanWarVisit::closeMap() {
  map_->replay->stop();
  map_->widget->removeFromParent();
  client_.application.destroyLater(map_);  // one of its callbacks may be running
  map_.reset();
  if (!is_turn_changing_) endMusic();
}

void ClanWarVisit::endMusic() {
  if (music_) music_->stop();
  client_.frame.unmuteLobbyJukebox();
}

// The next turn

// Whether the current turn is shown, and its time is over. False while the player watches earlier turns, and
// if the war was already over when the map opened.
bool ClanWarVisit::isShownTurnOver(double now) const {
  const ClanWar& clanwar = *map_->clanwar;
  const bool was_over_at_opening = clanwar.final_results.has_value();
  if (was_over_at_opening || map_->replay->isInPast()) return false;

  // Turns are counted from 1 here, so turn 3 ends three turns after the war's start.
  const double ms_from_start_to_turn_end = double(clanwar.turn) * clanwar.turn_duration_ms;
  const double war_start = clanwar.reg_date;
  const double turn_end = war_start + ms_from_start_to_turn_end;
  return now >= turn_end;
}

// Shows that orders for this turn come too late.
void ClanWarVisit::showTurnIsOver(bool has_next_turn) {
  const core::Language& language = client_.language;
  if (has_next_turn) {
    screen().lbl_hint.setText(language.tr("Этот ход завершен. Сейчас начнется следующий.",
                                          "This turn is over. The next one is about to begin."));
  } else {
    screen().lbl_hint.setText(language.tr("Война завершена.", "The war is over."));
  }
}

// Asks the server every few seconds whether the next turn has begun or the war has ended, unless something
// else is open, such as a dialog.
void ClanWarVisit::awaitNextTurn(double now) {
  static constexpr double ms_between_requests = 2000;
  if (!client_.frame.isIdle() || now < map_->next_request_time) return;
  map_->next_request_time = now + ms_between_requests;

  const std::weak_ptr<OpenMap> shown_map = map_;
  const auto on_answer = [this, shown_map](const RecordPtr& answer) {
    // The player may have left the map in the meantime, or may be on a screen that covers it.
    const bool is_still_shown = map_ && shown_map.lock() == map_ && client_.frame.screen() == &screen();
    if (!is_still_shown || !client_.frame.isIdle()) return;
    if (!answer || answer->contains("error")) return;
    const std::string json = toText(member(*answer, "clanwar"));
    const ClanWar updated_war(runtime::parse(json));
    onUpdatedWar(updated_war);
  };
  client_.server.Command("clanwar", "fetch", {{"id", map_->clanwar->id}, {"full", true}}, on_answer);
}

// Opens the next turn if it has begun. If the war has ended, offers to show its results.
void ClanWarVisit::onUpdatedWar(const ClanWar& updated_war) {
  const bool is_over = updated_war.final_results.has_value();
  const bool has_next_turn_begun = updated_war.turn > map_->clanwar->turn;
  if (is_over) {
    map_->next_request_time = std::numeric_limits<double>::infinity();  // sends no more requests
    offerResults();
  } else if (has_next_turn_begun) {
    reopenForNextTurn(updated_war.id);
  }
}

// Closes the map, and opens it again with the turns that the player hasn't watched yet. The music plays on.
void ClanWarVisit::reopenForNextTurn(const std::string& war_id) {
  watched_turns_ = map_->clanwar->turns_data_available;
  is_turn_changing_ = true;
  client_.frame.leaveScreen([this, war_id] { load(war_id); });
}

// Tells the player that the war is over. If the player wants to see the results, they replace the map.
void ClanWarVisit::offerResults() {
  const core::Language& language = client_.language;
  const auto show_results = [this, id = map_->clanwar->id] {
    client_.navigator.fetchAndShowClanWarInfo(id, EnterButton::hidden);
  };
  const auto on_result = [this, show_results](bool yes) {
    if (yes) client_.frame.leaveScreen(show_results);
  };
  client_.messages.showConfirmationBox(language.tr("УВЕДОМЛЕНИЕ", "NOTIFICATION"),
                                       language.tr("Война завершена! Хотите перейти к результатам?",
                                                   "The clan war is over! Do you want to see the results?"),
                                       on_result);
}

}  // namespace lobby
