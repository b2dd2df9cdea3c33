#include "lobby/screens/screen_clanhall.h"

#include "core/formats.h"
#include "gui/gui.h"
#include "lobby/data/game_session.h"
#include "lobby/rules/building_kinds.h"
#include "lobby/rules/enums.h"

namespace lobby {

// Finds the controls of each clan building on the map.
static std::vector<Screen_Clanhall::Site> sitesOf(const Symbol& map) {
  std::vector<Screen_Clanhall::Site> sites;
  for (const BuildingKind& kind : BuildingKind::all) {
    if (!kind.is(BuildingKind::CLAN)) continue;
    const std::string id(kind.id);        // such as "bld_clanobelisk"
    const std::string place(kind.place);  // such as "obelisk"
    Symbol& cell = map.child("wg_" + place);
    Button* selector = map.find<Button>("btn_selector_" + place);
    sites.push_back({id, cell, selector});
  }
  return sites;
}

Screen_Clanhall::Screen_Clanhall(Gui& gui)
    : Screen(gui, "asset_dlg_clanhall"), sites(sitesOf(symbol("wg_map"))) {
  for (const Site& site : sites) site.cell.setClickable(true);
  wg_clanwars_exclamation.touchable = false;  // clicks on it belong to the button below
}

std::optional<std::string_view> Screen_Clanhall::title() const {
  return gui.language.tr("КЛАН-ХОЛЛ", "CLAN HALL");
}

void Screen_Clanhall::fillup(const GameSession& session) {
  const Clan& clan = *session.user_clan();
  const bool is_leader = clan.leader_qvuid == session.user.qvuid();
  for (const Site& site : sites) showSite(site, clan, is_leader);
  treasury_ctrl_ = std::make_unique<IntegerCounterController>(session.clock, clan.softcurrency);
  update(session);
}

// Shows the altar in the element of the clan's faction, which has the same number.
static void showAltar(Symbol& altar, std::uint32_t faction) {
  altar.displayObject("wg_image.wg_fire").visible = faction == CardElementType::FIRE;
  altar.displayObject("wg_image.wg_water").visible = faction == CardElementType::WATER;
  altar.displayObject("wg_image.wg_earth").visible = faction == CardElementType::EARTH;
  altar.displayObject("wg_image.wg_air").visible = faction == CardElementType::AIR;
}

// Shows the building with its level. If the clan doesn't have it, shows the leader the button that builds it.
void Screen_Clanhall::showSite(const Site& site, const Clan& clan, bool is_leader) {
  if (site.id == ClanBuildingType::ALTAR) showAltar(site.cell, clan.faction);
  const InventoryBuilding* building = clan.inventoryBuilding(site.id);
  site.cell.visible = building != nullptr;
  if (site.selector) site.selector->visible = is_leader && !building;
  if (!building) return;

  const std::uint32_t shown_level = building->level() + 1;  // levels are stored from 0, but shown from 1
  site.cell.textField("lbl_title").setText(building->sku().name + " " + std::to_string(shown_level));
}

void Screen_Clanhall::update(const GameSession& session) {
  const Clan* clan = session.user_clan();
  if (!clan || !treasury_ctrl_) return;  // the player has just left the clan, or nothing is shown yet
  treasury_ctrl_->setTarget(clan->softcurrency);
  const auto shown_coins = static_cast<std::uint32_t>(treasury_ctrl_->value());  // counts up or down
  lbl_treasury_amount_.setText(core::FormatPrice(shown_coins));
}

}  // namespace lobby
