// Editing decks, and upgrading and fusing cards, with the player's controls.
#include "lobby/dialogs/dialog_card_info.h"
#include "lobby/dialogs/dialog_lfg_progress.h"
#include "lobby/dialogs/dialog_recipe.h"
#include "lobby/dialogs/dialog_rewards.h"
#include "lobby/dialogs/dialog_specials_recycle.h"
#include "lobby/screens/screen_card_upgrade.h"
#include "lobby/screens/screen_deck.h"
#include "lobby/screens/screen_fusing.h"
#include "lobby/screens/screen_library.h"
#include "lobby/screens/screen_shop.h"
#include "lobby/screens/screen_skill_unlock.h"
#include "lobby_fixture.h"
#include "view_words.h"

namespace lobby {

struct CardsTest : LobbyFixture {
  ~CardsTest() override {
    if (!HasFailure()) return;
    for (const std::string& line : devices.back()->log) std::puts(line.c_str());
  }
  Device& logIn(const std::string& name) {
    Device& device = startAndLogIn(name);
    wait(2s);
    return device;
  }
  // Logs in a player who owns many cards and has plenty of coins.
  Device& logInWithPlenty() {
    restartServerForPlayersLike("rich");
    return logIn("anna");
  }
  Screen_Deck& openDeck(Device& device, DeckCategory category) {
    device.client->navigator.showDeck(category, {});
    EXPECT_TRUE(waitForScreen<Screen_Deck>(device));
    return device.client->screens.get<Screen_Deck>();
  }
  // Opens the dialog of a card that the player owns.
  Dialog_CardInfo& openCard(Device& device, const std::string& id) {
    Client& client = *device.client;
    client.navigator.showCardInfo({.sku = client.items.find(id), .item = device.user().inventoryCard(id)});
    EXPECT_TRUE(waitForDialog<Dialog_CardInfo>(device));
    wait(1200ms);
    return client.dialogs.get<Dialog_CardInfo>();
  }
  // Returns the part of the dialog with the buttons that turn a golden card into scrolls.
  static const runtime::Container& buttonsForScrolls(const Dialog_CardInfo& dialog) {
    return *dialog.btn_dissipate.parent();
  }
  // Opens the place where the player's card can be upgraded: the forge for units, the arsenal for others.
  const Screen_CardUpgrade& openWorkshop(Device& device, const std::string& card) {
    tap(device, openCard(device, card).btn_upgrade);
    EXPECT_TRUE(waitForScreen<Screen_CardUpgrade>(device));
    wait(1200ms);
    return device.client->screens.get<Screen_CardUpgrade>();
  }
  // Opens the laboratory, where the player can make this card.
  const Screen_Fusing& openLaboratory(Device& device, const std::string& card) {
    device.client->navigator.showRecipe(*device.client->items.find(card), {});
    wait(1s);
    tap(device, device.client->dialogs.get<Dialog_Recipe>().btn_goto_fuse);
    EXPECT_TRUE(waitForScreen<Screen_Fusing>(device));
    wait(1s);
    return device.client->screens.get<Screen_Fusing>();
  }
  // Moves a finger from this point up by so many pixels.
  void dragUp(Device& device, runtime::Point start, double distance) {
    runtime::Stage& stage = device.application->stage;
    stage.press(start);
    runFrame(33ms);
    for (const double progress : {0.2, 0.4, 0.6, 0.8, 1.0}) {
      stage.move({start.x, start.y - progress * distance});
      runFrame(33ms);
    }
    stage.release({start.x, start.y - distance});
  }
  // Returns the button that puts another copy of the first unit into the deck.
  static const gui::Button& plusOfFirstUnit(const Screen_Deck& screen) {
    return dynamic_cast<gui::Symbol&>(*screen.first_unit_card_slot).button("btn_increase");
  }
  void addCopyOfFirstUnit(Device& device, const Screen_Deck& screen) { tap(device, plusOfFirstUnit(screen)); }
  // Returns the deck as the server has stored it, such as "c_red_knight:1;c_red_monk:3".
  std::string savedDeck() { return runtime::toText(savedPlayer(*devices.back())["user"]["deck1"]); }
  // Whether the client has no changes of decks that it still has to send to the server
  static bool hasSentAllChanges(const User& user) { return user.serializeDeckPresetsDelta().is_null(); }
};

// The player's deck already contains 20 units, and can't contain more.
TEST_F(CardsTest, AFullDeckAcceptsNoFurtherUnit) {
  Device& anna = logInWithPlenty();
  const std::string deckBefore = anna.user().currentDeck().serialize();
  Screen_Deck& screen = openDeck(anna, DeckCategory::UNIT);
  const runtime::TextField& numberOfUnits = screen.textField("wg_title.lbl_deck_units");
  EXPECT_EQ(numberOfUnits.text(), "20/20");

  addCopyOfFirstUnit(anna, screen);
  EXPECT_EQ(anna.user().currentDeck().serialize(), deckBefore);
  EXPECT_TRUE(hasSentAllChanges(anna.user())) << "there should be nothing to save";
  const auto isRed = [&] {
    const auto redPart = numberOfUnits.style().color >> 16;  // 0 to 0xFF
    return redPart > 0xF0;
  };
  EXPECT_TRUE(waitUntil(isRed)) << "the number of units, which is green, should flash red";
}

// The first unit of the list isn't in the player's first deck. The second deck has five copies of it, which
// is the limit.
TEST_F(CardsTest, ADeckTakesNoMoreCopiesThanTheCardsLimit) {
  Device& anna = logInWithPlenty();
  const Screen_Deck& screen = openDeck(anna, DeckCategory::UNIT);
  EXPECT_TRUE(plusOfFirstUnit(screen).visible);
  tap(anna, *screen.btn_presets[1]);
  EXPECT_FALSE(plusOfFirstUnit(screen).visible);
  tap(anna, screen.btn_back);  // saves the choice of the second deck
  wait(1s);
}

TEST_F(CardsTest, AnotherDeckOpensWithTheSameCategoryAndScrollPosition) {
  Device& anna = logInWithPlenty();
  Screen_Deck& screen = openDeck(anna, DeckCategory::SPELL);
  const auto topOfCards = [&] { return screen.first_row_header->getBounds(&screen).y; };
  const double unscrolled = topOfCards();
  constexpr double scrolled = 300;
  screen.scrollTo(scrolled);

  tap(anna, *screen.btn_presets[1]);
  EXPECT_EQ(anna.user().currentDeckIndex(), 1u);
  EXPECT_EQ(screen.activeCategory(), DeckCategory::SPELL);
  EXPECT_EQ(topOfCards(), unscrolled - scrolled);

  tap(anna, screen.btn_back);
  wait(2s);
  openDeck(anna, DeckCategory::SPELL);
  EXPECT_EQ(topOfCards(), unscrolled) << "the editor should open at the top";
}

// The server can't be reached when the player leaves the changed deck.
TEST_F(CardsTest, ADeckLeftDuringAServerFailureIsSavedLater) {
  Device& anna = logInWithPlenty();
  Screen_Deck& screen = openDeck(anna, DeckCategory::UNIT);
  const std::string deckBefore = savedDeck();
  anna.user().currentDeck().setCardsNumber("c_red_knight", 0);  // makes room for another unit
  addCopyOfFirstUnit(anna, screen);

  const std::string changedDeck = anna.user().currentDeck().serialize();
  EXPECT_NE(changedDeck, deckBefore);
  EXPECT_EQ(savedDeck(), deckBefore) << "the deck should only be saved when the player leaves it";

  stopServer();
  tap(anna, screen.btn_back);
  ASSERT_TRUE(waitUntil([&] { return failureNoticeIsShown(anna); }))
      << "the player should be told that saving has failed";
  startServer();
  closeFailureNotice(anna);
  EXPECT_EQ(anna.client->frame.screen(), &screen) << "the deck should stay open after the failure";
  EXPECT_THAT(reportedEvents("anna"), testing::Contains("DeckSaved"))
      << "analytics should count failed attempts, too";
  EXPECT_FALSE(hasSentAllChanges(anna.user())) << "the client should still have to send the changes";

  wait(10s);  // by then, the client has reconnected
  tap(anna, screen.btn_back);
  wait(2s);
  EXPECT_EQ(savedDeck(), changedDeck);
}

// When the player changes to another app, the phone may end the game at any time. So the deck is saved at
// once, although its screen is still open. Here, the player takes a knight out of the deck, and changes to
// another app. Then the player returns at once, and puts the knight back.
TEST_F(CardsTest, ADeckIsSavedBeforeAPhoneCanEndTheGame) {
  Device& anna = logInWithPlenty();
  openDeck(anna, DeckCategory::UNIT);
  DeckPreset& deck = anna.user().currentDeck();
  deck.setCardsNumber("c_red_knight", 0);
  const std::string deckWithoutKnight = deck.serialize();
  anna.goToBackground();

  anna.returnToForeground();  // before the server has answered
  deck.setCardsNumber("c_red_knight", 1);
  const std::string deckWithKnight = deck.serialize();
  EXPECT_TRUE(waitUntil([&] { return savedDeck() == deckWithoutKnight; }));
  wait(500ms);
  EXPECT_FALSE(hasSentAllChanges(anna.user())) << "the deck with the knight should still have to be saved";

  anna.goToBackground();
  EXPECT_TRUE(waitUntil([&] { return savedDeck() == deckWithKnight; }));
}

// The deck contains a golden card that the player no longer has. The game doesn't know that yet, but the
// server rejects the deck.
TEST_F(CardsTest, ARejectedDeckStaysOpenUntilItIsCorrected) {
  Device& anna = logInWithPlenty();
  const Screen_Deck& screen = openDeck(anna, DeckCategory::UNIT);
  DeckPreset& deck = anna.user().currentDeck();
  deck.setCardsNumber("c_red_knight", 0);  // a change that has to be saved
  editPlayerOnServer(anna.user().qvuid(),
                     [](server::Player& player) { itemsOf(player).erase("sp_green_voodoo"); });

  anna.goToBackground();  // saves the deck
  wait(1s);
  anna.returnToForeground();
  EXPECT_FALSE(hasSentAllChanges(anna.user())) << "the deck should still have to be saved";

  tap(anna, screen.btn_back);
  EXPECT_TRUE(waitForText(anna, "The server has refused this deck. Please change it or try again later."));
  wait(1s);
  tapCloseButtons(anna);
  EXPECT_EQ(anna.client->frame.screen(), &screen) << "the player should be able to correct the deck";

  deck.setCardsNumber("sp_green_voodoo", 0);
  tap(anna, screen.btn_back);
  EXPECT_TRUE(waitUntil([&] { return savedDeck() == deck.serialize(); }));
}

TEST_F(CardsTest, ATapOnACardShowsIt) {
  Device& anna = logInWithPlenty();
  const Screen_Deck& screen = openDeck(anna, DeckCategory::UNIT);
  tap(anna, *screen.first_unit_card_slot);
  ASSERT_TRUE(waitForDialog<Dialog_CardInfo>(anna));

  wait(1s);
  tap(anna, anna.client->dialogs.get<Dialog_CardInfo>().btn_close);
  EXPECT_TRUE(waitUntil([&] { return !anna.client->frame.modalDialog(); }));
}

TEST_F(CardsTest, ADragOnACardScrollsTheDeck) {
  Device& anna = logInWithPlenty();
  const Screen_Deck& screen = openDeck(anna, DeckCategory::UNIT);
  wait(1s);
  const runtime::Point card = screen.first_unit_card_slot->globalBounds().center();
  dragUp(anna, card, /*distance=*/100);
  wait(2s);
  EXPECT_EQ(anna.client->frame.modalDialog(), nullptr) << "a drag shouldn't show the card";
  const runtime::Point cardAfterDrag = screen.first_unit_card_slot->globalBounds().center();
  EXPECT_LT(cardAfterDrag.y, card.y - 100 / 2)
      << "the cards should follow the finger for at least half of its way";
}

// Beside the deck, there is a mark for each group of cards. A tap on it scrolls to the group.
TEST_F(CardsTest, TheMarkOfTheShownCardsIsHighlighted) {
  Device& anna = logInWithPlenty();
  const Screen_Deck& screen = openDeck(anna, DeckCategory::UNIT);
  wait(1s);
  const gui::PageNavigationWidget& marks = screen.child("wg_pages");
  EXPECT_EQ(marks.pageOnStage(), 0);

  tap(anna, marks.childAt(2));
  wait(1s);
  EXPECT_EQ(marks.pageOnStage(), 2);
}

// The player has three copies of a golden card, and one of them is in the deck. In the card's dialog, the
// player first turns one copy into scrolls, and then all others.
TEST_F(CardsTest, AGoldenCardTurnedIntoScrollsLeavesTheDeck) {
  Device& anna = logInWithPlenty();
  User& user = anna.user();
  user.currentDeck().setCardsNumber("sp_green_voodoo", 1);
  openDeck(anna, DeckCategory::SPECIAL);
  Dialog_CardInfo& dialog = openCard(anna, "sp_green_voodoo");

  tap(anna, dialog.btn_dissipate);
  ASSERT_TRUE(waitForDialog<Dialog_CollectedResources>(anna));
  ASSERT_TRUE(user.inventoryCard("sp_green_voodoo"));
  EXPECT_EQ(user.inventoryCard("sp_green_voodoo")->amount, 2);
  wait(1s);
  tap(anna, anna.client->dialogs.get<Dialog_CollectedResources>().btn_close);
  wait(1s);

  tap(anna, dialog.btn_dissipate_all);
  ASSERT_TRUE(waitUntil([&] { return !user.inventoryCard("sp_green_voodoo"); }));
  wait(1s);
  EXPECT_EQ(user.currentDeck().getCardsNumber("sp_green_voodoo"), 0u);
  EXPECT_FALSE(buttonsForScrolls(dialog).visible) << "no copy is left that could be turned into scrolls";
  EXPECT_TRUE(dialog.btn_obtain_info.visible) << "the dialog should now offer to explain how to get the card";

  closeDialogs(anna);
  anna.client->frame.leaveScreen();  // saves the deck; then the fixture compares it with a new login
  wait(1s);
}

// The player's deck contains no golden cards. Before a duel, the game therefore offers to add three of them.
// If the player could turn one of these into scrolls, the server would reject the deck.
TEST_F(CardsTest, GoldenCardsOfferedBeforeADuelCantBeTurnedIntoScrolls) {
  restartServerForPlayersLike("rich", [](Record& settings) {
    constexpr int deckWithoutGoldenCards = 1;  // counted from 0
    Record& player = settings["players"]["rich"]["user"];
    player["curr_deck_preset"] = deckWithoutGoldenCards;
    player["inv_items"]["items"]["sp_blue_clone"]["L"] = 0;  // golden; a black card never turns into scrolls
  });
  Device& anna = logIn("anna");
  anna.client->matchmaking.search();
  ASSERT_TRUE(waitForDialog<Dialog_SpecialsRecycle>(anna));
  wait(1s);

  const Dialog_SpecialsRecycle& offer = anna.client->dialogs.get<Dialog_SpecialsRecycle>();
  tap(anna, *offer.wg_slots[0]);
  ASSERT_TRUE(waitForDialog<Dialog_CardInfo>(anna));
  const Dialog_CardInfo& card = anna.client->dialogs.get<Dialog_CardInfo>();
  EXPECT_FALSE(buttonsForScrolls(card).visible);
  wait(1s);
  tap(anna, card.btn_close);
  wait(1s);

  tap(anna, offer.btn_no);
  EXPECT_TRUE(waitForDialog<Dialog_LFGProgress>(anna)) << "the search for an opponent should begin";
  EXPECT_EQ(anna.user().currentDeck().special_cards_num(), 0u) << "the player didn't want the cards";
}

// A catalyst adds 20% to the chance of success, and the obelisk of the player's clan another 6%.
TEST_F(CardsTest, ACatalystRaisesTheShownChanceOfAnUpgrade) {
  Device& anna = logInWithPlenty();
  const Screen_CardUpgrade& forge = openWorkshop(anna, "c_red_knight");
  const runtime::TextField& chance = forge.textField("lbl_chance");
  EXPECT_EQ(chance.text(), "34%");
  tap(anna, forge.btn_catalyst_slot);
  EXPECT_EQ(chance.text(), "60%");
  tap(anna, forge.btn_catalyst_slot);
  EXPECT_EQ(chance.text(), "34%") << "the second tap should remove the catalyst";
  EXPECT_FALSE(forge.displayObject("wg_downgrade").visible) << "VIP protects the card's level";
}

// The player tries three times to upgrade a card, the first time with a catalyst. In this test, that always
// succeeds. The other attempts have a chance of 1%. The first failure costs the level that the card has just
// gained, the second one costs none.
TEST_F(CardsTest, AnUpgradeAttemptShowsTheServersResult) {
  restartServerForPlayersLike("rich", [](Record& settings) {
    Record& config = settings["config"];
    config["FORMULA_UPGRADE_UNIT_PERC"] = {"1", "0"};  // the chance without a catalyst, at all levels
    config["CATALYST_EFFECT"] = 100;
    config["CARD_DOWNGRADE_CHANCES"] = {"0", "0", "0", "100"};    // by level
    settings["players"]["rich"]["session"].erase("vip_ends_ms");  // VIP would protect the card
  });
  Device& anna = logIn("anna");
  const User& user = anna.user();
  const std::string card = "c_yellow_lich";  // level 2
  const Screen_CardUpgrade& forge = openWorkshop(anna, card);
  const auto savedLevel = [&] { return runtime::toUnsigned(savedItem(anna, card)["L"]); };
  for (const bool usesCatalyst : {true, false, false}) {
    const std::uint32_t levelBefore = savedLevel();
    const std::uint32_t coins = anna.coins(), attempts = user.stats.card_upgrade_attempts;
    if (usesCatalyst) tap(anna, forge.btn_catalyst_slot);
    tap(anna, forge.btn_upgrade);
    ASSERT_TRUE(waitUntil([&] { return user.stats.card_upgrade_attempts > attempts; }));
    EXPECT_LT(anna.coins(), coins) << "each attempt should cost coins";
    EXPECT_TRUE(anna.application->stage.isInputBlocked()) << "taps should be ignored during the animation";
    anna.client->loop.clock.advance(-3600);  // a correction of the clock mustn't prolong the animation
    wait(2500ms);  // the result is shown after 2 s, and a failure that costs no level only for a second

    const std::uint32_t level = savedLevel();
    EXPECT_EQ(user.inventoryCard(card)->level(), level);
    EXPECT_EQ(forge.lbl_success.visible, level > levelBefore);
    EXPECT_EQ(forge.lbl_failure.visible, level <= levelBefore);
    if (level <= levelBefore) {
      EXPECT_EQ(forge.lbl_failure.text(), level < levelBefore ? "DOWNGRADE..." : "FAILURE...");
    }

    wait(1500ms);
    EXPECT_FALSE(anna.application->stage.isInputBlocked()) << "the animation should be over";
    EXPECT_FALSE(forge.displayObject("wg_gears_anim").visible) << "the gears should have stopped";
    tapCloseButtons(anna);
  }
}

// These videos bring catalysts and scrolls. Units need no scrolls for an upgrade.
TEST_F(CardsTest, WorkshopsOfferVideosForWhatAnUpgradeNeeds) {
  hasAdverts = true;
  restartServerForPlayersLike("rich", [](Record& settings) {
    Record& arsenal = settings["players"]["rich"]["user"]["inv_items"]["items"]["bld_arsenal"];
    arsenal["U"] = 0;  // no upgrade of the building is running
  });
  Device& anna = logIn("anna");
  const Screen_CardUpgrade& workshop = openWorkshop(anna, "c_red_knight");
  EXPECT_TRUE(workshop.btn_catalysts_rewads.visible);
  EXPECT_FALSE(workshop.btn_scrolls_rewads.visible);

  tap(anna, workshop.btn_back);
  wait(1s);
  openWorkshop(anna, "d_red_arrow");
  EXPECT_TRUE(workshop.btn_catalysts_rewads.visible);
  EXPECT_TRUE(workshop.btn_scrolls_rewads.visible);
}

TEST_F(CardsTest, PlayersWithoutCatalystsAreLedToTheShop) {
  restartServerForPlayersLike("rich",
                              [](Record& settings) { settings["players"]["rich"]["user"]["catalysts"] = 0; });
  Device& anna = logIn("anna");
  const Screen_CardUpgrade& forge = openWorkshop(anna, "c_red_knight");
  tap(anna, forge.btn_catalyst_slot);
  ASSERT_TRUE(waitForText(anna,
                          "Unfortunately, you don't have enough catalysts. "
                          "Do you want to buy some in the Magic Shop?"));
  wait(1s);
  tap(anna, "YES");
  ASSERT_TRUE(waitForScreen<Screen_Shop>(anna));
  EXPECT_EQ(anna.client->screens.get<Screen_Shop>().activeCategory(), ShopItemType::CATEGORY_CATALYSTS);
}

// The player has neither coins nor catalysts, and accepts the offer to get coins in the shop.
TEST_F(CardsTest, AnUpgradeThatHasWaitedForCoinsStartsUnlessCatalystsWereBoughtForIt) {
  restartServerForPlayersLike("rich", [](Record& settings) {
    Record& player = settings["players"]["rich"]["user"];
    for (const char* missing : {"free_soft_currency", "paid_soft_currency", "catalysts"}) player[missing] = 0;
  });
  const struct {
    const char* player;
    std::vector<ShopItemType> purchases;
    bool starts;
  } cases[] = {
      {"anna", {ShopItemType::CATEGORY_CHESTS}, /*starts=*/true},
      {"otto", {ShopItemType::CATEGORY_CHESTS, ShopItemType::CATEGORY_CATALYSTS}, /*starts=*/false},
  };
  for (const auto& [player, purchases, starts] : cases) {
    Device& device = logIn(player);
    const std::uint32_t attemptsBefore = device.user().stats.card_upgrade_attempts;
    tap(device, openWorkshop(device, "c_red_musketer").btn_upgrade);
    ASSERT_TRUE(waitForText(device, "FAILURE"));
    wait(1s);
    tap(device, "YES");
    ASSERT_TRUE(waitForScreen<Screen_Shop>(device));
    const Screen_Shop& shop = device.client->screens.get<Screen_Shop>();
    for (const ShopItemType category : purchases) {
      tap(device, *shop.buttons_by_category[static_cast<std::size_t>(category)]);
      tap(device, shop.button("wg_slot1.btn_buy"));
      wait(2s);
      tapCloseButtons(device);
    }

    tap(device, shop.btn_back);
    wait(5s);
    EXPECT_TRUE(screenIsShown<Screen_CardUpgrade>(device));
    EXPECT_EQ(device.user().stats.card_upgrade_attempts > attemptsBefore, starts);
    tapCloseButtons(device);
  }
}

// The player has two runes, and a higher limit for this card costs three. The library sells runes from level
// 3 on.
TEST_F(CardsTest, PlayersWithoutEnoughRunesAreLedToTheLibrary) {
  constexpr int level2 = 1, level3 = 2;  // counted from 0
  const auto restartServerWithLibrary = [&](int level) {
    restartServerForPlayersLike("rich", [&](Record& settings) {
      Record& player = settings["players"]["rich"]["user"];
      player["runes"] = 2;
      player["inv_items"]["items"]["bld_library"]["L"] = level;
    });
  };
  restartServerWithLibrary(level2);
  Device& otto = logIn("otto");
  tap(otto, openCard(otto, "c_red_monk").btn_increase_limit);
  EXPECT_TRUE(waitForText(
      otto, "You are 1 rune short. You need a working Library of level 3 to get them for scrolls."));
  closeGame(otto);

  restartServerWithLibrary(level3);
  Device& anna = logIn("anna");
  tap(anna, openCard(anna, "c_red_monk").btn_increase_limit);
  ASSERT_TRUE(waitForText(
      anna, "You are 1 rune short. You can get them for scrolls in the Library.\nDo you want to go there?"));
  wait(1s);
  tap(anna, "YES");
  EXPECT_TRUE(waitForScreen<Screen_Library>(anna));
}

// The player has three runes, and a higher limit for this card costs as many.
TEST_F(CardsTest, AHigherLimitCountsAsSoonAsItIsPaid) {
  Device& anna = logInWithPlenty();
  Dialog_CardInfo& monk = openCard(anna, "c_red_monk");
  const runtime::TextField& limit = monk.textField("lbl_limit");
  EXPECT_EQ(limit.text(), "LIMIT: 3");
  tap(anna, monk.btn_increase_limit);
  ASSERT_TRUE(waitUntil([&] { return anna.user().runes() == 0; }));
  EXPECT_EQ(limit.text(), "LIMIT: 4");
}

// After the lottery, the card that the player has won is shown without this button.
TEST_F(CardsTest, AHigherLimitBringsBackTheUpgradeButton) {
  Device& anna = logInWithPlenty();
  const InventoryCard& monk = *anna.user().inventoryCard("c_red_monk");
  const Dialog_CardInfo& dialog = anna.client->dialogs.get<Dialog_CardInfo>();
  anna.client->navigator.showCardInfo({.sku = &monk.sku(), .item = &monk, .disable_upgrade = true});
  wait(1s);
  EXPECT_FALSE(dialog.btn_upgrade.visible);
  tap(anna, dialog.btn_increase_limit);
  EXPECT_TRUE(waitUntil([&] { return dialog.btn_upgrade.visible; }));
}

// Without tomes, the skill of this card would cost 60 emeralds.
TEST_F(CardsTest, EachTomeMakesASkillCheaper) {
  Device& anna = logInWithPlenty();
  tap(anna, openCard(anna, "c_blue_wizard").btn_unlock_skill);
  ASSERT_TRUE(waitForScreen<Screen_SkillUnlock>(anna));
  const Screen_SkillUnlock& screen = anna.client->screens.get<Screen_SkillUnlock>();
  wait(1200ms);
  tap(anna, screen.btn_tome_slot);
  EXPECT_EQ(screen.textField("btn_unlock.lbl_price_value").text(), "45");

  const std::uint32_t emeralds = anna.emeralds(), tomes = anna.user().tomes();
  tap(anna, screen.btn_unlock);
  ASSERT_TRUE(waitUntil([&] { return anna.emeralds() < emeralds; }));
  EXPECT_EQ(anna.emeralds(), emeralds - 45);
  EXPECT_EQ(anna.user().tomes(), tomes - 1);
}

// The player is in the lowest league. These cards are of the highest one.
TEST_F(CardsTest, FusedCardsOfAHigherLeagueSayThatTheyBecomeAvailableThere) {
  restartServerForPlayersLike("rich",
                              [](Record& settings) { settings["players"]["rich"]["user"]["league"] = 0; });
  Device& anna = logIn("anna");
  const std::string aboutLeague = "This card will become available when you reach its league.";
  const struct {
    const char* card;
    std::string text;
  } cases[] = {
      {/*owned*/ "c_red_phoenix", aboutLeague},
      {/*its recipe was found in the dungeon*/ "c_blue_angel", aboutLeague},
      {/*missing*/ "c_red_mekka",
       "A first-order Fusion Card can be obtained from a recipe, with an Alchemist of the right level. " +
           aboutLeague}};
  for (const auto& [card, text] : cases) {
    anna.client->navigator.showCardInfo({.sku = anna.client->items.find(card)});  // as the deck does
    wait(1s);
    tap(anna, anna.client->dialogs.get<Dialog_CardInfo>().btn_obtain_info);
    EXPECT_TRUE(waitForText(anna, text)) << card;
    wait(1s);
    tapCloseButtons(anna);
  }
}

// A player can own a card and still see its recipe, since such cards are also sold in the shop's packages,
// and the dungeon still offers their recipes.
TEST_F(CardsTest, ARecipeIsShownEvenIfTheCardIsOwned) {
  checksNextLogin = false;  // the server doesn't know of the card
  Client& client = *logInWithPlenty().client;
  const auto& card = *client.items.find<InventoryUnitCardSKU>("c_red_mekka");
  client.session->user.putInventoryUnitCard(card);

  client.navigator.showRecipe(card, {});
  wait(2s);
  EXPECT_EQ(client.frame.modalDialog(), &client.dialogs.get<Dialog_Recipe>());
}

// The player fuses cards into a new one, called Mech, on a phone that is connected to a social network.
TEST_F(CardsTest, AFusedCardIsPostedToANetworkThatAcceptsPictures) {
  restartServerForPlayersLike("rich");
  Record answersOfNetwork = answersOfDevice("vkontakte");
  answersOfNetwork["VK_share"] = "";  // accepts posts; without this entry, they would fail
  Device& anna = startAndLogIn("anna", "Android", answersOfNetwork);
  wait(2s);
  // A text, the picture's title, its address on the web, an unused value, and the pictures from the game
  Record post;
  auto& phone = dynamic_cast<platform::LocalExtension&>(anna.client->extension());
  phone.onCall = [&](const std::string& name, const platform::LocalExtension::Arguments& arguments) {
    if (name == "VK_share") post = arguments;
  };

  const Screen_Fusing& laboratory = openLaboratory(anna, "c_red_mekka");
  EXPECT_THAT(describe(laboratory), testing::HasSubstr("<sp_red_banish 5>"));
  tap(anna, laboratory.btn_fuse);
  ASSERT_TRUE(waitUntil([&] { return !post.is_null(); }));
  EXPECT_FALSE(anna.user().inventoryCard("sp_red_banish")) << "the fusion should use up all five copies";

  const Record &text = post[0], &pictureTitle = post[1], &pictures = post[4];
  EXPECT_EQ(text, "I've got a new card 'MECH'.");
  EXPECT_EQ(pictureTitle, "New card");
  const auto& picture = pictures[0].get_binary();
  EXPECT_EQ(picture.at(0), 0xFF) << "the picture should be a JPEG file, which begins with this byte";
  EXPECT_EQ(anna.client->frame.modalDialog(), &anna.client->dialogs.get<Dialog_CardInfo>())
      << "the new card should be shown";
}

// The player owns the recipe's golden card in black.
TEST_F(CardsTest, TheLaboratoryDoesntSayThatABlackCardWillBeUsedUp) {
  Device& anna = logInWithPlenty();
  const Screen_Fusing& laboratory = openLaboratory(anna, "c_blue_naga");
  EXPECT_THAT(describe(laboratory), testing::Not(testing::HasSubstr("WILL BE USED UP")));
}

}  // namespace lobby
