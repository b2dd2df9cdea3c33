/*
 * Shows a clan's statistics and a paged list of its members. `fillup` copies and sorts the
 * members, then hands `showPage` to the page navigation, which calls it with the page to show.
 * `showPage` stores that page's offset, and the click handlers, made once in the constructor, add
 * their row number to the same offset to find their member.
 */
#include "lobby/screens/screen_claninfo.h"

#include <algorithm>

#include "core/formats.h"
#include "gui/gui.h"
#include "gui/page_navigation_widget.h"
#include "lobby/dialogs/clan_brief.h"
#include "lobby/dialogs/rank_icon.h"
#include "lobby/dialogs/statistics.h"

namespace lobby {

Screen_ClanInfo::Screen_ClanInfo(Gui& gui) : Screen(gui, "asset_dlg_clan_info") {
  for (std::size_t i = 0; i < wg_memberlist_.size(); ++i) {
    Symbol& row = wg_memberlist_[i].symbol;
    row.setClickable(true);
    row.onClick([this, i] {
      // Looked up at the time of the click, since the row shows another member on each page: at
      // offset 8, row 2 opens member 10.
      const ClanMember& member = members_.at(page_offset_ + i);
      on_member_profile_click_fn_(member.qvuid);
    });
  }
}

std::optional<std::string_view> Screen_ClanInfo::title() const {
  return gui.language.tr("МОЙ КЛАН", "MY CLAN");
}

void Screen_ClanInfo::fillup(const GameSession& session, const Clan& clan,
                             ShowProfile on_member_profile_click_fn) {
  ASSERT(clan.hasFullData(), "the clan's members are missing");
  on_member_profile_click_fn_ = std::move(on_member_profile_click_fn);
  leader_qvuid_ = clan.leader_qvuid;
  // A copy, so sorting leaves the clan's own list in its order.
  members_ = *clan.members;
  sortMembers();

  const bool is_leader = leader_qvuid_ == session.user.qvuid();
  const bool can_take_leadership = !is_leader && clan.leaderAbsentTooLong();
  btn_take_leadership.visible = can_take_leadership;
  lbl_notice_.visible = !can_take_leadership;
  btn_leave_clan.setEnabled(!is_leader);

  fillupClanStatsPage(wg_stats_mgr_, clan, gui.language);
  fillupClanBrief(symbol("wg_clan"), clan);
  // Creates the marks that turn the pages, and shows one of the pages.
  PageNavigationWidget::replaceIn(*this, wg_memberlist_.size(), members_.size(),
                                  PageNavigationWidget::Direction::vertical,
                                  [this](std::size_t page) { showPage(page); });
}

// Sorts the members by their donations, the largest first. The leader stays at the top.
void Screen_ClanInfo::sortMembers() {
  // An empty list has no second member to start from.
  if (members_.empty()) return;
  const auto has_donated_more = [](const ClanMember& one, const ClanMember& other) {
    return one.deposit > other.deposit;
  };
  // The leader must already come first in the clan's list: the first member is left in place,
  // whoever it is. Donations of 5, 10, 30 become 5, 30, 10, and equal ones keep their order.
  const auto second_member = members_.begin() + 1;
  std::stable_sort(second_member, members_.end(), has_donated_more);
}

void Screen_ClanInfo::showPage(std::size_t page) {
  page_offset_ = page * wg_memberlist_.size();
  for (std::size_t i = 0; i < wg_memberlist_.size(); ++i) {
    const Row& row = wg_memberlist_[i];
    const std::size_t index = page_offset_ + i;
    // The last page may be partly filled: of 10 members, page 1 shows two and hides six rows.
    const bool has_member = index < members_.size();
    row.symbol.visible = has_member;
    if (has_member) showMember(row, index);
  }
}

void Screen_ClanInfo::showMember(const Row& row, std::size_t index) {
  const ClanMember& member = members_[index];
  const auto position = static_cast<std::uint32_t>(index + 1);
  row.lbl_index.setText(core::Zeropad(position, 2) + ".");  // such as "07."
  row.lbl_name.setText(member.name);
  row.wg_leader_icon.visible = member.qvuid == leader_qvuid_;
  row.lbl_deposit.setText(core::FormatPrice(member.deposit));
  fillupRankIcon(row.wg_rank_icon, member.rank);
}

}  // namespace lobby
