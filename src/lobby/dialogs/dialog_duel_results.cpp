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
static std::string gained(long number) { return number == 0 ? "-" : withSign(number); }

Dialog_DuelResults::Dialog_DuelResults(Gui& gui) : Symbol(gui, "asset_dlg_match_results") {
  wg_vip_reason_.filters.push_back(gui.looks.filter_desat100);  // grey: only players with VIP get this
}

void Dialog_DuelResults::fillup(const DuelResults& result, const VipParams& vip) {
  const bool draw = result.result == result::DRAW, won = DuelResultType::isVictory(result.result);
  wg_draw_.visible = draw;
  wg_victory_.visible = won;
  wg_defeat_.visible = !draw && !won;
  const auto reason =
      std::ranges::find(reasons, result.result, &std::pair<std::string_view, core::Text>::first);
  lbl_reason_.setText(reason == std::end(reasons) ? "" : gui.language.tr(reason->second));

  lbl_rating_.setText(gained(result.rating_gain));
  lbl_mmr_.setText(core::FormatPrice(result.new_mmr) +
                   (result.mmr_gain ? " (" + withSign(result.mmr_gain) + ")" : ""));
  lbl_coins_.setText(gained(result.softcurrency_gain));
  wg_emeralds_.visible = result.first_victory_emeralds > 0;
  lbl_emeralds_.setText("+" + std::to_string(result.first_victory_emeralds));
  lbl_time_.setText(core::FormatClockTimeInterval(result.duration_sec * 1000));
  lbl_turns_.setText(std::to_string(result.total_turns));
  lbl_golden_.setText(std::to_string(result.special_cards_used.size()));

  // Shows what the player would have received with a VIP account.
  const bool unpaid = result.fights_too_often && !result.arena;
  const bool hints = !result.vip_used && !result.arena && !unpaid;
  wg_vip_.visible = result.vip_used || unpaid;
  wg_vip_.setText(
      unpaid ? gui.language.tr("Вы сражались слишком часто: награды пока нет",
                               "You have fought too often: no reward for now")
      : result.softcurrency_gain > 0
          ? gui.language.tr("VIP-аккаунт: награда увеличена", "VIP account: the reward is larger")
          : gui.language.tr("VIP-аккаунт: вы теряете меньше рейтинга", "VIP account: you lose less rating"));
  wg_vip_reason_.visible = btn_purchase_vip.visible = hints;
  // Centred if it is the only button
  btn_close.x = hints ? close_x_ : (bounds().width - btn_close.bounds().width) / 2;
  if (!hints) return;
  const auto changed = [](int gain, int percent) {
    return std::lround(std::ceil(gain * (100 + percent) / 100.));
  };
  lbl_vip_rating_.setText(withSign(
      changed(result.rating_gain, result.rating_gain > 0 ? vip.victory_rating_mod : -vip.defeat_rating_mod)));
  const long coins = changed(result.softcurrency_gain, vip.softcurrency_mod);
  lbl_vip_coins_.setText(coins == 0 ? "+0" : withSign(coins));
}

}  // namespace lobby
