// Purchases, payments, the lottery and the dragon egg
#include <map>

#include "game_fixture.h"
#include "runtime/lists.h"
#include "runtime/text.h"
#include "server/store.h"

using runtime::toText, runtime::toUnsigned, testing::HasSubstr;

// Anna is a new player. The server has a test store, in which purchases are free.
struct ShopTest : GameFixture {
  Client* anna = nullptr;

  ShopTest() {
    restartServer({.port = 0, .testStore = true});
    anna = &logIn("anna");
  }
  // Skips this time, which ends Anna's session, and logs her in again.
  void logInAgainAfter(Milliseconds time) {
    skipTime(time);
    closeAllClients();
    anna = &logIn("anna");
  }

  Record buy(const std::string& item) { return buyInShop(*anna, item); }
  // A request to buy this item, with another field
  Record buyWith(const std::string& item, const std::string& field, const Record& value) {
    return anna->request("shop.purchase", {{"sku_id", item}, {field, value}});
  }
  // 1 if the player has unlocked the card's skill
  int savedSkill(const std::string& card) { return runtime::toInteger(member(savedItem("anna", card), "S")); }

  // Sends the server a plain HTTP request.
  runtime::HttpAnswer send(runtime::HttpRequest request) {
    request.url = server->address() + request.url;
    std::optional<runtime::HttpAnswer> answer;
    const runtime::HttpCall call =
        anna->http.send(request, [&](runtime::HttpAnswer given) { answer = std::move(given); });
    EXPECT_TRUE(runUntil([&] { return answer.has_value(); }));
    return *answer;
  }
  std::string get(const std::string& path) { return send({.url = path}).body; }

  // The test store reports a payment to the server. A product is a category of the price list with a place in
  // it, such as "emeralds.0". The payload names the player who pays.
  static Record payment(const char* id, const char* product, const char* payload = "se;anna;USD;0") {
    return {{"id", id}, {"product", product}, {"payload", payload}};
  }
  runtime::HttpAnswer reportPayment(const Record& payment) {
    return send({.url = "/store/payments", .method = "POST", .body = payment.dump()});
  }
  runtime::HttpAnswer reportPayment(const char* id, const char* product) {
    return reportPayment(payment(id, product));
  }
  // Clients fetch the items that were paid, one payment after the other. The player gets them once the client
  // confirms the payment's id. Until then, they are sent again.
  Record fetchPaidItems() { return confirmAndFetchNext(nullptr); }
  Record confirmAndFetchNext(const Record& paymentId) {
    return member(anna->request("user.poll_pending_transactions", {{"received", paymentId}}), "inapp_txn");
  }
  bool hasPaidBefore() {
    constexpr unsigned payerFlag = 1 << 2;
    return toUnsigned(member(savedUser("anna"), "flags")) & payerFlag;
  }

  // Some stores need an order before a purchase.
  Record openOrder(const std::string& product) {
    return anna->request("payment.bootstrap", {{"sku_id", product}, {"ui_lang", "en"}});
  }
  // Asks the payment gateway whether an order was paid, as these stores do. It answers "true" or "false".
  std::string askIfPaid(const Record& order) {
    return get("/payments/gp.php?sandbox=false&transid=" + toText(order["txn_id"]) +
               "&orderid=" + toText(order["order_id"]));
  }

  // The twelve prizes, such as {"coins_big": 3000, "black_card": "sp_red_smash", ...}
  Record showLottery() { return anna->request("misc: generate_lottery_slots")["slots"]; }
  Record spinLottery() {
    return anna->request("misc: spin_lottery", {{"top_fused_units", {"c_red_hammerite"}}});
  }

  // Whether the latest news in the chat is that somebody has got this card
  bool chatReportsCard(const std::string& card) {
    const std::optional<Record> news = server->database().find(server::Database::Table::chats, "events");
    return news && news->back().back() == card;  // each line ends with its card
  }

  Record pickUpDragonEgg() { return anna->request("misc: pickup_dragonegg"); }

  // Players watch videos for a reward. Returns false if the server doesn't allow it.
  bool startVideo(const char* reward) {
    return !hasFailed(anna->request("misc: rewads_start_playback", {{"type", reward}, {"amount", 1000000}}));
  }
  // The store reports the end of the latest video as a payment, with a new id for each report.
  runtime::HttpAnswer reportVideo(const char* paymentId) { return reportPayment(paymentId, "video"); }
};

// The store reports a payment without naming its order.
TEST_F(ShopTest, OrdersAreConfirmedOnceTheyArePaid) {
  EXPECT_TRUE(isRejected(openOrder("emeralds.99"))) << "there is no such product";

  openOrder("emeralds.0");  // the player cancels this purchase
  const Record order = openOrder("emeralds.0");
  EXPECT_EQ(askIfPaid(order), "false");

  EXPECT_EQ(reportPayment(/*id=*/"7", "emeralds.0").body, "booked");
  EXPECT_EQ(askIfPaid(order), "true") << "the payment is for the latest order of the product";

  Record otherOrder = order;
  otherOrder["order_id"] = "other";
  EXPECT_EQ(askIfPaid(otherOrder), "false") << "no other order was paid";
  EXPECT_EQ(fetchPaidItems()["id"], "7") << "the player should get what was ordered";
}

TEST_F(ShopTest, ServerSavesHowMuchPlayersHavePaid) {
  EXPECT_FALSE(hasPaidBefore());
  reportPayment("r1", "emeralds.0");
  fetchPaidItems();
  confirmAndFetchNext("r1");
  EXPECT_TRUE(hasPaidBefore());
  EXPECT_EQ(savedPlayer("anna")["donation_value"], 99) << "the product costs 99 cents";
}

// Clients upload their players' pictures, so that others can see them.
TEST_F(ShopTest, UploadedPicturesAreServedAndNeverReplaced) {
  const auto upload = [&](const std::string& name, const std::string& picture) {
    return send({.url = "/images/upload.php?filename=" + name, .method = "POST", .body = picture}).status;
  };
  const std::string jpeg = "\xFF\xD8\xFF face";  // JPEG files begin with these three bytes
  EXPECT_EQ(upload("face1", jpeg), 200);
  EXPECT_EQ(upload("face1", jpeg + " of another"), 200);
  EXPECT_EQ(get("/images/face1.jpg"), jpeg) << "existing pictures aren't replaced";

  const std::string gif = "GIF89a", largeJpeg = jpeg + std::string(100000, ' ');
  EXPECT_EQ(upload("../a", jpeg), 400) << "the name is a path";
  EXPECT_EQ(upload("face2", gif), 400) << "only JPEG files are accepted";
  EXPECT_EQ(upload("face3", largeJpeg), 400) << "the file is larger than 64 KB";
}

// In a lesson, players buy a booster, which is a pack of random cards. The lesson needs one of these cards.
TEST_F(ShopTest, BoosterThatIsBoughtInALessonHasTheNeededCard) {
  const std::string neededCard = "sp_red_smash";
  const int coins = 1000, boosterPrice = 400;
  setCoins("anna", coins);

  const Record booster = buyWith("booster_1", "tutorial_mode", neededCard);
  const std::vector<std::string> cards = runtime::split(toText(booster["resulting_cards"]), ";");
  EXPECT_EQ(cards.size(), 2u) << "this kind of booster has two cards";
  EXPECT_EQ(cards[0], neededCard);
  EXPECT_GE(savedCopies("anna", neededCard), 1);
  EXPECT_EQ(booster["softcurrency"], coins - boosterPrice);
}

TEST_F(ShopTest, PurchasedItemsAreAddedToThePlayer) {
  const int coins = 600, catalysts = savedUser("anna")["catalysts"];
  setCoins("anna", coins);
  setEmeralds("anna", 8000);  // pays for all of these items

  const int catalystsInPack = 10;
  EXPECT_EQ(buy("catalyst_2")["resulting_catalysts"], catalystsInPack)
      << "in spite of its name, clients add this value to the player's catalysts";
  EXPECT_EQ(savedUser("anna")["catalysts"], catalysts + catalystsInPack);

  const int coinsInChest = 1000;
  EXPECT_EQ(buy("chest_1")["softcurrency"], coins + coinsInChest);

  EXPECT_EQ(buy("elixir_1")["exploration_points_gain"], 5) << "an elixir has five points";
  buy("elixir_1");
  EXPECT_EQ(savedUser("anna")["expts_extra"], 2 * 5) << "the points of two elixirs";
}

// The player registered a day ago, with three bonus days of VIP. VIP's end is counted from the registration.
TEST_F(ShopTest, PurchasedVipIsAddedToTheDaysThatAreLeft) {
  const double day = 86400, week = 7 * day;  // seconds
  setEmeralds("anna", 8000);
  editUser("anna", {{"vip_bonus_days", 3}});
  logInAgainAfter(24h);

  EXPECT_EQ(buy("vip_1")["vip_ends_sec"], 3 * day + week);
  EXPECT_EQ(savedUser("anna")["vip_bonus_days"], 0) << "the new end includes the bonus days";
  EXPECT_EQ(buy("vip_1")["vip_ends_sec"], 3 * day + 2 * week);
}

TEST_F(ShopTest, RatingPackageRaisesThePlayerToTheHighestLeague) {
  setEmeralds("anna", 8000);
  editUser("anna", {{"rating", 100}});

  const Record answer = buy("ratingpack");
  EXPECT_EQ(answer["rating"], 2500) << "the highest league begins at this rating";
  EXPECT_EQ(answer["league"], 4);
}

// This package has all cards that players can fuse with simple recipes.
TEST_F(ShopTest, PackageOfFusedCardsAddsMissingCardsAndAllSkills) {
  const auto& fusedCards = rules().items.fuse1_cards;
  const std::string ownedCard = fusedCards[0];
  const int coins = 1600;
  setCoins("anna", coins);
  setEmeralds("anna", 8000);
  giveItem("anna", ownedCard, {.copies = 1, .level = 2});

  const std::string otherCard = "c_red_hammerite";  // isn't in the package
  const Record answer = buyWith("fuse1pack", "cards", {otherCard});
  EXPECT_EQ(answer["softcurrency"], coins) << "packages are paid with emeralds";
  for (const std::string& card : fusedCards) {
    EXPECT_EQ(savedCopies("anna", card), 1) << card << " is missing";
    EXPECT_EQ(savedSkill(card), 1) << card << " has no skill";
  }
  EXPECT_EQ(savedLevel("anna", ownedCard), 2) << "the card that the player had should keep its level";
  EXPECT_EQ(savedCopies("anna", otherCard), 0) << "the client's own list is ignored";
}

TEST_F(ShopTest, PackagesAreOnlySoldToPlayersWhoLackTheirContents) {
  setEmeralds("anna", 20000);
  buy("ratingpack");  // raises her to the highest league
  buy("fuse1pack");   // contains cards
  const Record playerBefore = savedPlayer("anna");

  EXPECT_TRUE(isRejected(buy("ratingpack"))) << "the player is already in the highest league";
  EXPECT_TRUE(isRejected(buy("fuse1pack"))) << "the player already has these cards";
  EXPECT_EQ(savedPlayer("anna"), playerBefore) << "rejected purchases change nothing";
}

TEST_F(ShopTest, ItemsAreOnlySoldIfTheyAreInTheShopAndAffordable) {
  setEmeralds("anna", 4999);
  const Record playerBefore = savedPlayer("anna");

  const std::pair<const char*, const char*> rejected[] = {{"fuse2pack", "it costs 5000 emeralds"},
                                                          {"mrank_1", "only clans sell ranks"},
                                                          {"", "no item"},
                                                          {"starterpack", "it is sold for real money"}};
  for (const auto& [item, reason] : rejected) {
    // A price in the request is ignored.
    EXPECT_TRUE(isRejected(buyWith(item, "price", 0))) << item << ": " << reason;
  }
  EXPECT_EQ(savedPlayer("anna"), playerBefore) << "rejected purchases change nothing";
}

// The player buys a pack of emeralds, which comes with a gift: shards of a random card.
TEST_F(ShopTest, PaidItemsAreAddedOnceTheClientConfirmsThem) {
  const int boughtEmeralds = 500 + 150;  // the pack has a bonus of 150
  const int otherEmeralds = savedEmeralds("anna");
  const runtime::HttpAnswer answer = reportPayment("r1", "emeralds.3");
  EXPECT_EQ(answer.status, 200);
  EXPECT_EQ(answer.body, "booked");
  EXPECT_EQ(reportPayment("r1", "emeralds.3").body, "booked") << "stores may repeat a report";

  const Record pack = fetchPaidItems();
  EXPECT_EQ(pack["pkg_emeralds"], boughtEmeralds);
  EXPECT_EQ(pack["lootbox_type"], 1) << "the gift is of medium size";
  EXPECT_EQ(pack["lootbox_card_shards"], 8) << "such a gift has eight shards";
  EXPECT_EQ(fetchPaidItems(), pack) << "the gift's random card is drawn once";
  EXPECT_FALSE(savedUser("anna").contains("paid_hard_currency"))
      << "the client hasn't confirmed the pack yet";

  for (int i = 0; i < 2; ++i) {  // a second confirmation should add nothing
    EXPECT_TRUE(confirmAndFetchNext("r1").is_null()) << "there was only one purchase";
    EXPECT_EQ(savedUser("anna")["paid_hard_currency"], boughtEmeralds);
    EXPECT_EQ(savedEmeralds("anna"), otherEmeralds) << "bought emeralds are saved apart from others";
    const std::string giftedCard = toText(pack["lootbox_card_id"]);
    EXPECT_EQ(savedCopies("anna", lobby::AllItemsDatabase::ExtractShardId(giftedCard)), 8);
  }
}

// Bought emeralds are saved apart from others.
TEST_F(ShopTest, BoughtEmeraldsAreSpentAfterTheOthers) {
  const int otherEmeralds = 30, boughtEmeralds = 100, price = 45;
  editUser("anna", {{"free_hard_currency", otherEmeralds}, {"paid_hard_currency", boughtEmeralds}});

  buy("catalyst_2");
  EXPECT_EQ(savedEmeralds("anna"), 0);
  EXPECT_EQ(savedUser("anna")["paid_hard_currency"], otherEmeralds + boughtEmeralds - price);
}

// The gift that comes with a pack of emeralds is normally shards of a missing card.
TEST_F(ShopTest, PlayersWithAllCardsGetMoreEmeraldsAsAGift) {
  for (const std::string& card : rules().items.cards_by_tier[0].units) giveItem("anna", card, {});
  reportPayment("r1", "emeralds.3");
  fetchPaidItems();
  confirmAndFetchNext("r1");
  const int emeraldsInPack = 500 + 150, emeraldsInGift = 60;
  EXPECT_EQ(savedUser("anna")["paid_hard_currency"], emeraldsInPack + emeraldsInGift);
}

TEST_F(ShopTest, PaidItemsAreDeliveredOneAfterTheOther) {
  reportPayment("r1", "emeralds.0");
  reportPayment("r2", "starterpack.0");
  reportPayment("r3", "lottery.0");
  const Record emeraldPack = fetchPaidItems();
  EXPECT_EQ(emeraldPack["id"], "r1");
  EXPECT_EQ(confirmAndFetchNext("r2"), emeraldPack)
      << "only fetched items can be confirmed, so r1 is still next";

  EXPECT_EQ(confirmAndFetchNext("r1")["starterpack"], true);
  const int catalysts = savedUser("anna")["catalysts"];
  const int tickets = savedUser("anna")["lottery_tickets"], boughtTickets = 5;
  EXPECT_EQ(confirmAndFetchNext("r2")["lottery_tickets"], boughtTickets);
  EXPECT_TRUE(confirmAndFetchNext("r3").is_null()) << "there are no more purchases";

  EXPECT_EQ(savedUser("anna")["lottery_tickets"], tickets + boughtTickets);
  EXPECT_EQ(savedUser("anna")["paid_soft_currency"], 5000) << "the starter pack has 5000 coins";
  EXPECT_EQ(savedCopies("anna", "starterpack"), 1);
  EXPECT_EQ(savedUser("anna")["catalysts"], catalysts + 10) << "the starter pack has ten catalysts";
  EXPECT_EQ(savedSpecialCards("anna"), 4) << "the starter pack has four golden cards";
}

// Between the payments and the player's next login, the pack gets smaller and more expensive, and lottery
// tickets are no longer sold.
TEST_F(ShopTest, PaidItemsAreDeliveredAsTheyWereSold) {
  const TemporaryFolder folder("shop");
  const server::GameServer::Options options{
      .port = 0, .database = folder.path / "server.db", .testStore = true};
  restartServer(options);
  anna = &logIn("anna");
  reportPayment("r1", "emeralds.0");
  reportPayment("r2", "lottery.0");
  closeAllClients();

  const server::Rules newRules = rulesWith(
      R"({"session": {"inapp_pricelist": {"emeralds": [{"price": 199, "amount": 40}], "lottery": null}}})");
  restartServer(options, newRules);
  anna = &logIn("anna");
  EXPECT_EQ(fetchPaidItems()["pkg_emeralds"], 50);
  EXPECT_EQ(confirmAndFetchNext("r1")["lottery_tickets"], 5);
  confirmAndFetchNext("r2");
  EXPECT_EQ(savedPlayer("anna")["donation_value"], 99 + 99) << "both cost 99 cents";
  stopServer();  // before its database is deleted
}

TEST_F(ShopTest, InvalidPaymentsAreRejected) {
  const std::pair<Record, const char*> payments[] = {
      {payment("r3", "emeralds.6"), "there are six packs of emeralds, from 0 to 5"},
      {payment("r3", "vip.0"), "subscriptions aren't reported as payments"},
      {payment("r3", "emeralds.03"), "a number with a leading zero"},
      {payment("r3", "emeralds"), "no number"},
      {payment("", "emeralds.0"), "no id"},
      {payment("r3", "emeralds.0", "se;nobody;USD;0"), "an unknown player"},
      {payment("r3", "x.0"), "an unknown category"},
      {payment("r3", "emeralds.0", "anna"), "an incomplete payload"},
      {Record::object(), "an empty record"},
      {"r3", "not a record"}};
  for (const auto& [payment, fault] : payments) EXPECT_EQ(reportPayment(payment).status, 400) << fault;
  EXPECT_TRUE(fetchPaidItems().is_null()) << "rejected payments should deliver nothing";
}

TEST_F(ShopTest, PaymentsAreRejectedWithoutTheTestStore) {
  restartServer({.port = 0, .testStore = false});
  EXPECT_EQ(reportPayment("r1", "emeralds.0").status, 404);
}

TEST_F(ShopTest, LotteryPrizesStayTheSameUntilTheNextSpin) {
  EXPECT_TRUE(isRejected(spinLottery())) << "the prizes weren't shown yet";
  const Record prizes = showLottery();
  for (int i = 0; i < 3; ++i) EXPECT_EQ(showLottery(), prizes) << "players could choose their prizes";
}

TEST_F(ShopTest, LotteryOnlyReplacesACardThatThePlayerHasGotSince) {
  const char* prize = "fused_unit_reachable";  // a card that the player doesn't own
  const Record prizes = showLottery();
  const std::string card = toText(prizes[prize]);
  giveItem("anna", card, {});

  Record newPrizes = showLottery();
  EXPECT_NE(newPrizes[prize], card);
  newPrizes[prize] = card;  // undoes the expected change
  EXPECT_EQ(newPrizes, prizes) << "the other prizes should be the same";
}

// In the highest league, two of the prizes are fused units of the highest tier. The player lacks three of
// these units, and gets both of the offered ones elsewhere.
TEST_F(ShopTest, LotteryDoesntOfferTheLastMissingCardTwice) {
  editUser("anna", {{"league", 4}});
  for (const std::string& card : rules().items.fuse1_cards) giveItem("anna", card, {});
  for (const char* card : {"c_red_mekka", "c_green_minotaur", "c_yellow_ogre"}) takeItemAway("anna", card);
  const Record prizes = showLottery();
  for (const char* prize : {"fused_unit_reachable", "fused_unit_top"}) {
    giveItem("anna", toText(prizes[prize]), {});
  }

  const Record newPrizes = showLottery();
  EXPECT_NE(member(newPrizes, "fused_unit_reachable"), member(newPrizes, "fused_unit_top"));
}

TEST_F(ShopTest, LotterySpinsWinOneOfTheShownPrizes) {
  editUser("anna", {{"lottery_tickets", 200}});
  Record shownPrizes = showLottery();
  std::set<std::string> wonPrizes;
  for (int i = 0; i < 150; ++i) {
    ASSERT_EQ(shownPrizes.size(), 12u) << "clients show twelve prizes";
    const Record answer = spinLottery();
    const std::string prize = toText(answer["prize_type"]);  // such as "coins_big"
    ASSERT_TRUE(shownPrizes.contains(prize)) << prize;
    EXPECT_EQ(answer["prize_value"], shownPrizes[prize]);

    wonPrizes.insert(prize);
    shownPrizes = answer["slots"];  // for the next spin
  }
  EXPECT_GT(wonPrizes.size(), 6u) << "150 spins should win many different prizes";
}

TEST_F(ShopTest, LotterySpinsCostATicket) {
  int tickets = 200;
  editUser("anna", {{"lottery_tickets", tickets}});
  showLottery();
  for (int i = 0; i < 150; ++i) {
    const Record answer = spinLottery();
    --tickets;
    const bool hasWonTickets = toText(answer["prize_type"]).starts_with("tickets");
    if (hasWonTickets) tickets += int(answer["gain"]);
    EXPECT_EQ(answer["tickets"], tickets);
  }

  editUser("anna", {{"lottery_tickets", 0}});
  EXPECT_TRUE(isRejected(spinLottery())) << "the player has no tickets";
}

TEST_F(ShopTest, AmountsWonInTheLotteryAreAddedToThePlayer) {
  const std::map<std::string, const char*> savedFields = {{"coins", "free_soft_currency"},
                                                          {"emeralds", "free_hard_currency"},
                                                          {"catalysts", "catalysts"},
                                                          {"expts", "expts_extra"},
                                                          {"tome", "tomes"},
                                                          {"rune", "runes"}};
  editUser("anna", {{"lottery_tickets", 150}});
  showLottery();
  for (int i = 0; i < 150; ++i) {
    const Record userBefore = savedUser("anna");
    const Record answer = spinLottery();
    const std::string prize = toText(answer["prize_type"]);
    const std::string kind = runtime::split(prize, "_")[0];  // such as "coins" in "coins_big"
    if (!savedFields.contains(kind)) continue;               // a card or tickets

    const char* field = savedFields.at(kind);
    const int amountBefore = runtime::toInteger(member(userBefore, field));
    EXPECT_EQ(savedUser("anna")[field], amountBefore + int(answer["gain"])) << prize;
  }
}

// Four of the prizes are cards. For each of them, there is only one card that the player lacks.
TEST_F(ShopTest, LotteryOnlyHasCardsThatThePlayerLacks) {
  const std::string missingBlackCard = "sp_red_smash";
  const std::string missingFusedUnit = "c_red_exorcist";
  const std::string missingTopUnit = "c_red_mekka";  // of the highest tier
  const std::string missingUnitOfShards = "c_red_general";
  for (const std::string& card : rules().items.special_cards) giveItem("anna", card, {.level = 1});  // black
  for (const std::string& card : rules().items.fuse1_cards) giveItem("anna", card, {});
  for (const std::string& card : rules().items.cards_by_tier[0].units) giveItem("anna", card, {});
  giveItem("anna", missingBlackCard, {.level = 0});  // a golden one
  for (const std::string& card : {missingFusedUnit, missingTopUnit, missingUnitOfShards}) {
    takeItemAway("anna", card);
  }

  Record prizes = showLottery();
  EXPECT_EQ(prizes["black_card"], missingBlackCard);
  EXPECT_EQ(prizes["fused_unit_reachable"], missingFusedUnit);
  EXPECT_EQ(prizes["fused_unit_top"], missingTopUnit);
  EXPECT_EQ(prizes["conquest_card"], missingUnitOfShards);
}

// Some prizes are cards: a special card that is black (level 1), or a unit with its skill.
TEST_F(ShopTest, CardsWonInTheLotteryAreBlackOrHaveTheirSkill) {
  editUser("anna", {{"lottery_tickets", 300}});
  showLottery();
  int wonCards = 0;
  for (int i = 0; i < 300; ++i) {
    const Record answer = spinLottery();
    const bool isCard = answer["prize_value"].is_string();
    if (!isCard) continue;

    ++wonCards;
    const std::string card = toText(answer["prize_value"]);
    EXPECT_TRUE(chatReportsCard(card)) << card;
    if (answer["prize_type"] == "black_card") {
      EXPECT_EQ(savedLevel("anna", card), 1) << card << " should be black";
    } else {
      EXPECT_EQ(savedSkill(card), 1) << card << " should come with its skill";
    }
  }
  EXPECT_GT(wonCards, 0);
}

TEST_F(ShopTest, DragonEggCantBePickedUpAgainAtOnce) {
  const Record egg = pickUpDragonEgg();
  EXPECT_EQ(egg["softcurrency"], savedCoins("anna"));
  EXPECT_GT(egg["softcurrency_gain"], 0);
  EXPECT_TRUE(pickUpDragonEgg().contains("error"));

  logInAgainAfter(Milliseconds(egg["next_regen_time_ms"]));
  EXPECT_FALSE(pickUpDragonEgg().contains("error")) << "the next egg should be ready";
}

TEST_F(ShopTest, OnlyStartedVideosAreRewarded) {
  EXPECT_EQ(reportVideo("v0").status, 400) << "no video was started";
  EXPECT_FALSE(startVideo("hardcurrency")) << "there is no such reward";

  const int emeralds = savedEmeralds("anna");
  EXPECT_TRUE(startVideo("emeralds"));
  EXPECT_EQ(reportVideo("v1").body, "booked");
  EXPECT_EQ(reportVideo("v2").status, 400) << "one reward for each start";

  EXPECT_EQ(fetchPaidItems()["rv_emeralds"], 1) << "a video is worth one emerald";
  EXPECT_TRUE(confirmAndFetchNext("v1").is_null()) << "there are no more rewards";
  EXPECT_EQ(savedEmeralds("anna"), emeralds + 1);
  EXPECT_FALSE(hasPaidBefore()) << "videos aren't purchases";
}

TEST_F(ShopTest, RewardsOfVideosAreAddedToThePlayer) {
  const struct {
    const char *reward, *savedField;
    int amount;
  } rewards[] = {
      {"catalysts", "catalysts", 1}, {"scrolls", "scrolls", 5}, {"bosscoins", "free_soft_currency", 100}};
  for (const auto& [reward, savedField, amount] : rewards) {
    const int amountBefore = runtime::toInteger(member(savedUser("anna"), savedField));
    startVideo(reward);
    reportVideo(/*paymentId=*/reward);
    fetchPaidItems();
    confirmAndFetchNext(reward);
    EXPECT_EQ(savedUser("anna")[savedField], amountBefore + amount) << reward;
  }
}

TEST_F(ShopTest, VideoCanRefillThePlayersRaids) {
  EXPECT_TRUE(startVideo("raids"));
  editUser("anna", {{"raid_trials", 0}});
  EXPECT_EQ(reportVideo("v1").body, "booked");
  fetchPaidItems();
  confirmAndFetchNext("v1");
  EXPECT_EQ(savedUser("anna")["raid_trials"], 5) << "players can have five raids";
}

// When the client confirms the reward of a video, the server refills the player's raids, and removes
// "raids_given_back" from the player's record. This moves the values behind it in memory, such as the list of
// payments, which the server is using at this moment.
TEST_F(ShopTest, RefilledRaidsLeaveOtherPaymentsIntact) {
  editPlayer("anna", [](Record& player) { player["raids_given_back"] = 1; });
  editUser("anna", {{"raid_trials", 0}});
  startVideo("raids");
  reportVideo("v1");
  reportPayment("r1", "emeralds.0");

  fetchPaidItems();
  EXPECT_EQ(confirmAndFetchNext("v1")["id"], "r1") << "the next payment";
  EXPECT_FALSE(savedPlayer("anna").contains("raids_given_back"));
  EXPECT_EQ(savedUser("anna")["raid_trials"], 5) << "players can have five raids";
}

// Each start takes one of five points, which regenerate within hours.
TEST_F(ShopTest, VideosAreLimitedAndMustBeReportedWithinADay) {
  for (int i = 0; i < 5; ++i) EXPECT_TRUE(startVideo("scrolls"));
  EXPECT_FALSE(startVideo("scrolls")) << "no points left";

  logInAgainAfter(12h);
  EXPECT_EQ(reportVideo("v1").body, "booked") << "the device may have been on standby for half a day";

  EXPECT_TRUE(startVideo("scrolls"));
  logInAgainAfter(25h);
  EXPECT_EQ(reportVideo("v2").status, 400) << "the video was started more than a day ago";
}

// Players can subscribe to VIP for 30 days at a time, which is the product "vip.0". The store reports when a
// subscription begins, and when the player cancels or resumes it.
struct SubscriptionTest : ShopTest {
  static constexpr double day = 86400e3, minute = 60e3;  // milliseconds

  runtime::HttpAnswer subscribe(const std::string& product) { return reportChange(/*action=*/0, product); }
  runtime::HttpAnswer resume(const std::string& subscription) {
    return reportChange(/*action=*/1, subscription);
  }
  runtime::HttpAnswer cancel(const std::string& subscription) {
    return reportChange(/*action=*/2, subscription);
  }
  runtime::HttpAnswer reportChange(int action, const std::string& productOrSubscription) {
    const Record change = {{"action", action}, {"id", productOrSubscription}, {"payload", "se;anna;USD;499"}};
    return send({.url = "/store/subscriptions", .method = "POST", .body = change.dump()});
  }

  // What clients show
  Record fetchSubscriptions() { return anna->request("user.fetch_inapp_subscriptions"); }
  bool hasSubscription() { return !fetchSubscriptions()["subscriptions"].empty(); }
  bool hasVip() { return fetchSubscriptions().contains("vip_ends_ms"); }
  // Since the player's registration; 0 without VIP
  double vipEnd() { return runtime::toNumber(member(fetchSubscriptions(), "vip_ends_ms")); }
};

TEST_F(SubscriptionTest, PlayersCanHaveOneSubscriptionAtATime) {
  for (const char* unknown : {"vip.7", "emeralds.0", "vip"}) {
    EXPECT_EQ(subscribe(unknown).status, 400) << unknown;
  }
  EXPECT_EQ(subscribe("vip.0").status, 200);
  EXPECT_EQ(subscribe("vip.0").status, 400) << "the player already has a subscription";
}

// The player has bought a week of VIP before, which continues after the subscription.
TEST_F(SubscriptionTest, SubscriptionIsRenewedUntilItIsCancelled) {
  EXPECT_FALSE(hasSubscription());
  EXPECT_FALSE(hasVip());

  editPlayer("anna", [&](Record& player) { player["session"]["vip_ends_ms"] = 7 * day; });
  const std::string id = subscribe("vip.0").body;
  EXPECT_NEAR(vipEnd(), (30 + 7) * day, minute);

  logInAgainAfter(100 * 24h);  // the fourth period has begun
  EXPECT_NEAR(vipEnd(), (4 * 30 + 7) * day, minute);
  const Record subscription = fetchSubscriptions()["subscriptions"][id];
  EXPECT_NEAR(double(subscription["period_end_gametime_ms"]), 4 * 30 * day, minute);

  EXPECT_EQ(cancel("another").status, 400) << "there is no such subscription";
  EXPECT_EQ(cancel(id).status, 200);
  EXPECT_EQ(fetchSubscriptions()["subscriptions"][id]["pending_cancel"], true);
  EXPECT_EQ(resume(id).status, 200);
  EXPECT_EQ(fetchSubscriptions()["subscriptions"][id]["pending_cancel"], false);
  EXPECT_EQ(cancel(id).status, 200);
  EXPECT_TRUE(hasVip()) << "VIP lasts until the end of the paid period";

  logInAgainAfter(21 * 24h);  // day 121
  EXPECT_FALSE(hasSubscription()) << "it should end after four periods";
  EXPECT_TRUE(hasVip()) << "the week that was bought before isn't over";

  logInAgainAfter(7 * 24h);  // day 128
  EXPECT_FALSE(hasSubscription());
  EXPECT_FALSE(hasVip());
}

// Lobbies have places for six daily bonuses and twelve lottery prizes, and need a price for each item.
TEST(Rules, RulesThatLobbiesCantShowAreRejected) {
  const char* oneBonusAndOnePriceWithoutTomes = R"({
      "config": {"dailybonus_tab": [["SOFTCURRENCY", 200]], "SHOP_PRICELIST": ["booster_1,0,300"]},
      "rules": {"lottery": {"prizes": {"tome": null}}}})";
  const std::string error = errorThrownBy([&] { rulesWith(oneBonusAndOnePriceWithoutTomes); });
  EXPECT_THAT(error, HasSubstr("lottery.prizes: 11 ")) << "without tomes, only eleven prizes are left";
  EXPECT_THAT(error, HasSubstr("dailybonus_tab")) << "there is only one day";
  EXPECT_THAT(error, HasSubstr("booster_2")) << "it has no price";
  EXPECT_THAT(error, HasSubstr("vip_1")) << "it has no price";
  EXPECT_THAT(error, testing::Not(HasSubstr("booster_1"))) << "it has a price";
}
