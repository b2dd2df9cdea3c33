// Other players' offers to fight for coins, and the player's own bet. Opened by `Navigator::showArena`.
#pragma once

#include <functional>
#include <optional>
#include <vector>

#include "lobby/data/duel_results.h"
#include "lobby/screens/screen.h"

namespace lobby {

class Screen_Arena : public Screen {
 public:
  using Offers = std::vector<std::optional<ArenaOffer>>;  // by place on the screen; places can be empty
  using OfferCallback = std::function<void(std::size_t place)>;

  explicit Screen_Arena(Gui& gui);
  // Shows no offers before setSlots is called.
  void fillup(OfferCallback player_info_fn, OfferCallback accept_offer_fn);
  void setSlots(const Offers& offers);  // shows these offers, or a note if there are none
  std::optional<std::string_view> title() const override;

  Button &btn_back = child("btn_back"), &btn_makebet = child("btn_makebet");
  std::uint32_t bet() const;  // the chosen bet, which is remembered for the next visit

 private:
  struct Slot {
    Symbol& symbol;
    TextField &lbl_bet = symbol.child("lbl_bet"), &lbl_mmr_value = symbol.child("lbl_mmr_value"),
              &lbl_rating_value = symbol.child("lbl_rating_value"),
              &lbl_player_name = symbol.child("lbl_player_name");
    Button &btn_player_info = symbol.child("btn_player_info"), &btn_accept = symbol.child("btn_accept");
  };
  void showOffer(const Slot& slot, const ArenaOffer& offer);
  void selectBet(std::size_t index);

  std::array<Slot, 6> wg_slots_ = children("wg_slot");
  Button &btn_bet_decrease_ = child("btn_bet_decrease"), &btn_bet_increase_ = child("btn_bet_increase");
  TextField &lbl_bet_ = child("lbl_bet"), &lbl_note_ = child("lbl_note");
  DisplayObject& wg_empty_ = child("wg_empty");
  std::size_t bet_slot_index_ = 0;  // the chosen bet's index in ARENA_BETS
  OfferCallback player_info_fn_, accept_offer_fn_;
};

}  // namespace lobby
