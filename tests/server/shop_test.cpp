// Purchases, payments, the lottery and the dragon egg
#include <fstream>

#include "game_fixture.h"
#include "runtime/lists.h"
#include "runtime/text.h"
#include "server/store.h"

using runtime::toText, runtime::toUnsigned;

struct ShopTest : GameFixture {
  ShopTest() { restartServer({.port = 0, .testStore = true}); }

  // A field of an item in the player's record, such as "L" for its level or "S" for the skill
  int savedField(const std::string& item, const char* field) {
    return runtime::toInteger(member(member(savedUser("anna")["inv_items"]["items"], item), field));
  }
  Record buy(const char* item, Record data = Record::object()) {
    data["sku_id"] = item;
    return anna().request("shop.purchase", std::move(data));
  }
  // Sends the server a message as the test store does, and returns the status and body of the answer.
  std::pair<int, std::string> postToStore(const std::string& path, const Record& what) {
    std::optional<runtime::HttpAnswer> answer;
    const runtime::HttpCall call =
        anna().http.send({.url = server->address() + path, .method = "POST", .body = what.dump()},
                         [&](runtime::HttpAnswer given) { answer = std::move(given); });
    EXPECT_TRUE(runUntil([&] { return answer.has_value(); }));
    return {answer->status, answer->body};
  }
  std::pair<int, std::string> pay(const Record& payment) { return postToStore("/store/payments", payment); }
  Record payment(const char* id, const char* product, const char* payload = "se;anna;USD;0") {
    return {{"id", id}, {"product", product}, {"payload", payload}};
  }
  Record poll(const Record& received = nullptr) {
    return member(anna().request("user.poll_pending_transactions", {{"received", received}}), "inapp_txn");
  }
  Client& anna() {
    if (clients.empty()) logIn("anna");
    return *clients.front();
  }
};

TEST_F(ShopTest, OrdersAreConfirmedOnceTheyArePaid) {
  anna();
  const auto get = [&](const std::string& path) {
    std::optional<runtime::HttpAnswer> answer;
    const runtime::HttpCall call = anna().http.send(
        {.url = server->address() + path}, [&](runtime::HttpAnswer given) { answer = std::move(given); });
    EXPECT_TRUE(runUntil([&] { return answer.has_value(); }));
    return answer->body;
  };
  EXPECT_TRUE(isRejected(anna().request("payment.bootstrap", {{"sku_id", "emeralds.99"}})));
  anna().request("payment.bootstrap", {{"sku_id", "emeralds.0"}});  // the player cancels this purchase
  const Record order = anna().request("payment.bootstrap", {{"sku_id", "emeralds.0"}, {"ui_lang", "en"}});
  const std::string txn = toText(order["txn_id"]), id = toText(order["order_id"]);
  const std::string gateway = "/payments/gp.php?sandbox=false&transid=" + txn + "&orderid=";
  EXPECT_EQ(get(gateway + id), "false");
  EXPECT_EQ(pay(payment("7", "emeralds.0")).second, "booked");
  EXPECT_EQ(get(gateway + id), "true");
  EXPECT_EQ(get(gateway + "other"), "false");
  const Record goods = poll();
  poll(goods["id"]);
  EXPECT_EQ(savedPlayer("anna")["donation_value"],
            rules().file->at("session")["inapp_pricelist"]["emeralds"][0]["price"]);

  // Pictures that clients upload for other players to see
  const auto upload = [&](const char* name, const std::string& picture) {
    std::optional<runtime::HttpAnswer> answer;
    const runtime::HttpCall call = anna().http.send(
        {.url = server->address() + "/images/upload.php?filename=" + name, .method = "POST", .body = picture},
        [&](runtime::HttpAnswer given) { answer = std::move(given); });
    EXPECT_TRUE(runUntil([&] { return answer.has_value(); }));
    return answer->status;
  };
  const std::string jpeg = "\xFF\xD8\xFF face";
  EXPECT_EQ(upload("face1", jpeg), 200);
  EXPECT_EQ(upload("face1", jpeg + " of another"), 200);
  EXPECT_EQ(get("/images/face1.jpg"), jpeg) << "existing pictures aren't replaced";
  for (const auto& [name, picture] : {std::pair("../a", jpeg),
                                      {"face2", std::string("GIF89a")},
                                      {"face3", jpeg + std::string(100000, ' ')}})
    EXPECT_EQ(upload(name, picture), 400) << name;
}

TEST_F(ShopTest, PurchasedItemsAreAddedToThePlayer) {
  anna();
  editPlayer("anna", [](Record& player) {
    player["user"]["free_soft_currency"] = 1000;
    player["user"]["free_hard_currency"] = 8000;
    player["user"]["rating"] = 100;
    player["user"]["vip_bonus_days"] = 3;
    player["user"]["inv_items"]["items"][rules().items.fuse1_cards[0]] = {{"N", 1}, {"L", 2}};
  });
  skipTime(1s);
  const Record booster = buy("booster_1", {{"tutorial_mode", "sp_red_smash"}});
  const auto cards = runtime::split(toText(booster["resulting_cards"]), ";");
  EXPECT_EQ(cards.size(), rules().variables.boosters.at("booster_1").amount);
  EXPECT_EQ(cards[0], "sp_red_smash");
  EXPECT_GE(savedCopies("anna", "sp_red_smash"), 1);
  EXPECT_EQ(booster["softcurrency"], 600);

  const int catalysts = savedUser("anna")["catalysts"];
  EXPECT_EQ(buy("catalyst_2")["resulting_catalysts"], 10);
  EXPECT_EQ(savedUser("anna")["catalysts"], catalysts + 10);
  EXPECT_EQ(buy("chest_1")["softcurrency"], 1600);
  EXPECT_EQ(buy("elixir_1")["exploration_points_gain"], 5);
  buy("elixir_1");
  EXPECT_EQ(savedUser("anna")["expts_extra"], 10);
  const double vip = buy("vip_1")["vip_ends_sec"], week = 7 * 86400;
  EXPECT_NEAR(vip, week + 3 * 86400, 60);
  EXPECT_EQ(savedUser("anna")["vip_bonus_days"], 0) << "bonus days are used up";
  EXPECT_NEAR(double(buy("vip_1")["vip_ends_sec"]), vip + week, 1) << "added to the VIP that is left";

  const Record rating = buy("ratingpack");
  EXPECT_EQ(rating["rating"], rules().variables.league_thresholds.back());
  EXPECT_EQ(rating["league"], 4);
  EXPECT_EQ(buy("fuse1pack", {{"cards", {"c_red_hammerite"}}})["softcurrency"], 1600);
  for (const std::string& card : rules().items.fuse1_cards) EXPECT_EQ(savedField(card, "S"), 1) << card;
  EXPECT_EQ(savedField(rules().items.fuse1_cards[0], "L"), 2);
  EXPECT_EQ(savedCopies("anna", "c_red_hammerite"), 0) << "the client's own list is ignored";

  const Record before = savedPlayer("anna");
  for (const char* item : {"ratingpack", "fuse1pack", "fuse2pack", "mrank_1", "", "starterpack"}) {
    EXPECT_TRUE(isRejected(buy(item, {{"price", 0}}))) << item;
  }
  EXPECT_EQ(savedPlayer("anna"), before) << "rejected purchases change nothing";
}

TEST_F(ShopTest, PaidItemsAreAddedOnceTheClientConfirmsThem) {
  anna();
  const int emeralds = savedEmeralds("anna");
  EXPECT_EQ(pay(payment("r1", "emeralds.3")), std::pair(200, std::string("booked")));
  EXPECT_EQ(pay(payment("r1", "emeralds.3")).second, "booked");
  EXPECT_EQ(pay(payment("r2", "starterpack.0")).second, "booked");
  const Record refused[] = {payment("r3", "emeralds.6"),
                            payment("r3", "vip.0"),
                            payment("r3", "emeralds.03"),
                            payment("r3", "emeralds"),
                            payment("", "emeralds.0"),
                            payment("r3", "emeralds.0", "se;nobody;USD;0"),
                            payment("r3", "x.0"),
                            payment("r3", "emeralds.0", "anna"),
                            Record::object(),
                            "r3"};
  for (const Record& payment : refused) EXPECT_EQ(pay(payment).first, 400) << payment;

  const Record txn = poll();
  EXPECT_EQ(txn["pkg_emeralds"], 650);
  EXPECT_EQ(txn["lootbox_type"], 1);
  EXPECT_EQ(txn["lootbox_card_shards"], 8);
  EXPECT_EQ(poll(), txn) << "random contents are drawn once";
  EXPECT_EQ(poll("r2"), txn) << "only delivered items can be confirmed";
  EXPECT_EQ(savedEmeralds("anna"), emeralds);
  EXPECT_FALSE(savedUser("anna").contains("paid_hard_currency"));

  const Record pack = poll("r1");
  EXPECT_EQ(savedUser("anna")["paid_hard_currency"], 650);
  EXPECT_EQ(savedCopies("anna", lobby::AllItemsDatabase::ExtractShardId(toText(txn["lootbox_card_id"]))), 8);
  EXPECT_TRUE(toUnsigned(savedUser("anna")["flags"]) & 4) << "the player is marked as a customer";
  EXPECT_EQ(pack["starterpack"], true);
  EXPECT_TRUE(poll("r2").is_null());
  EXPECT_TRUE(poll("r1").is_null());
  EXPECT_EQ(savedUser("anna")["paid_hard_currency"], 650);
  EXPECT_EQ(savedUser("anna")["paid_soft_currency"], rules().variables.STARTERPACK_COINS);
  EXPECT_EQ(savedCopies("anna", "starterpack"), 1);
}

TEST_F(ShopTest, PaymentsAreRejectedWithoutTheTestStore) {
  anna();
  restartServer({.port = 0});
  EXPECT_EQ(pay(payment("r1", "emeralds.0")).first, 404);
}

TEST_F(ShopTest, LotterySpinsCostTickets) {
  const auto spin = [&] {
    return anna().request("misc: spin_lottery", {{"top_fused_units", {"c_red_hammerite"}}});
  };
  EXPECT_TRUE(isRejected(spin())) << "the prizes weren't shown yet";
  const auto show = [&] { return anna().request("misc: generate_lottery_slots")["slots"]; };
  Record slots = show();
  for (int i = 0; i < 3; ++i) EXPECT_EQ(show(), slots) << "otherwise players could choose their prizes";
  const std::string card = toText(slots["fused_unit_reachable"]);
  editPlayer("anna", [&](Record& player) { player["user"]["inv_items"]["items"][card] = {{"N", 1}}; });
  Record others = show();
  EXPECT_NE(std::exchange(others["fused_unit_reachable"], card), card)
      << "a card that the player owns is replaced";
  EXPECT_EQ(others, slots);
  slots = show();
  editPlayer("anna", [](Record& player) { player["user"]["lottery_tickets"] = 200; });
  std::set<std::string> won;
  for (int i = 0; i < 150; ++i) {
    ASSERT_EQ(slots.size(), 12u);
    const Record before = savedUser("anna"), answer = spin();
    const std::string prize = toText(answer["prize_type"]);
    ASSERT_TRUE(slots.contains(prize));
    EXPECT_EQ(answer["prize_value"], slots[prize]);
    const int gained = prize.starts_with("tickets") ? int(answer["gain"]) : 0;
    EXPECT_EQ(answer["tickets"], int(before["lottery_tickets"]) - 1 + gained);
    if (answer["prize_value"].is_string()) {
      const std::string card = toText(answer["prize_value"]);
      EXPECT_EQ(savedField(card, prize == "black_card" ? "L" : "S"), 1) << card;
      EXPECT_EQ(member(member(before["inv_items"]["items"], card), prize == "black_card" ? "L" : "N"),
                nullptr)
          << "the card was already owned";
    }
    won.insert(prize);
    slots = answer["slots"];
  }
  EXPECT_GT(won.size(), 6u);
  editPlayer("anna", [](Record& player) { player["user"]["lottery_tickets"] = 0; });
  EXPECT_TRUE(isRejected(spin()));
}

TEST_F(ShopTest, DragonEggCantBePickedUpAgainAtOnce) {
  const auto crack = [&] { return anna().request("misc: pickup_dragonegg"); };
  const Record egg = crack();
  EXPECT_EQ(egg["softcurrency"], savedCoins("anna"));
  EXPECT_GT(egg["softcurrency_gain"], 0);
  EXPECT_TRUE(crack().contains("error"));
  skipTime(Milliseconds(egg["next_regen_time_ms"]));
  closeAllClients();
  EXPECT_FALSE(crack().contains("error"));
}

TEST_F(ShopTest, OnlyStartedVideosAreRewarded) {
  const auto begin = [&](const char* type) {
    return !hasFailed(anna().request("misc: rewads_start_playback", {{"type", type}, {"amount", 1000000}}));
  };
  EXPECT_EQ(pay(payment("v0", "video")).first, 400) << "no video was started";
  // This value is before the payments in the record. When the reward for a video removes it, the payments
  // must stay intact.
  editPlayer("anna", [](Record& player) { player["raids_given_back"] = 1; });
  EXPECT_FALSE(begin("hardcurrency"));
  const int emeralds = savedEmeralds("anna");
  EXPECT_TRUE(begin("emeralds"));
  EXPECT_EQ(pay(payment("v1", "video")).second, "booked");
  EXPECT_EQ(pay(payment("v2", "video")).first, 400) << "one reward for each start";
  EXPECT_EQ(poll()["rv_emeralds"], rules().variables.REWADS_EMERALDS_REWARD);
  EXPECT_TRUE(poll("v1").is_null());
  EXPECT_EQ(savedEmeralds("anna"), emeralds + int(rules().variables.REWADS_EMERALDS_REWARD));
  EXPECT_FALSE(toUnsigned(member(savedUser("anna"), "flags")) & 4) << "videos aren't purchases";

  EXPECT_TRUE(begin("raids"));
  editPlayer("anna", [](Record& player) { player["user"]["raid_trials"] = 0; });
  EXPECT_EQ(pay(payment("v3", "video")).second, "booked");
  poll();
  poll("v3");
  EXPECT_EQ(savedUser("anna")["raid_trials"], rules().variables.RAID_MAX_TRIALS);

  for (int i = 2; i < rules().variables.REWADS_BASE_CAP; ++i) EXPECT_TRUE(begin("scrolls"));
  EXPECT_FALSE(begin("scrolls")) << "no points left";
  skipTime(12h);
  closeAllClients();
  EXPECT_EQ(pay(payment("v4", "video")).second, "booked") << "the device was on standby meanwhile";
  EXPECT_TRUE(begin("scrolls"));
  skipTime(25h);
  closeAllClients();
  EXPECT_EQ(pay(payment("v5", "video")).first, 400) << "too late";
}

TEST_F(ShopTest, SubscriptionIsRenewedUntilItIsCancelled) {
  anna();
  const double day = 86400e3;
  const auto change = [&](int action, const std::string& id) {
    const Record told{{"action", action}, {"id", id}, {"payload", "se;anna;USD;499"}};
    return postToStore("/store/subscriptions", told);
  };
  const auto fetch = [&] { return anna().request("user.fetch_inapp_subscriptions"); };
  const auto hasNothing = [&] {
    const Record answer = fetch();
    return answer["subscriptions"].empty() && !answer.contains("vip_ends_ms");
  };
  const auto wait = [&](int days) {
    skipTime(days * 24h);
    closeAllClients();
  };
  EXPECT_TRUE(hasNothing());
  for (const char* id : {"vip.7", "emeralds.0", "vip"}) EXPECT_EQ(change(0, id).first, 400) << id;
  editPlayer("anna", [&](Record& player) { player["session"]["vip_ends_ms"] = 7 * day; });
  const auto [status, id] = change(0, "vip.0");
  EXPECT_EQ(status, 200);
  EXPECT_EQ(change(0, "vip.0").first, 400) << "one subscription at a time";
  EXPECT_NEAR(double(fetch()["vip_ends_ms"]), 37 * day, 60e3)
      << "days that were bought follow the subscription";
  wait(40);
  EXPECT_NEAR(double(fetch()["vip_ends_ms"]), 67 * day, 60e3);
  EXPECT_NEAR(double(fetch()["subscriptions"][id]["period_end_gametime_ms"]), 60 * day, 60e3);
  EXPECT_EQ(change(2, "another").first, 400);
  EXPECT_EQ(change(2, id).first, 200);
  EXPECT_EQ(fetch()["subscriptions"][id]["pending_cancel"], true);
  EXPECT_EQ(change(1, id).first, 200);
  EXPECT_EQ(change(2, id).first, 200);
  EXPECT_TRUE(fetch().contains("vip_ends_ms")) << "VIP lasts until the end of the paid period";
  wait(21);
  EXPECT_TRUE(fetch()["subscriptions"].empty());
  EXPECT_FALSE(hasNothing());
  wait(7);
  EXPECT_TRUE(hasNothing());
}

TEST(Rules, RulesThatLobbiesCantShowAreRejected) {
  const auto file = std::filesystem::temp_directory_path() / ("rules" + std::to_string(getpid()));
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
