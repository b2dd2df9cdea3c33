#include "lobby/screens/screen_clanhall.h"

#include "core/formats.h"
#include "gui/gui.h"
#include "lobby/data/game_session.h"
#include "lobby/rules/building_kinds.h"

namespace lobby {

static std::vector<Screen_Clanhall::Site> sitesOf(const Symbol& map) {
  std::vector<Screen_Clanhall::Site> sites;
  for (const BuildingKind& kind : BuildingKind::all) {
    if (!kind.is(BuildingKind::CLAN)) continue;
    const std::string place(kind.place);
    sites.push_back(
        {std::string(kind.id), map.child("wg_" + place), map.find<Button>("btn_selector_" + place)});
  }
  return sites;
}

Screen_Clanhall::Screen_Clanhall(Gui& gui)
    : Screen(gui, "asset_dlg_clanhall"), sites(sitesOf(symbol("wg_map"))) {
  for (const Site& site : sites) site.cell.setClickable(true);
  wg_clanwars_exclamation.touchable = false;
}

std::optional<std::string_view> Screen_Clanhall::title() const {
  return gui.language.tr("КЛАН-ХОЛЛ", "CLAN HALL");
}

void Screen_Clanhall::fillup(const GameSession& session) {
  static constexpr const char* elements[] = {"wg_fire", "wg_water", "wg_earth", "wg_air"};
  static_assert(std::size(elements) == ClanFactionType::FACTIONS_NUM);
  const Clan& clan = *session.user_clan();
  const bool isLeader = clan.leader_qvuid == session.user.qvuid();
  for (const Site& site : sites) {
    const InventoryBuilding* building = clan.inventoryBuilding(site.id);
    site.cell.visible = building != nullptr;
    if (site.selector) site.selector->visible = isLeader && !building;
    if (building) {
      site.cell.textField("lbl_title")
          .setText(building->sku().name + " " + std::to_string(building->level() + 1));
    }
    if (site.id == ClanBuildingType::ALTAR) {  // its picture depends on the faction
      for (std::uint32_t i = 0; i < std::size(elements); ++i) {
        site.cell.displayObject(std::string("wg_image.") + elements[i]).visible = i == clan.faction;
      }
    }
  }
  treasury_ctrl_ = std::make_unique<IntegerCounterController>(session.clock, clan.softcurrency);
  update(session);
}

void Screen_Clanhall::update(const GameSession& session) {
  const Clan* clan = session.user_clan();
  if (!clan || !treasury_ctrl_) return;
  treasury_ctrl_->setTarget(clan->softcurrency);
  lbl_treasury_amount_.setText(core::FormatPrice(static_cast<std::uint32_t>(treasury_ctrl_->value())));
}

}  // namespace lobby
