#include "lobby/dialogs/dialog_portal_results.h"

#include "core/formats.h"

namespace lobby {

void Dialog_PortalResults::fillup(std::uint32_t softcurrency_gain, std::uint32_t challenge_idx) {
  lbl_coins_.setText(core::FormatPrice(softcurrency_gain));
  wg_green_seal_shard_.visible = challenge_idx == 0;
  wg_red_seal_shard_.visible = challenge_idx == 1;
  lbl_seal_.visible = challenge_idx < 2;  // the last trial brings no seal shards
}

}  // namespace lobby
