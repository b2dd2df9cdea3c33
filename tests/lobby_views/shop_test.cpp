// What shop, bank, lottery and the pop-ups of purchases show.
#include "gui/button.h"
#include "gui_fixture.h"
#include "lobby/dialogs/dialog_purchases.h"
#include "lobby/dialogs/resource_icon.h"
#include "lobby/rules/enums.h"
#include "lobby/screens/dialog_lottery.h"
#include "lobby/screens/screen_bank.h"
#include "lobby/screens/screen_booster.h"
#include "lobby/screens/screen_library.h"
#include "lobby/screens/screen_shop.h"
#include "sample_lobby.h"

namespace {

using namespace lobby;

// The order of the members matters: the application needs the clock, and the lobby needs the
// application. As the clock is a manual one, time passes only when a test moves it, and animations
// run the same way each time.
struct ShopViews : testing::Test {
  std::shared_ptr<runtime::ManualClock> clock = std::make_shared<runtime::ManualClock>();
  runtime::Application application{{.clock = clock, .folder = applicationFolder()}};
  SampleLobby lobby{application, core::Language::english};

  std::shared_ptr<Symbol> iconOfResource(const char* type, std::uint32_t amount) {
    return createResourceIcon(lobby.gui, type, "icon", amount, /*width=*/90, /*height=*/90,
                              /*enable_frame=*/false);
  }
  static int numItemsIn(Screen_Shop& shop) {
    int visibleSlots = 0;
    // Visible slots are counted rather than items, so the result can't be greater than three,
    // however many items a category has.
    for (const char* slot : {"wg_slot1", "wg_slot2", "wg_slot3"}) {
      if (shop.displayObject(slot).visible) ++visibleSlots;
    }
    return visibleSlots;
  }
  // Runs the lobby for this time, with 50 frames a second.
  void wait(Seconds time) {
    // A frame takes 20 milliseconds, so 50 of them make a second, and a wait of 20ms is exactly
    // one frame. The clock moves before the turn, so that the turn already sees the new time.
    for (int frame = 0; frame < time.count() * 50; ++frame) {
      clock->advance(20);
      application.turn();
    }
  }
};

// Amounts below 100 are shown with an x, and others with at most four characters.
TEST_F(ShopViews, ResourceIconShowsAmountsAboveOne) {
  const struct {
    const char* type;
    std::uint32_t amount;
    // A single item needs no number. 250 is neither below 100 nor too long, so it appears as it
    // is, while the five digits of 12345 have to be shortened to thousands.
    const char* text;  // null if the amount isn't shown
  } cases[] = {
      {"coins", 1, nullptr}, {"emeralds", 5, "x5"}, {"lottery", 250, "250"}, {"expts", 12345, "12K"}};
  for (const auto& [type, amount, text] : cases) {
    const auto icon = iconOfResource(type, amount);
    EXPECT_TRUE(icon->displayObject("wg_icon").visible) << type;
    const TextField& shownAmount = icon->textField("lbl_amount");
    EXPECT_EQ(shownAmount.visible, text != nullptr) << type;
    // A hidden amount may contain anything, so its text is only compared if it should be visible.
    if (text) {
      EXPECT_EQ(shownAmount.text(), text);
    }
  }
}

TEST_F(ShopViews, UnknownResourceHasAnAmountButNoPicture) {
  const auto icon = iconOfResource("mud", 2);
  EXPECT_FALSE(icon->displayObject("wg_icon").visible);
  EXPECT_TRUE(icon->textField("lbl_amount").visible);
  EXPECT_EQ(icon->textField("lbl_amount").text(), "x2");
}

// There is room for six characters. If the digits don't fit with a blank between their groups, it is left
// out. If they still don't fit, the amount is shown in thousands (K).
TEST_F(ShopViews, CoinChestShortensLargeAmounts) {
  auto& dialog = lobby.dialogs.get<Dialog_ChestCoins>();
  const auto& chest = *lobby.session.items.find<InventoryChestSKU>("chest_1");
  // "12 345" has just six characters. "123 456" would have seven, so the blank is left out.
  // 1234567 is too long even without blanks. The rest is cut off and not rounded, otherwise it
  // would become 1235K.
  const std::pair<std::uint32_t, const char*> cases[] = {
      {999, "999"}, {12345, "12 345"}, {123456, "123456"}, {1234567, "1234K"}, {12345678, "12345K"}};
  for (const auto& [coins, text] : cases) {
    dialog.fillup(lobby.icons, chest, coins);
    EXPECT_EQ(dialog.textField("lbl_coins").text(), text);
  }
}

TEST_F(ShopViews, PictureOfAPurchasedItemIsBelowTheText) {
  auto& dialog = lobby.dialogs.get<Dialog_PurchasedItems>();
  // This is measured once, before the dialog is filled, so the pictures of both items are compared
  // with the same line.
  const double endOfText = dialog.displayObject("lbl_note").getBounds(&dialog).bottom();
  for (const char* item : {"elixir_1", "c_blue_angel"}) {
    dialog.fillup(lobby.icons, /*title=*/"", /*desc=*/"", *lobby.session.items.find(item), /*amount=*/1);
    // `y` is the upper edge of the picture, and coordinates grow downwards. So the whole picture
    // is below the text, and not just its middle.
    EXPECT_GT(dialog.displayObject("wg_icon").getBounds(&dialog).y, endOfText) << item;
  }
}

TEST_F(ShopViews, ShopShowsItemsOrTheActiveVipAccount) {
  // The lobby fills the screen with its sample first. `get` then returns this same screen, on
  // which the categories are switched.
  lobby.show("screen_shop");
  Screen_Shop& shop = lobby.screens.get<Screen_Shop>();
  const runtime::DisplayObject& vipAccount = shop.displayObject("wg_vip");
  const AllItemsDatabase& items = lobby.session.items;
  shop.activateCategory(ShopItemType::CATEGORY_BOOSTERS, items.boosters);
  EXPECT_EQ(numItemsIn(shop), 3) << "there are three boosters";
  EXPECT_FALSE(vipAccount.visible);

  shop.activateCategory(ShopItemType::CATEGORY_VIP, items.vips);
  EXPECT_EQ(numItemsIn(shop), 1) << "the player can buy a VIP account";
  EXPECT_FALSE(vipAccount.visible);

  constexpr double day = 24 * 60 * 60 * 1000;  // milliseconds
  // The account ends one day after the current time of the manual clock. As the clock stands still
  // during this test, the account can't run out.
  shop.showVipAccount(/*generic_vip_ends=*/clock->unixTime() + day);
  EXPECT_EQ(numItemsIn(shop), 0) << "the player has one already";
  EXPECT_TRUE(vipAccount.visible);

  // The VIP account takes the place of the slots, so another category has to hide it and bring the
  // slots back.
  shop.activateCategory(ShopItemType::CATEGORY_BOOSTERS, items.boosters);
  EXPECT_EQ(numItemsIn(shop), 3);
  EXPECT_FALSE(vipAccount.visible);
}

// The packs on offer can change. An open category is only updated after resetCategory.
TEST_F(ShopViews, ShopUpdatesItsPacksAfterAReset) {
  lobby.show("screen_shop");
  Screen_Shop& shop = lobby.screens.get<Screen_Shop>();
  shop.activateCategory(ShopItemType::CATEGORY_PACKS, {"fuse1pack"});
  EXPECT_EQ(numItemsIn(shop), 1);

  // The empty list is ignored here, since the category is the same as in the previous call. The
  // pack from before remains visible.
  shop.activateCategory(ShopItemType::CATEGORY_PACKS, {});
  EXPECT_EQ(numItemsIn(shop), 1) << "the category is open already";
  shop.resetCategory();
  shop.activateCategory(ShopItemType::CATEGORY_PACKS, {});
  EXPECT_EQ(numItemsIn(shop), 0);

  // Without this reset, the next call would find its category already open and leave its packs
  // unread, so there would be no exception.
  shop.resetCategory();
  EXPECT_THROW(shop.activateCategory(ShopItemType::CATEGORY_PACKS, {"tut_fd"}), runtime::AssertionError)
      << "\"tut_fd\" isn't in the price list";
}

TEST_F(ShopViews, BankShowsDiscountsAndGiftsOfThePackagesThatAreSold) {
  Screen_Bank& bank = lobby.screens.get<Screen_Bank>();
  Screen_Bank::Products products(4);
  products[0].title = "150 green emeralds";
  products[0].base_amount = 130;
  products[0].bonus_amount = 20;
  products[1].bonus_amount = 20;  // the base amount is missing, so no discount can be shown
  constexpr int bigGift = 2;
  // The position in this list is that of the package. The second package has no entry, which means
  // that it comes without a gift.
  lobby.session.server_vars.lootbox_mapping = {bigGift};  // the gifts of all packages: only the first has one

  bank.fillup(lobby.session, products, /*on_purchase_attempt=*/{}, /*on_gamblechest_info=*/{});
  EXPECT_EQ(bank.textField("wg_slot1.lbl_currency").text(), "150\ngreen")
      << "only the number and the next word of the title are shown";
  // 20 / 130 is about 0.154. The bonus is compared with the base amount, not with the total of
  // 150, which would give 13%.
  EXPECT_EQ(bank.textField("wg_slot1.wg_discount.lbl_discount").text(), "15%\nfor free") << "20 / 130";
  EXPECT_TRUE(bank.displayObject("wg_slot1.wg_gacha_block").visible) << "this shows the gift";
  // The second package does have a bonus, but without a base amount there is nothing to divide by,
  // so the discount is hidden.
  EXPECT_FALSE(bank.displayObject("wg_slot2.wg_discount").visible);
  EXPECT_FALSE(bank.displayObject("wg_slot2.wg_gacha_block").visible);

  // The third slot was filled by the first call, so this call has to hide it again.
  products.resize(2);
  bank.fillup(lobby.session, products, /*on_purchase_attempt=*/{}, /*on_gamblechest_info=*/{});
  EXPECT_FALSE(bank.displayObject("wg_slot3").visible) << "only two packages are left";
}

TEST_F(ShopViews, LibrarySellsOneMoreItemAtEachLevel) {
  Screen_Library& screen = lobby.screens.get<Screen_Library>();
  InventoryBuilding& library = *lobby.session.user.inventoryBuilding("bld_library");
  const auto isSold = [](const auto& slot) { return slot.btn_buy.enabled(); };
  for (std::uint32_t level = 0; level < 4; ++level) {
    library.setLevel(level);
    // The level is read when the screen is filled, so this has to be repeated after each change.
    // Levels 0 to 3 give one to four items.
    screen.fillup(lobby.session);
    EXPECT_EQ(std::ranges::count_if(screen.wg_slots, isSold), level + 1);
  }
}

TEST_F(ShopViews, SkippedBoosterAnimationReportsOpenCardsAtOnceAndInTheNextFrame) {
  Screen_Booster& screen = lobby.screens.get<Screen_Booster>();
  const AllItemsDatabase& items = lobby.session.items;
  const auto& booster = *items.find<InventoryBoosterSKU>("booster_3");
  const auto* card = items.find<InventorySpecialCardSKU>("sp_red_banish");
  int timesOpened = 0;
  screen.fillup(lobby.icons, booster, {card}, /*card_click_fn=*/{}, /*on_open=*/[&] { ++timesOpened; });

  // The first report comes from within this call, before any frame has run. The second one comes
  // with the single frame of the next wait.
  screen.showAll();
  EXPECT_EQ(timesOpened, 1);
  wait(20ms);
  EXPECT_EQ(timesOpened, 2);
  wait(1s);
  EXPECT_EQ(timesOpened, 2) << "only these two frames should report them";
}

// The wheel turns for 10 seconds. Then the slot of the prize blinks for 1.5 seconds.
TEST_F(ShopViews, LotteryWheelBlocksInputUntilItStopsAtThePrize) {
  Dialog_Lottery& wheel = lobby.screens.get<Dialog_Lottery>();
  std::vector<LotterySlot> prizes(12, {"tome", 1});
  // This type occurs only once among the twelve prizes, so it's clear where the wheel has to stop.
  // Index 3 belongs to "wg_slot4", since the names of the slots count from 1.
  prizes[3] = {"coins_big", 15000};  // in the fourth slot
  wheel.fillup(lobby.session.items, lobby.icons, {.prizes = prizes, .spin_price = 1, .lottery_sku = nullptr},
               {});
  const auto highlightedSlots = [&] {
    std::string names;
    for (int slot = 1; slot <= 12; ++slot) {
      const std::string name = "wg_slot" + std::to_string(slot);
      const bool isHighlighted = wheel.displayObject(name + ".wg_selector").visible;
      if (isHighlighted) names += name + " ";
    }
    // Each name is followed by a blank, which is why the expected text ends with one. An empty
    // result means that no slot is highlighted.
    return names;
  };
  int timesFinished = 0;
  wheel.launchSelectionAnim("coins_big", [&] { ++timesFinished; });

  wait(5s);
  EXPECT_NE(highlightedSlots(), "") << "the wheel is turning";
  EXPECT_TRUE(application.stage.isInputBlocked());

  // 10.2 seconds have passed in total. The wheel has stopped, and the blinking has lasted for 0.2
  // of its 1.5 seconds, so the end isn't reported yet.
  wait(5.2s);
  EXPECT_EQ(highlightedSlots(), "wg_slot4 ") << "the prize should begin to blink";
  EXPECT_EQ(timesFinished, 0);

  // Now it's 11.8 seconds, just after the end at 10 + 1.5 = 11.5. Only then is the callback
  // called, once, and input is possible again.
  wait(1.6s);
  EXPECT_EQ(highlightedSlots(), "");
  EXPECT_EQ(timesFinished, 1);
  EXPECT_FALSE(application.stage.isInputBlocked());
}

TEST_F(ShopViews, CardsOnTheLotteryWheelAreInTheMiddleOfTheirPads) {
  const gui::Symbol& wheel = lobby.show("screen_lottery");  // its first prize is a card
  // Both middles are measured in the coordinates of the wheel, because the card is nested deeper
  // than its pad. The comparison below allows a difference of less than one unit.
  const runtime::Point card = wheel.displayObject("wg_slot1.wg_unit_slot.icon").getBounds(&wheel).center();
  const runtime::Point pad = wheel.displayObject("wg_slot1.wg_pad").getBounds(&wheel).center();
  EXPECT_LT((card - pad).length(), 1);
}

TEST_F(ShopViews, UnknownLotteryPrizeHasNoAmount) {
  // The sample fills the slots with known prizes first, so the second `fillup` has to replace what
  // they showed.
  lobby.show("screen_lottery");
  Dialog_Lottery& wheel = lobby.screens.get<Dialog_Lottery>();
  const LotterySlot unknownPrize{"mud", 7};
  const std::vector<LotterySlot> prizes(12, unknownPrize);
  wheel.fillup(lobby.session.items, lobby.icons, {.prizes = prizes, .spin_price = 1, .lottery_sku = nullptr},
               {});
  EXPECT_FALSE(wheel.displayObject("wg_slot1.lbl_amount").visible);
}

}  // namespace
