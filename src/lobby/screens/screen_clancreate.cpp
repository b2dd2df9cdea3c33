#include "lobby/screens/screen_clancreate.h"

#include "gui/gui.h"
#include "lobby/data/clan.h"
#include "lobby/dialogs/clan_insignia.h"

namespace lobby {

using core::Text;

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
    wg_logo_parts_[i].selector.textField("lbl_type").setText(gui.language.tr(types[i]));
    wg_logo_parts_[i].btn_scroll_left.onClick([this, i] { scroll(i, -1); });
    wg_logo_parts_[i].btn_scroll_right.onClick([this, i] { scroll(i, 1); });
  }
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
    insignia_indices_[i] = static_cast<std::uint32_t>(random_.next() * insignia_maximums[i]);
  }
  updateInsignia();
  updateFaction();
}

void Screen_ClanCreate::setInviteOnly(bool on) {
  btn_inviteonly_yes.visible = on;
  btn_inviteonly_no.visible = !on;
}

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
    part.btn_scroll_left.setEnabled(insignia_indices_[i] > 0);
    part.btn_scroll_right.setEnabled(insignia_indices_[i] + 1 < insignia_maximums[i]);

    // Each selector shows the whole logo, with the other two parts in grey.
    const auto logo = ClanInsigniaGenerator::CreateLogoUsingCode(gui, insignia_code_, 140, 140);
    for (std::size_t other = 0; other < wg_logo_parts_.size(); ++other) {
      if (other != i) logo->childAt(static_cast<int>(other)).color = runtime::Color(0x87766C);
    }
    const runtime::DisplayObject& wg_logo = part.selector.displayObject("wg_logo");
    part.selector.replaceChild(logo, "insignia", wg_logo.x, wg_logo.y);
  }
}

void Screen_ClanCreate::updateFaction() {
  const Faction& faction = factions[faction_id_];
  lbl_faction_name_.setText(gui.language.tr(ClanFactionType::names[faction_id_]));
  btn_faction_prev_.setEnabled(faction_id_ > 0);
  btn_faction_next_.setEnabled(faction_id_ + 1 < std::size(factions));
  for (const Faction& other : factions) {
    displayObject(std::string("wg_faction_emblems.") + other.emblem).visible = &other == &faction;
  }
  lbl_faction_info_.setText(
      gui.language.tr("СПЕЦПОСТРОЙКА: %1\nНЕТ КАРТ %2 В АЛТАРЕ И ВОЕНТОРГЕ",
                      "SPECIAL BUILDING: %1\nNO %2 CARDS AT THE ALTAR OR IN THE CLAN SHOP",
                      {gui.language.tr(faction.building), gui.language.tr(faction.forbidden)}));
}

}  // namespace lobby
