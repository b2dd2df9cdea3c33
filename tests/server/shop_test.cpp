// Purchases, payments, the lottery and the dragon egg
#include <fstream>

#include "game_fixture.h"
#include "runtime/lists.h"
#include "runtime/text.h"
#include "server/store.h"

using runtime::toText, runtime::toUnsigned;

struct ShopTest : GameFixture {
  ShopTest() { restartServer({.port = 0, .testStore = true}); }

  // Fields of an item in the player's record
  static constexpr const char *copies = "N", *level = "L", *skill = "S";
  int savedField(const std::string& item, const char* field) {
    return runtime::toInteger(member(member(savedUser("anna")["inv_items"]["items"], item), field));
  }
  Record buy(const char* item, Record data = Record::object()) {
    data["sku_id"] = item;
    return anna().request("shop.purchase", std::move(data));
  }

  // Sends the server a plain HTTP request.
  runtime::HttpAnswer send(runtime::HttpRequest request) {
    request.url = server->address() + request.url;
    std::optional<runtime::HttpAnswer> answer;
    const runtime::HttpCall call =
        anna().http.send(request, [&](runtime::HttpAnswer given) { answer = std::move(given); });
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
  // Clients receive what was paid as a transaction. The player gets it once the client confirms it.
  Record fetchTransaction() { return confirmTransaction(nullptr); }
  Record confirmTransaction(const Record& id) {  // returns the next one
    return member(anna().request("user.poll_pending_transactions", {{"received", id}}), "inapp_txn");
  }
  bool hasPaidBefore() {
    constexpr unsigned payerFlag = 1 << 2;
    return toUnsigned(member(savedUser("anna"), "flags")) & payerFlag;
  }

  Record showLottery() { return anna().request("misc: generate_lottery_slots")["slots"]; }
  Record spinLottery() {
    return anna().request("misc: spin_lottery", {{"top_fused_units", {"c_red_hammerite"}}});
  }

  // Starts a video for a reward of this type. Returns false if the server doesn't allow it.
  bool startVideo(const char* reward) {
    return !hasFailed(anna().request("misc: rewads_start_playback", {{"type", reward}, {"amount", 1000000}}));
  }

  Client& anna() {
    if (clients.empty()) logIn("anna");
    return *clients.front();
  }
};

// Some stores need an order before a purchase. They ask the payment gateway whether it was paid. A payment
// doesn't name its order: it is for the latest one of the same product, since earlier ones may have been
// cancelled.
TEST_F(ShopTest, OrdersAreConfirmedOnceTheyArePaid) {
  anna();
  EXPECT_TRUE(isRejected(anna().request("payment.bootstrap", {{"sku_id", "emeralds.99"}})))
      << "there is no such product";
  anna().request("payment.bootstrap", {{"sku_id", "emeralds.0"}});  // the player cancels this purchase
  const Record order = anna().request("payment.bootstrap", {{"sku_id", "emeralds.0"}, {"ui_lang", "en"}});
  const auto askGateway = [&](const std::string& orderId) {
    return get("/payments/gp.php?sandbox=false&transid=" + toText(order["txn_id"]) + "&orderid=" + orderId);
  };
  const std::string orderId = toText(order["order_id"]);
  EXPECT_EQ(askGateway(orderId), "false");
  EXPECT_EQ(reportPayment(/*id=*/"7", "emeralds.0").body, "booked");
  EXPECT_EQ(askGateway(orderId), "true");
  EXPECT_EQ(askGateway("other"), "false") << "the transaction has a different order";

  const Record goods = fetchTransaction();
  confirmTransaction(goods["id"]);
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

TEST_F(ShopTest, PurchasedItemsAreAddedToThePlayer) {
  anna();
  const int coins = 1000, boosterPrice = 400, coinsInChest = 1000;
  editPlayer("anna", [&](Record& player) {
    player["user"]["free_soft_currency"] = coins;
    player["user"]["free_hard_currency"] = 8000;
  });
  // A lesson needs this card from the booster.
  const Record booster = buy("booster_1", {{"tutorial_mode", "sp_red_smash"}});
  const auto cards = runtime::split(toText(booster["resulting_cards"]), ";");
  EXPECT_EQ(cards.size(), 2u) << "this kind of booster has two cards";
  EXPECT_EQ(cards[0], "sp_red_smash");
  EXPECT_GE(savedCopies("anna", "sp_red_smash"), 1);
  EXPECT_EQ(booster["softcurrency"], coins - boosterPrice);

  // The other items are paid with emeralds.
  const int catalysts = savedUser("anna")["catalysts"];
  EXPECT_EQ(buy("catalyst_2")["resulting_catalysts"], 10) << "this pack has ten catalysts";
  EXPECT_EQ(savedUser("anna")["catalysts"], catalysts + 10);
  EXPECT_EQ(buy("chest_1")["softcurrency"], coins - boosterPrice + coinsInChest);
  EXPECT_EQ(buy("elixir_1")["exploration_points_gain"], 5) << "an elixir has five points";
  buy("elixir_1");
  EXPECT_EQ(savedUser("anna")["expts_extra"], 2 * 5);
}

// The player has three bonus days, and buys a week of VIP twice.
TEST_F(ShopTest, PurchasedVipIsAddedToTheDaysThatAreLeft) {
  anna();
  editPlayer("anna", [](Record& player) {
    player["user"]["free_hard_currency"] = 8000;
    player["user"]["vip_bonus_days"] = 3;
  });
  skipTime(1s);
  const double day = 86400, week = 7 * day;  // seconds
  const double firstEnd = buy("vip_1")["vip_ends_sec"];
  EXPECT_NEAR(firstEnd, week + 3 * day, 60);
  EXPECT_EQ(savedUser("anna")["vip_bonus_days"], 0) << "bonus days are used up";
  EXPECT_NEAR(double(buy("vip_1")["vip_ends_sec"]), firstEnd + week, 1);
}

// One package raises the rating to the highest league, others contain all fused cards of a kind.
TEST_F(ShopTest, PackagesAreOnlySoldToPlayersWhoLackTheirContents) {
  anna();
  const auto& fusedCards = rules().items.fuse1_cards;
  const int coins = 1600;
  editPlayer("anna", [&](Record& player) {
    player["user"]["free_soft_currency"] = coins;
    player["user"]["free_hard_currency"] = 8000;
    player["user"]["rating"] = 100;
    player["user"]["inv_items"]["items"][fusedCards[0]] = {{copies, 1}, {level, 2}};
  });
  const Record rating = buy("ratingpack");
  EXPECT_EQ(rating["rating"], 2500) << "the highest league begins at this rating";
  EXPECT_EQ(rating["league"], 4);

  EXPECT_EQ(buy("fuse1pack", {{"cards", {"c_red_hammerite"}}})["softcurrency"], coins)
      << "packages are paid with emeralds";
  for (const std::string& card : fusedCards) EXPECT_EQ(savedField(card, skill), 1) << card << " has no skill";
  EXPECT_EQ(savedField(fusedCards[0], level), 2) << "the card that the player had should keep its level";
  EXPECT_EQ(savedCopies("anna", "c_red_hammerite"), 0) << "the client's own list is ignored";

  const Record before = savedPlayer("anna");
  const std::pair<const char*, const char*> rejected[] = {
      {"ratingpack", "the player is in the highest league"},
      {"fuse1pack", "the player has these cards"},
      {"fuse2pack", "the player has 3500 emeralds left, and it costs 5000"},
      {"mrank_1", "only clans sell ranks"},
      {"", "no item"},
      {"starterpack", "it is sold for real money"}};
  for (const auto& [item, reason] : rejected) {
    EXPECT_TRUE(isRejected(buy(item, {{"price", 0}}))) << item << ": " << reason;
  }
  EXPECT_EQ(savedPlayer("anna"), before) << "rejected purchases change nothing";
}

// The player buys 500 emeralds with a bonus of 150, which come with a gift (r1), and a starter pack (r2).
// `confirmTransaction` returns the next purchase that isn't confirmed yet.
TEST_F(ShopTest, PaidItemsAreAddedOnceTheClientConfirmsThem) {
  anna();
  const int emeralds = savedEmeralds("anna");
  const runtime::HttpAnswer answer = reportPayment("r1", "emeralds.3");
  EXPECT_EQ(std::pair(answer.status, answer.body), std::pair(200, std::string("booked")));
  EXPECT_EQ(reportPayment("r1", "emeralds.3").body, "booked") << "stores may repeat a report";
  EXPECT_EQ(reportPayment("r2", "starterpack.0").body, "booked");

  const Record purchase = fetchTransaction();
  EXPECT_EQ(purchase["pkg_emeralds"], 500 + 150);
  EXPECT_EQ(purchase["lootbox_type"], 1) << "the gift is of medium size";
  EXPECT_EQ(purchase["lootbox_card_shards"], 8) << "such a gift has eight shards of a card";
  EXPECT_EQ(fetchTransaction(), purchase) << "random contents are drawn once";
  EXPECT_EQ(confirmTransaction("r2"), purchase) << "only delivered items can be confirmed";
  EXPECT_EQ(savedEmeralds("anna"), emeralds);
  EXPECT_FALSE(savedUser("anna").contains("paid_hard_currency")) << "no purchase was confirmed yet";

  const Record starterPack = confirmTransaction("r1");
  EXPECT_EQ(savedUser("anna")["paid_hard_currency"], 500 + 150);
  const std::string giftedCard = toText(purchase["lootbox_card_id"]);
  EXPECT_EQ(savedCopies("anna", lobby::AllItemsDatabase::ExtractShardId(giftedCard)), 8);
  EXPECT_TRUE(hasPaidBefore());

  EXPECT_EQ(starterPack["starterpack"], true);
  EXPECT_TRUE(confirmTransaction("r2").is_null()) << "there are no more purchases";
  EXPECT_TRUE(confirmTransaction("r1").is_null());
  EXPECT_EQ(savedUser("anna")["paid_hard_currency"], 500 + 150) << "r1 was confirmed twice";
  EXPECT_EQ(savedUser("anna")["paid_soft_currency"], 5000) << "the starter pack has 5000 coins";
  EXPECT_EQ(savedCopies("anna", "starterpack"), 1);
}

TEST_F(ShopTest, InvalidPaymentsAreRejected) {
  anna();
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
  EXPECT_TRUE(fetchTransaction().is_null()) << "rejected payments should deliver nothing";
}

TEST_F(ShopTest, PaymentsAreRejectedWithoutTheTestStore) {
  anna();
  restartServer({.port = 0, .testStore = false});
  EXPECT_EQ(reportPayment("r1", "emeralds.0").status, 404);
}

TEST_F(ShopTest, LotteryPrizesStayTheSameUntilTheNextSpin) {
  EXPECT_TRUE(isRejected(spinLottery())) << "the prizes weren't shown yet";
  const Record prizes = showLottery();
  for (int i = 0; i < 3; ++i) EXPECT_EQ(showLottery(), prizes) << "players could choose their prizes";

  // Only a card that the player has got in the meantime is replaced.
  const std::string card = toText(prizes["fused_unit_reachable"]);
  editPlayer("anna", [&](Record& player) { player["user"]["inv_items"]["items"][card] = {{copies, 1}}; });
  Record newPrizes = showLottery();
  EXPECT_NE(newPrizes["fused_unit_reachable"], card);
  newPrizes["fused_unit_reachable"] = card;
  EXPECT_EQ(newPrizes, prizes) << "the other prizes should be the same";
}

TEST_F(ShopTest, LotterySpinsCostTickets) {
  Record prizes = showLottery();
  editPlayer("anna", [](Record& player) { player["user"]["lottery_tickets"] = 200; });
  std::set<std::string> wonPrizes;
  for (int i = 0; i < 150; ++i) {
    ASSERT_EQ(prizes.size(), 12u) << "clients show twelve prizes";
    const Record before = savedUser("anna"), answer = spinLottery();
    const std::string prize = toText(answer["prize_type"]);
    ASSERT_TRUE(prizes.contains(prize)) << prize;
    EXPECT_EQ(answer["prize_value"], prizes[prize]);
    const int wonTickets = prize.starts_with("tickets") ? int(answer["gain"]) : 0;
    EXPECT_EQ(answer["tickets"], int(before["lottery_tickets"]) - 1 + wonTickets);

    const bool isCard = answer["prize_value"].is_string();
    if (isCard) {
      const std::string card = toText(answer["prize_value"]);
      // A black card is a special card of level 1. Other cards come with their skill.
      const bool isBlack = prize == "black_card";
      EXPECT_EQ(savedField(card, isBlack ? level : skill), 1) << card;
      EXPECT_EQ(member(member(before["inv_items"]["items"], card), isBlack ? level : copies), nullptr)
          << "the player already had the card";
    }
    wonPrizes.insert(prize);
    prizes = answer["slots"];  // for the next spin
  }
  EXPECT_GT(wonPrizes.size(), 6u) << "150 spins should win many different prizes";
  editPlayer("anna", [](Record& player) { player["user"]["lottery_tickets"] = 0; });
  EXPECT_TRUE(isRejected(spinLottery())) << "the player has no tickets";
}

TEST_F(ShopTest, DragonEggCantBePickedUpAgainAtOnce) {
  const auto pickUpEgg = [&] { return anna().request("misc: pickup_dragonegg"); };
  const Record egg = pickUpEgg();
  EXPECT_EQ(egg["softcurrency"], savedCoins("anna"));
  EXPECT_GT(egg["softcurrency_gain"], 0);
  EXPECT_TRUE(pickUpEgg().contains("error"));
  skipTime(Milliseconds(egg["next_regen_time_ms"]));
  closeAllClients();
  EXPECT_FALSE(pickUpEgg().contains("error")) << "the next egg should be ready";
}

// Players watch videos for a reward. The store reports the end of a video as a payment.
TEST_F(ShopTest, OnlyStartedVideosAreRewarded) {
  EXPECT_EQ(reportPayment("v0", "video").status, 400) << "no video was started";
  EXPECT_FALSE(startVideo("hardcurrency")) << "there is no such reward";
  const int emeralds = savedEmeralds("anna");
  EXPECT_TRUE(startVideo("emeralds"));
  EXPECT_EQ(reportPayment("v1", "video").body, "booked");
  EXPECT_EQ(reportPayment("v2", "video").status, 400) << "one reward for each start";
  EXPECT_EQ(fetchTransaction()["rv_emeralds"], 1) << "a video is worth one emerald";
  EXPECT_TRUE(confirmTransaction("v1").is_null()) << "there are no more rewards";
  EXPECT_EQ(savedEmeralds("anna"), emeralds + 1);
  EXPECT_FALSE(hasPaidBefore()) << "videos aren't purchases";
}

TEST_F(ShopTest, VideoCanRefillThePlayersRaids) {
  anna();
  // The reward for the video removes this value, which moves the values behind it in the record. These
  // include the payments, which must stay intact.
  editPlayer("anna", [](Record& player) { player["raids_given_back"] = 1; });
  EXPECT_TRUE(startVideo("raids"));
  editPlayer("anna", [](Record& player) { player["user"]["raid_trials"] = 0; });
  EXPECT_EQ(reportPayment("v3", "video").body, "booked");
  fetchTransaction();
  confirmTransaction("v3");
  EXPECT_EQ(savedUser("anna")["raid_trials"], 5) << "players can have five raids";
}

// Each start takes one of five points, which regenerate within hours. The store reports the end of the latest
// video, with a new id for each report.
TEST_F(ShopTest, VideosAreLimitedAndMustBeReportedWithinADay) {
  for (int i = 0; i < 5; ++i) EXPECT_TRUE(startVideo("scrolls"));
  EXPECT_FALSE(startVideo("scrolls")) << "no points left";
  skipTime(12h);
  closeAllClients();
  EXPECT_EQ(reportPayment("v4", "video").body, "booked") << "the device was on standby meanwhile";
  EXPECT_TRUE(startVideo("scrolls"));
  skipTime(25h);
  closeAllClients();
  EXPECT_EQ(reportPayment("v5", "video").status, 400) << "too late";
}

// The player has a week of VIP, and subscribes to more for 30 days at a time (the product vip.0).
TEST_F(ShopTest, SubscriptionIsRenewedUntilItIsCancelled) {
  anna();
  enum Action { subscribe = 0, resume = 1, cancel = 2 };  // as the store reports them
  const auto report = [&](Action action, const std::string& productOrId) {
    const Record change{{"action", int(action)}, {"id", productOrId}, {"payload", "se;anna;USD;499"}};
    return send({.url = "/store/subscriptions", .method = "POST", .body = change.dump()});
  };
  const auto fetch = [&] { return anna().request("user.fetch_inapp_subscriptions"); };
  const auto hasNeitherVipNorSubscription = [&] {
    const Record answer = fetch();
    return answer["subscriptions"].empty() && !answer.contains("vip_ends_ms");
  };
  const auto skipDays = [&](int days) {
    skipTime(days * 24h);
    closeAllClients();
  };
  const double day = 86400e3, minute = 60e3;
  EXPECT_TRUE(hasNeitherVipNorSubscription());
  for (const char* unknown : {"vip.7", "emeralds.0", "vip"}) {
    EXPECT_EQ(report(subscribe, unknown).status, 400) << unknown;
  }
  editPlayer("anna", [&](Record& player) { player["session"]["vip_ends_ms"] = 7 * day; });
  const runtime::HttpAnswer answer = report(subscribe, "vip.0");
  EXPECT_EQ(answer.status, 200);
  const std::string id = answer.body;
  EXPECT_EQ(report(subscribe, "vip.0").status, 400) << "one subscription at a time";
  EXPECT_NEAR(double(fetch()["vip_ends_ms"]), (30 + 7) * day, minute)
      << "days that were bought follow the subscription";

  skipDays(40);  // the second period has begun
  EXPECT_NEAR(double(fetch()["vip_ends_ms"]), (2 * 30 + 7) * day, minute);
  EXPECT_NEAR(double(fetch()["subscriptions"][id]["period_end_gametime_ms"]), 2 * 30 * day, minute);
  EXPECT_EQ(report(cancel, "another").status, 400) << "there is no such subscription";
  EXPECT_EQ(report(cancel, id).status, 200);
  EXPECT_EQ(fetch()["subscriptions"][id]["pending_cancel"], true);
  EXPECT_EQ(report(resume, id).status, 200);
  EXPECT_EQ(report(cancel, id).status, 200);
  EXPECT_TRUE(fetch().contains("vip_ends_ms")) << "VIP lasts until the end of the paid period";

  skipDays(21);  // day 61: the subscription has ended, but not the week that was bought
  EXPECT_TRUE(fetch()["subscriptions"].empty());
  EXPECT_FALSE(hasNeitherVipNorSubscription());
  skipDays(7);  // day 68
  EXPECT_TRUE(hasNeitherVipNorSubscription());
}

// Lobbies have places for six daily bonuses and twelve lottery prizes, and need a price for each item.
TEST(Rules, RulesThatLobbiesCantShowAreRejected) {
  const auto file = std::filesystem::temp_directory_path() / ("rules" + std::to_string(getpid()));
  // One day of bonuses, one price, and only eleven of the prizes that aren't cards
  std::ofstream(file) << R"({"config": {"dailybonus_tab": [["SOFTCURRENCY", 200]],
                                        "SHOP_PRICELIST": ["booster_1,0,300"]},
                             "rules": {"lottery": {"prizes": {"tome": null}}}})";
  try {
    const server::Rules rules(applicationFolder() / "assets", file);
    ADD_FAILURE() << "incomplete rules were accepted";
  } catch (const std::runtime_error& error) {
    EXPECT_THAT(error.what(),
                testing::AllOf(testing::HasSubstr("lottery.prizes: 11 "),
                               testing::HasSubstr("dailybonus_tab"), testing::HasSubstr("booster_2"),
                               testing::HasSubstr("vip_1"), testing::Not(testing::HasSubstr("booster_1"))));
  }
  std::filesystem::remove(file);
}
