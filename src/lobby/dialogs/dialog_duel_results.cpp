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

void Dialog_DuelResults::fillup(const DuelResults& results, const VipParams& vip) {
  const bool isDraw = results.result == result::DRAW;
  const bool isVictory = DuelResultType::isVictory(results.result);
  wg_draw_.visible = isDraw;
  wg_victory_.visible = isVictory;
  wg_defeat_.visible = !isDraw && !isVictory;
  const auto reason =
      std::ranges::find(reasons, results.result, &std::pair<std::string_view, core::Text>::first);
  lbl_reason_.setText(reason == std::end(reasons) ? "" : gui.language.tr(reason->second));

  lbl_rating_.setText(withSignOrDash(results.rating_gain));
  const std::string mmr_change = results.mmr_gain ? " (" + withSign(results.mmr_gain) + ")" : "";
  lbl_mmr_.setText(core::FormatPrice(results.new_mmr) + mmr_change);
  lbl_coins_.setText(withSignOrDash(results.softcurrency_gain));
  wg_emeralds_.visible = results.first_victory_emeralds > 0;
  lbl_emeralds_.setText("+" + std::to_string(results.first_victory_emeralds));
  lbl_time_.setText(core::FormatClockTimeInterval(results.duration_sec * 1000));
  lbl_turns_.setText(std::to_string(results.total_turns));
  lbl_special_cards_.setText(std::to_string(results.special_cards_used.size()));

  showRewardNote(results);
  const bool couldGainByVip = !results.vip_used && !results.arena && !results.fights_too_often;
  wg_vip_reason_.visible = couldGainByVip;
  btn_purchase_vip.visible = couldGainByVip;
  const double center = (bounds().width - btn_close.bounds().width) / 2;
  btn_close.x = couldGainByVip ? close_x_ : center;  // centred if it is the only button
  if (couldGainByVip) showGainsWithVip(results, vip);
}

// Explains how VIP has changed the reward, or why there is none.
void Dialog_DuelResults::showRewardNote(const DuelResults& results) {
  const bool isWithoutReward = results.fights_too_often && !results.arena;  // arena bets are always paid
  const bool hasEarnedCoins = results.softcurrency_gain > 0;  // even by a defeat, unless the player gave up
  lbl_reward_note_.visible = results.vip_used || isWithoutReward;
  core::Text note;
  if (isWithoutReward) {
    note = {"Вы сражались слишком часто: награды пока нет", "You have fought too often: no reward for now"};
  } else if (hasEarnedCoins) {
    note = {"VIP-аккаунт: награда увеличена", "VIP account: the reward is larger"};
  } else if (results.rating_gain < 0) {
    note = {"VIP-аккаунт: вы теряете меньше рейтинга", "VIP account: you lose less rating"};
  } else {  // the player has won without a fight
    note = {"VIP-аккаунт", "VIP account"};
  }
  lbl_reward_note_.setText(gui.language.tr(note));
}

// Shows what the player would have received with a VIP account.
void Dialog_DuelResults::showGainsWithVip(const DuelResults& results, const VipParams& vip) {
  const auto changedBy = [](int percent, int gain) {
    return static_cast<long>(std::ceil(gain * (100 + percent) / 100.));
  };
  // A defeat's gain is negative. VIP brings it closer to 0, by `defeat_rating_mod` percent.
  const int rating_percent = results.rating_gain > 0 ? vip.victory_rating_mod : -vip.defeat_rating_mod;
  lbl_vip_rating_.setText(withSign(changedBy(rating_percent, results.rating_gain)));
  const long coins = changedBy(vip.softcurrency_mod, results.softcurrency_gain);
  lbl_vip_coins_.setText(coins == 0 ? "+0" : withSign(coins));
}

}  // namespace lobby
