/*
 * Lets the player search for a clan by tag or without one, and choose among the clans found.
 * `fillup` resets the screen and must come first, since it stores the callback for a chosen clan.
 * `setVariants` then shows the results, where slot, button and clan share one index.
 */
#include "lobby/screens/screen_clansearch.h"

#include "core/formats.h"
#include "gui/gui.h"
#include "lobby/data/clan.h"
#include "lobby/dialogs/clan_brief.h"

namespace lobby {

Screen_ClanSearch::Screen_ClanSearch(Gui& gui) : Screen(gui, "asset_dlg_clan_search") {
  for (std::size_t i = 0; i < btn_slots_.size(); ++i) {
    btn_slots_[i]->onClick([this, i] {
      // The index is within the list, since `setVariants` shows a button only if there is a clan
      // for it.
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
  btn_search.textField("lbl_price_value").setText(core::FormatPrice(search_price));
  lbl_tag.setText("");
  searchOptionAnyClan();      // preselects this option
  setVariants(std::nullopt);  // offers to create a clan, until some have been found
}

void Screen_ClanSearch::searchOptionAnyClan() { selectSearchOption(/*by_tag=*/false); }

void Screen_ClanSearch::searchOptionByTag() { selectSearchOption(/*by_tag=*/true); }

// Ticks one of the two check boxes. The input field is only needed to search by tag.
void Screen_ClanSearch::selectSearchOption(bool by_tag) {
  searches_by_tag_ = by_tag;
  btn_anyclan_yes.visible = !by_tag;
  btn_anyclan_no.visible = by_tag;
  btn_tagclan_yes.visible = by_tag;
  btn_tagclan_no.visible = !by_tag;

  const double alpha = by_tag ? 1 : 0.35;
  lbl_tag.alpha = alpha;
  wg_tag_.alpha = alpha;
  lbl_tag.touchable = by_tag;
  if (by_tag) lbl_tag.takeFocus();
}

void Screen_ClanSearch::setVariants(std::optional<Clans> clan_variants) {
  clan_variants_ = std::move(clan_variants);
  // No list and an empty list differ: only without a list is creation offered, while an empty one
  // hides it along with all the slots.
  wg_creation_.visible = !clan_variants_;
  for (std::size_t i = 0; i < wg_slots_.size(); ++i) {
    // Clans beyond the last slot aren't shown.
    const bool has_clan = clan_variants_ && i < clan_variants_->size();
    wg_slots_[i]->visible = has_clan;
    btn_slots_[i]->visible = has_clan;
    if (!has_clan) continue;

    const Clan& clan = *(*clan_variants_)[i];
    fillupClanBrief(*wg_slots_[i], clan);
    const auto capacity = static_cast<std::int32_t>(clan.membersCapacity());
    // A full clan stays visible, but its button is disabled.
    const bool has_room = clan.members_count < capacity;
    btn_slots_[i]->setEnabled(has_room);
  }
}

}  // namespace lobby
