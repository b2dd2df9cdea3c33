#include "lobby/screens/dialog_lottery.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "core/formats.h"
#include "core/numbers.h"
#include "gui/gui.h"

namespace lobby {

// The pictures of prizes that consist of an amount
struct LotteryPicture {
  std::string_view start;  // of the prize's type, such as "coins_" for "coins_big"
  const char* child;       // the picture's name in the slot
};
static constexpr LotteryPicture lottery_pictures[] = {
    {"emeralds_", "wg_emeralds"}, {"coins_", "wg_coins"},
    {"tickets_", "wg_ticket"},    {"catalysts_", "wg_catalysts"},
    {"expts_", "wg_expts"},       {"tome", "wg_tome"},
    {"rune", "wg_runes"}};

Dialog_Lottery::Dialog_Lottery(Gui& gui) : Screen(gui, "asset_dlg_lottery") {
  for (Slot& slot : wg_slots_) {
    slot.symbol.onClick([this, &slot] { on_card_click_fn_(*slot.card); });
  }
}

std::optional<std::string_view> Dialog_Lottery::title() const {
  return gui.language.tr("ЛОТЕРЕЯ", "LOTTERY");
}

void Dialog_Lottery::fillup(const AllItemsDatabase& items, ItemIcons& icons, const Offer& offer,
                            CardClick on_card_click_fn) {
  ASSERT(offer.prizes.size() == wg_slots_.size(), "the wheel has another number of prizes");
  on_card_click_fn_ = std::move(on_card_click_fn);
  showTicketsForSale(offer.lottery_sku);
  btn_spin.textField("wg_content.lbl_action").setText(gui.language.tr("ПУСК!", "SPIN!"));
  btn_spin.textField("wg_content.lbl_price_value").setText(std::to_string(offer.spin_price));
  for (std::size_t i = 0; i < wg_slots_.size(); ++i) showPrize(wg_slots_[i], offer.prizes[i], items, icons);
}

// `lottery_sku` is null if the store has no tickets.
void Dialog_Lottery::showTicketsForSale(const platform::InappSKU* lottery_sku) {
  TextField& lbl_purchase_amount = child("lbl_purchase_amount");
  btn_purchase.setEnabled(lottery_sku != nullptr);
  if (lottery_sku) {
    btn_purchase.setText(lottery_sku->display_price);
    lbl_purchase_amount.setText(std::to_string(lottery_sku->total_amount()));
  } else {
    btn_purchase.setText("---");
    lbl_purchase_amount.setText("");
  }
}

// Returns null if the prize is an amount. Cards are units, or special cards in their black version.
static std::unique_ptr<InventoryItem> lotteryCard(const LotterySlot& prize, const AllItemsDatabase& items) {
  const auto* special = items.find<InventorySpecialCardSKU>(prize.card);
  const bool is_black_card = special && prize.prize_type == "black_card";
  if (is_black_card) {
    auto card = std::make_unique<InventorySpecialCard>(*special);
    card->black = true;
    return card;
  }

  const auto* unit = items.find<InventoryUnitCardSKU>(prize.card);
  if (!unit) return nullptr;
  auto card = std::make_unique<InventoryUnitCard>(*unit);
  card->fused_skill_level = 1;  // its special skill is unlocked
  return card;
}

void Dialog_Lottery::showPrize(Slot& slot, const LotterySlot& prize, const AllItemsDatabase& items,
                               ItemIcons& icons) {
  slot.prize_type = prize.prize_type;
  slot.highlight(false);
  showAmount(slot, prize);
  slot.card = lotteryCard(prize, items);
  showCard(slot, icons);
}

// Shows the prize's picture and amount. Hides both if the prize is a card.
void Dialog_Lottery::showAmount(Slot& slot, const LotterySlot& prize) {
  slot.lbl_amount.visible = false;
  for (const LotteryPicture& picture : lottery_pictures) {
    const bool is_shown = prize.prize_type.starts_with(picture.start);
    slot.symbol.displayObject(picture.child).visible = is_shown;
    if (!is_shown) continue;

    slot.lbl_amount.visible = true;
    const bool is_coins = picture.start == "coins_";
    if (is_coins) {
      slot.lbl_amount.setText(core::FormatAndFitValue(prize.amount, /*max_chars=*/4));
    } else {
      slot.lbl_amount.setText("x" + std::to_string(prize.amount));
    }
  }
}

// Shows the card that can be won. A click on it describes the card.
void Dialog_Lottery::showCard(Slot& slot, ItemIcons& icons) {
  const bool is_card = slot.card != nullptr;
  slot.symbol.setClickable(is_card);
  slot.symbol.setUnaffectedByInteractions(!is_card);
  slot.wg_unit_slot.removeChild("icon");
  slot.wg_unit_slot.visible = is_card;
  if (!is_card) return;

  constexpr double size = 184, center = size / 2;
  const auto icon = icons.createIcon(slot.card->sku(), size, size, slot.card.get());
  slot.wg_unit_slot.replaceChild(icon, "icon", center, center);
}

void Dialog_Lottery::showTickets(std::uint32_t amount) { lbl_tickets_.setText(std::to_string(amount)); }

// The wheel. Times are in seconds of the game clock.

void Dialog_Lottery::launchSelectionAnim(const std::string& prize_type, std::function<void()> on_finish) {
  const auto won = std::ranges::find(wg_slots_, prize_type, &Slot::prize_type);
  ASSERT(won != wg_slots_.end(), "the prize isn't on the wheel");
  const std::size_t won_index = static_cast<std::size_t>(won - wg_slots_.begin());
  const std::size_t slots_to_pass = 2 * wg_slots_.size() + won_index;  // turns twice, then on to the prize
  const auto spin = std::make_shared<Spin>(Spin{.won = *won,
                                                .slots_to_pass = static_cast<double>(slots_to_pass),
                                                .on_finish = std::move(on_finish),
                                                .input_block = gui.application.stage.blockInput()});

  constexpr double turning_time = 10, mystery_sound_start = 9.5, blinking_time = 1.5;
  gui.loop.task.event(mystery_sound_start, [this] { gui.sounds.Play("prize_mystery"); });
  const auto turn_then_blink = [this, spin](double progress) {  // 0 to 1, called in each frame
    if (progress < 1) return turnWheel(*spin, progress);
    gui.loop.task.process([spin](double blinked) { blink(*spin, blinked); }, blinking_time);
  };
  gui.loop.task.process(turn_then_blink, turning_time);
}

// Flashes the next slot when the wheel has reached it.
void Dialog_Lottery::turnWheel(Spin& spin, double progress) {
  // Slower and slower, from 0 to `slots_to_pass`
  const double position = core::easing::Eval(core::easing::cubic_out, progress, 0, spin.slots_to_pass);
  Slot& current = wg_slots_[static_cast<std::size_t>(position) % wg_slots_.size()];
  if (&current == spin.last_flashed) return;

  spin.last_flashed = &current;
  const double flash_duration = 0.2 + 0.15 * progress;
  flash(current, flash_duration);
}

// Highlights the slot and enlarges it for a moment. It first gets a little wider, then a little taller.
void Dialog_Lottery::flash(Slot& slot, double seconds) {
  slot.highlight(true);
  gui.sounds.Play("gui_click_short", {.volume = 0.6});
  const auto animate = [&slot](double progress) {
    const double wider = core::bell_curve(progress, /*top=*/0.35);  // largest after 35 % of the time
    const double taller = core::bell_curve(progress, /*top=*/0.65);
    slot.symbol.scaleX = 1 + 0.2 * wider;
    slot.symbol.scaleY = 1 + 0.2 * taller;
    if (progress >= 1) slot.highlight(false);
  };
  gui.loop.task.process(animate, seconds);
}

// Lets the slot that was won blink six times, faster and faster. Then unblocks the input and calls
// `on_finish`.
void Dialog_Lottery::blink(Spin& spin, double progress) {
  const double periods = std::pow(progress, 1.5) * 6;  // increases faster and faster, from 0 to 6
  const double wave = std::sin(periods * 2 * std::numbers::pi);
  spin.won.highlight(progress < 1 && wave >= 0);
  if (progress < 1) return;

  spin.input_block.reset();
  spin.on_finish();
}

}  // namespace lobby
