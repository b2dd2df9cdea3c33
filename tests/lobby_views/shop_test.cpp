// What shop, bank, lottery and the pop-ups of purchases show.
#include "gui/button.h"
#include "gui_fixture.h"
#include "lobby/dialogs/dialog_purchases.h"
#include "lobby/dialogs/resource_icon.h"
#include "lobby/rules/enums.h"
#include "lobby/screens/dialog_lottery.h"
#include "lobby/screens/screen_bank.h"
#include "lobby/screens/screen_shop.h"
#include "sample_lobby.h"

namespace {

using namespace lobby;

struct ShopViews : testing::Test {
  std::shared_ptr<runtime::ManualClock> clock = std::make_shared<runtime::ManualClock>();
  runtime::Application application{{.clock = clock, .folder = applicationFolder()}};
  SampleLobby lobby{application, core::Language::english};

  // Runs the lobby for this time, with 50 frames a second.
  void wait(Seconds time) {
    for (int frame = 0; frame < time.count() * 50; ++frame) {
      clock->advance(20);
      application.turn();
    }
  }
};

TEST_F(ShopViews, LargeAmountsAreShortened) {
  const auto icon = [&](const char* type, std::uint32_t amount) {
    const auto made = createResourceIcon(lobby.gui, type, "icon", amount, 90, 90, false);
    const TextField& text = made->textField("lbl_amount");
    return std::string(made->displayObject("wg_icon").visible ? "picture " : "") +
           (text.visible ? text.text() : "");
  };
  const std::tuple<const char*, std::uint32_t, const char*> icons[] = {{"coins", 1, "picture "},
                                                                       {"emeralds", 5, "picture x5"},
                                                                       {"lottery", 250, "picture 250"},
                                                                       {"expts", 12345, "picture 12K"},
                                                                       {"mud", 2, "x2"}};
  for (const auto& [type, amount, shown] : icons) EXPECT_EQ(icon(type, amount), shown);

  auto& chest = lobby.dialogs.get<Dialog_ChestCoins>();
  const std::pair<std::uint32_t, const char*> coins[] = {
      {999, "999"}, {12345, "12 345"}, {123456, "123456"}, {1234567, "1234K"}, {12345678, "12345K"}};
  for (const auto& [amount, text] : coins) {
    chest.fillup(lobby.icons, *lobby.session.items.find<InventoryChestSKU>("chest_1"), amount);
    EXPECT_EQ(chest.textField("lbl_coins").text(), text);
  }
}

TEST_F(ShopViews, ShopShowsItemsOrTheActiveVipAccount) {
  lobby.show("screen_shop");
  Screen_Shop& shop = lobby.screens.get<Screen_Shop>();
  const auto shown = [&] {
    int slots = 0;
    for (const char* slot : {"wg_slot1", "wg_slot2", "wg_slot3"}) slots += shop.displayObject(slot).visible;
    return slots + (shop.displayObject("wg_vip").visible ? 10 : 0);
  };
  EXPECT_EQ(shown(), 3);
  shop.activateCategory(ShopItemType::CATEGORY_VIP);
  EXPECT_EQ(shown(), 1);
  shop.activateCategory(ShopItemType::CATEGORY_VIP, 1.7e12);
  EXPECT_EQ(shown(), 10);
  shop.packs_category = {"fuse1pack"};
  shop.activateCategory(ShopItemType::CATEGORY_PACKS);
  EXPECT_EQ(shown(), 1);
  shop.packs_category = {};
  shop.activateCategory(ShopItemType::CATEGORY_PACKS);
  EXPECT_EQ(shown(), 1) << "the category is open already";
  shop.resetCategory();
  shop.activateCategory(ShopItemType::CATEGORY_PACKS);
  EXPECT_EQ(shown(), 0);
  shop.packs_category = {"tut_fd"};
  shop.resetCategory();
  EXPECT_THROW(shop.activateCategory(ShopItemType::CATEGORY_PACKS), runtime::AssertionError) << "no price";
}

TEST_F(ShopViews, BankShowsOnlyPackagesThatAreSold) {
  Screen_Bank& bank = lobby.screens.get<Screen_Bank>();
  Screen_Bank::Products products(4);
  products[0].title = "150 green emeralds";
  products[0].base_amount = 130;
  products[0].bonus_amount = 20;
  products[1].bonus_amount = 20;  // the base amount is missing, so no discount can be shown
  lobby.session.server_vars.lootbox_mapping = {2};
  bank.fillup(lobby.session, products, {}, {});
  EXPECT_EQ(bank.textField("wg_slot1.lbl_currency").text(), "150\ngreen");
  EXPECT_EQ(bank.textField("wg_slot1.wg_discount.lbl_discount").text(), "15%\nfor free");
  EXPECT_TRUE(bank.displayObject("wg_slot1.wg_gacha_block").visible);
  EXPECT_FALSE(bank.displayObject("wg_slot2.wg_discount").visible);
  EXPECT_FALSE(bank.displayObject("wg_slot2.wg_gacha_block").visible);
  products.resize(2);
  bank.fillup(lobby.session, products, {}, {});
  EXPECT_FALSE(bank.displayObject("wg_slot3").visible);
}

TEST_F(ShopViews, LotteryWheelBlocksInputUntilItStopsAtThePrize) {
  lobby.show("screen_lottery");
  Dialog_Lottery& wheel = lobby.screens.get<Dialog_Lottery>();
  std::string lit;
  const auto look = [&] {
    lit.clear();
    for (int slot = 1; slot <= 12; ++slot) {
      const std::string name = "wg_slot" + std::to_string(slot);
      if (wheel.displayObject(name + ".wg_selector").visible) lit += name + " ";
    }
  };
  int stops = 0;
  wheel.launchSelectionAnim("coins_big", [&] { ++stops; });
  wait(5s);
  look();
  EXPECT_NE(lit, "");
  EXPECT_TRUE(application.stage.isInputBlocked());
  wait(5.2s);
  look();
  EXPECT_EQ(lit, "wg_slot4 ");
  EXPECT_EQ(stops, 0);
  wait(1.6s);
  look();
  EXPECT_EQ(lit, "");
  EXPECT_EQ(stops, 1);
  EXPECT_FALSE(application.stage.isInputBlocked());

  std::vector<LotterySlot> prizes(12, {"mud", 7});
  wheel.fillup(lobby.session.items, lobby.icons, 1, prizes, nullptr, {});
  EXPECT_FALSE(wheel.displayObject("wg_slot1.lbl_amount").visible);
}

}  // namespace
