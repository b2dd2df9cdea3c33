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
  const char* confirmation = "";  // the button that confirms it, if any
  friend void PrintTo(const Offer& offer, std::ostream* stream) { *stream << offer.name; }
};
const Offer offers[] = {
    {"a place for chests", [](Client& client) { client.navigator.showTrophies({}); }, "btn_purchase"},
    {"opening a chest", [](Client& client) { client.navigator.showTrophies({}); }, "btn_collect"},
    {"collecting from a mine", [](Client& client) { client.navigator.showMine(BuildingType::GOLDMINE); },
     "btn_collect"},
    {"a building", [](Client& client) { client.navigator.showBuilding(BuildingType::WAREHOUSE, {}); },
     "btn_upgrade"},
    {"the forge", [](Client& client) { showCardUpgrade(client, "c_red_musketer", {}); }, "btn_upgrade"},
    {"the library", [](Client& client) { client.navigator.showLibrary(); }, "btn_buy"},
    {"packages", [](Client& client) { client.navigator.showShop(ShopItemType::CATEGORY_PACKS, {}); },
     "btn_buy"},
    {"boosters", [](Client& client) { client.navigator.showShop(ShopItemType::CATEGORY_BOOSTERS, {}); },
     "btn_buy"},
    {"ranks",
     [](Client& client) { client.navigator.showClanShop(ClanShopItemType::CATEGORY_MILITARYRANK, {}); },
     "btn_buy"},
    {"the treasury", [](Client& client) { client.navigator.showClanTreasury({}); }, "btn_collect"},
    {"a donation", [](Client& client) { client.navigator.showClanTreasury({}); }, "btn_purchase"},
    {"the portal", [](Client& client) { client.navigator.showPortal(); }, "btn_speedup"},
    {"the lottery", [](Client& client) { client.navigator.showLottery(); }, "btn_spin"},
    {"achievements", [](Client& client) { client.navigator.showAchievements(client.session->user); },
     "btn_collect"},
    {"the egg", [](Client& client) { client.navigator.showBank({}, {}); }, "wg_dragonegg"},
    {"a skill", [](Client& client) { showUnitSkillUpgrade(client, "c_red_musketer", {}); }, "btn_unlock"},
    {"a card",
     [](Client& client) {
       const InventoryCard* card = client.session->user.inventoryCard("c_red_musketer");
       client.navigator.showCardInfo({.sku = &card->sku(), .item = card});
     },
     "btn_increase_limit"},
    {"keys", [](Client& client) { client.navigator.showTrophies({}); }, "btn_speedup", "btn_yes"},
    {"the altar",
     [](Client& client) {
       const InventoryCard* card = client.session->user.inventoryCard("c_red_musketer");
       client.navigator.showClanAltar(dynamic_cast<const InventoryUnitCard&>(*card), {});
     },
     "btn_sacrifice", "btn_yes"},
    {"fusing",
     [](Client& client) {
       const auto& card = *client.items.find<InventoryUnitCardSKU>("c_red_mekka");
       showFusing(client, card, *client.session->user.fuseRecipe(card), {});
     },
     "btn_fuse"},
    {"the dungeon", [](Client& client) { client.navigator.showGameModeSelection(); }, "btn_dungeon"},
    {"a faster upgrade", [](Client&) {}, "btn_speedup"},
    {"the friends' quest", [](Client& client) { client.navigator.showReferralProgram(); }, "btn_take"},
    {"raids", [](Client& client) { client.navigator.searchRaid(); }, "btn_select"},
    {"the arena", [](Client& client) { client.navigator.showArena(); }, "btn_makebet"},
    {"the warlock", [](Client& client) { client.navigator.showWarlock(); }, "btn_gamble"},
    {"mail", [](Client& client) { client.navigator.showMailbox(); }, "btn_read", "btn_accept"},
    {"a quest", [](Client& client) { client.navigator.showQuestTracker("daily_duel_victories"); }, ""},
    {"the secret chest", [](Client& client) { client.navigator.showSecretChest(); }, "btn_open"},
    {"the daily bonus", [](Client& client) { showDailyBonus(client, client.completion([] {})); }, "btn_take"},
};

struct OffersTest : RenewalTest, testing::WithParamInterface<Offer> {
  void openView() {
    if (*GetParam().button) GetParam().openView(*client);
    wait(2s);
  }
  void takeOffer() {
    const Offer& offer = GetParam();
    *offer.button ? tap(offer.button) : offer.openView(*client);
    if (*offer.confirmation) wait(1s), tap(offer.confirmation);
  }
  // The answer comes too late for the client, which then renews the player's data to learn the result.
  void takeOfferAndLoseAnswer() {
    actWithLateAnswer([&] { takeOffer(); });
    syncWithServer();
    if (&topView() == &client->dialogs.get<Dialog_NoticeMsgBox>()) tap("btn_close"), wait(1s);
    // Deleted mail is shown greyed out until the list is opened again.
    if (&topView() == &client->dialogs.get<Dialog_Mailbox>()) tap("btn_close"), wait(1s), openView();
  }
};

TEST_P(OffersTest, ViewsAfterALostAnswerMatchANewLogin) {
  logInWithPlenty("rosa");
  openView();
  takeOfferAndLoseAnswer();
  const std::string shownToRosa = textOf(topView());
  const bool viewHasClosed = homeIsShown();

  // If the offer is still available, it must cost what the view shows.
  if (findControl(topView(), GetParam().button)) {
    const auto balancesBefore = balancesOnServer();
    takeOffer();
    wait(3s);
    for (const auto& [resource, balance] : balancesOnServer()) {
      if (balance >= balancesBefore.at(resource)) continue;
      const std::string paid = core::FormatPrice(balancesBefore.at(resource) - balance);
      EXPECT_THAT(shownToRosa, testing::HasSubstr(paid)) << "the view should show the price in " << resource;
    }
  }

  // Another player loses the same answer. The view must then show the same as after a new login.
  logInWithPlenty("vera");
  openView();
  takeOfferAndLoseAnswer();
  const std::string shownBeforeLogin = textOf(topView());
  EXPECT_EQ(homeIsShown(), viewHasClosed) << "Vera's view should be open or closed like Rosa's";
  closeGame();
  logIn("vera");
  if (!viewHasClosed) openView();
  EXPECT_EQ(shownBeforeLogin, textOf(topView()));
}

// The answer to the purchase of a booster gets lost. The next tap takes the offer: it waits until the
// player's data are renewed, and is only carried out at the price that was shown.
TEST_P(OffersTest, FirstTapAfterALostAnswerIsCarriedOut) {
  logInWithPlenty("rosa");
  openView();
  // The server stores its latest answers. Each is a list that begins with the number of its request.
  const auto latestRequest = [this]() -> std::string {
    const Record answers = savedPlayer()["answers"];
    return answers.empty() ? "" : answers.back()[0];
  };
  std::set<std::string> earlierRequests{""};  // "" if the server has stored no answer
  const auto newRequestIsDone = [&] { return !earlierRequests.contains(latestRequest()); };

  earlierRequests.insert(latestRequest());
  actWithLateAnswer([&] { buyBooster(); });
  ASSERT_TRUE(waitUntil(newRequestIsDone)) << "the server should sell the booster";

  earlierRequests.insert(latestRequest());
  takeOffer();
  EXPECT_TRUE(waitUntil(newRequestIsDone)) << "the first tap should take the offer";
  wait(3s);
}

INSTANTIATE_TEST_SUITE_P(Renewal, OffersTest, testing::ValuesIn(offers), [](const auto& offer) {
  std::string name = offer.param.name;
  std::ranges::replace_if(
      name, [](char letter) { return !std::isalpha(letter); }, '_');
  return name;
});

// The forge shows an old price, because it doesn't know yet that the card was upgraded by a request whose
// answer was lost.
TEST_F(RenewalTest, WaitingUpgradeIsRejectedIfARenewalChangesItsPrice) {
  const std::string card = "c_red_musketer";
  const auto levelOnServer = [&] { return savedItem(card)["L"]; };
  showCardUpgrade(*client, card, {});
  wait(1s);
  Screen_CardUpgrade& forge = client->screens.get<Screen_CardUpgrade>();
  const auto shownPrice = [&] { return forge.textField("btn_upgrade.lbl_price_value").text(); };

  // Upgrades may fail, so this is repeated until one succeeds. The client learns of each failure before the
  // next attempt, but not of the success.
  const Record oldLevel = levelOnServer();
  std::string oldPrice;
  for (int attempt = 0; attempt < 30 && levelOnServer() == oldLevel; ++attempt) {
    oldPrice = shownPrice();
    actWithLateAnswer([&] { tap("btn_upgrade"); });
    wait(500ms);
    if (levelOnServer() == oldLevel) syncWithServer();
  }
  ASSERT_NE(levelOnServer(), oldLevel) << "one of the upgrades should succeed";

  // The next upgrade waits for the player's data, which contain the new level and thus another price.
  tap("btn_catalyst_slot");
  const std::uint32_t coins = coinsOnServer();
  tap("btn_upgrade");
  wait(3s);
  EXPECT_EQ(coinsOnServer(), coins) << "the player hasn't seen the new price before the tap";
  EXPECT_NE(shownPrice(), oldPrice);
  EXPECT_TRUE(forge.btn_upgrade.visible);
  EXPECT_TRUE(forge.displayObject("btn_catalyst_slot.wg_catalyst_icon").visible)
      << "the catalyst should stay selected";

  // Now the player sees the new price, and taps again.
  tap("btn_upgrade");
  ASSERT_TRUE(waitUntil([&] { return coinsOnServer() < coins; }));
  const std::uint32_t paid = coins - coinsOnServer();
  EXPECT_EQ(core::FormatPrice(paid), shownPrice());
}

// The server can't be reached at the first attempt, so the client repeats the upgrade. The second attempt is
// only accepted at the price that was shown.
TEST_F(RenewalTest, UpgradeIsRejectedIfItsPriceChangesBetweenTwoAttempts) {
  const std::string player = user().qvuid();
  const Dialog_BuildingInfo& dialog = client->dialogs.get<Dialog_BuildingInfo>();
  std::uint32_t shownPrice = 0;
  // Upgrades the warehouse, which `changeWarehouse` changes on the server between the two attempts. Returns
  // the paid coins.
  const auto payForUpgrade = [&](const std::function<void(Record & warehouse)>& changeWarehouse) {
    client->navigator.showBuilding(BuildingType::WAREHOUSE, {});
    wait(1s);
    shownPrice = dialog.upgrade->price;
    const std::uint32_t coins = coinsOnServer();
    stopServer();
    tap("btn_upgrade");
    wait(500ms);
    startServer();
    editPlayerOnServer(player, [&](server::Player& owner) {
      changeWarehouse(owner.user()["inv_items"]["items"][BuildingType::WAREHOUSE]);
    });
    wait(5s);
    return coins - coinsOnServer();
  };

  const std::uint32_t paidAfterChange = payForUpgrade([](Record& warehouse) { warehouse["L"] = 3; });
  EXPECT_EQ(paidAfterChange, 0u) << "it was upgraded on another device, so the next level costs more";

  const std::uint32_t oldPrice = shownPrice;
  const std::uint32_t paidWithoutChange = payForUpgrade([](Record&) {});
  EXPECT_EQ(paidWithoutChange, shownPrice);
  EXPECT_GT(shownPrice, oldPrice) << "the dialog should show the price of the next level";
}

// The player buys a rank, but is expelled from the clan before the server handles the request.
TEST_F(RenewalTest, ClanShopClosesWhenThePlayerIsExpelled) {
  client->navigator.showClanShop(ClanShopItemType::CATEGORY_MILITARYRANK, {});
  wait(1s);
  ASSERT_EQ(&topView(), &client->screens.get<Screen_Clanshop>());
  const std::string player = user().qvuid();
  actWithLateAnswer([&] { tap("btn_buy"); });
  editPlayerOnServer(player, [&](server::Player& expelled) {
    expelled.clan()->remove(player);
    expelled.user().erase("clan_tag");
  });
  syncWithServer();
  EXPECT_TRUE(homeIsShown());
  EXPECT_THAT(device->log, testing::IsEmpty()) << "the client shouldn't log anything";
}

// The answer to an upgrade gets lost, so the player taps the button again. This still means the same upgrade,
// although the treasury's balance has changed meanwhile. Levels are stored from 0, but shown from 1.
TEST_F(RenewalTest, RepeatedUpgradeOfAClanBuildingIsDoneOnce) {
  const std::string player = user().qvuid();
  editPlayerOnServer(player, [&](server::Player& leader) {
    Record& clan = leader.clan()->mutableRecord();
    clan["snapshot"]["leader_qvuid"] = player;
    clan["snapshot"]["inv_items"]["items"][ClanBuildingType::ALTAR]["L"] = 0;
  });
  client->navigator.showClanHall();
  wait(2s);
  Screen_Clanhall& hall = client->screens.get<Screen_Clanhall>();
  const auto altar = std::ranges::find(hall.sites, ClanBuildingType::ALTAR, &Screen_Clanhall::Site::id);
  const auto openAltar = [&] {
    tap(*device, altar->cell);
    wait(2s);
  };
  openAltar();
  actWithLateAnswer([&] { tap("btn_upgrade"), wait(500ms); });
  openAltar();
  tap("btn_upgrade");
  wait(2s);
  EXPECT_THAT(textOf(topView()), testing::HasSubstr("upgraded 'Altar' to level 2"))
      << "two upgrades would lead to level 3";
}

// The player's data are renewed three times: when a new message has arrived, when the open one was deleted,
// and a minute later. The rows of the mailbox keep their places.
TEST_F(RenewalTest, OpenMailStaysOpenUnlessItIsDeleted) {
  // The first message has a gift of 50 emeralds.
  client->navigator.showMailbox();
  wait(1s);
  tap("btn_read");
  wait(1s);
  Dialog_EMail& message = client->dialogs.get<Dialog_EMail>();
  Dialog_Mailbox& mailbox = client->dialogs.get<Dialog_Mailbox>();
  const auto firstSubject = [&] { return mailbox.textField("wg_entry1.lbl_subject").text(); };
  const auto ageOfFirst = [&] { return mailbox.textField("wg_entry1.lbl_date").text(); };
  int renewals = 0;
  const runtime::Listener renewed = client->session_renewed.add([&] { ++renewals; });
  const auto renewSession = [&] {
    const int before = renewals;
    client->requests.renewSession();
    ASSERT_TRUE(waitUntil([&] { return renewals > before; }));
    wait(1s);
  };

  // While it is open, another message arrives.
  server->game().runTransaction([&] {
    server::writeMail(server->game(), user().qvuid(), {.kind = "BROADCAST", .attachment = {{"text", "!"}}});
  });
  renewSession();
  EXPECT_EQ(&topView(), &message) << "the open message should stay open";

  // Accepting the gift deletes its message, but the answer gets lost.
  const std::uint32_t emeralds = user().hardCurrency();
  actWithLateAnswer([&] { tap("btn_accept"); });
  client->requests.cancelUnanswered();  // so only the renewed data show that the gift was accepted
  renewSession();
  EXPECT_EQ(user().hardCurrency(), emeralds + 50);
  EXPECT_EQ(&topView(), &mailbox) << "the deleted message should close";
  EXPECT_EQ(firstSubject(), "[Accepted]") << "its row should keep its place";
  EXPECT_TRUE(client->session->mailbox.has_unfetched_mail) << "the new message isn't in the open list yet";

  tap("btn_close");
  client->navigator.showMailbox();
  wait(1s);
  EXPECT_FALSE(client->session->mailbox.has_unfetched_mail);
  EXPECT_EQ(firstSubject(), "Attention, please!") << "the new message should be the first";

  // A renewal also updates the ages of messages.
  EXPECT_THAT(ageOfFirst(), testing::EndsWith("S")) << "seconds";
  wait(70s, /*frame=*/1s);
  renewSession();
  EXPECT_THAT(ageOfFirst(), testing::EndsWith("M")) << "minutes";
}

// New players can earn this reward at once. The time of the renewed data must not count as its beginning,
// since the server's clock may be ahead of the client's.
TEST_F(RenewalTest, SessionRenewalKeepsTheRewardForTheFirstVictory) {
  newPlayersAre = "new";  // without a victory, unlike the sample player "rich"
  restartServer();
  closeGame();
  logIn("nora");
  int renewals = 0;
  const runtime::Listener renewed = client->session_renewed.add([&] {
    ++renewals;
    EXPECT_TRUE(user().firstDuelVictoryRewardAvailable()) << "the player hasn't won a duel yet";
  });
  client->loop.clock.advance(-0.9);  // seconds behind the server's clock
  client->requests.renewSession();
  EXPECT_TRUE(waitUntil([&] { return renewals > 0; }));
}

// The player wins three practice battles while the server is unavailable. When it is back, each victory is
// shown and paid.
TEST_F(RenewalTest, EachVictoryDuringAServerFailureIsRewarded) {
  constexpr int victories = 3;
  const std::uint32_t coins = user().softCurrency(),
                      reward = user().withBonuses(ResourceType::COINS, rules->number("rules.practice.coins"));
  stopServer();
  for (int i = 0; i < victories; ++i) {
    wait(20s);  // the time that a battle takes
    client->local_battles.launchPractice();
    wait(100ms);
    client->battles.end({.victory = true, .has_loaded = true});
    closeFailureNotice();
    wait(1s);
  }
  startServer();
  const Dialog_PracticeVictory& dialog = client->dialogs.get<Dialog_PracticeVictory>();
  for (int i = 0; i < victories; ++i) {
    ASSERT_TRUE(waitUntil([&] { return dialog.stage() && dialog.touchableChildren; }))
        << "only " << i << " victories were shown";
    tap("btn_close");
    wait(1s);
  }
  EXPECT_EQ(user().softCurrency(), coins + victories * reward);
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

  void doNextStep() {
    if (client->battles.running()) {
      wait(20s);
      client->battles.end({.victory = true, .has_loaded = true});
    } else if (client->tutorial.stepRuns()) {
      const auto spot = client->tutorial.spot();
      const bool isTipAbove = !spot && client->tutorial.speaksAbove();
      tap(*device, spot ? spot->center() : runtime::Point{640, isTipAbove ? 100. : 650.});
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
    while (playerGoesHome && !homeIsShown() && !HasFailure()) tap("btn_back"), wait(1s);
    if (spot && !homeIsShown()) tap(*device, spot->center());
    resumeServer();
    if (!server) startServer();
    wait(5s);
    if (failureNoticeIsShown()) tap(*device, "GOT IT");
  }
  // For `playLesson`: lists each step three times if its request is lost, since the step is then repeated,
  // and once if only its answer is lost.
  static std::multiset<unsigned> repeatedLossesAt(const std::set<unsigned>& steps) {
    std::multiset<unsigned> all;
    for (const unsigned step : steps) {
      for (int i = 0; i < (GetParam() == Lost::answer ? 1 : 3); ++i) all.insert(step);
    }
    return all;
  }
  // A new player plays a lesson to its end. The requests of the given steps get lost, or the answers to them.
  void playLesson(const std::string& lesson, std::multiset<unsigned> stepsWithLoss = {}) {
    closeGame();
    newPlayersAre = "new";
    restartServer();
    logIn(stepsWithLoss.empty() ? "anna" : "nina" + std::to_string(*stepsWithLoss.begin()));
    client->navigator.tryToLaunchTutorial(lesson);
    if (connectionBreaksAtStart) stopServer(), wait(1s), startServer(), wait(6s);
    for (int i = 0; i < 300 && client->frame.tutorialRuns(); ++i) {
      const auto lost = client->tutorial.stepRuns() ? stepsWithLoss.find(client->tutorial.steps_done())
                                                    : stepsWithLoss.end();
      if (lost == stepsWithLoss.end()) {
        doNextStep();
      } else {
        stepsWithLoss.erase(lost);
        doNextStepAndLoseMessage();
      }
    }
    EXPECT_FALSE(client->frame.tutorialRuns()) << "stopped at step " << client->tutorial.steps_done();
    EXPECT_THAT(stepsWithLoss, testing::IsEmpty()) << "the lesson didn't reach these steps";
  }
};

// Depending on the parameter, the requests of both steps get lost, or the answers to them.
TEST_P(LessonsTest, GoldMineLessonSurvivesLostMessages) {
  playLesson("tut_goldmine", repeatedLossesAt({GoldMineLesson::buildMine, GoldMineLesson::emptyMine}));
  EXPECT_TRUE(user().inventoryBuilding(BuildingType::GOLDMINE));
}

// In this lesson, players buy a booster and two buildings, and pay for an upgrade and a fused card. The first
// player loses no message, the second one those of all purchases, and the third one that of the saved deck.
TEST_P(LessonsTest, LongLessonSurvivesLostMessages) {
  playLesson("tut_complex");
  const std::uint32_t coinsWithoutLoss = user().softCurrency();

  playLesson("tut_complex",
             repeatedLossesAt({LongLesson::buyBooster, LongLesson::buildForge, LongLesson::upgradeUnit,
                               LongLesson::buildLaboratory, LongLesson::fuseUnit}));
  EXPECT_EQ(user().softCurrency(), coinsWithoutLoss) << "each item should be paid once";

  playLesson("tut_complex", /*stepsWithLoss=*/{LongLesson::saveDeck});
  EXPECT_TRUE(user().hasAnyUpgradedUnits() && user().hasAnyFusedUnits());
  EXPECT_EQ(user().softCurrency(), coinsWithoutLoss) << "each item should be paid once";
}

// When the message of a step gets lost, the player leaves the screen and goes home. `playLesson` expects that
// the lesson can still be played to its end.
TEST_P(LessonsTest, LessonContinuesFromTheHomeScreenAfterALostMessage) {
  playerGoesHome = true;
  playLesson("tut_goldmine", /*stepsWithLoss=*/{GoldMineLesson::emptyMine});
  for (unsigned step : {LongLesson::buyBooster, LongLesson::upgradeUnit, LongLesson::fuseUnit}) {
    playLesson("tut_complex", /*stepsWithLoss=*/{step});
  }
}

// The lesson continues with outdated data, which are only renewed at its end. The player must still be able
// to pay for an upgrade and a fused card, whose prices the server compares with those that were shown.
TEST_P(LessonsTest, LessonContinuesAfterALostConnection) {
  connectionBreaksAtStart = true;
  playLesson("tut_complex");
  EXPECT_TRUE(user().hasAnyUpgradedUnits() && user().hasAnyFusedUnits());
}

INSTANTIATE_TEST_SUITE_P(Renewal, LessonsTest, testing::Values(Lost::request, Lost::answer),
                         [](const auto& lost) { return lost.param == Lost::answer ? "Answer" : "Request"; });

// The server learns of payments late, since the store was slow or the connection bad.
struct PaymentTest : RenewalTest {
  // The store reports a payment to the server, and the client renews the player's data. Another call for the
  // same product repeats the report of the same payment.
  void reportPayment(const char* product) {
    const std::string player = user().qvuid();
    const std::size_t at = player.find('@');
    const std::string payload = player.substr(0, at) + ";" + player.substr(at + 1) + ";USD;99";
    server->game().runTransaction([&] {
      server::bookPayment(server->game(), {{"id", product}, {"product", product}, {"payload", payload}});
    });
    client->requests.renewSession();
    wait(3s);
  }
};

TEST_F(PaymentTest, LatePaymentIsDeliveredOnce) {
  constexpr std::uint32_t emeraldsInSmallestPack = 50;
  const std::uint32_t emeralds = user().hardCurrency();
  for (const char* report : {"first report", "repeated report"}) {
    reportPayment("emeralds.0");
    EXPECT_EQ(user().hardCurrency(), emeralds + emeraldsInSmallestPack) << report;
  }
  EXPECT_TRUE(findText(topView(), "YOUR EMERALDS"));
  tap("btn_close");
  wait(1s);
  EXPECT_TRUE(homeIsShown()) << "the payment should be shown once";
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
  tap(*device, client->tutorial.spot()->center());
  wait(1s);
  EXPECT_TRUE(client->frame.modalDialog()) << "the lesson's tap should open the building site's dialog";

  client->navigator.endTutorials();
  wait(1s);
  tap("btn_close");
  wait(1s);
  EXPECT_TRUE(findText(topView(), "YOUR EMERALDS"));
}

TEST_F(PaymentTest, PaymentEndsTheOfferOfTheStarterPack) {
  editPlayerOnServer(
      [](server::Player& player) { player.user()["inv_items"]["items"].erase("starterpack"); });
  closeGame();
  logIn("ruth");
  client->navigator.showStarterPack();
  wait(1s);
  EXPECT_TRUE(findControl(topView(), "btn_purchase")) << "the player doesn't own the pack yet";
  reportPayment("starterpack.0");
  EXPECT_TRUE(findText(topView(), "SUCCESS"));
  EXPECT_FALSE(dialogIsOpen<Dialog_StarterPack>(*device));
}

// Seasons last a month, and the server has been running since November. The player opens the ranking in the
// last minute of that month.
TEST_F(RenewalTest, OpenRankingChangesWithTheSeason) {
  closeGame();
  constexpr double december = 1701388800e3, minute = 60e3;  // milliseconds
  clock->advance(december - minute - clock->unixTime());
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
  const runtime::Rectangle scrollBar = mine.displayObject("wg_navigation_bar").globalBounds();
  const runtime::Point nearItsEnd{scrollBar.center().x, scrollBar.y + 0.9 * scrollBar.height};
  tap(*device, nearItsEnd);
  const double topAfterScrolling = topOfFirstRow();

  client->frame.refill();
  wait(100ms);
  EXPECT_EQ(topOfFirstRow(), topAfterScrolling);

  tap("btn_back");
  client->navigator.showMine(BuildingType::GOLDMINE);
  wait(1s);
  EXPECT_GT(topOfFirstRow(), topAfterScrolling) << "a reopened list should start at the top";
}

}  // namespace
}  // namespace lobby
