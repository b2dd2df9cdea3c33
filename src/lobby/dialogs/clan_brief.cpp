#include "lobby/dialogs/clan_brief.h"

#include "core/formats.h"
#include "lobby/data/clan.h"
#include "lobby/dialogs/clan_insignia.h"

namespace lobby {

void fillupClanBrief(Symbol& wg_brief, const Clan& clan) {
  wg_brief.textField("lbl_title").setText(clan.tag);
  const auto num_members = static_cast<std::uint32_t>(std::max(0, clan.members_count));
  wg_brief.textField("lbl_members_count")
      .setText(core::Zeropad(num_members, 2) + "/" + std::to_string(clan.membersCapacity()));
  wg_brief.textField("lbl_points")
      .setText(clan.points < 100 ? core::Zeropad(clan.points, 3) : core::FormatPrice(clan.points));

  runtime::DisplayObject& badge = wg_brief.displayObject("wg_badge");
  badge.visible = clan.flags & ClanRecord::FLAG_INVITEONLY;

  static constexpr std::array<const char*, ClanFactionType::FACTIONS_NUM> faction_icons{
      "wg_fire_icon", "wg_water_icon", "wg_earth_icon", "wg_air_icon"};
  static_assert(faction_icons.back());
  for (std::uint32_t i = 0; i < faction_icons.size(); ++i) {
    wg_brief.displayObject(faction_icons[i]).visible = i == clan.faction;
  }

  constexpr double size = 140, left = 70, top = 61;
  const auto logo = ClanInsigniaGenerator::CreateLogoUsingCode(wg_brief.gui, clan.insignia, size, size);
  wg_brief.replaceChildUnder(logo, "insignia", badge, left, top);
}

}  // namespace lobby
