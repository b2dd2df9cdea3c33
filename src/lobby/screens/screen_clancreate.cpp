#include "lobby/screens/screen_clancreate.h"

#include "gui/gui.h"
#include "lobby/data/clan.h"
#include "lobby/dialogs/clan_insignia.h"

namespace lobby {

using core::Text;

// How many stripes, shields and symbols there are to choose from
static constexpr std::array<std::uint32_t, 3> insignia_maximums{ClanInsigniaGenerator::STRIPES_NUM,
                                                                ClanInsigniaGenerator::SHIELDS_NUM,
                                                                ClanInsigniaGenerator::SYMBOLS_NUM};

// By faction: its emblem, its special building, and the element whose cards it forbids
struct Faction {
  const char* emblem;
  Text building, forbidden;
};
static constexpr Faction factions[] = {
    {"wg_alchemists", {"АЛТАРЬ ОГНЯ", "ALTAR OF FIRE"}, {"ВОДЫ", "WATER"}},
    {"wg_wizards", {"АЛТАРЬ ВОДЫ", "ALTAR OF WATER"}, {"ОГНЯ", "FIRE"}},
    {"wg_druids", {"АЛТАРЬ ЗЕМЛИ", "ALTAR OF EARTH"}, {"ВОЗДУХА", "AIR"}},
    {"wg_mystics", {"АЛТАРЬ ВОЗДУХА", "ALTAR OF AIR"}, {"ЗЕМЛИ", "EARTH"}}};
static_assert(std::size(factions) == ClanFactionType::FACTIONS_NUM);

Screen_ClanCreate::Screen_ClanCreate(Gui& gui) : Screen(gui, "asset_dlg_clan_create") {
  static constexpr Text types[] = {{"УКРАШЕНИЕ", "DECORATION"}, {"ОСНОВА", "BASE"}, {"СИМВОЛ", "SYMBOL"}};
  for (std::size_t i = 0; i < wg_logo_parts_.size(); ++i) {
    const Part& part = wg_logo_parts_[i];
    part.selector.textField("lbl_type").setText(gui.language.tr(types[i]));
    part.btn_scroll_left.onClick([this, i] { scroll(i, /*step=*/-1); });
    part.btn_scroll_right.onClick([this, i] { scroll(i, /*step=*/1); });
  }

  // Each button is disabled if it would leave the list of factions.
  btn_faction_prev_.onClick([this] {
    --faction_id_;
    updateFaction();
  });
  btn_faction_next_.onClick([this] {
    ++faction_id_;
    updateFaction();
  });
  setInviteOnly(false);
}

std::optional<std::string_view> Screen_ClanCreate::title() const {
  return gui.language.tr("СОЗДАТЬ КЛАН", "CREATE CLAN");
}

void Screen_ClanCreate::fillup() {
  for (std::size_t i = 0; i < insignia_indices_.size(); ++i) {
    const double random = gui.application.random.next();  // less than 1
    insignia_indices_[i] = static_cast<std::uint32_t>(random * insignia_maximums[i]);
  }
  updateInsignia();
  updateFaction();
}

// There is a button for each of the two settings. Only the current one is visible.
void Screen_ClanCreate::setInviteOnly(bool on) {
  btn_inviteonly_yes.visible = on;
  btn_inviteonly_no.visible = !on;
}

// Selects the next or the previous picture for one part of the logo.
void Screen_ClanCreate::scroll(std::size_t part, int step) {
  // Stays in range, since updateInsignia disables the button that would leave it.
  const int index = static_cast<int>(insignia_indices_[part]) + step;
  insignia_indices_[part] = static_cast<std::uint32_t>(index);
  updateInsignia();
}

void Screen_ClanCreate::updateInsignia() {
  const auto& [stripe, shield, symbol] = insignia_indices_;
  insignia_code_ = ClanInsigniaGenerator::CreateLogoCode(stripe, shield, symbol);
  for (std::size_t i = 0; i < wg_logo_parts_.size(); ++i) {
    const Part& part = wg_logo_parts_[i];
    const std::uint32_t index = insignia_indices_[i];
    part.btn_scroll_left.setEnabled(index > 0);
    part.btn_scroll_right.setEnabled(index + 1 < insignia_maximums[i]);
    showLogo(i);
  }
}

// Shows the whole logo in the selector of one part, with the other two parts in grey.
void Screen_ClanCreate::showLogo(std::size_t part) {
  constexpr double size = 140;
  const auto logo = ClanInsigniaGenerator::CreateLogoUsingCode(gui, insignia_code_, size, size);
  for (std::size_t i = 0; i < wg_logo_parts_.size(); ++i) {
    const bool is_other_part = i != part;  // the logo's children are its parts, in the same order
    if (is_other_part) logo->childAt(static_cast<int>(i)).color = runtime::Color(0x87766C);
  }
  Symbol& selector = wg_logo_parts_[part].selector;
  const runtime::DisplayObject& wg_logo = selector.displayObject("wg_logo");  // marks the logo's place
  selector.replaceChild(logo, "insignia", wg_logo.x, wg_logo.y);
}

// Shows the selected faction: its name, its emblem, and what its clans can and can't do.
void Screen_ClanCreate::updateFaction() {
  lbl_faction_name_.setText(gui.language.tr(ClanFactionType::names[faction_id_]));
  btn_faction_prev_.setEnabled(faction_id_ > 0);
  btn_faction_next_.setEnabled(faction_id_ + 1 < std::size(factions));
  for (std::size_t i = 0; i < std::size(factions); ++i) {
    const std::string emblem = factions[i].emblem;
    displayObject("wg_faction_emblems." + emblem).visible = i == faction_id_;
  }

  const std::string_view building = gui.language.tr(factions[faction_id_].building);
  const std::string_view forbidden_element = gui.language.tr(factions[faction_id_].forbidden);
  lbl_faction_info_.setText(gui.language.tr(
      "СПЕЦПОСТРОЙКА: %1\nНЕТ КАРТ %2 В АЛТАРЕ И ВОЕНТОРГЕ",
      "SPECIAL BUILDING: %1\nNO %2 CARDS AT THE ALTAR OR IN THE CLAN SHOP", {building, forbidden_element}));
}

}  // namespace lobby
