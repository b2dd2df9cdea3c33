#include "lobby/screens/screen_arena.h"

#include "core/formats.h"
#include "gui/gui.h"
#include "platform/static_config.h"

namespace lobby {

using platform::StaticConfig::ARENA_BETS;

Screen_Arena::Screen_Arena(Gui& gui) : Screen(gui, "asset_dlg_arena") {
  // selectBet disables a button if it would leave the list of bets.
  btn_bet_decrease_.onClick([this] { selectBet(bet_slot_index_ - 1); });
  btn_bet_increase_.onClick([this] { selectBet(bet_slot_index_ + 1); });
  for (std::size_t i = 0; i < wg_slots_.size(); ++i) {
    const Slot& slot = wg_slots_[i];
    slot.btn_player_info.onClick([this, i] { player_info_fn_(i); });
    slot.btn_accept.onClick([this, i] { accept_offer_fn_(i); });
  }
}

std::optional<std::string_view> Screen_Arena::title() const { return gui.language.tr("АРЕНА", "ARENA"); }

void Screen_Arena::fillup(OfferCallback player_info_fn, OfferCallback accept_offer_fn) {
  player_info_fn_ = std::move(player_info_fn);
  accept_offer_fn_ = std::move(accept_offer_fn);
  for (const Slot& slot : wg_slots_) slot.symbol.visible = false;
  selectBet(bet_slot_index_);
}

void Screen_Arena::setSlots(const Offers& offers) {
  bool is_empty = true;
  for (std::size_t i = 0; i < wg_slots_.size(); ++i) {
    const Slot& slot = wg_slots_[i];
    const bool has_offer = i < offers.size() && offers[i];
    slot.symbol.visible = has_offer;
    if (!has_offer) continue;

    is_empty = false;
    showOffer(slot, *offers[i]);
  }
  lbl_note_.visible = is_empty;
  wg_empty_.visible = is_empty;
}

void Screen_Arena::showOffer(const Slot& slot, const ArenaOffer& offer) {
  slot.lbl_bet.setText(core::FormatPrice(offer.bet));
  slot.lbl_mmr_value.setText(core::FormatPrice(offer.mmr));
  slot.lbl_rating_value.setText(core::FormatPrice(offer.rating));
  if (offer.name.empty()) {
    slot.lbl_player_name.setText(gui.language.tr("Неизвестный игрок", "Unknown player"));
  } else {
    slot.lbl_player_name.setText(offer.name);
  }
}

std::uint32_t Screen_Arena::bet() const { return ARENA_BETS[bet_slot_index_]; }

// Selects one of the possible bets by its index.
void Screen_Arena::selectBet(std::size_t index) {
  bet_slot_index_ = index;
  btn_bet_decrease_.setEnabled(index > 0);
  btn_bet_increase_.setEnabled(index + 1 < ARENA_BETS.size());
  lbl_bet_.setText(core::FormatPrice(bet()));
}

}  // namespace lobby
