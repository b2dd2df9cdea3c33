#include "lobby/dialogs/clan_brief.h"

#include "core/formats.h"
#include "lobby/data/clan.h"
#include "lobby/dialogs/clan_insignia.h"
#include "lobby/rules/enums.h"

namespace lobby {

void fillupClanBrief(Symbol& wg_brief, const Clan& clan) {
  wg_brief.textField("lbl_title").setText(clan.tag);
  const int num_members = std::max(0, clan.members_count);  // a broken record may contain a negative number
  const std::string members = core::Zeropad(static_cast<std::uint32_t>(num_members), 2);
  const std::string capacity = std::to_string(clan.membersCapacity());
  wg_brief.textField("lbl_members_count").setText(members + "/" + capacity);  // such as "07/20"

  TextField& lbl_points = wg_brief.textField("lbl_points");
  if (clan.points < 100) {
    lbl_points.setText(core::Zeropad(clan.points, 3));  // such as "042"
  } else {
    lbl_points.setText(core::FormatPrice(clan.points));  // such as "12 345"
  }

  // Shows the icon of the clan's faction. Each faction has the same number as its element.
  wg_brief.displayObject("wg_fire_icon").visible = clan.faction == CardElementType::FIRE;
  wg_brief.displayObject("wg_water_icon").visible = clan.faction == CardElementType::WATER;
  wg_brief.displayObject("wg_earth_icon").visible = clan.faction == CardElementType::EARTH;
  wg_brief.displayObject("wg_air_icon").visible = clan.faction == CardElementType::AIR;

  runtime::DisplayObject& badge = wg_brief.displayObject("wg_badge");
  badge.visible = clan.flags & ClanRecord::FLAG_INVITEONLY;
  constexpr double size = 140;
  const auto logo = ClanInsigniaGenerator::CreateLogoUsingCode(wg_brief.gui, clan.insignia, size, size);
  wg_brief.replaceChildUnder(logo, "insignia", badge, /*x=*/70, /*y=*/61);
}

}  // namespace lobby
