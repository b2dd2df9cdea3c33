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
using runtime::member, runtime::Record, runtime::RecordPtr, runtime::toUnsigned;

static constexpr char turnAnimation[] = "animate_turn";

ClanWarVisit::ClanWarVisit(Client& client) : client_(client) {
  client.navigator.showClanWar = [this](const std::string& war_id) { showClanWar(war_id); };
}

ClanWarVisit::~ClanWarVisit() {
  if (wg_map_) wg_map_->removeFromParent();
}

Screen_WorldMap_ClanWar& ClanWarVisit::screen() const {
  return client_.screens.get<Screen_WorldMap_ClanWar>();
}

// Entering

void ClanWarVisit::showClanWar(const std::string& war_id) {
  if (!plays_on_) {
    client_.track.CustomEvent(Metric::VISIT_CLANWAR);
    client_.track.GameplayModeChosen("clanwar");
  }
  showMapLoading(client_);
  modalFetchFullClanWar(
      client_, war_id,
      [this](std::shared_ptr<ClanWar> clanwar) {
        clanwar_ = std::move(clanwar);
        load_avatars();
      },
      [this] { loadingFailed(); });
}

void ClanWarVisit::loadingFailed() {
  seen_ = 0;
  if (std::exchange(plays_on_, false)) endMusic();
  closeMapLoading(client_);
}

// Loads the players' pictures; after that, the map opens. Missing pictures are replaced by the default one.
void ClanWarVisit::load_avatars() {
  const std::size_t count = clanwar_->players.size();
  avatars_ = {client_.application.stage.blockInput(), {}, std::vector<runtime::TexturePtr>(count), count + 1};
  for (std::size_t i = 0; i < count; ++i) {
    const ClanWarPlayer& player = clanwar_->players[i];
    avatars_.loaders.push_back(createSquareAvatarWidget(
        client_.gui, platform::StaticConfig::GetAvatarUrl(player.qvuid, player.avatar), 240, 240,
        [this, i](const runtime::PicturePtr& picture) {
          if (picture) avatars_.pictures[i] = std::make_shared<runtime::Texture>(picture);
          avatarArrived();
        }));
  }
  avatarArrived();  // one more call, in case there are no pictures
}

void ClanWarVisit::avatarArrived() {
  if (--avatars_.missing > 0) return;
  const auto avatars = std::make_shared<Avatars>(std::move(avatars_));
  // The loaders are destroyed later, because a callback of the last one is running.
  client_.application.release(avatars);
  client_.application.errors.guard([&] {
    if (!clanwar_->map_raw) throw std::runtime_error("the war has no map");
    const auto widget = std::make_shared<WorldMapWidgetClanWar>(client_.gui, *clanwar_, avatars->pictures);
    map_ = widget->fillupClanwar(*clanwar_->map_raw);
    wg_map_ = widget;
  });
  if (wg_map_) return launch();
  loadingFailed();
  showClanWarLoadingError(client_);
}

void ClanWarVisit::launch() {
  asks_next_ = 0;
  const User& user = client_.session->user;
  self_ = clanwar_->final_results ? nullptr : clanwar_->findPlayer(user.qvuid());
  std::optional<Screen_WorldMap_ClanWar::Actions> available;
  if (self_) {
    available = availableActions();
  } else if (!plays_on_) {
    client_.track.CustomEvent(Metric::CLANWAR_SPECTATING);
  }

  if (!std::exchange(plays_on_, false)) {
    client_.frame.muteLobbyJukebox();
    music_ = Jukebox::play(client_.gui, "clanwar.mp3", 0.4);
    if (!music_) client_.application.log.write("cannot load music");
  }
  wg_map_->marks.self = self_;
  if (self_) {
    const runtime::Stage& stage = client_.application.stage;
    const bool isNarrow =
        stage.stageWidth() < 1.5 * stage.stageHeight();  // then the banners hide the upper corners
    wg_map_->reveal({static_cast<int>(self_->state().x), static_cast<int>(self_->state().y)},
                    isNarrow ? 0.08 : 0.32);
  }
  wg_map_->tile_clicked = [this](int x, int y, const Cell&) { order(x, y); };

  Screen_WorldMap_ClanWar& screen = this->screen();
  for (std::uint32_t action = 0; action < screen.action_buttons.size(); ++action) {
    client_.frame.onClick(*screen.action_buttons[action], [this, action] {
      choose(static_cast<ClanWar::State>(ClanWar::CLANWAR_STATE_MOVE + action));
    });
  }
  screen.fillup(*wg_map_, *clanwar_, client_.session->server_vars.CLANWAR_ACTION_REWARD, available);
  if (clanwar_->turns_data_available > 0 || !self_) {
    beginHistory();
  } else {
    enterPresent();
  }
  const auto leave = [this](const std::function<void()>& go) {
    closeMapLoading(client_);
    go();
  };
  client_.frame.showScreen(
      screen, {.on_tick = [this] { update(); }, .leave = leave, .on_end = [this] { putAway(); }});
}

void ClanWarVisit::update() {
  if (!clanwar_) return;
  std::array<std::uint32_t, 2> damage{};
  for (const ClanWarPlayer& player : clanwar_->players) damage[player.team] += player.damage_done();
  wg_map_->update();
  const double now = client_.session->serverTime();
  const std::optional<double> left = clanwar_->nextTurnIsMs(now);
  screen().update(damage[0], damage[1], left);
  const bool isUpToDate = wg_map_->marks.edit_mode || turn_ == clanwar_->turns_data_available,
             ended = now >= clanwar_->reg_date + double(clanwar_->turn) * clanwar_->turn_duration_ms;
  if (clanwar_->final_results || !isUpToDate || !ended) return;
  const core::Language& language = client_.language;
  screen().lbl_hint.setText(left ? language.tr("Этот ход завершен. Сейчас начнется следующий.",
                                               "This turn is over. The next one is about to begin.")
                                 : language.tr("Война завершена.", "The war is over."));
  awaitNextTurn(now);
}

// Asks the server every few seconds whether the next turn has begun. If so, opens it, unless something else
// is open.
void ClanWarVisit::awaitNextTurn(double now) {
  static constexpr double pause = 2000;
  if (!client_.frame.isIdle() || now < asks_next_) return;
  asks_next_ = now + pause;
  const auto take = [this, shown = std::weak_ptr(clanwar_)](const RecordPtr& answer) {
    const bool stays = clanwar_ && shown.lock() == clanwar_ && client_.frame.isIdle();
    if (!stays || !answer || answer->contains("error")) return;
    const ClanWar war(runtime::parse(runtime::toText(member(*answer, "clanwar"))));
    if (war.final_results) {
      asks_next_ = std::numeric_limits<double>::infinity();
      showRejection("war_is_over");
    } else if (war.turn > clanwar_->turn) {
      seen_ = clanwar_->turns_data_available;
      plays_on_ = true;
      client_.frame.leaveScreen([this, id = war.id] { showClanWar(id); });
    }
  };
  client_.server.Command("clanwar", "fetch", {{"id", clanwar_->id}, {"full", true}}, take);
}

void ClanWarVisit::putAway() {
  client_.loop.task.stop(turnAnimation);
  wg_map_->removeFromParent();
  // Destroyed later, because one of the map's callbacks may be running.
  client_.application.release(std::exchange(wg_map_, nullptr));
  client_.application.release(std::exchange(clanwar_, nullptr));
  map_.reset();
  self_ = nullptr;
  if (!plays_on_) endMusic();
}

void ClanWarVisit::endMusic() {
  if (music_) music_->stop();
  client_.frame.unmuteLobbyJukebox();
}

// Past turns

void ClanWarVisit::beginHistory() {
  const std::uint32_t last = clanwar_->turns_data_available;
  Screen_WorldMap_ClanWar& screen = this->screen();
  screen.setState(ClanWar::CLANWAR_STATE_HISTORY);
  screen.btn_latest.setText(self_ && !self_->dead() ? client_.language.tr("ВАШ ХОД", "YOUR TURN")
                                                    : client_.language.tr("В КОНЕЦ", "LATEST"));
  client_.frame.onClick(screen.btn_prev, [this] {
    showTurn(turn_ - 1);
    animate_turn(turn_ + 1, turn_);
  });
  client_.frame.onClick(screen.btn_next, [this, last, &screen] {
    showTurn(turn_ + 1);
    if (!self_ || turn_ < last) return animate_turn(turn_ - 1, turn_);
    screen.hideHistory();
    animate_turn(turn_ - 1, turn_, [this] { enterPresent(); });
  });
  client_.frame.onClick(screen.btn_latest, [this, last] {
    client_.loop.task.stop(turnAnimation);
    showTurn(last);
    set_turn_time(last);
    if (self_) enterPresent();
  });
  const std::uint32_t seen = std::exchange(seen_, 0);
  const std::uint32_t known = std::max(seen, self_ ? self_->history_turn_mark : 0);
  showTurn(std::min(known, std::max(last, 1u) - 1));
  set_turn_time(turn_);
}

void ClanWarVisit::showTurn(std::uint32_t turn) {
  turn_ = turn;
  screen().showTurn(turn, clanwar_->turns_data_available);
}

void ClanWarVisit::animate_turn(double from, double to, std::function<void()> on_finish) {
  client_.loop.task.namedProcess(
      turnAnimation,
      [this, from, to, on_finish = std::move(on_finish)](double progress) {
        set_turn_time(std::lerp(from, to, progress));
        if (progress >= 1 && on_finish) on_finish();
      },
      0.5);
}

void ClanWarVisit::set_turn_time(double t) {
  for (ClanWarPlayer& player : clanwar_->players) player.setTime(t);
}

void ClanWarVisit::enterPresent() {
  if (self_->dead()) return screen().showFallen();
  wg_map_->marks.edit_mode = true;
  screen().setState(ClanWar::CLANWAR_STATE_NONE);
  client_.gui.sounds.Play("gong");
}

// Orders

// Orders that the player hasn't given yet in this turn, and for which there is a target
Screen_WorldMap_ClanWar::Actions ClanWarVisit::availableActions() {
  set_turn_time(clanwar_->turns_data_available);  // uses the positions of the current turn
  Screen_WorldMap_ClanWar::Actions available{};
  for (std::uint32_t action = 0; action < available.size(); ++action) {
    available[action] = !(self_->act & 1u << action) &&
                        offerCells(static_cast<ClanWar::State>(ClanWar::CLANWAR_STATE_MOVE + action));
    withdrawOffers();
  }
  return available;
}

void ClanWarVisit::choose(ClanWar::State action) {
  withdrawOffers();
  screen().setState(action);
  wg_map_->marks.choosing_target = screen().state() != ClanWar::CLANWAR_STATE_NONE;
  if (!wg_map_->marks.choosing_target) return;  // the player has cancelled the order
  wg_map_->marks.offered = Screen_WorldMap_ClanWar::colorOf(action);
  offerCells(action);
}

bool ClanWarVisit::offerCells(ClanWar::State action) {
  return action == ClanWar::CLANWAR_STATE_MOVE ? offerNeighbors() : offerPlayers(action);
}

void ClanWarVisit::offer(int x, int y) {
  const std::uint32_t cell = map_->storageCell(x, y);
  map_->putStorageCellUnsafe(x, y, Cell::EncodeState(cell, Cell::DecodeState(cell) | 1));  // highlights it
}

bool ClanWarVisit::offerNeighbors() {
  bool any = false;
  map_->scanTileNeighbors(self_->state().x, self_->state().y, [&](int x, int y, const Cell& cell) {
    const ClanWarPlayer* there = clanwar_->findPlayerAt(x, y);
    if (there && there->team == self_->team) return;
    offer(x, y);
    any |= cell.state == Cell::STATE_CLANWAR_PASSABLE;
  });
  return any;
}

bool ClanWarVisit::offerPlayers(ClanWar::State action) {
  bool any = false;
  for (const ClanWarPlayer& player : clanwar_->players) {
    const bool meant = action == ClanWar::CLANWAR_STATE_BUFF
                           ? player.team == self_->team && &player != self_ && !player.dead()
                           : player.team != self_->team && player.hp() > 1;
    if (!meant) continue;
    offer(player.state().x, player.state().y);
    any = true;
  }
  return any;
}

void ClanWarVisit::withdrawOffers() {
  wg_map_->marks.choosing_target = false;
  for (int y = 0; y < map_->size(); ++y) {
    for (int x = 0; x < map_->size(); ++x) {
      const std::uint32_t cell = map_->storageCell(x, y);
      map_->putStorageCellUnsafe(x, y, Cell::EncodeState(cell, Cell::DecodeState(cell) & ~1u));
    }
  }
}

void ClanWarVisit::order(int x, int y) {
  const ClanWar::State state = screen().state();
  const auto action = static_cast<ClanWar::Action>(state - ClanWar::CLANWAR_STATE_MOVE);
  Record order = {{"war_id", clanwar_->id}, {"turn", clanwar_->turn}};
  ClanWarPlayer* target = self_;
  if (action == ClanWar::CLANWAR_ACTION_MOVE) {
    order.update({{"action", "move"}, {"x", x}, {"y", y}});
  } else {
    target = clanwar_->findPlayerAt(x, y);
    if (!target) return;
    order.update(
        {{"action", action == ClanWar::CLANWAR_ACTION_BUFF ? "buff" : "debuff"}, {"target", target->index}});
  }
  client_.requests.modalCommand("clanwar", "player_action", std::move(order),
                                [=, this](const RecordPtr& answer) {
                                  if (!answer) return;
                                  if (answer->contains("error"))
                                    return showRejection(runtime::toText((*answer)["error"]));
                                  withdrawOffers();
                                  if (action == ClanWar::CLANWAR_ACTION_MOVE) {
                                    target->setMovementIntent(x, y);
                                    client_.track.CustomEvent(Metric::CLANWAR_MOVE_DONE);
                                  } else if (action == ClanWar::CLANWAR_ACTION_BUFF) {
                                    target->addBuffIntent(self_->weapons);
                                    client_.track.CustomEvent(Metric::CLANWAR_BUFF_DONE);
                                  } else {
                                    target->addDebuffIntent(self_->spells);
                                    client_.track.CustomEvent(Metric::CLANWAR_DEBUFF_DONE);
                                  }
                                  reward(*answer);
                                  screen().markDone(action);
                                });
}

void ClanWarVisit::reward(const Record& answer) {
  client_.gui.sounds.Play("income");
  showCollectedResources(
      client_,
      client_.language.tr(
          "Клан наградил вас за отвагу в бою. Очки чести принимает Военторг клана:",
          "Your clan rewards your courage in battle with honor points, to be spent in the Clan Shop:"),
      ResourceType::HONOR, toUnsigned(member(answer, "honor_reward")));
  client_.session->user.adjustHonor(toUnsigned(member(answer, "honor")));
}

void ClanWarVisit::showRejection(const std::string& error) {
  const core::Language& language = client_.language;
  if (error == "war_is_over") {
    return client_.requests.showConfirmationBox(
        language.tr("УВЕДОМЛЕНИЕ", "NOTIFICATION"),
        language.tr("Война завершена! Хотите перейти к результатам?",
                    "The clan war is over! Do you want to see the results?"),
        [this, id = clanwar_->id](bool yes) {
          if (!yes) return;
          client_.frame.leaveScreen(
              [this, id] { client_.navigator.fetchAndShowClanWarInfo(id, EnterButton::hidden); });
        });
  }
  client_.requests.showNoticeBox(
      language.tr(captions::attention),
      error == "invalid_turn" ? language.tr("Текущий ход уже завершен.", "This turn is over.")
      : error == "repeat_action"
          ? language.tr("Повторное действие недопустимо.", "You have done that this turn.")
          : language.tr("Неизвестная ошибка", "Unknown error"));
}

}  // namespace lobby
