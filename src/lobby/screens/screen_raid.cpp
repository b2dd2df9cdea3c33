#include "lobby/screens/screen_raid.h"

#include "core/formats.h"
#include "gui/gui.h"
#include "lobby/data/game_session.h"
#include "lobby/dialogs/avatars.h"
#include "platform/static_config.h"
#include "runtime/text.h"

namespace lobby {

std::optional<std::string_view> Screen_Raid::title() const { return gui.language.tr("РЕЙД", "RAID"); }

// Returns the first two words of the name, on two lines. Words that are too long are truncated.
static std::string nameOnTwoLines(const std::string& name) {
  static constexpr std::size_t longestWord = 13;
  const std::vector<std::string> words = runtime::split(name, " ");
  std::string lines = core::TruncateNamePart(words[0], longestWord);
  if (words.size() > 1) lines += "\n" + core::TruncateNamePart(words[1], longestWord);
  return lines;
}

void Screen_Raid::fillup(GameSession& session, const Candidates& candidates) {
  for (std::size_t i = 0; i < wg_slots.size(); ++i) {
    const Slot& slot = wg_slots[i];
    const auto reward =
        static_cast<std::int32_t>(ServerVariables::itemOrZero(session.server_vars.REWARD_RAID, i));
    slot.lbl_reward.setText("+" + core::FormatPrice(session.user.modifySoftCurrencyGain(reward)));
    slot.btn_select.setEnabled(candidates[i].has_value());
    if (candidates[i]) {
      showCandidate(slot, *candidates[i]);
    } else {
      showNoCandidate(slot);
    }
  }
  update(session);
}

void Screen_Raid::showCandidate(const Slot& slot, const RaidCandidate& candidate) {
  replaceAvatar(slot, platform::StaticConfig::GetAvatarUrl(candidate.qvuid, candidate.avatar),
                User::LoginPlatformFromQVUID(candidate.qvuid));
  slot.lbl_name.setText(candidate.name ? nameOnTwoLines(*candidate.name)
                                       : gui.language.tr("Неизвестный\nИгрок", "Unknown\nPlayer"));
  slot.lbl_rating.setText(core::FormatPrice(candidate.rating));
}

void Screen_Raid::showNoCandidate(const Slot& slot) {
  replaceAvatar(slot, "", 0);
  slot.lbl_name.setText(gui.language.tr("ПРОТИВНИК\nНЕ НАЙДЕН", "OPPONENT\nNOT FOUND"));
  slot.lbl_rating.setText("-");
}

void Screen_Raid::replaceAvatar(const Slot& slot, const std::string& url, std::uint32_t login_platform) {
  constexpr int bottom = 0;  // below the frame
  slot.wg_avatar_frame.replaceChild(createTriangleAvatarWidget(gui, url, login_platform), "wg_avatar",
                                    Symbol::unset, Symbol::unset, bottom);
}

void Screen_Raid::update(GameSession& session) {
  const double secondsLeft = session.user.raidRenewalEndTime() - session.clock.now();
  const bool isRenewing = secondsLeft > 0;
  wg_speedup_.visible = isRenewing;
  if (isRenewing) {
    for (TextField* timer : lbl_timers_) timer->setText(core::FormatClockTimeInterval(secondsLeft * 1000));
    lbl_speedup_price_.setText(std::to_string(session.user.raidRenewalPrice()));
  }
  lbl_trials_.setText(std::to_string(session.user.raidTrials()));
}

}  // namespace lobby
