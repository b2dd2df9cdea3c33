/*
 * Switches one layout between victory and defeat. The reward alone decides: any amount above 0
 * counts as a win and 0 as a loss, so a won raid has to bring at least one coin to be shown as
 * won. Both groups of elements are set on each call, so no part of an earlier result stays
 * visible.
 */
#include "lobby/dialogs/dialog_raid_results.h"

#include "core/formats.h"
#include "gui/gui.h"

namespace lobby {

void Dialog_RaidResults::fillup(std::uint32_t reward) {
  const bool is_won = reward > 0;
  wg_victory_.visible = is_won;
  wg_coin_icon_.visible = is_won;
  lbl_coins_.visible = is_won;
  wg_defeat_.visible = !is_won;
  wg_lost_.visible = !is_won;

  lbl_coins_.setText(core::FormatPrice(reward));
  if (is_won) {
    lbl_note_.setText(
        gui.language.tr("Ваш стратегический гений принес плоды. Противник повержен и разграблен, а вы "
                        "возвращаетесь в королевство с заслуженной наградой!",
                        "Your strategic genius is unbelievable! The enemy is defeated and you return to "
                        "your kingdom with awesome loot!"));
  } else {
    lbl_note_.setText(gui.language.tr(
        "К сожалению, битва сложилась не в вашу пользу. Вы возвращаетесь в королевство ни с чем.",
        "Unfortunately, luck was not on your side. You've returned to your kingdom with empty "
        "pockets."));
  }
}

}  // namespace lobby
