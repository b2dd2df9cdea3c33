#include "lobby/screens/screen_portal.h"

#include "core/durations.h"
#include "gui/gui.h"
#include "lobby/data/user.h"

namespace lobby {

std::optional<std::string_view> Screen_Portal::title() const {
  return gui.language.tr("ИСПЫТАНИЯ", "CHALLENGES");
}

void Screen_Portal::fillup(std::uint32_t speedup_price) {
  lbl_price_value_.setText(std::to_string(speedup_price));
}

void Screen_Portal::setSealProgress(std::uint32_t idx, std::uint32_t progress) {
  Seal& seal = seals_[idx];
  seal.is_complete = progress >= seal.fragments.size();
  seal.wg_complete_seal.visible = seal.is_complete;
  seal.wg_fragments.visible = !seal.is_complete;
  exclamation_marks_[idx]->visible = seal.is_complete;
  for (std::size_t i = 0; i < seal.fragments.size(); ++i) {
    seal.fragments[i]->visible = i < progress;
  }
}

void Screen_Portal::update(const User& user) {
  const bool is_regenerating = !user.whitePortalSealReady();
  wg_white_regen_.visible = is_regenerating;
  // The first seal is in the middle below its trial. During the regeneration, it moves to the left, since the
  // timer is shown beside it.
  Symbol& first_seal = seals_[0].seal;
  first_seal.x = is_regenerating ? btn_stages[0]->x : seal_x_;
  const double seconds_to_next_shard = user.whitePortalShardRegenTimer();
  lbl_timer_.setText(core::FormatClockTimeInterval(seconds_to_next_shard * 1000));
  setSealProgress(/*idx=*/0, user.regeneratedPortalShards());
}

}  // namespace lobby
