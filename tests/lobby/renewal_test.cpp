// The answer to a request gets lost, and the player continues. Views must then show what the server has
// stored, and prices must be those that were shown.
#include "core/formats.h"
#include "lobby/battles/battle_host.h"
#include "lobby/battles/local_battles.h"
#include "lobby/cards/card_upgrade.h"
#include "lobby/cards/fusing.h"
#include "lobby/cards/skill_unlock.h"
#include "lobby/dialogs/dialog_building.h"
#include "lobby/dialogs/dialog_mail.h"
#include "lobby/dialogs/dialog_msg_box.h"
#include "lobby/dialogs/dialog_practice_victory.h"
#include "lobby/dialogs/dialog_starterpack.h"
#include "lobby/events/daily_bonus.h"
#include "lobby/rules/resources.h"
#include "lobby/screens/screen_card_upgrade.h"
#include "lobby/screens/screen_clanhall.h"
#include "lobby/screens/screen_clanshop.h"
#include "lobby/screens/screen_lobby.h"
#include "lobby/screens/screen_mine.h"
#include "lobby/screens/screen_trophies.h"
#include "server/mail.h"
#include "server/operations.h"
#include "server/store.h"
#include "tests/lobby/views_fixture.h"

namespace lobby {
namespace {

using runtime::toUnsigned;

struct RenewalTest : ViewsFixture {};

// Something that the player can buy, collect or accept
struct Offer {
  const char* name;
  void (*openView)(Client&);
  const char* button;             // takes the offer; "" if opening the view does
  bool closesView = false;        // whether the home screen is shown once the offer is taken
  const char* confirmation = "";  // the button that confirms it, if any
  bool isTakenByOpeningItsView() const { return *button == '\0'; }
  bool needsConfirmation() const { return *confirmation != '\0'; }
  friend void PrintTo(const Offer& offer, std::ostream* stream) { *stream << offer.name; }
};
const Offer offers[] = {
    {"a place for chests", [](Client& client) { client.navigator.showTrophies({}); }, "btn_purchase"},
    {"opening a chest", [](Client& client) { client.navigator.showTrophies({}); }, "btn_collect"},
    {"collecting from a mine", [](Client& client) { client.navigator.showMine(BuildingType::GOLDMINE); },
     "btn_collect"},
    {"a building", [](Client& client) { client.navigator.showBuilding(BuildingType::WAREHOUSE, {}); },
     "btn_upgrade", /*closesView=*/true},
    {"the forge", [](Client& client) { showCardUpgrade(client, "c_red_musketer", {}); }, "btn_upgrade"},
    {"the library", [](Client& client) { client.navigator.showLibrary(); }, "btn_buy"},
    {"packages", [](Client& client) { client.navigator.showShop(ShopItemType::CATEGORY_PACKS, {}); },
     "btn_buy"},
    {"boosters", [](Client& client) { client.navigator.showShop(ShopItemType::CATEGORY_BOOSTERS, {}); },
     "btn_buy"},
    {"ranks",
     [](Client& client) { client.navigator.showClanShop(ClanShopItemType::CATEGORY_MILITARYRANK, {}); },
     "btn_buy"},
    {"heroes",
     [](Client& client) { client.navigator.showClanShop(ClanShopItemType::CATEGORY_DUNGEONHERO, {}); },
     "btn_buy"},
    {"the treasury", [](Client& client) { client.navigator.showClanTreasury({}); }, "btn_collect"},
    {"a donation", [](Client& client) { client.navigator.showClanTreasury({}); }, "btn_purchase"},
    {"the portal", [](Client& client) { client.navigator.showPortal(); }, "btn_speedup"},
    {"the lottery", [](Client& client) { client.navigator.showLottery(); }, "btn_spin"},
    {"achievements", [](Client& client) { client.navigator.showAchievements(client.session->user); },
     "btn_collect"},
    {"the egg", [](Client& client) { client.navigator.showBank({}, {}); }, "wg_dragonegg"},
    {"a skill", [](Client& client) { showUnitSkillUpgrade(client, "c_red_musketer", {}); }, "btn_unlock",
     /*closesView=*/true},
    {"a card",
     [](Client& client) {
       const InventoryCard* card = client.session->user.inventoryCard("c_red_musketer");
       client.navigator.showCardInfo({.sku = &card->sku(), .item = card});
     },
     "btn_increase_limit"},
    {"keys", [](Client& client) { client.navigator.showTrophies({}); }, "btn_speedup", /*closesView=*/false,
     "btn_yes"},
    {"the altar",
     [](Client& client) {
       const InventoryCard* card = client.session->user.inventoryCard("c_red_musketer");
       client.navigator.showClanAltar(dynamic_cast<const InventoryUnitCard&>(*card), {});
     },
     "btn_sacrifice", /*closesView=*/false, "btn_yes"},
    {"fusing",
     [](Client& client) {
       const auto& card = *client.items.find<InventoryUnitCardSKU>("c_red_mekka");
       showFusing(client, card, *fuseRecipe(client.session->user, client.session->server_vars, card), {});
     },
     "btn_fuse"},
    {"the dungeon", [](Client& client) { client.navigator.showGameModeSelection(); }, "btn_dungeon"},
    {"a faster upgrade", [](Client&) {}, "btn_speedup", /*closesView=*/true},
    {"the friends' quest", [](Client& client) { client.navigator.showReferralProgram(); }, "btn_take",
     /*closesView=*/true},
    {"raids", [](Client& client) { client.navigator.searchRaid(); }, "btn_select"},
    {"the arena", [](Client& client) { client.navigator.showArena(); }, "btn_makebet"},
    {"the warlock", [](Client& client) { client.navigator.showWarlock(); }, "btn_gamble"},
    {"mail", [](Client& client) { client.navigator.showMailbox(); }, "btn_read", /*closesView=*/false,
     "btn_accept"},
    {"a quest", [](Client& client) { client.navigator.showQuestTracker("daily_duel_victories"); }, "",
     /*closesView=*/true},
    {"the secret chest", [](Client& client) { client.navigator.showSecretChest(); }, "btn_open"},
    {"the daily bonus", [](Client& client) { showDailyBonus(client, client.completion([] {})); }, "btn_take",
     /*closesView=*/true},
};

// Tests each offer of the list above.
struct OffersTest : RenewalTest, testing::WithParamInterface<Offer> {
  // Opens the view that contains the offer, without taking it.
  void openView() {
    if (!GetParam().isTakenByOpeningItsView()) GetParam().openView(*client);
    wait(2s);
  }
  bool offerIsAvailable() const { return findControl(topView(), GetParam().button) != nullptr; }
  void takeOffer() {
    const Offer& offer = GetParam();
    if (offer.isTakenByOpeningItsView()) {
      offer.openView(*client);
    } else {
      tap(offer.button);
    }
    if (offer.needsConfirmation()) {
      wait(1s);
      tap(offer.confirmation);
    }
  }
  // The answer comes too late for the client, which then renews the player's data to learn the result.
  void takeOfferAndLoseAnswer() {
    actAndLoseAnswer([&] { takeOffer(); });
    syncWithServer();
    const bool noticeIsShown = &topView() == &client->dialogs.get<Dialog_NoticeMsgBox>();
    if (noticeIsShown) {
      tap("btn_close");
      wait(1s);
    }
    // Deleted mail is shown greyed out until the list is opened again.
    const bool mailIsShown = &topView() == &client->dialogs.get<Dialog_Mailbox>();
    if (mailIsShown) {
      tap("btn_close");
      wait(1s);
      openView();
    }
    EXPECT_EQ(homeIsShown(), GetParam().closesView);
  }
  void buyBoosterAndLoseAnswer() {
    actAndLoseAnswer([&] { buyBooster(); });
  }
  // Returns the paid amount of each resource. Resources that the offer doesn't cost are left out.
  std::map<std::string, std::uint32_t> takeOfferAndReturnPrice() {
    const auto balancesBefore = balancesOnServer();
    takeOffer();
    wait(3s);
    std::map<std::string, std::uint32_t> price;
    for (const auto& [resource, balance] : balancesOnServer()) {
      const std::uint32_t balanceBefore = balancesBefore.at(resource);
      if (balance < balanceBefore) price[resource] = balanceBefore - balance;
    }
    return price;
  }

  // Returns the numbers of the player's last requests that the server has carried out.
  std::set<std::string> finishedRequests() const {
    const Record answers = savedPlayer()["answers"];
    std::set<std::string> numbers;
    for (const Record& answer : answers) {  // each is a list that begins with the number of its request
      numbers.insert(answer[0]);
    }
    return numbers;
  }
  // Calls `act`, which sends a request. Returns whether the server carries it out within 30 s.
  bool serverCarriesOut(const std::function<void()>& act) {
    const std::set<std::string> earlierRequests = finishedRequests();
    act();
    return waitUntil([&] {
      return !std::ranges::includes(earlierRequests, finishedRequests());  // there is a new one
    });
  }
};

// The answer gets lost when the player takes the offer. After that, the view must show what the server has
// stored, as after a new login.
TEST_P(OffersTest, ViewsAfterALostAnswerMatchANewLogin) {
  logInWithPlenty("vera");
  openView();
  takeOfferAndLoseAnswer();
  const std::string shownText = textOf(topView());

  closeGame();
  logIn("vera");
  if (!GetParam().closesView) openView();
  EXPECT_EQ(shownText, textOf(topView()));
}

// The answer gets lost when the player takes the offer. Some offers can then be taken again, perhaps at
// another price.
TEST_P(OffersTest, PriceShownAfterALostAnswerIsPaid) {
  logInWithPlenty("rosa");
  openView();
  takeOfferAndLoseAnswer();
  if (!offerIsAvailable()) return;

  const std::string shownText = textOf(topView());
  for (const auto& [resource, amount] : takeOfferAndReturnPrice()) {
    const std::string price = core::FormatPrice(amount);
    EXPECT_THAT(shownText, testing::HasSubstr(price)) << "the view should show the price in " << resource;
  }
}

// The answer to the purchase of a booster gets lost. The next tap takes the offer, although it first has to
// wait until the player's data are renewed.
TEST_P(OffersTest, FirstTapAfterALostAnswerIsCarriedOut) {
  logInWithPlenty("rosa");
  openView();
  ASSERT_TRUE(serverCarriesOut([&] { buyBoosterAndLoseAnswer(); }));
  EXPECT_TRUE(serverCarriesOut([&] { takeOffer(); })) << "the first tap should take the offer";
  wait(3s);  // before the fixture compares the player's data with those of a new login
}

INSTANTIATE_TEST_SUITE_P(Renewal, OffersTest, testing::ValuesIn(offers), [](const auto& offer) {
  std::string name = offer.param.name;
  std::ranges::replace_if(
      name, [](char letter) { return !std::isalpha(letter); }, '_');
  return name;
});

// In the forge, players pay for attempts to raise a card by one level.
struct ForgeTest : RenewalTest {
  const std::string card = "c_red_musketer";
  Screen_CardUpgrade& forge = client->screens.get<Screen_CardUpgrade>();

  ForgeTest() {
    showCardUpgrade(*client, card, {});
    wait(1s);
  }
  std::string shownPrice() const { return forge.textField("btn_upgrade.lbl_price_value").text(); }
  Record levelOnServer() const { return savedItem(card)["L"]; }
  // Upgrades the card, but the answer gets lost, so that the forge still shows the old level and price.
  void upgradeCardAndLoseAnswer() {
    // An attempt may fail, so this is repeated until one succeeds. The client learns of each failure.
    const Record oldLevel = levelOnServer();
    for (int attempt = 0; attempt < 30 && levelOnServer() == oldLevel; ++attempt) {
      actAndLoseAnswer([&] { tap("btn_upgrade"); });
      wait(500ms);
      const bool hasFailed = levelOnServer() == oldLevel;
      if (hasFailed) syncWithServer();
    }
    ASSERT_NE(levelOnServer(), oldLevel) << "one of the attempts should succeed";
  }
};

// The forge shows an old price, because it doesn't know yet that the card was upgraded by a request whose
// answer was lost. The next upgrade first waits for the player's data, which contain the new level and thus
// another price.
TEST_F(ForgeTest, WaitingUpgradeIsRejectedIfARenewalChangesItsPrice) {
  upgradeCardAndLoseAnswer();
  const std::string oldPrice = shownPrice();
  const std::uint32_t coins = coinsOnServer();

  tap("btn_catalyst_slot");  // puts a catalyst into the slot, which raises the chance
  tap("btn_upgrade");
  wait(3s);
  EXPECT_EQ(coinsOnServer(), coins) << "the player hadn't seen the new price before the tap";
  EXPECT_TRUE(forge.btn_upgrade.visible) << "the player should be able to tap the button again";
  EXPECT_TRUE(forge.displayObject("btn_catalyst_slot.wg_catalyst_icon").visible)
      << "the catalyst should stay in its slot";

  const std::string newPrice = shownPrice();
  EXPECT_NE(newPrice, oldPrice);
  tap("btn_upgrade");
  ASSERT_TRUE(waitUntil([&] { return coinsOnServer() < coins; }));
  const std::uint32_t paid = coins - coinsOnServer();
  EXPECT_EQ(core::FormatPrice(paid), newPrice);
}

// The player upgrades the warehouse while the server can't be reached, so the client sends the request again
// later. If the price has changed by then, the server rejects it.
TEST_F(RenewalTest, RepeatedUpgradeIsOnlyAcceptedAtTheShownPrice) {
  const auto openWarehouse = [&] {
    client->navigator.showBuilding(BuildingType::WAREHOUSE, {});
    wait(1s);
  };
  const auto shownPrice = [&] { return client->dialogs.get<Dialog_BuildingInfo>().upgradePrice().value(); };
  const auto tapUpgradeWithoutServer = [&] {
    stopServer();
    tap("btn_upgrade");
    wait(500ms);
  };
  const auto upgradeOnOtherDevice = [&] {
    editPlayerOnServer([](server::Player& player) {
      itemsOf(player)[BuildingType::WAREHOUSE]["L"] = 3;  // the level, which was 2
    });
  };
  const auto waitForRepeatedRequest = [&] { wait(5s); };

  // Before the client repeats the request, the player upgrades the warehouse on another device. The next
  // level costs more.
  openWarehouse();
  const std::uint32_t oldPrice = shownPrice();
  std::uint32_t coins = coinsOnServer();
  tapUpgradeWithoutServer();
  startServer();
  upgradeOnOtherDevice();
  waitForRepeatedRequest();
  const std::uint32_t paidAfterChange = coins - coinsOnServer();
  EXPECT_EQ(paidAfterChange, 0u) << "the upgrade should be rejected";

  // Now the price stays the same.
  openWarehouse();
  const std::uint32_t newPrice = shownPrice();
  EXPECT_GT(newPrice, oldPrice) << "the dialog should show the price of the next level";
  coins = coinsOnServer();
  tapUpgradeWithoutServer();
  startServer();
  waitForRepeatedRequest();
  const std::uint32_t paidWithoutChange = coins - coinsOnServer();
  EXPECT_EQ(paidWithoutChange, newPrice) << "the upgrade should be accepted";
}

// The player buys a rank in the clan's shop, but is expelled before the server handles the request.
TEST_F(RenewalTest, ClanShopClosesWhenThePlayerIsExpelled) {
  client->navigator.showClanShop(ClanShopItemType::CATEGORY_MILITARYRANK, {});
  wait(1s);
  ASSERT_EQ(&topView(), &client->screens.get<Screen_Clanshop>());

  pauseServer();
  tap("btn_buy");
  closeFailureNotice();
  const std::string player = user().qvuid();
  editPlayerOnServer(player, [&](server::Player& expelled) {
    expelled.clan()->remove(player);
    expelled.user().erase("clan_tag");
  });
  resumeServer();
  syncWithServer();
  EXPECT_TRUE(homeIsShown()) << "the clan's shop should close";
  EXPECT_THAT(device->log, testing::IsEmpty()) << "the client shouldn't log anything";
}

// Ruth offers a duel in the arena, where Vera sees it.
TEST_F(RenewalTest, SessionRenewalKeepsTheOffersInTheArena) {
  client->navigator.showArena();
  wait(1s);
  tap("btn_makebet");
  wait(1s);

  logIn("vera");
  client->navigator.showArena();
  wait(1s);
  const std::string shownOffers = textOf(topView());
  EXPECT_THAT(shownOffers, testing::HasSubstr("btn_accept")) << "Vera should be able to accept Ruth's offer";

  client->requests.renewSession();
  ASSERT_TRUE(waitForSync(*device));
  wait(1s);
  EXPECT_EQ(textOf(topView()), shownOffers);
}

// The player leads a clan whose altar has level 1, and upgrades it. The answer gets lost, so the player taps
// the button again. This still means the same upgrade.
TEST_F(RenewalTest, RepeatedUpgradeOfAClanBuildingIsDoneOnce) {
  const std::string player = user().qvuid();
  editPlayerOnServer(player, [&](server::Player& leader) {
    leader.clan()->setLeader(player);
    leader.clan()->build(ClanBuildingType::ALTAR, 0);  // levels are saved from 0, but shown from 1
  });
  client->navigator.showClanHall();
  wait(2s);
  const auto openAltar = [&] {
    for (const Screen_Clanhall::Site& site : client->screens.get<Screen_Clanhall>().sites) {
      if (site.id == ClanBuildingType::ALTAR) tap(*device, site.cell);
    }
    wait(2s);
  };

  openAltar();
  actAndLoseAnswer([&] {
    tap("btn_upgrade");
    wait(500ms);
  });
  openAltar();
  tap("btn_upgrade");
  wait(2s);
  EXPECT_TRUE(textIsShown(*device, "You've successfully upgraded 'Altar' to level 2."))
      << "two upgrades would lead to level 3";
}

struct MailboxTest : RenewalTest {
  static constexpr std::uint32_t gift = 50;  // emeralds, in the player's first message

  void openMailbox() {
    client->navigator.showMailbox();
    wait(1s);
  }
  void openFirstMessage() {
    tap("btn_read");
    wait(1s);
  }
  // Accepts the gift of the open message. The client only learns of it when the session is renewed.
  void acceptGiftAndLoseAnswer() {
    actAndLoseAnswer([&] { tap("btn_accept"); });
    client->requests.cancelUnanswered();
  }
  // Whether the lobby's mail button has an exclamation mark
  bool newMailIsAnnounced() const { return client->session->mailbox.has_unfetched_mail; }
  std::string subjectOfFirstMessage() const { return textOfFirstRow("lbl_subject"); }
  // Ends with its unit: "S" for seconds, or "M" for minutes
  std::string ageOfFirstMessage() const { return textOfFirstRow("lbl_date"); }
  // Sends the player a message with the subject "Attention, please!".
  void sendMessage() {
    server->game().runTransaction([&] {
      server::writeMail(server->game(), user().qvuid(), {.kind = "BROADCAST", .attachment = {{"text", "!"}}});
    });
  }
  // Fetches the player's data again, as the client does after lost answers.
  void renewSession() {
    bool isRenewed = false;
    const runtime::Listener listener = client->session_renewed.add([&] { isRenewed = true; });
    client->requests.renewSession();
    ASSERT_TRUE(waitUntil([&] { return isRenewed; }));
    wait(1s);
  }

 private:
  std::string textOfFirstRow(const std::string& field) const {
    return client->dialogs.get<Dialog_Mailbox>().textField("wg_entry1." + field).text();
  }
};

// The player reads a message with a gift when another message arrives.
TEST_F(MailboxTest, OpenMailStaysOpenUnlessItIsDeleted) {
  openMailbox();
  openFirstMessage();
  sendMessage();
  renewSession();
  EXPECT_EQ(&topView(), &client->dialogs.get<Dialog_EMail>()) << "the open message should stay open";

  const std::uint32_t emeralds = user().hardCurrency();
  acceptGiftAndLoseAnswer();  // the server deletes the message
  renewSession();
  EXPECT_EQ(user().hardCurrency(), emeralds + gift);
  EXPECT_EQ(&topView(), &client->dialogs.get<Dialog_Mailbox>()) << "the deleted message should close";
}

// While the list of messages is open, no row appears or disappears.
TEST_F(MailboxTest, NewMailIsListedWhenTheMailboxIsOpenedAgain) {
  openMailbox();
  openFirstMessage();
  sendMessage();
  acceptGiftAndLoseAnswer();  // the server deletes the message
  renewSession();
  EXPECT_EQ(subjectOfFirstMessage(), "[Accepted]") << "the deleted message should keep its row";
  EXPECT_TRUE(newMailIsAnnounced()) << "the new message isn't in the list yet";

  tap("btn_close");
  openMailbox();
  EXPECT_FALSE(newMailIsAnnounced()) << "the new message is in the list now";
  EXPECT_EQ(subjectOfFirstMessage(), "Attention, please!") << "the new message should be the first";
}

TEST_F(MailboxTest, SessionRenewalUpdatesTheAgesOfMessages) {
  sendMessage();
  openMailbox();
  EXPECT_THAT(ageOfFirstMessage(), testing::EndsWith("S")) << "its age should be shown in seconds";

  wait(70s, /*frame=*/1s);
  renewSession();
  EXPECT_THAT(ageOfFirstMessage(), testing::EndsWith("M")) << "its age should be shown in minutes";
}

// New players can earn this reward at once. The renewed data mustn't make it available only from the server's
// current time on: a client whose clock is behind would then have to wait.
TEST_F(RenewalTest, SessionRenewalKeepsTheRewardForTheFirstVictory) {
  newPlayersAre = "new";  // these haven't won yet
  restartServer();
  closeGame();
  logIn("nora");
  client->loop.clock.advance(/*seconds=*/-0.9);  // now it is behind the server's clock

  // The reward has to be available as soon as the data are renewed.
  bool isRenewed = false;
  const runtime::Listener listener = client->session_renewed.add([&] {
    isRenewed = true;
    EXPECT_TRUE(user().firstDuelVictoryRewardAvailable()) << "the player hasn't won a duel yet";
  });
  client->requests.renewSession();
  EXPECT_TRUE(waitUntil([&] { return isRenewed; }));
}

// The player wins three practice battles while the server is unavailable. When it is back, each victory is
// paid, and one dialog shows the sum.
TEST_F(RenewalTest, VictoriesDuringAServerFailureAreRewardedTogether) {
  constexpr int victories = 3;
  const std::uint32_t coins = user().softCurrency();
  const std::uint32_t coinsForVictory =
      user().withBonuses(ResourceType::COINS, rules->number("rules.practice.coins"));

  const auto winPracticeBattle = [&] {
    wait(20s);  // Battles take this long. This one isn't played, but won at once.
    client->local_battles.launchPractice();
    wait(100ms);
    client->battles.end({.victory = true, .has_loaded = true});
  };

  stopServer();
  for (int i = 0; i < victories; ++i) {
    winPracticeBattle();
    closeFailureNotice();
    wait(1s);
  }

  startServer();
  const Dialog_PracticeVictory& dialog = client->dialogs.get<Dialog_PracticeVictory>();
  ASSERT_TRUE(waitUntil([&] { return dialog.stage() != nullptr; }));
  wait(2s);
  EXPECT_EQ(dialog.textField("lbl_coins").text(), std::to_string(victories * coinsForVictory));
  EXPECT_EQ(user().softCurrency(), coins + victories * coinsForVictory);

  tap("btn_close");
  wait(1s);
  EXPECT_FALSE(client->frame.modalDialog()) << "no victory should be shown twice";
}

enum class Lost { request, answer };

// Plays lessons while requests to the server get lost, or the answers to them, depending on the parameter
struct LessonsTest : RenewalTest, testing::WithParamInterface<Lost> {
  // Steps that send a request, counted from 1
  struct GoldMineLesson {
    static constexpr unsigned buildMine = 2, emptyMine = 5;
  };
  struct LongLesson {
    static constexpr unsigned buyBooster = 11, saveDeck = 15, buildForge = 20, upgradeUnit = 27,
                              buildLaboratory = 36, fuseUnit = 41;
  };
  bool playerGoesHome = false;           // when a request or an answer is lost
  bool connectionBreaksAtStart = false;  // of the lesson

  // Taps the control at which the lesson points, or its tip if it points at none. Wins battles at once.
  void doNextStep() {
    if (client->battles.running()) {
      wait(20s);
      client->battles.end({.victory = true, .has_loaded = true});
    } else if (client->tutorial.stepRuns()) {
      const auto spot = client->tutorial.spot();
      const runtime::Point upperTip{640, 100}, lowerTip{640, 650};
      const runtime::Point tip = client->tutorial.speaksAbove() ? upperTip : lowerTip;
      tap(*device, spot ? spot->center() : tip);
    }
    wait(1s);
  }
  // Loses the request of the next step, or the answer to it. If possible, taps once more before the server
  // answers again.
  void doNextStepAndLoseMessage() {
    const auto spot = client->tutorial.spot();
    if (GetParam() == Lost::answer) pauseServer();
    if (GetParam() == Lost::request) stopServer();
    doNextStep();
    closeFailureNotice();
    wait(1s);
    if (playerGoesHome) goHome();
    if (spot && !homeIsShown()) tap(*device, spot->center());
    resumeServer();
    if (!server) startServer();
    wait(5s);
    if (failureNoticeIsShown()) tap(*device, "GOT IT");
  }
  void goHome() {
    while (!homeIsShown() && !HasFailure()) {
      tap("btn_back");
      wait(1s);
    }
  }
  void loseConnection() {
    stopServer();
    wait(1s);
    startServer();
    wait(6s);
  }
  // A new player plays a lesson to its end. At the given steps, the request gets lost, or the answer to it.
  // The player repeats a step whose request was lost, so this can happen several times. An answer only gets
  // lost once, since the server has carried out the step.
  void playLesson(const std::string& lesson, const std::set<unsigned>& stepsWithLoss = {},
                  int lossesPerRequest = 1) {
    closeGame();
    newPlayersAre = "new";
    restartServer();
    logIn(stepsWithLoss.empty() ? "anna" : "nina" + std::to_string(*stepsWithLoss.begin()));
    client->navigator.tryToLaunchTutorial(lesson);
    if (connectionBreaksAtStart) loseConnection();

    std::multiset<unsigned> remainingLosses;  // contains a step once for each message that it will lose
    const int lossesPerStep = GetParam() == Lost::answer ? 1 : lossesPerRequest;
    for (const unsigned step : stepsWithLoss) {
      for (int i = 0; i < lossesPerStep; ++i) remainingLosses.insert(step);
    }
    for (int i = 0; i < 300 && client->frame.tutorialRuns(); ++i) {
      const auto loss = remainingLosses.find(client->tutorial.steps_done());
      if (client->tutorial.stepRuns() && loss != remainingLosses.end()) {
        remainingLosses.erase(loss);
        doNextStepAndLoseMessage();
      } else {
        doNextStep();
      }
    }
    EXPECT_FALSE(client->frame.tutorialRuns()) << "stopped at step " << client->tutorial.steps_done();
    EXPECT_THAT(remainingLosses, testing::IsEmpty()) << "the lesson didn't reach these steps";
  }
};

// Depending on the parameter, the requests of both steps get lost, or the answers to them.
TEST_P(LessonsTest, GoldMineLessonSurvivesLostMessages) {
  playLesson("tut_goldmine", /*stepsWithLoss=*/{GoldMineLesson::buildMine, GoldMineLesson::emptyMine},
             /*lossesPerRequest=*/3);
  EXPECT_TRUE(user().inventoryBuilding(BuildingType::GOLDMINE)) << "the player should own the mine";
}

// In this lesson, players buy a booster and two buildings, and pay for an upgrade and a fused card. Depending
// on the parameter, requests or answers get lost. Each player must have paid as much as one who loses none.
TEST_P(LessonsTest, LongLessonSurvivesLostMessages) {
  playLesson("tut_complex");
  const std::uint32_t coinsWithoutLoss = user().softCurrency();

  const std::set<unsigned> purchases = {LongLesson::buyBooster, LongLesson::buildForge,
                                        LongLesson::upgradeUnit, LongLesson::buildLaboratory,
                                        LongLesson::fuseUnit};
  const auto expectAllBoughtAndPaidOnce = [&] {
    EXPECT_TRUE(user().hasAnyUpgradedUnits());
    EXPECT_TRUE(user().hasAnyFusedUnits());
    EXPECT_EQ(user().softCurrency(), coinsWithoutLoss) << "each item should be paid once";
  };

  playLesson("tut_complex", /*stepsWithLoss=*/purchases, /*lossesPerRequest=*/3);
  expectAllBoughtAndPaidOnce();
  playLesson("tut_complex", /*stepsWithLoss=*/{LongLesson::saveDeck});
  expectAllBoughtAndPaidOnce();
}

// When the message of a step gets lost, the player leaves the screen and goes home. `playLesson` expects that
// the lesson can still be played to its end.
TEST_P(LessonsTest, LessonContinuesFromTheHomeScreenAfterALostMessage) {
  playerGoesHome = true;
  playLesson("tut_goldmine", /*stepsWithLoss=*/{GoldMineLesson::emptyMine});
  playLesson("tut_complex", /*stepsWithLoss=*/{LongLesson::buyBooster});
  playLesson("tut_complex", /*stepsWithLoss=*/{LongLesson::upgradeUnit});
  playLesson("tut_complex", /*stepsWithLoss=*/{LongLesson::fuseUnit});
}

// The lesson continues with outdated data, which are only renewed at its end. The player must still be able
// to pay for an upgrade and a fused card, whose prices the server compares with those that were shown.
TEST_P(LessonsTest, LessonContinuesAfterALostConnection) {
  connectionBreaksAtStart = true;
  playLesson("tut_complex");
  EXPECT_TRUE(user().hasAnyUpgradedUnits());
  EXPECT_TRUE(user().hasAnyFusedUnits());
}

INSTANTIATE_TEST_SUITE_P(Renewal, LessonsTest, testing::Values(Lost::request, Lost::answer),
                         [](const auto& lost) { return lost.param == Lost::answer ? "Answer" : "Request"; });

// The server learns of payments late, since the store was slow or the connection bad.
struct PaymentTest : RenewalTest {
  // The store reports a payment for a product, such as "emeralds.0", to the server, and the client renews the
  // player's data. Each payment has an id of its own.
  void reportPayment(const char* product, const char* paymentId = "payment 1") {
    std::string payload = user().qvuid() + ";USD;99";
    std::ranges::replace(payload, '@', ';');  // the player "fb@12345" has the payload "fb;12345;USD;99"
    server->game().runTransaction([&] {
      server::bookPayment(server->game(), {{"id", paymentId}, {"product", product}, {"payload", payload}});
    });
    client->requests.renewSession();
    wait(3s);
  }
};

TEST_F(PaymentTest, PaymentThatIsReportedTwiceIsDeliveredOnce) {
  constexpr std::uint32_t emeraldsInSmallestPack = 50;
  const std::uint32_t emeralds = user().hardCurrency();
  for (const char* report : {"first report", "repeated report"}) {
    reportPayment("emeralds.0", /*paymentId=*/"payment 1");
    EXPECT_EQ(user().hardCurrency(), emeralds + emeraldsInSmallestPack) << report;
  }

  EXPECT_TRUE(findText(topView(), "YOUR EMERALDS")) << "the payment should be shown";
  tap("btn_close");
  wait(1s);
  EXPECT_TRUE(homeIsShown()) << "the payment should only be shown once";
}

// During a lesson, the dialog of a payment would cover what the lesson points at. The lesson would also block
// the dialog's buttons.
TEST_F(PaymentTest, PaymentIsShownAfterTheLesson) {
  closeGame();
  newPlayersAre = "new";
  restartServer();
  logIn("anna");
  client->navigator.tryToLaunchTutorial("tut_goldmine");
  ASSERT_TRUE(waitUntil([&] { return client->tutorial.stepRuns(); }));

  reportPayment("emeralds.0");
  EXPECT_TRUE(homeIsShown()) << "no dialog should open during the lesson";
  const runtime::Rectangle whereTheLessonPoints = client->tutorial.spot().value();
  tap(*device, whereTheLessonPoints.center());
  wait(1s);
  EXPECT_TRUE(client->frame.modalDialog()) << "the lesson's tap should open the building site's dialog";

  client->navigator.endTutorials();
  wait(1s);
  tap("btn_close");  // closes the building site's dialog
  wait(1s);
  EXPECT_TRUE(findText(topView(), "YOUR EMERALDS")) << "now the payment should be shown";
}

TEST_F(PaymentTest, PaymentEndsTheOfferOfTheStarterPack) {
  editPlayerOnServer([](server::Player& player) { itemsOf(player).erase("starterpack"); });
  closeGame();
  logIn("ruth");
  client->navigator.showStarterPack();
  wait(1s);
  EXPECT_TRUE(findControl(topView(), "btn_purchase")) << "the player doesn't own the pack yet";

  reportPayment("starterpack.0");
  EXPECT_TRUE(findText(topView(), "SUCCESS")) << "the payment should be shown";
  EXPECT_FALSE(dialogIsOpen<Dialog_StarterPack>(*device)) << "the offer should close";
}

// Seasons last a month, and the server has been running since November 2023. The player opens the ranking in
// the last minute of that month.
TEST_F(RenewalTest, OpenRankingChangesWithTheSeason) {
  closeGame();
  constexpr double startOfDecember = 1701388800e3;  // 2023, in milliseconds since 1970
  constexpr double minute = 60e3;
  const double lastMinuteOfNovember = startOfDecember - minute;
  clock->advance(lastMinuteOfNovember - clock->unixTime());
  logIn("ruth");
  client->navigator.showRanking();
  wait(2s);
  EXPECT_TRUE(findText(topView(), "Season #1"));

  wait(80s, /*frame=*/1s);
  EXPECT_TRUE(waitUntil([&] { return findText(topView(), "Season #2") != nullptr; }));
}

TEST_F(RenewalTest, RefilledListKeepsItsScrollPosition) {
  client->navigator.showMine(BuildingType::GOLDMINE);
  wait(1s);
  Screen_Mine& mine = client->screens.get<Screen_Mine>();
  const auto topOfFirstRow = [&] { return mine.first_miner_row_for_tutorial->globalBounds().y; };

  // The player taps the scroll bar near its lower end.
  const runtime::Rectangle scrollBar = mine.displayObject("wg_navigation_bar").globalBounds();
  const runtime::Point nearItsEnd{scrollBar.center().x, scrollBar.y + 0.9 * scrollBar.height};
  tap(*device, nearItsEnd);
  const double topAfterScrolling = topOfFirstRow();

  client->frame.refill();  // as after a change of the player's data
  wait(100ms);
  EXPECT_EQ(topOfFirstRow(), topAfterScrolling) << "the rows should stay where they were";

  tap("btn_back");
  client->navigator.showMine(BuildingType::GOLDMINE);
  wait(1s);
  EXPECT_GT(topOfFirstRow(), topAfterScrolling) << "a reopened list should start at the top";
}

}  // namespace
}  // namespace lobby
