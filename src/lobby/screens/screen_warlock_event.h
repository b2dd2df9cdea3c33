// The warlock's game with three cups. Its result is known before the player chooses one. Opened by
// `Navigator::showWarlock`.
#pragma once

#include <functional>
#include <optional>

#include "gui/sprite_animation.h"
#include "lobby/rules/inventory_sku.h"
#include "lobby/screens/screen.h"
#include "runtime/prng.h"
#include "runtime/timer.h"

namespace lobby {

class Screen_WarlockEvent : public Screen {
 public:
  explicit Screen_WarlockEvent(Gui& gui);
  std::optional<std::string_view> title() const override;
  void layoutControls(double height) override;

  // The warlock offers one of the card's shards. `price` is in catalysts.
  void showOffer(const InventoryUnitCardSKU& card, std::uint32_t price);
  // The warlock is away until `next_trial_time`; if it isn't set, he has nothing more to offer. A statuette
  // that has been revealed stays visible.
  void showAbsence(std::optional<double> next_trial_time);
  void hideStatuettes() { showStatuette(/*cup=*/std::nullopt); }

  void update(std::uint32_t catalysts);  // once a frame
  // Returns true while the warlock is away and will return.
  bool attemptBlocked() const { return next_trial_time_.has_value(); }

  void animateGamble();  // mixes the cups; the player can then choose one
  // Shows whether the player has won, while the cups fade. Then calls `on_close`. Input is blocked meanwhile.
  void reveal(std::size_t cup, bool win, std::function<void()> on_close);

  Button& btn_back = child("btn_back");
  Button& btn_gamble = child("btn_gamble");
  Button& btn_catalysts_info = child("wg_stock.btn_catalysts_info");
  std::array<Button*, 3> reveal_buttons = symbol("wg_game").children("btn_reveal");

 private:
  void endGame();
  void setPresent(bool on);
  void stopCups(int passes);
  void callAfter(double seconds, std::function<void()> step);
  void setCupsClickable(bool on);
  void showStatuette(std::optional<std::size_t> cup);

  Symbol& wg_game_ = child("wg_game");
  std::array<DisplayObject*, 3> wg_statuettes_ = wg_game_.children("wg_statuette");
  DisplayObject& wg_tooltip_ = wg_game_.child("wg_tooltip");
  TextField& lbl_tooltip_ = wg_game_.child("wg_tooltip.lbl_tooltip");
  DisplayObject& wg_warlock_ = wg_game_.child("wg_background.wg_warlock");
  DisplayObject& wg_reward_ = child("wg_reward");
  Symbol& wg_shard_frame_ = child("wg_reward.wg_shard_frame");
  DisplayObject& wg_absense_ = child("wg_absense");
  TextField& lbl_absense_info_ = child("wg_absense.lbl_absense_info");
  const double absense_y_ = lbl_absense_info_.y;
  DisplayObject& wg_timer_ = child("wg_absense.wg_timer");
  TextField& lbl_timer_ = child("wg_absense.wg_timer.lbl_timer");
  TextField& lbl_price_value_ = child("btn_gamble.lbl_price_value");
  TextField& lbl_catalysts_value_ = child("wg_stock.lbl_catalysts_value");

  const std::shared_ptr<gui::SpriteAnimation> wg_anim_;
  std::optional<double> next_trial_time_;  // when the warlock returns; not set if no return is planned
  std::optional<double> fading_since_;     // when the cups began to fade; not set before that
  struct Step {
    double time;   // on the game clock
    double delay;  // in seconds
    std::function<void()> call;
  };
  std::optional<Step> next_step_;       // of the animation
  std::shared_ptr<void> input_block_;   // blocks all input while it exists
  runtime::DelayedCall unblock_timer_;  // in case the screen is closed before the game ends
  runtime::PRNG rng_;
};

}  // namespace lobby
