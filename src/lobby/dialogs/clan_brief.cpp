#include "lobby/dialogs/clan_brief.h"

#include "core/formats.h"
#include "lobby/data/clan.h"
#include "lobby/dialogs/clan_insignia.h"

namespace lobby {

void fillupClanBrief(Symbol& wg_brief, const Clan& clan) {
  wg_brief.textField("lbl_title").setText(clan.tag);
  wg_brief.textField("lbl_members_count")
      .setText(core::Zeropad(static_cast<std::uint32_t>(std::max(0, clan.members_count)), 2) + "/" +
               std::to_string(clan.membersCapacity()));
  wg_brief.textField("lbl_points")
      .setText(clan.points < 100 ? core::Zeropad(clan.points, 3) : core::FormatPrice(clan.points));
  runtime::DisplayObject& badge = wg_brief.displayObject("wg_badge");
  badge.visible = clan.flags & ClanRecord::FLAG_INVITEONLY;
  static constexpr std::array<const char*, ClanFactionType::FACTIONS_NUM> elements{
      "wg_fire_icon", "wg_water_icon", "wg_earth_icon", "wg_air_icon"};
  static_assert(elements.back());
  for (std::uint32_t i = 0; i < elements.size(); ++i) {
    wg_brief.displayObject(elements[i]).visible = i == clan.faction;
  }
  wg_brief.replaceChildUnder(
      ClanInsigniaGenerator::CreateLogoUsingCode(wg_brief.gui, clan.insignia, 140, 140), "insignia", badge,
      70, 61);
}

}  // namespace lobby
