#include "lobby/screens/screen_bank.h"

#include "gui/gui.h"
#include "gui/page_navigation_widget.h"
#include "lobby/data/login_data.h"
#include "runtime/clip.h"
#include "runtime/text.h"

namespace lobby {

static constexpr int num_pages = 2;  // the store sells six packages of emeralds, three on a page

Screen_Bank::Screen_Bank(Gui& gui)
    : Screen(gui, "asset_dlg_bank"),
      wg_pages_(make<PageNavigationWidget>(
          gui, wg_navigation_bar_, "asset_btn_navigation_mark",
          PageNavigationWidget::GenerateUniformPages(num_pages), PageNavigationWidget::Direction::horizontal,
          [this](double /*position*/, int page) { showPage(static_cast<std::size_t>(page)); })) {
  int start_frame = 0;
  for (Slot& slot : wg_slots_) {
    start_frame += 3;  // different for each, so that the emeralds don't turn in step
    runtime::Clip& emerald = slot.symbol.child("wg_emerald_icon");
    emerald.setCurrentFrame(start_frame);
    slot.btn_buy.onClick([this, &slot] { on_purchase_attempt_(active_sku_list_.at(slot.product_index)); });
    slot.btn_gift_info.onClick([this, &slot] { on_gamblechest_info_(slot.gift.value()); });
  }
  wg_dragonegg.setClickable(true);
}

std::optional<std::string_view> Screen_Bank::title() const { return gui.language.tr("БАНК", "BANK"); }

// Shortens a product's title to the number and the word after it, on two lines: "1 000\nemeralds". Stores add
// further words to titles.
static std::string productLines(const std::string& title) {
  std::string lines;
  for (const std::string& word : runtime::split(title, " ")) {
    const bool is_number = !word.empty() && word[0] >= '0' && word[0] <= '9';
    if (lines.empty()) {
      lines = word;
    } else if (is_number) {
      lines += " " + word;  // the next digits of the same number
    } else {
      return lines + "\n" + word;
    }
  }
  return lines;
}

// Reads the sizes of the products' free gifts. `sizes` is the server's list, in which -1 means no gift.
static std::vector<std::optional<GiftSize>> readGifts(const std::vector<std::int32_t>& sizes) {
  std::vector<std::optional<GiftSize>> gifts;
  for (const std::int32_t size : sizes) {
    const bool has_gift = size >= 0;
    if (has_gift) {
      gifts.emplace_back(static_cast<GiftSize>(size));
    } else {
      gifts.emplace_back(std::nullopt);
    }
  }
  return gifts;
}

void Screen_Bank::fillup(const GameSession& session, const Products& sku_list, Attempt on_purchase_attempt,
                         GiftInfoCallback on_gamblechest_info) {
  active_sku_list_ = sku_list;
  gifts_ = readGifts(session.server_vars.lootbox_mapping);
  on_purchase_attempt_ = std::move(on_purchase_attempt);
  on_gamblechest_info_ = std::move(on_gamblechest_info);
  btn_rewads.visible = false;
  btn_rewads_x2.visible = false;
  btn_rewads_x2.setText(gui.language.tr("+%1", "+%1 FREE!", {session.server_vars.REWADS_EMERALDS_REWARD}));

  hideDragonEggPrize();
  const bool is_egg_ready = session.login->dragonegg_regen_time < session.clock.now();
  wg_dragonegg.visible = is_egg_ready;
  wg_broken_.visible = !is_egg_ready;

  const bool has_several_pages = sku_list.size() > wg_slots_.size();
  wg_pages_.visible = has_several_pages;
  wg_navigation_bar_.visible = has_several_pages;
  wg_pages_.open(wg_pages_.pageOnStage());  // shows the new products, on the same page as before
}

void Screen_Bank::showPage(std::size_t page) {
  for (std::size_t i = 0; i < wg_slots_.size(); ++i) {
    Slot& slot = wg_slots_[i];
    slot.product_index = page * wg_slots_.size() + i;
    const bool has_product = slot.product_index < active_sku_list_.size();
    slot.symbol.visible = has_product;
    if (has_product) showProduct(slot);
  }
}

void Screen_Bank::showProduct(Slot& slot) {
  const platform::InappSKU& sku = active_sku_list_[slot.product_index];
  slot.btn_buy.setText(sku.display_price);
  slot.lbl_currency.setText(productLines(sku.title));
  for (std::size_t i = 0; i < slot.heap.size(); ++i) {
    slot.heap[i]->visible = i < slot.product_index;  // larger products, which come later, show more emeralds
  }

  showGift(slot);
  showBonus(slot, sku);
}

void Screen_Bank::showGift(Slot& slot) {
  slot.gift = slot.product_index < gifts_.size() ? gifts_[slot.product_index] : std::nullopt;
  slot.wg_gacha_block.visible = slot.gift.has_value();
  slot.wg_small_gift.visible = slot.gift == GiftSize::small;
  slot.wg_medium_gift.visible = slot.gift == GiftSize::medium;
  slot.wg_big_gift.visible = slot.gift == GiftSize::big;
}

// Shows how many emeralds come for free, as a percentage of those that are paid for.
void Screen_Bank::showBonus(Slot& slot, const platform::InappSKU& sku) {
  const bool has_bonus = sku.bonus_amount > 0 && sku.base_amount > 0;
  slot.wg_discount.visible = has_bonus;
  if (!has_bonus) return;
  const std::uint64_t percent = std::uint64_t{100} * sku.bonus_amount / sku.base_amount;
  slot.lbl_discount.setText(gui.language.tr("%1%\nбесплатно", "%1%\nfor free", {percent}));
}

void Screen_Bank::startDragonEggAnim(std::function<void()> on_finish) {
  gui.sounds.Play("dragonegg");
  wg_dragonegg.visible = false;
  wg_broken_.visible = true;
  wg_glow_.visible = true;
  wg_prize_.visible = true;

  constexpr double duration = 1.5;
  auto show_prize = [this, on_finish = std::move(on_finish)](double progress) {
    wg_glow_.alpha = progress;
    wg_prize_.alpha = progress;
    if (progress < 1) return;
    gui.sounds.Play("win");
    on_finish();
  };
  gui.loop.task.process(std::move(show_prize), duration);
}

void Screen_Bank::hideDragonEggPrize() {
  wg_glow_.visible = false;
  wg_prize_.visible = false;
}

}  // namespace lobby
