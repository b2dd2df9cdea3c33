/*
 * Turns the text of a war id into a filled slot: the id is parsed, its setting is looked up in the
 * table of lands, and then the banners, the caption and the picture are set. No state is kept here
 * between calls. Logos and pictures are put in under fixed child names, so the same slot can be
 * filled again for another war.
 */
#include "lobby/screens/clan_war_slot.h"

#include <algorithm>

#include "core/formats.h"
#include "gui/gui.h"
#include "lobby/dialogs/clan_insignia.h"
#include "runtime/image.h"

namespace lobby {

// `setting` is the lookup key and must equal the text in the id exactly. A land without a row here
// leaves its slot hidden.
struct ClanWarLand {
  std::string_view setting;  // its name in ClanWarId
  const char* picture;
  core::Text name;
};
static constexpr ClanWarLand clan_war_lands[] = {
    {"sand", "asset_btn_clanwar_desert_png", {"ПУСТЫНЯ", "DESERT"}},
    {"grass", "asset_btn_clanwar_forest_png", {"ЛУГА", "MEADOWS"}},
    {"lava", "asset_btn_clanwar_lava_png", {"ЛАВА", "LAVALAND"}},
    {"mire", "asset_btn_clanwar_mire_png", {"БОЛОТА", "MIREWOOD"}},
    {"snow", "asset_btn_clanwar_snow_png", {"СНЕГА", "SNOWFIELDS"}},
    {"wasteland", "asset_btn_clanwar_wasteland_png", {"ПУСТОШИ", "WASTES"}}};

// Shows a clan's tag, power and logo.
static void fillupClanWarBanner(Symbol& banner, const ClanWarId::Side& clan) {
  banner.textField("lbl_tag").setText(clan.tag);
  banner.textField("lbl_power").setText(core::FormatPrice(clan.power));
  banner.displayObject("wg_damage").visible = false;  // only shown on the war's map, like the mark
  banner.displayObject("wg_mark").visible = false;

  Symbol& wg_insignia = banner.symbol("wg_insignia");
  // The logo is generated at the size that the placeholder has now, so this must be read before
  // the child is replaced.
  const auto [x, y, width, height] = wg_insignia.bounds();
  const auto logo = ClanInsigniaGenerator::CreateLogoUsingCode(banner.gui, clan.insignia, width, height);
  wg_insignia.replaceChild(logo, "insignia");
}

void fillupClanWarBanners(const ClanWarId& war, Symbol& wg_clan1, Symbol& wg_clan2) {
  // The order of the sides in the id decides which banner a clan gets.
  fillupClanWarBanner(wg_clan1, war.sides[0]);
  fillupClanWarBanner(wg_clan2, war.sides[1]);
}

void fillupClanWarSlot(std::string_view id, Symbol& wg_slot) {
  const std::optional<ClanWarId> war = ClanWarId::parse(id);
  // Hiding comes first so that both early returns below leave the slot hidden, even if it showed
  // another war before.
  wg_slot.visible = false;  // stays hidden if the war or its land is unknown
  if (!war) return;
  const auto land = std::ranges::find(clan_war_lands, war->setting, &ClanWarLand::setting);
  if (land == std::end(clan_war_lands)) return;
  wg_slot.visible = true;

  Symbol &wg_clan1 = wg_slot.symbol("wg_clan1"), &wg_clan2 = wg_slot.symbol("wg_clan2");
  fillupClanWarBanners(*war, wg_clan1, wg_clan2);
  wg_clan1.visible = true;
  wg_clan2.visible = true;

  // `tr` picks one of the land's two names by the player's language. The result is a view, so it
  // is copied into a string before the size is appended.
  const std::string_view land_name = wg_slot.gui.language.tr(land->name);
  const std::string size = std::to_string(war->map_size);
  wg_slot.textField("lbl_name").setText(std::string(land_name) + " " + size + "x" + size);  // "DESERT 9x9"
  replaceClanWarPicture(wg_slot, land->picture);
}

void replaceClanWarPicture(Symbol& wg_slot, const std::string& picture) {
  Symbol& wg_background = wg_slot.symbol("wg_background");
  // Width and height are set separately to fill the background's bounds, whatever the proportions
  // of the picture. Both are read before the image is put in, as it could change them.
  const auto image = std::make_shared<runtime::Image>(wg_slot.gui.picture(picture));
  image->setWidth(wg_background.bounds().width);
  image->setHeight(wg_background.bounds().height);
  wg_background.replaceChild(image, "background");
}

}  // namespace lobby
