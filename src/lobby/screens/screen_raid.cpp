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
static std::string linesOf(const std::string& name) {
  static constexpr std::size_t longest = 13;
  const std::vector<std::string> words = runtime::split(name, " ");
  std::string lines = core::TruncateNamePart(words[0], longest);
  if (words.size() > 1) lines += "\n" + core::TruncateNamePart(words[1], longest);
  return lines;
}

void Screen_Raid::fillup(GameSession& session, const Candidates& candidates) {
  for (std::size_t i = 0; i < wg_slots.size(); ++i) {
    const Slot& slot = wg_slots[i];
    const std::optional<RaidCandidate>& candidate = candidates[i];
    const auto reward =
        static_cast<std::int32_t>(ServerVariables::itemOrZero(session.server_vars.REWARD_RAID, i));
    slot.lbl_reward.setText("+" + core::FormatPrice(session.user.modifySoftCurrencyGain(reward)));
    const std::string avatar =
        candidate ? platform::StaticConfig::GetAvatarUrl(candidate->qvuid, candidate->avatar) : "";
    slot.wg_avatar_frame.replaceChild(
        createTriangleAvatarWidget(gui, avatar,
                                   candidate ? User::LoginPlatformFromQVUID(candidate->qvuid) : 0),
        "wg_avatar", Symbol::unset, Symbol::unset, 0);
    slot.lbl_name.setText(!candidate ? gui.language.tr("ПРОТИВНИК\nНЕ НАЙДЕН", "OPPONENT\nNOT FOUND")
                          : candidate->name ? linesOf(*candidate->name)
                                            : gui.language.tr("Неизвестный\nИгрок", "Unknown\nPlayer"));
    slot.lbl_rating.setText(candidate ? core::FormatPrice(candidate->rating) : "-");
    slot.btn_select.setEnabled(candidate.has_value());
  }
  update(session);
}

void Screen_Raid::update(GameSession& session) {
  const double left = session.user.raidRenewalEndTime() - session.clock.now();
  wg_speedup_.visible = left > 0;
  if (left > 0) {
    for (TextField* timer : lbl_timers_) timer->setText(core::FormatClockTimeInterval(left * 1000));
    lbl_speedup_price_.setText(std::to_string(session.user.raidRenewalPrice()));
  }
  lbl_trials_.setText(std::to_string(session.user.raidTrials()));
}

}  // namespace lobby
