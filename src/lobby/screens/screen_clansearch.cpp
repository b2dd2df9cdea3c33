#include "lobby/screens/screen_clansearch.h"

#include "core/formats.h"
#include "gui/gui.h"
#include "lobby/data/clan.h"
#include "lobby/dialogs/clan_brief.h"

namespace lobby {

Screen_ClanSearch::Screen_ClanSearch(Gui& gui) : Screen(gui, "asset_dlg_clan_search") {
  for (std::size_t i = 0; i < btn_slots_.size(); ++i) {
    btn_slots_[i]->onClick([this, i] {
      Clan& clan = *clan_variants_->at(i);
      on_slot_chosen_(clan);
    });
  }
}

std::optional<std::string_view> Screen_ClanSearch::title() const {
  return gui.language.tr("ПОИСК КЛАНА", "FIND A CLAN");
}

void Screen_ClanSearch::fillup(std::uint32_t search_price, Choose on_slot_chosen) {
  on_slot_chosen_ = std::move(on_slot_chosen);
  // The button has the labels of an upgrade button, but starts the search.
  btn_search.textField("lbl_price").setText(gui.language.tr("цена", "price"));
  btn_search.textField("lbl_upgrade").setText(gui.language.tr("ПОИСК...", "SEARCH..."));
  btn_search.textField("lbl_price_value").setText(core::FormatPrice(search_price));
  btn_search.displayObject("wg_scroll_icon").visible = false;  // the search costs coins
  displayObject("wg_gears_anim").visible = false;
  displayObject("lbl_searching").visible = false;
  lbl_tag.setText("");
  for (Button* button : btn_slots_) button->setText(gui.language.tr("ВСТУПИТЬ", "JOIN"));
  searchOptionAnyClan();      // preselects this option
  setVariants(std::nullopt);  // offers to create a clan, until some have been found
}

void Screen_ClanSearch::searchOptionAnyClan() { selectSearchOption(/*any_clan=*/true); }

void Screen_ClanSearch::searchOptionByTag() { selectSearchOption(/*any_clan=*/false); }

// Ticks one of the two check boxes, "any clan" or "by tag". Each consists of two buttons in the same place: a
// ticked one ("yes") and an empty one ("no").
void Screen_ClanSearch::selectSearchOption(bool any_clan) {
  btn_anyclan_yes.visible = any_clan;
  btn_anyclan_no.visible = !any_clan;
  btn_tagclan_yes.visible = !any_clan;
  btn_tagclan_no.visible = any_clan;

  // The input field for the tag is only needed to search by tag.
  const double alpha = any_clan ? 0.35 : 1;
  lbl_tag.alpha = alpha;
  wg_tag_.alpha = alpha;
  lbl_tag.touchable = !any_clan;
  if (!any_clan) lbl_tag.takeFocus();
}

void Screen_ClanSearch::setVariants(std::optional<Clans> clan_variants) {
  clan_variants_ = std::move(clan_variants);
  wg_creation_.visible = !clan_variants_;
  for (std::size_t i = 0; i < wg_slots_.size(); ++i) {
    const bool has_clan = clan_variants_ && i < clan_variants_->size();
    wg_slots_[i]->visible = has_clan;
    btn_slots_[i]->visible = has_clan;
    if (!has_clan) continue;

    const Clan& clan = *(*clan_variants_)[i];
    fillupClanBrief(*wg_slots_[i], clan);
    const auto capacity = static_cast<std::int32_t>(clan.membersCapacity());
    const bool has_room = clan.members_count < capacity;
    btn_slots_[i]->setEnabled(has_room);
  }
}

}  // namespace lobby
