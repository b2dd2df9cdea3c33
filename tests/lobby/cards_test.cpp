// Editing decks, and upgrading and fusing cards, with the player's controls.
#include "lobby/dialogs/dialog_card_info.h"
#include "lobby/dialogs/dialog_process.h"
#include "lobby/dialogs/dialog_recipe.h"
#include "lobby/screens/screen_card_upgrade.h"
#include "lobby/screens/screen_deck.h"
#include "lobby/screens/screen_fusing.h"
#include "lobby_fixture.h"

namespace lobby {

struct CardsTest : LobbyFixture {
  ~CardsTest() override {
    for (const std::string& line : HasFailure() ? devices.back()->log : std::vector<std::string>()) {
      std::puts(line.c_str());
    }
  }
  Device& logIn(const std::string& name) {
    Device& device = startAndLogIn(name);
    wait(2s);
    return device;
  }
  Device& logInRich() {
    newPlayersAre = "rich";
    hasDailyBonus = false;
    restartServerWith();
    return logIn("anna");
  }
  Screen_Deck& openDeck(Device& device, DeckCategory category) {
    device.client->navigator.showDeck(category, {});
    Screen_Deck& screen = device.client->screens.get<Screen_Deck>();
    EXPECT_TRUE(waitUntil([&] { return device.client->frame.screen() == &screen; }));
    return screen;
  }
  // Returns the player's record on the server.
  Record saved() { return recordOnServer(*devices.back())["user"]; }
};

TEST_F(CardsTest, ADeckLeftDuringAServerFailureIsSavedLater) {
  Device& anna = logInRich();
  Screen_Deck& screen = openDeck(anna, DeckCategory::UNIT);
  const std::string before = runtime::toText(saved()["deck1"]);
  tap(anna, dynamic_cast<gui::Symbol&>(*screen.first_unit_card_slot).button("btn_increase"));
  EXPECT_TRUE(anna.user().serializeDeckPresetsDelta().is_null()) << "the deck is full";
  const runtime::TextField& units = screen.textField("wg_title.lbl_deck_units");
  EXPECT_TRUE(waitUntil([&] { return units.style().color >> 16 > 0xF0; })) << "the number of cards flashes";
  anna.user().currentDeck().setCardsNumber("c_red_knight", 0);
  tap(anna, dynamic_cast<gui::Symbol&>(*screen.first_unit_card_slot).button("btn_increase"));
  const std::string changed = anna.user().currentDeck().serialize();
  EXPECT_NE(changed, before);
  EXPECT_EQ(saved()["deck1"], before) << "the deck is only saved when it is left";

  stopServer();
  tap(anna, screen.btn_back);
  Dialog_Process& notice = anna.client->dialogs.get<Dialog_Process>();
  ASSERT_TRUE(waitUntil([&] { return notice.stage() && notice.btn_close.visible; }))
      << "the player is notified";
  startServer();
  tap(anna, notice.btn_close);
  EXPECT_EQ(anna.client->frame.screen(), &screen);
  EXPECT_THAT(reportedEvents("anna"), testing::Contains("DeckSaved")) << "each attempt counts";
  EXPECT_FALSE(anna.user().serializeDeckPresetsDelta().is_null()) << "the changes aren't saved yet";
  for (int i = 0; i < 20 && saved()["deck1"] != changed; ++i) {
    tap(anna, notice.stage() ? static_cast<runtime::DisplayObject&>(notice.btn_close) : screen.btn_back);
    wait(2s);
  }
  EXPECT_EQ(saved()["deck1"], changed);
}

TEST_F(CardsTest, ADeckIsSavedBeforeAPhoneCanEndTheGame) {
  Device& anna = logInRich();
  openDeck(anna, DeckCategory::UNIT);
  User& user = anna.user();
  user.currentDeck().setCardsNumber("c_red_knight", 0);
  anna.application->stage.setActive(false);
  user.currentDeck().setCardsNumber("c_red_knight", 1);  // changed back before the server has answered
  EXPECT_TRUE(waitUntil([&] { return saved()["deck1"] != user.currentDeck().serialize(); }));
  wait(500ms);
  EXPECT_FALSE(user.serializeDeckPresetsDelta().is_null());
  anna.application->stage.setActive(true);
  anna.application->stage.setActive(false);
  EXPECT_TRUE(waitUntil([&] { return saved()["deck1"] == user.currentDeck().serialize(); }));
}

TEST_F(CardsTest, ATapShowsTheCardAndADragScrolls) {
  Device& anna = logInRich();
  Screen_Deck& screen = openDeck(anna, DeckCategory::UNIT);
  const runtime::Point place = screen.first_unit_card_slot->globalBounds().center();
  Dialog_CardInfo& dialog = anna.client->dialogs.get<Dialog_CardInfo>();
  tap(anna, place);
  ASSERT_TRUE(waitUntil([&] { return anna.client->frame.modalDialog() == &dialog; }));
  wait(1200ms);
  tap(anna, dialog.btn_close);
  wait(1200ms);
  ASSERT_EQ(anna.client->frame.modalDialog(), nullptr);

  runtime::Stage& stage = anna.application->stage;
  stage.press(place);
  runFrame(33ms);
  for (int i = 1; i <= 5; ++i) {
    stage.move({place.x, place.y - 20 * i});
    runFrame(33ms);
  }
  stage.release({place.x, place.y - 100});
  wait(2s);
  EXPECT_EQ(anna.client->frame.modalDialog(), nullptr);
  EXPECT_LT(screen.first_unit_card_slot->globalBounds().center().y, place.y - 50);
}

TEST_F(CardsTest, TheLastGoldenCardLeavesTheDeckWhileItsDialogStaysOpen) {
  Device& anna = logInRich();
  User& user = anna.user();
  user.currentDeck().setCardsNumber("sp_green_voodoo", 1);
  openDeck(anna, DeckCategory::SPECIAL);
  anna.client->navigator.showCardInfo(
      {.sku = anna.client->items.find("sp_green_voodoo"), .item = user.inventoryCard("sp_green_voodoo")});
  Dialog_CardInfo& dialog = anna.client->dialogs.get<Dialog_CardInfo>();
  ASSERT_TRUE(waitUntil([&] { return anna.client->frame.modalDialog() == &dialog; }));
  wait(1200ms);
  tap(anna, dialog.btn_dissipate_all);
  ASSERT_TRUE(waitUntil([&] { return !user.inventoryCard("sp_green_voodoo"); }));
  wait(1s);
  EXPECT_EQ(user.currentDeck().getCardsNumber("sp_green_voodoo"), 0u);
  EXPECT_FALSE(dialog.btn_dissipate.parent()->visible);
  EXPECT_TRUE(dialog.btn_obtain_info.visible);
}

TEST_F(CardsTest, AnUpgradeAttemptShowsTheServersResult) {
  Device& anna = logInRich();
  User& user = anna.user();
  anna.client->navigator.showCardInfo(
      {.sku = anna.client->items.find("c_red_musketer"), .item = user.inventoryCard("c_red_musketer")});
  Dialog_CardInfo& dialog = anna.client->dialogs.get<Dialog_CardInfo>();
  ASSERT_TRUE(waitUntil([&] { return anna.client->frame.modalDialog() == &dialog; }));
  wait(1200ms);
  tap(anna, dialog.btn_upgrade);
  Screen_CardUpgrade& forge = anna.client->screens.get<Screen_CardUpgrade>();
  ASSERT_TRUE(waitUntil([&] { return anna.client->frame.screen() == &forge; }));
  wait(1200ms);
  const runtime::TextField& chance = forge.textField("lbl_chance");
  const std::string alone = chance.text();
  tap(anna, forge.btn_catalyst_slot);
  EXPECT_NE(chance.text(), alone);
  tap(anna, forge.btn_catalyst_slot);
  EXPECT_EQ(chance.text(), alone) << "the catalyst was removed";
  const std::uint32_t coins = user.softCurrency(), attempts = user.stats.card_upgrade_attempts;
  tap(anna, forge.btn_upgrade);
  ASSERT_TRUE(waitUntil([&] { return user.stats.card_upgrade_attempts > attempts; }));
  EXPECT_LT(user.softCurrency(), coins);
  EXPECT_TRUE(anna.application->stage.isInputBlocked());
  wait(4s);
  EXPECT_FALSE(anna.application->stage.isInputBlocked());
  EXPECT_EQ(runtime::toUnsigned(saved()["inv_items"]["items"]["c_red_musketer"]["L"]),
            user.inventoryCard("c_red_musketer")->level);
}

// A player can own a card and still see its recipe, since such cards are also sold in the shop's packages,
// and the dungeon still offers their recipes.
TEST_F(CardsTest, ARecipeIsShownEvenIfTheCardIsOwned) {
  checksNextLogin = false;  // the server doesn't know of the card
  Client& client = *logInRich().client;
  const auto& card = *client.items.find<InventoryUnitCardSKU>("c_red_mekka");
  client.session->user.putInventoryUnitCard(card);
  client.navigator.showRecipe(card, {});
  wait(2s);
  EXPECT_EQ(client.frame.modalDialog(), &client.dialogs.get<Dialog_Recipe>());
}

TEST_F(CardsTest, AFusedCardIsPostedToANetworkThatAcceptsPictures) {
  newPlayersAre = "rich";
  hasDailyBonus = false;
  restartServerWith();
  Record answers = answersOfDevice("vkontakte");
  answers["VK_share"] = "";
  Device& anna = startAndLogIn("anna", "Android", answers);
  wait(2s);
  Record post;
  dynamic_cast<platform::LocalExtension&>(anna.client->extension()).onCall =
      [&](const std::string& name, const platform::LocalExtension::Arguments& arguments) {
        if (name == "VK_share") post = arguments;
      };

  // The recipe needs the golden card "clone". The player has a black one, which isn't used up.
  anna.client->navigator.showRecipe(*anna.client->items.find("c_blue_naga"), {});
  wait(1s);
  tap(anna, anna.client->dialogs.get<Dialog_Recipe>().btn_goto_fuse);
  wait(2s);
  tap(anna, anna.client->screens.get<Screen_Fusing>().btn_fuse);
  ASSERT_TRUE(waitUntil([&] { return !post.is_null(); }));
  EXPECT_EQ(post[0], "I've got a new card 'NAGA'.");
  EXPECT_EQ(post[1], "New card");
  const auto& picture = post[4][0].get_binary();
  EXPECT_EQ(picture.at(0), 0xFF) << "a JPEG";
  EXPECT_EQ(anna.client->frame.modalDialog(), &anna.client->dialogs.get<Dialog_CardInfo>());
}

}  // namespace lobby
