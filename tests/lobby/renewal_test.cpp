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

struct Offer {
  const char* name;
  void (*open)(Client&);
  const char *button, *next = "";  // `next`: the button that confirms the offer, if any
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
  void open() {
    if (*GetParam().button) GetParam().open(*client);
    wait(2s);
  }
  void take() {
    const Offer& offer = GetParam();
    *offer.button ? tap(offer.button) : offer.open(*client);
    if (*offer.next) wait(1s), tap(offer.next);
  }
  void lose() {
    actWithLateAnswer([&] { take(); });
    syncWithServer();
    if (&topView() == &client->dialogs.get<Dialog_NoticeMsgBox>()) tap("btn_close"), wait(1s);
    // Deleted mail is shown greyed out until the list is opened again.
    if (&topView() == &client->dialogs.get<Dialog_Mailbox>()) tap("btn_close"), wait(1s), open();
  }
};

TEST_P(OffersTest, ViewsAfterALostAnswerMatchANewLogin) {
  logInWithPlenty("rosa");
  open();
  lose();
  const std::string shown = textOf(topView());
  const bool wasHome = homeIsShown();

  // If the offer is still available, it must cost what the view shows.
  if (findControl(topView(), GetParam().button)) {
    const auto before = balancesOnServer();
    take();
    wait(3s);
    for (const auto& [resource, amount] : balancesOnServer()) {
      if (amount >= before.at(resource)) continue;
      const std::string taken = core::FormatPrice(before.at(resource) - amount);
      EXPECT_THAT(shown, testing::HasSubstr(taken)) << "the shown price in " << resource;
    }
  }

  // Another player loses the same answer. The view must then show the same as after a new login.
  logInWithPlenty("vera");
  open();
  lose();
  const std::string seen = textOf(topView());
  EXPECT_EQ(homeIsShown(), wasHome);
  closeGame();
  logIn("vera");
  if (!wasHome) open();
  EXPECT_EQ(seen, textOf(topView()));
}

// The first tap after a lost answer waits until the player's data are renewed, and is only carried out at the
// price that was shown.
TEST_P(OffersTest, FirstTapAfterALostAnswerIsCarriedOut) {
  logInWithPlenty("rosa");
  open();
  std::set<std::string> known{""};
  const auto last = [this]() -> std::string {  // the number of the last request that was carried out
    const Record answers = recordOnServer()["answers"];
    return answers.empty() ? "" : answers.back()[0];
  };
  const auto isDone = [&] { return !known.contains(last()); };
  known.insert(last());
  actWithLateAnswer([&] { buyBooster(); });
  ASSERT_TRUE(waitUntil(isDone));
  known.insert(last());
  take();
  EXPECT_TRUE(waitUntil(isDone)) << "the offer wasn't taken";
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
  const auto level = [&] { return recordOnServer()["user"]["inv_items"]["items"][card]["L"]; };
  showCardUpgrade(*client, card, {});
  wait(1s);
  Screen_CardUpgrade& forge = client->screens.get<Screen_CardUpgrade>();
  const Record before = level();
  std::string said;
  for (int i = 0; i < 30 && level() == before; ++i) {
    said = forge.textField("btn_upgrade.lbl_price_value").text();
    actWithLateAnswer([&] { tap("btn_upgrade"); });
    wait(500ms);
    if (level() == before) syncWithServer();
  }
  ASSERT_NE(level(), before);
  tap("btn_catalyst_slot");
  const std::uint32_t coins = coinsOnServer();
  tap("btn_upgrade");
  wait(3s);
  EXPECT_EQ(coinsOnServer(), coins) << "the new price wasn't confirmed";
  EXPECT_NE(forge.textField("btn_upgrade.lbl_price_value").text(), said);
  EXPECT_TRUE(forge.btn_upgrade.visible);
  EXPECT_TRUE(forge.displayObject("btn_catalyst_slot.wg_catalyst_icon").visible)
      << "the catalyst stays selected";
  tap("btn_upgrade");
  ASSERT_TRUE(waitUntil([&] { return coinsOnServer() < coins; }));
  EXPECT_EQ(core::FormatPrice(coins - coinsOnServer()),
            forge.textField("btn_upgrade.lbl_price_value").text());
}

// The server can't be reached at the first attempt, so the client repeats the upgrade. The second attempt is
// only accepted at the price that was shown.
TEST_F(RenewalTest, UpgradeIsRejectedIfItsPriceChangesBetweenTwoAttempts) {
  const std::string player = user().qvuid();
  const Dialog_BuildingInfo& dialog = client->dialogs.get<Dialog_BuildingInfo>();
  std::uint32_t shown = 0;
  const auto paidForUpgrade = [&](const std::function<void(Record & warehouse)>& meanwhile) {
    client->navigator.showBuilding(BuildingType::WAREHOUSE, {});
    wait(1s);
    shown = dialog.upgrade->price;
    const std::uint32_t coins = coinsOnServer();
    stopServer();
    tap("btn_upgrade");
    wait(500ms);
    startServer();
    editPlayerOnServer(player, [&](server::Player& owner) {
      meanwhile(owner.user()["inv_items"]["items"][BuildingType::WAREHOUSE]);
    });
    wait(5s);
    return coins - coinsOnServer();
  };
  EXPECT_EQ(paidForUpgrade([](Record& warehouse) { warehouse["L"] = 3; }), 0u)
      << "rejected, since it was upgraded on another device";
  const std::uint32_t before = shown;
  EXPECT_EQ(paidForUpgrade([](Record&) {}), shown);
  EXPECT_GT(shown, before);
}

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
  EXPECT_THAT(device->log, testing::IsEmpty());
}

// The answer to an upgrade gets lost. The balance of the treasury shows that something was built, but a
// repeated tap still means the same upgrade.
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
  const auto open = [&] {
    tap(*device, altar->cell);
    wait(2s);
  };
  open();
  actWithLateAnswer([&] { tap("btn_upgrade"), wait(500ms); });
  open();
  tap("btn_upgrade");
  wait(2s);
  EXPECT_THAT(textOf(topView()), testing::HasSubstr("upgraded 'Altar' to level 2"));
}

// The rows of the mailbox keep their places, and an open message stays open unless it was deleted.
TEST_F(RenewalTest, OpenMailStaysOpenUnlessItIsDeleted) {
  client->navigator.showMailbox();
  wait(1s);
  tap("btn_read");
  wait(1s);
  Dialog_EMail& letter = client->dialogs.get<Dialog_EMail>();
  Dialog_Mailbox& list = client->dialogs.get<Dialog_Mailbox>();
  int renewals = 0;
  const auto renewSession = [&] {
    const int before = renewals;
    client->requests.renewSession();
    ASSERT_TRUE(waitUntil([&] { return renewals > before; }));
    wait(1s);
  };
  const runtime::Listener renewed = client->session_renewed.add([&] { ++renewals; });
  server->game().change([&] {
    server::writeMail(server->game(), user().qvuid(), {.kind = "BROADCAST", .attachment = {{"text", "!"}}});
  });
  renewSession();
  EXPECT_EQ(&topView(), &letter);

  const std::uint32_t emeralds = user().hardCurrency();
  actWithLateAnswer([&] { tap("btn_accept"); });
  client->requests.cancelUnanswered();
  renewSession();
  EXPECT_EQ(user().hardCurrency(), emeralds + 50);
  EXPECT_EQ(&topView(), &list);
  EXPECT_EQ(list.textField("wg_entry1.lbl_subject").text(), "[Accepted]");
  EXPECT_TRUE(client->session->mailbox.has_unfetched_mail) << "there is new mail";
  tap("btn_close");
  client->navigator.showMailbox();
  wait(1s);
  EXPECT_FALSE(client->session->mailbox.has_unfetched_mail);
  EXPECT_EQ(list.textField("wg_entry1.lbl_subject").text(), "Attention, please!");
  const auto age = [&] { return list.textField("wg_entry1.lbl_date").text(); };
  EXPECT_THAT(age(), testing::EndsWith("S"));
  wait(70s, /*frame=*/1s);
  renewSession();
  EXPECT_THAT(age(), testing::EndsWith("M"));
}

// The renewed data come from the server, whose clock may be ahead of the lobby's.
TEST_F(RenewalTest, SessionRenewalKeepsTheRewardForTheFirstVictory) {
  newPlayersAre = "new";
  restartServer();
  closeGame();
  logIn("nora");
  int renewals = 0;
  const runtime::Listener renewed = client->session_renewed.add([&] {
    ++renewals;
    EXPECT_TRUE(user().firstDuelVictoryRewardAvailable());
  });
  client->loop.clock.advance(-0.9);
  client->requests.renewSession();
  EXPECT_TRUE(waitUntil([&] { return renewals > 0; }));
}

// Three victories while the server is unavailable count three times, and each is shown.
TEST_F(RenewalTest, EachVictoryDuringAServerFailureIsRewarded) {
  const std::uint32_t coins = user().softCurrency(),
                      reward = user().withBonuses(ResourceType::COINS, rules->number("rules.practice.coins"));
  stopServer();
  for (int i = 0; i < 3; ++i) {
    wait(20s);  // the time that a battle takes
    client->local_battles.launchPractice();
    wait(100ms);
    client->battles.end({.victory = true, .has_loaded = true});
    ASSERT_TRUE(waitUntil([&] { return failureNoticeIsShown(); }));
    tap(*device, "GOT IT");
    wait(1s);
  }
  startServer();
  const Dialog_PracticeVictory& dialog = client->dialogs.get<Dialog_PracticeVictory>();
  for (int i = 0; i < 3; ++i) {
    ASSERT_TRUE(waitUntil([&] { return dialog.stage() && dialog.touchableChildren; })) << i;
    tap("btn_close");
    wait(1s);
  }
  EXPECT_EQ(user().softCurrency(), coins + 3 * reward);
  EXPECT_FALSE(client->frame.modalDialog());
}

// The parameter tells what is lost: true for the server's answer, false for the client's request.
struct LessonsTest : RenewalTest, testing::WithParamInterface<bool> {
  bool goesHome = false;  // returns to the home screen when a request or an answer is lost
  bool breaks = false;    // the connection breaks at the beginning of the lesson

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
  void lose() {
    const auto spot = client->tutorial.spot();
    if (GetParam()) pauseServer();
    if (!GetParam()) stopServer();
    doNextStep();
    ASSERT_TRUE(waitUntil([&] { return failureNoticeIsShown(); }));
    tap(*device, "GOT IT");
    wait(1s);
    while (goesHome && !homeIsShown() && !HasFailure()) tap("btn_back"), wait(1s);
    if (spot && !homeIsShown()) tap(*device, spot->center());
    resumeServer();
    if (!server) startServer();
    wait(5s);
    if (failureNoticeIsShown()) tap(*device, "GOT IT");
  }
  // Returns each step three times if its request is lost, since the step is then repeated, and once if only
  // its answer is lost.
  static std::multiset<unsigned> repeated(const std::set<unsigned>& steps) {
    std::multiset<unsigned> all;
    for (const unsigned step : steps) {
      for (int i = 0; i < (GetParam() ? 1 : 3); ++i) all.insert(step);
    }
    return all;
  }
  // Plays a lesson, and loses the requests of the given steps, or the answers to them.
  void play(const std::string& lesson, std::multiset<unsigned> steps) {
    closeGame();
    newPlayersAre = "new";
    restartServer();
    logIn(steps.empty() ? "anna" : "nina" + std::to_string(*steps.begin()));
    client->navigator.tryToLaunchTutorial(lesson);
    if (breaks) stopServer(), wait(1s), startServer(), wait(6s);
    for (int i = 0; i < 300 && client->frame.tutorialRuns(); ++i) {
      const auto lost = client->tutorial.stepRuns() ? steps.find(client->tutorial.steps_done()) : steps.end();
      if (lost == steps.end()) {
        doNextStep();
      } else {
        steps.erase(lost);
        lose();
      }
    }
    EXPECT_FALSE(client->frame.tutorialRuns()) << "stopped at step " << client->tutorial.steps_done();
    EXPECT_THAT(steps, testing::IsEmpty());
  }
};

TEST_P(LessonsTest, GoldMineLessonSurvivesLostMessages) {
  play("tut_goldmine", repeated({2, 5}));
  EXPECT_TRUE(user().inventoryBuilding(BuildingType::GOLDMINE));
}

TEST_P(LessonsTest, LongLessonSurvivesLostMessages) {
  play("tut_complex", {});
  const std::uint32_t coins = user().softCurrency();
  play("tut_complex", repeated({11, 20, 27, 36, 41}));
  EXPECT_EQ(user().softCurrency(), coins);
  play("tut_complex", {15});
  EXPECT_TRUE(user().hasAnyUpgradedUnits() && user().hasAnyFusedUnits());
  EXPECT_EQ(user().softCurrency(), coins) << "each item was paid once";
}

TEST_P(LessonsTest, LessonContinuesFromTheHomeScreenAfterALostMessage) {
  goesHome = true;
  play("tut_goldmine", {5});
  for (unsigned step : {11, 27, 41}) play("tut_complex", {step});
}

// The lesson continues with outdated data, which are only renewed at its end. So the server compares each
// price with the one that was shown.
TEST_P(LessonsTest, LessonContinuesAfterALostConnection) {
  breaks = true;
  play("tut_complex", {});
  EXPECT_TRUE(user().hasAnyUpgradedUnits() && user().hasAnyFusedUnits());
}

INSTANTIATE_TEST_SUITE_P(Renewal, LessonsTest, testing::Bool(),
                         [](const auto& arrives) { return arrives.param ? "Answer" : "Request"; });

// The server learns of payments late, since the store was slow or the connection bad.
struct PaymentTest : RenewalTest {
  void book(const char* product) {
    const std::string player = user().qvuid();
    const std::size_t at = player.find('@');
    const std::string payload = player.substr(0, at) + ";" + player.substr(at + 1) + ";USD;99";
    server->game().change([&] {
      server::bookPayment(server->game(), {{"id", product}, {"product", product}, {"payload", payload}});
    });
    client->requests.renewSession();
    wait(3s);
  }
};

TEST_F(PaymentTest, LatePaymentIsDeliveredOnce) {
  const std::uint32_t emeralds = user().hardCurrency();
  for (int i = 0; i < 2; ++i) {
    book("emeralds.0");
    EXPECT_EQ(user().hardCurrency(), emeralds + 50);
  }
  EXPECT_TRUE(findText(topView(), "YOUR EMERALDS"));
  tap("btn_close");
  wait(1s);
  EXPECT_TRUE(homeIsShown()) << "the payment is shown once";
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
  book("emeralds.0");
  EXPECT_TRUE(homeIsShown());
  tap(*device, client->tutorial.spot()->center());
  wait(1s);
  EXPECT_TRUE(client->frame.modalDialog()) << "the building site's dialog is open";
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
  EXPECT_TRUE(findControl(topView(), "btn_purchase"));
  book("starterpack.0");
  EXPECT_TRUE(findText(topView(), "SUCCESS"));
  EXPECT_FALSE(client->frame.isOpen(client->dialogs.get<Dialog_StarterPack>()));
}

TEST_F(RenewalTest, OpenRankingChangesWithTheSeason) {
  closeGame();
  constexpr double december = 1701388800e3;
  clock->advance(december - 60e3 - clock->unixTime());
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
  const runtime::Rectangle line = mine.displayObject("wg_navigation_bar").globalBounds();
  tap(*device, runtime::Point{line.center().x, line.y + 0.9 * line.height});
  const double first = mine.first_miner_row_for_tutorial->globalBounds().y;
  client->frame.refill();
  wait(100ms);
  EXPECT_EQ(mine.first_miner_row_for_tutorial->globalBounds().y, first);
  tap("btn_back");
  client->navigator.showMine(BuildingType::GOLDMINE);
  wait(1s);
  EXPECT_GT(mine.first_miner_row_for_tutorial->globalBounds().y, first) << "reopened lists start at the top";
}

}  // namespace
}  // namespace lobby
