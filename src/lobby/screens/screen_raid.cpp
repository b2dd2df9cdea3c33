#include "lobby/screens/screen_raid.h"

#include "core/durations.h"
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
  static constexpr std::size_t longest_word = 13;
  const std::vector<std::string> words = runtime::split(name, " ");
  std::string lines = core::TruncateNamePart(words[0], longest_word);
  if (words.size() > 1) lines += "\n" + core::TruncateNamePart(words[1], longest_word);
  return lines;
}

void Screen_Raid::fillup(GameSession& session, const Candidates& candidates) {
  for (std::size_t i = 0; i < wg_slots.size(); ++i) {
    const Slot& slot = wg_slots[i];
    const std::uint32_t reward = ServerVariables::itemOrZero(session.server_vars.REWARD_RAID, i);  // coins
    const std::int32_t reward_with_bonuses =
        session.user.modifySoftCurrencyGain(static_cast<std::int32_t>(reward));
    slot.lbl_reward.setText("+" + core::FormatPrice(reward_with_bonuses));

    const std::optional<RaidCandidate>& candidate = candidates[i];
    slot.btn_select.setEnabled(candidate.has_value());
    if (candidate) {
      showCandidate(slot, *candidate);
    } else {
      showNoCandidate(slot);
    }
  }
  update(session);
}

void Screen_Raid::showCandidate(const Slot& slot, const RaidCandidate& candidate) {
  const std::string url = platform::StaticConfig::GetAvatarUrl(candidate.qvuid, candidate.avatar);
  const std::uint32_t login_platform = User::LoginPlatformFromQVUID(candidate.qvuid);
  replaceAvatar(slot, url, login_platform);
  if (candidate.name) {
    slot.lbl_name.setText(nameOnTwoLines(*candidate.name));
  } else {
    slot.lbl_name.setText(gui.language.tr("Неизвестный\nИгрок", "Unknown\nPlayer"));
  }
  slot.lbl_rating.setText(core::FormatPrice(candidate.rating));
}

void Screen_Raid::showNoCandidate(const Slot& slot) {
  replaceAvatar(slot, /*url=*/"", /*login_platform=*/0);  // the default picture
  slot.lbl_name.setText(gui.language.tr("ПРОТИВНИК\nНЕ НАЙДЕН", "OPPONENT\nNOT FOUND"));
  slot.lbl_rating.setText("-");
}

void Screen_Raid::replaceAvatar(const Slot& slot, const std::string& url, std::uint32_t login_platform) {
  const auto avatar = createTriangleAvatarWidget(gui, url, login_platform);
  constexpr int below_frame = 0;  // index among the children; the lowest one
  slot.wg_avatar_frame.replaceChild(avatar, "wg_avatar", /*x=*/{}, /*y=*/{}, below_frame);
}

// Shows the attempts that are left. While the player waits for new ones, also shows when they are renewed,
// and what it costs to renew them at once.
void Screen_Raid::update(GameSession& session) {
  const double renewal_time = session.user.raidRenewalEndTime();  // 0 if no renewal is pending
  const double seconds_left = renewal_time - session.clock.now();
  const bool is_renewing = seconds_left > 0;
  wg_speedup_.visible = is_renewing;
  if (is_renewing) {
    const std::string time = core::FormatClockTimeInterval(seconds_left * 1000);
    for (TextField* timer : lbl_timers_) timer->setText(time);
    lbl_speedup_price_.setText(std::to_string(session.user.raidRenewalPrice()));
  }
  lbl_trials_.setText(std::to_string(session.user.raidTrials()));
}

}  // namespace lobby
