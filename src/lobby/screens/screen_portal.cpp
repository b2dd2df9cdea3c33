#include "lobby/screens/screen_portal.h"

#include "core/formats.h"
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
  const bool isComplete = progress >= seal.fragments.size();
  seal.wg_complete_seal.visible = isComplete;
  seal.wg_fragments.visible = !isComplete;
  exclamation_marks_[idx]->visible = isComplete;
  for (std::size_t i = 0; i < seal.fragments.size(); ++i) {
    seal.fragments[i]->visible = i < progress;
  }
}

void Screen_Portal::update(const User& user) {
  const bool isRegenerating = !user.whitePortalSealReady();
  wg_white_regen_.visible = isRegenerating;
  // The first seal is in the middle below its trial. During the regeneration, it moves to the left, since the
  // timer is shown beside it.
  Symbol& firstSeal = seals_[0].seal;
  firstSeal.x = isRegenerating ? btn_stages[0]->x : seal_x_;
  const double secondsToNextShard = user.whitePortalShardRegenTimer();
  lbl_timer_.setText(core::FormatClockTimeInterval(secondsToNextShard * 1000));
  setSealProgress(/*idx=*/0, user.regeneratedPortalShards());
}

}  // namespace lobby
