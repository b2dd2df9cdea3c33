#include "lobby/dialogs/dialog_duel_results.h"

#include <algorithm>
#include <cmath>

#include "bridge/lobby_connection.h"
#include "core/formats.h"
#include "gui/gui.h"
#include "lobby/data/duel_results.h"
#include "lobby/rules/enums.h"
#include "lobby/rules/server_variables.h"

namespace lobby {

namespace result = bridge::result;

static constexpr std::pair<std::string_view, core::Text> reasons[] = {
    {result::VICTORY, {"Заслуженная победа!", "A decisive victory!"}},
    {result::DEFEAT, {"Повезет в следующий раз!", "Better luck next time!"}},
    {result::DRAW, {"Боевая ничья", "A draw"}},
    {result::ENEMY_LOST_CONNECTION, {"Связь с противником утеряна", "The enemy lost connection"}},
    {result::ENEMY_RETREAT, {"Противник бежал", "The enemy fled"}},
    {result::LOST_CONNECTION, {"Потеря связи с сервером", "Server connection lost"}},
    {result::RETREAT, {"Бегство с поля боя", "You've fled from the battlefield"}},
    {result::AFK, {"Пропущены 3 хода за игру", "3 turns skipped"}},
    {result::ENEMY_AFK, {"Противник пропустил 3 хода", "The enemy skipped 3 turns"}}};

static std::string withSign(long number) {
  return (number > 0 ? "+" : "") + core::FormatIntegerWithTriplets(static_cast<std::int32_t>(number));
}
static std::string withSignOrDash(long number) { return number == 0 ? "-" : withSign(number); }

Dialog_DuelResults::Dialog_DuelResults(Gui& gui) : Symbol(gui, "asset_dlg_match_results") {
  wg_vip_reason_.filters.push_back(gui.looks.filter_desat100);  // grey: only players with VIP get this
}

void Dialog_DuelResults::fillup(const DuelResults& result, const VipParams& vip) {
  const bool isDraw = result.result == result::DRAW;
  const bool isVictory = DuelResultType::isVictory(result.result);
  wg_draw_.visible = isDraw;
  wg_victory_.visible = isVictory;
  wg_defeat_.visible = !isDraw && !isVictory;
  const auto reason =
      std::ranges::find(reasons, result.result, &std::pair<std::string_view, core::Text>::first);
  lbl_reason_.setText(reason == std::end(reasons) ? "" : gui.language.tr(reason->second));

  lbl_rating_.setText(withSignOrDash(result.rating_gain));
  const std::string mmr_change = result.mmr_gain ? " (" + withSign(result.mmr_gain) + ")" : "";
  lbl_mmr_.setText(core::FormatPrice(result.new_mmr) + mmr_change);
  lbl_coins_.setText(withSignOrDash(result.softcurrency_gain));
  wg_emeralds_.visible = result.first_victory_emeralds > 0;
  lbl_emeralds_.setText("+" + std::to_string(result.first_victory_emeralds));
  lbl_time_.setText(core::FormatClockTimeInterval(result.duration_sec * 1000));
  lbl_turns_.setText(std::to_string(result.total_turns));
  lbl_golden_.setText(std::to_string(result.special_cards_used.size()));

  showVipNote(result);
  const bool couldGainByVip = !result.vip_used && !result.arena && !result.fights_too_often;
  wg_vip_reason_.visible = couldGainByVip;
  btn_purchase_vip.visible = couldGainByVip;
  const double center = (bounds().width - btn_close.bounds().width) / 2;
  btn_close.x = couldGainByVip ? close_x_ : center;  // centred if it is the only button
  if (couldGainByVip) showGainsWithVip(result, vip);
}

void Dialog_DuelResults::showVipNote(const DuelResults& result) {
  const bool isWithoutReward = result.fights_too_often && !result.arena;
  wg_vip_.visible = result.vip_used || isWithoutReward;
  if (isWithoutReward) {
    wg_vip_.setText(gui.language.tr("Вы сражались слишком часто: награды пока нет",
                                    "You have fought too often: no reward for now"));
  } else if (result.softcurrency_gain > 0) {
    wg_vip_.setText(gui.language.tr("VIP-аккаунт: награда увеличена", "VIP account: the reward is larger"));
  } else {
    wg_vip_.setText(
        gui.language.tr("VIP-аккаунт: вы теряете меньше рейтинга", "VIP account: you lose less rating"));
  }
}

// Shows what the player would have received with a VIP account.
void Dialog_DuelResults::showGainsWithVip(const DuelResults& result, const VipParams& vip) {
  const auto changedBy = [](int percent, int gain) {
    return std::lround(std::ceil(gain * (100 + percent) / 100.));
  };
  const int rating_percent = result.rating_gain > 0 ? vip.victory_rating_mod : -vip.defeat_rating_mod;
  lbl_vip_rating_.setText(withSign(changedBy(rating_percent, result.rating_gain)));
  const long coins = changedBy(vip.softcurrency_mod, result.softcurrency_gain);
  lbl_vip_coins_.setText(coins == 0 ? "+0" : withSign(coins));
}

}  // namespace lobby
