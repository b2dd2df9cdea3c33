#include "lobby/clans/clan_war_visit.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <nlohmann/json.hpp>
#include <utility>

#include "lobby/clans/clan_records.h"
#include "lobby/client.h"
#include "lobby/dialogs/avatars.h"
#include "lobby/map_loading.h"
#include "lobby/rewards.h"
#include "lobby/rules/enums.h"
#include "platform/static_config.h"

namespace lobby {

using core::Cell;
using platform::Metric;
using runtime::member, runtime::Record, runtime::RecordPtr, runtime::toText, runtime::toUnsigned;

static constexpr char turn_animation[] = "animate_turn";

// Returns the screen's mode in which the player chooses the target of this action.
static ClanWar::State stateFor(std::uint32_t action) {
  return static_cast<ClanWar::State>(ClanWar::CLANWAR_STATE_MOVE + action);
}
// The inverse of `stateFor`
static ClanWar::Action actionFor(ClanWar::State state) {
  return static_cast<ClanWar::Action>(state - ClanWar::CLANWAR_STATE_MOVE);
}

ClanWarVisit::ClanWarVisit(Client& client) : client_(client) {
  client.navigator.showClanWar = [this](const std::string& war_id) { showClanWar(war_id); };
}

ClanWarVisit::~ClanWarVisit() {
  if (wg_map_) wg_map_->removeFromParent();  // the game is closed during a visit
}

Screen_WorldMap_ClanWar& ClanWarVisit::screen() const {
  return client_.screens.get<Screen_WorldMap_ClanWar>();
}

// Entering

// Opens a war's map: fetches the war, then the players' pictures.
void ClanWarVisit::showClanWar(const std::string& war_id) {
  if (!isReopeningForNextTurn()) {  // otherwise, this visit has been tracked already
    client_.track.CustomEvent(Metric::VISIT_CLANWAR);
    client_.track.GameplayModeChosen("clanwar");
  }
  showMapLoading(client_);
  const auto on_fetched = [this](const std::shared_ptr<ClanWar>& clanwar) {
    clanwar_ = clanwar;
    load_avatars();
  };
  modalFetchFullClanWar(client_, war_id, on_fetched, /*on_failed=*/[this] { loadingFailed(); });
}

// Called if the war or its map couldn't be loaded. Returns to the screen below.
void ClanWarVisit::loadingFailed() {
  if (isReopeningForNextTurn()) endMusic();  // still plays from the previous turn
  turns_watched_before_reopening_.reset();
  closeMapLoading(client_);
}

// Loads the players' pictures; after that, the map opens. Missing pictures are replaced by the default one.
void ClanWarVisit::load_avatars() {
  const std::size_t count = clanwar_->players.size();
  Avatars avatars;
  avatars.block = client_.application.stage.blockInput();
  avatars.pictures.resize(count);
  avatars.missing = count + 1;  // one more, for the call at the end
  avatars_ = std::move(avatars);

  constexpr double size = 240;
  for (std::size_t i = 0; i < count; ++i) {
    const ClanWarPlayer& player = clanwar_->players[i];
    const std::string url = platform::StaticConfig::GetAvatarUrl(player.qvuid, player.avatar);
    const auto on_load = [this, i](const runtime::PicturePtr& picture) {
      if (picture) avatars_.pictures[i] = std::make_shared<runtime::Texture>(picture);
      avatarArrived();
    };
    avatars_.loaders.push_back(createSquareAvatarWidget(client_.gui, url, size, size, on_load));
  }
  avatarArrived();  // opens the map if there are no pictures to wait for
}

void ClanWarVisit::avatarArrived() {
  --avatars_.missing;
  if (avatars_.missing > 0) return;

  const auto avatars = std::make_shared<Avatars>(std::move(avatars_));
  client_.application.destroyLater(avatars);  // the last picture's loader is calling this function
  client_.application.errors.guard([&] { createMap(avatars->pictures); });  // logs exceptions
  const bool is_created = wg_map_ != nullptr;  // still null if createMap has thrown
  if (is_created) return openMap();
  loadingFailed();
  showClanWarLoadingError(client_);
}

// Throws if the war's map is missing or broken.
void ClanWarVisit::createMap(const std::vector<runtime::TexturePtr>& pictures) {
  if (!clanwar_->map_raw) throw std::runtime_error("the war has no map");
  const auto widget = std::make_shared<WorldMapWidgetClanWar>(client_.gui, *clanwar_, pictures);
  map_ = widget->fillupClanwar(*clanwar_->map_raw);
  wg_map_ = widget;
}

// If the map was only closed because the next turn has begun, the visit goes on: the music still plays, and
// past turns are shown from where the player stopped watching.
void ClanWarVisit::openMap() {
  const bool is_new_visit = !isReopeningForNextTurn();
  const std::uint32_t watched_turns = turns_watched_before_reopening_.value_or(0);
  turns_watched_before_reopening_.reset();

  findOwnPlayer();
  const bool takes_part = own_player_ != nullptr;
  if (takes_part) showOwnCell();
  if (is_new_visit && !takes_part) client_.track.CustomEvent(Metric::CLANWAR_SPECTATING);
  if (is_new_visit) startMusic();
  next_request_time_ = 0;  // the last visit may have stopped the requests for new turns

  handleOrderClicks();
  fillScreen();
  const std::uint32_t current_turn = clanwar_->turns_data_available;  // counts from 0
  shown_turn_ = current_turn;
  if (takes_part && current_turn == 0) {
    enterCurrentTurn();
  } else {
    showPastTurns(watched_turns);  // its buttons lead participants to the current turn; others only watch
  }
  showMapScreen();
}

// After the war, even its participants only watch.
void ClanWarVisit::findOwnPlayer() {
  const bool is_over = clanwar_->final_results.has_value();
  own_player_ = nullptr;
  if (!is_over) own_player_ = clanwar_->findPlayer(client_.session->user.qvuid());
  wg_map_->marks.self = own_player_;
}

// Passes the map to the screen, which shows its controls above it.
void ClanWarVisit::fillScreen() {
  std::optional<Screen_WorldMap_ClanWar::Actions> actions;  // stays unset for spectators
  if (own_player_) actions = availableActions();
  const std::int32_t honor_for_action = client_.session->server_vars.CLANWAR_ACTION_REWARD;
  screen().fillup(*wg_map_, *clanwar_, honor_for_action, actions);
}

// Opens the screen above the loading screen.
void ClanWarVisit::showMapScreen() {
  const auto close_loading_screen_and_leave = [this](const std::function<void()>& leave) {
    closeMapLoading(client_);  // still open below the map, and would be visible after leaving it
    leave();
  };
  client_.frame.showScreen(screen(), {.on_tick = [this] { update(); },
                                      .leave = close_loading_screen_and_leave,
                                      .on_end = [this] { closeMap(); }});
}

// The player first clicks an action's button, and then its target on the map.
void ClanWarVisit::handleOrderClicks() {
  const auto& buttons = screen().action_buttons;
  for (std::uint32_t action = 0; action < buttons.size(); ++action) {
    const ClanWar::State state = stateFor(action);
    client_.frame.onClick(*buttons[action], [this, state] { choose(state); });
  }
  wg_map_->tile_clicked = [this](int x, int y, const Cell&) { order(x, y); };
}

void ClanWarVisit::startMusic() {
  client_.frame.muteLobbyJukebox();
  music_ = Jukebox::play(client_.gui, "clanwar.mp3", /*desired_volume=*/0.4);
  if (!music_) client_.application.log.write("cannot load music");
}

// Scrolls the map until the player's cell is visible below the clans' banners.
void ClanWarVisit::showOwnCell() {
  const runtime::Stage& stage = client_.application.stage;
  // On a wide stage, the cell may be between the two banners, far above the stage's middle. On a narrow one,
  // there is no room between them.
  const bool is_narrow = stage.stageWidth() < 1.5 * stage.stageHeight();
  const double most_above_middle = is_narrow ? 0.08 : 0.32;  // as a fraction of the stage's height
  const ClanWarPlayerState& state = own_player_->state();
  const core::OffsetCoord cell{.col = static_cast<int>(state.x), .row = static_cast<int>(state.y)};
  wg_map_->reveal(cell, most_above_middle);
}

// Draws the map and updates the controls. When the current turn is over, waits for the next one.
void ClanWarVisit::update() {
  if (!clanwar_) return;  // the map has closed
  std::array<std::uint32_t, 2> team_damage{};
  for (const ClanWarPlayer& player : clanwar_->players) {
    team_damage[player.team] += player.damage_done();
  }
  wg_map_->update();

  const double now = client_.session->serverTime();
  const std::optional<double> ms_until_next_turn = clanwar_->nextTurnIsMs(now);  // not set after the last one
  screen().update(team_damage[0], team_damage[1], ms_until_next_turn);
  if (!isShownTurnOver(now)) return;
  showTurnIsOver(/*has_next_turn=*/ms_until_next_turn.has_value());
  awaitNextTurn(now);
}

// Whether the current turn is shown, and its time is over. False while the player watches earlier turns, and
// if the war was already over when the map opened.
bool ClanWarVisit::isShownTurnOver(double now) const {
  const bool was_over_at_opening = clanwar_->final_results.has_value();
  if (was_over_at_opening) return false;
  const std::uint32_t current_turn = clanwar_->turns_data_available;
  const bool watches_past = shown_turn_ < current_turn;
  if (watches_past) return false;

  // Turns are counted from 1 here, so turn 3 ends three turns after the war's start.
  const double ms_from_start_to_turn_end = double(clanwar_->turn) * clanwar_->turn_duration_ms;
  const double war_start = clanwar_->reg_date;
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
  if (!client_.frame.isIdle() || now < next_request_time_) return;
  next_request_time_ = now + ms_between_requests;

  const std::weak_ptr<ClanWar> shown_war = clanwar_;
  const auto on_answer = [this, shown_war](const RecordPtr& answer) {
    // The player may have left the map in the meantime.
    const bool is_still_shown = clanwar_ && shown_war.lock() == clanwar_;
    if (!is_still_shown || !client_.frame.isIdle()) return;
    if (!answer || answer->contains("error")) return;
    const std::string json = toText(member(*answer, "clanwar"));
    const ClanWar updated_war(runtime::parse(json));
    onUpdatedWar(updated_war);
  };
  client_.server.Command("clanwar", "fetch", {{"id", clanwar_->id}, {"full", true}}, on_answer);
}

// Opens the next turn if it has begun. If the war has ended, offers to show its results.
void ClanWarVisit::onUpdatedWar(const ClanWar& updated_war) {
  const bool is_over = updated_war.final_results.has_value();
  const bool has_next_turn_begun = updated_war.turn > clanwar_->turn;
  if (is_over) {
    next_request_time_ = std::numeric_limits<double>::infinity();  // sends no more requests
    offerResults();
  } else if (has_next_turn_begun) {
    reopenForNextTurn(updated_war.id);
  }
}

// Closes the map, and opens it again with the turns that the player hasn't watched yet. The music plays on.
void ClanWarVisit::reopenForNextTurn(const std::string& war_id) {
  turns_watched_before_reopening_ = clanwar_->turns_data_available;
  client_.frame.leaveScreen([this, war_id] { showClanWar(war_id); });
}

// Called when the map's screen has closed.
void ClanWarVisit::closeMap() {
  client_.loop.task.stop(turn_animation);
  wg_map_->removeFromParent();
  client_.application.destroyLater(wg_map_);  // one of its callbacks may be running
  client_.application.destroyLater(clanwar_);
  wg_map_.reset();
  clanwar_.reset();
  map_.reset();
  own_player_ = nullptr;  // pointed to one of the war's players
  if (!isReopeningForNextTurn()) endMusic();
}

void ClanWarVisit::endMusic() {
  if (music_) music_->stop();
  client_.frame.unmuteLobbyJukebox();
}

// Past turns

// Shows the turns that are over, beginning where the player has stopped watching. At least one is left to
// watch.
void ClanWarVisit::showPastTurns(std::uint32_t watched_turns) {
  screen().setState(ClanWar::CLANWAR_STATE_HISTORY);
  const bool can_give_orders = own_player_ && !own_player_->dead();
  screen().btn_latest.setText(can_give_orders ? client_.language.tr("ВАШ ХОД", "YOUR TURN")
                                              : client_.language.tr("В КОНЕЦ", "LATEST"));
  handleHistoryClicks();

  // Turns are numbered from 0.
  std::uint32_t first_turn = watched_turns;
  if (own_player_) {  // who has given an order in a turn has seen the turns before it
    const std::uint32_t turn_of_last_order = own_player_->history_turn_mark;
    first_turn = std::max(first_turn, turn_of_last_order);
  }
  const std::uint32_t current_turn = clanwar_->turns_data_available;  // the number of turns that are over
  const std::uint32_t previous_turn = current_turn > 0 ? current_turn - 1 : 0;
  first_turn = std::min(first_turn, previous_turn);

  selectTurnInControls(first_turn);
  set_turn_time(first_turn);  // shows the players where they were then
}

// Sets what the buttons for watching past turns do.
void ClanWarVisit::handleHistoryClicks() {
  client_.frame.onClick(screen().btn_prev, [this] { showPreviousTurn(); });
  client_.frame.onClick(screen().btn_next, [this] { showNextTurn(); });
  client_.frame.onClick(screen().btn_latest, [this] { showLatestTurn(); });
}

// Moves the players on the map back to their cells of the turn before. Not called in the first turn.
void ClanWarVisit::showPreviousTurn() {
  const std::uint32_t old_turn = shown_turn_;
  const std::uint32_t new_turn = old_turn - 1;
  selectTurnInControls(new_turn);
  animate_turn(old_turn, new_turn);
}

// After the last past turn, participants continue with the current one.
void ClanWarVisit::showNextTurn() {
  const std::uint32_t old_turn = shown_turn_;
  const std::uint32_t new_turn = old_turn + 1;
  selectTurnInControls(new_turn);

  const bool is_current_turn = new_turn >= clanwar_->turns_data_available;
  const bool takes_part = own_player_ != nullptr;
  if (takes_part && is_current_turn) {
    screen().hideHistory();
    animate_turn(old_turn, new_turn, /*on_finish=*/[this] { enterCurrentTurn(); });
  } else {
    animate_turn(old_turn, new_turn);
  }
}

// Skips the remaining past turns, without an animation.
void ClanWarVisit::showLatestTurn() {
  const std::uint32_t latest_turn = clanwar_->turns_data_available;
  client_.loop.task.stop(turn_animation);
  selectTurnInControls(latest_turn);
  set_turn_time(latest_turn);
  if (own_player_) enterCurrentTurn();
}

void ClanWarVisit::selectTurnInControls(std::uint32_t turn) {
  shown_turn_ = turn;
  screen().showTurn(turn, clanwar_->turns_data_available);
}

// Moves the players on the map from their cells in one turn to those in another one.
void ClanWarVisit::animate_turn(double from, double to, std::function<void()> on_finish) {
  const auto show_moment = [this, from, to, on_finish](double progress) {  // 0 to 1
    set_turn_time(std::lerp(from, to, progress));
    if (progress >= 1 && on_finish) on_finish();
  };
  constexpr double seconds = 0.5;
  client_.loop.task.namedProcess(turn_animation, show_moment, seconds);
}

void ClanWarVisit::set_turn_time(double t) {
  for (ClanWarPlayer& player : clanwar_->players) player.setTime(t);
}

void ClanWarVisit::enterCurrentTurn() {
  if (own_player_->dead()) return screen().showFallen();
  wg_map_->marks.edit_mode = true;                 // the player can choose actions now
  screen().setState(ClanWar::CLANWAR_STATE_NONE);  // none is chosen yet
  client_.gui.sounds.Play("gong");
}

// Orders

// Returns the actions that the player hasn't taken yet in this turn, and for which there is a target.
Screen_WorldMap_ClanWar::Actions ClanWarVisit::availableActions() const {
  Screen_WorldMap_ClanWar::Actions available{};
  for (std::uint32_t action = 0; action < available.size(); ++action) {
    const std::uint32_t bit = 1u << action;  // `act` has one bit for each action
    const bool is_done = own_player_->act & bit;
    const ClanWar::State mode = stateFor(action);  // the screen's mode for choosing the action's target
    const std::vector<Target> targets = targetsOf(mode);
    const bool has_target = std::ranges::any_of(targets, &Target::is_allowed);
    available[action] = !is_done && has_target;
  }
  return available;
}

// Called when the player clicks an action's button. A second click cancels the action.
void ClanWarVisit::choose(ClanWar::State action) {
  clearHighlights();
  screen().toggleAction(action);
  const bool is_cancelled = screen().state() != action;
  wg_map_->marks.choosing_target = !is_cancelled;
  if (is_cancelled) return;

  wg_map_->marks.target_color = Screen_WorldMap_ClanWar::colorOf(action);
  for (const Target& target : targetsOf(action)) {
    setHighlighted(target.x, target.y, true);
  }
}

// Each state of a cell has a highlighted variant, which differs in this bit.
static constexpr std::uint32_t highlight_bit = 1;
static_assert((Cell::STATE_CLANWAR_PASSABLE | highlight_bit) == Cell::STATE_CLANWAR_PASSABLE_SHOWN);

// Highlights a cell as a possible target, or ends that.
void ClanWarVisit::setHighlighted(int x, int y, bool is_highlighted) {
  const std::uint32_t encoded_cell = map_->storageCell(x, y);
  std::uint32_t state = Cell::DecodeState(encoded_cell);
  if (is_highlighted) {
    state |= highlight_bit;
  } else {
    state &= ~highlight_bit;
  }
  // "Unsafe" means that the change isn't sent to the server. Only this player sees the highlights.
  map_->putStorageCellUnsafe(x, y, Cell::EncodeState(encoded_cell, state));
}

// Returns the cells beside the player, except for those of teammates. The player can move there, or strike an
// enemy, unless `isAllowed` is false.
std::vector<ClanWarVisit::Target> ClanWarVisit::neighborCells() const {
  std::vector<Target> cells;
  const auto add_cell = [&](int x, int y, const Cell& cell) {
    const ClanWarPlayer* occupant = clanwar_->findPlayerAt(x, y);
    const bool is_taken_by_teammate = occupant && occupant->team == own_player_->team;
    if (is_taken_by_teammate) return;
    const bool is_passable = cell.state == Cell::STATE_CLANWAR_PASSABLE;
    cells.push_back({.x = x, .y = y, .is_allowed = is_passable});
  };
  const ClanWarPlayerState& state = own_player_->state();
  map_->scanTileNeighbors(state.x, state.y, add_cell);
  return cells;
}

// Returns the cells where the player can use this action. `action` is the screen's mode for it.
std::vector<ClanWarVisit::Target> ClanWarVisit::targetsOf(ClanWar::State action) const {
  if (action == ClanWar::CLANWAR_STATE_MOVE) return neighborCells();
  std::vector<Target> cells;
  for (const ClanWarPlayer& player : clanwar_->players) {
    if (!canTarget(action, player)) continue;
    const int x = static_cast<int>(player.state().x);
    const int y = static_cast<int>(player.state().y);
    cells.push_back({.x = x, .y = y});
  }
  return cells;
}

// Whether the player can use this action on another player. CLANWAR_STATE_BUFF strengthens a teammate. The
// other action weakens an enemy, unless the enemy has a single hit point left.
bool ClanWarVisit::canTarget(ClanWar::State action, const ClanWarPlayer& player) const {
  const bool is_teammate = player.team == own_player_->team;
  if (action == ClanWar::CLANWAR_STATE_BUFF) {
    const bool is_self = &player == own_player_;
    return is_teammate && !is_self && !player.dead();
  }
  return !is_teammate && player.hp() > 1;
}

// Called when the player has chosen or cancelled an action, and after an order.
void ClanWarVisit::clearHighlights() {
  wg_map_->marks.choosing_target = false;
  for (int y = 0; y < map_->size(); ++y) {
    for (int x = 0; x < map_->size(); ++x) setHighlighted(x, y, false);
  }
}

// Called when the player clicks a highlighted cell.
void ClanWarVisit::order(int x, int y) {
  const ClanWar::Action action = actionFor(screen().state());
  Record params = {{"war_id", clanwar_->id}, {"turn", clanwar_->turn}};
  ClanWarPlayer* target = own_player_;  // a move only concerns the player
  if (action == ClanWar::CLANWAR_ACTION_MOVE) {
    params["action"] = "move";
    params["x"] = x;
    params["y"] = y;
  } else {
    target = clanwar_->findPlayerAt(x, y);
    if (!target) return;
    params["action"] = action == ClanWar::CLANWAR_ACTION_BUFF ? "buff" : "debuff";
    params["target"] = target->index;
  }

  // `target` still exists when the answer arrives, because the player can't leave the map before.
  const auto on_answer = [this, action, target, x, y](const RecordPtr& answer) {
    if (!answer) return;
    if (answer->contains("error")) return showRejection(toText((*answer)["error"]));
    clearHighlights();
    showOrder(action, *target, x, y);
    reward(*answer);
    screen().markDone(action);
  };
  client_.requests.modalCommand("clanwar", "player_action", std::move(params), on_answer);
}

// Shows an accepted order on the map. Only moves use the cell.
void ClanWarVisit::showOrder(ClanWar::Action action, ClanWarPlayer& target, int x, int y) {
  if (action == ClanWar::CLANWAR_ACTION_MOVE) {
    target.setMovementIntent(x, y);
    client_.track.CustomEvent(Metric::CLANWAR_MOVE_DONE);
  } else if (action == ClanWar::CLANWAR_ACTION_BUFF) {
    target.addBuffIntent(own_player_->weapons);
    client_.track.CustomEvent(Metric::CLANWAR_BUFF_DONE);
  } else {
    target.addDebuffIntent(own_player_->spells);
    client_.track.CustomEvent(Metric::CLANWAR_DEBUFF_DONE);
  }
}

// Shows the honor points that the player gets for an order.
void ClanWarVisit::reward(const Record& answer) {
  client_.gui.sounds.Play("income");
  const std::uint32_t honor_gain = toUnsigned(member(answer, "honor_reward"));
  showCollectedResources(
      client_,
      client_.language.tr(
          "Клан наградил вас за отвагу в бою. Очки чести принимает Военторг клана:",
          "Your clan rewards your courage in battle with honor points, to be spent in the Clan Shop:"),
      ResourceType::HONOR, honor_gain);
  const std::uint32_t new_balance = toUnsigned(member(answer, "honor"));  // includes the reward
  client_.session->user.adjustHonor(new_balance);
}

// Explains why the server has rejected an order.
void ClanWarVisit::showRejection(const std::string& error) {
  if (error == "war_is_over") return offerResults();
  core::Text reason{"Неизвестная ошибка", "Unknown error"};
  if (error == "invalid_turn") reason = {"Текущий ход уже завершен.", "This turn is over."};
  if (error == "repeat_action") reason = {"Повторное действие недопустимо.", "You have done that this turn."};
  client_.requests.showNoticeBox(client_.language.tr(captions::attention), client_.language.tr(reason));
}

// Tells the player that the war is over. If the player wants to see the results, they replace the map.
void ClanWarVisit::offerResults() {
  const core::Language& language = client_.language;
  const auto show_results = [this, id = clanwar_->id] {
    client_.navigator.fetchAndShowClanWarInfo(id, EnterButton::hidden);
  };
  const auto on_result = [this, show_results](bool yes) {
    if (yes) client_.frame.leaveScreen(show_results);
  };
  client_.requests.showConfirmationBox(language.tr("УВЕДОМЛЕНИЕ", "NOTIFICATION"),
                                       language.tr("Война завершена! Хотите перейти к результатам?",
                                                   "The clan war is over! Do you want to see the results?"),
                                       on_result);
}

}  // namespace lobby
