#include <filesystem>
#include <set>

#include "game_fixture.h"
#include "lobby/rules/enums.h"

using testing::ElementsAre, testing::HasSubstr;

// New players start like the model player "founder", who is rich and has a clan hall, but no clan.
struct ClansTest : GameFixture {
  ClansTest() { restartServerWithPlayersLike("founder"); }

  // Sends one of the requests about clans, such as "join".
  Record clan(Client& client, const char* request, Record data = Record::object()) {
    return client.request(std::string("clan: ") + request, std::move(data));
  }
  // Sends the request and returns the error code; "" if it succeeded, and "failed" if there is no answer.
  std::string errorOf(Client& client, const char* request, Record data = Record::object()) {
    const Record answer = clan(client, request, std::move(data));
    return isRejected(answer) ? "failed" : runtime::toText(member(answer, "error"));
  }
  static constexpr bool inviteOnly = true;
  Record createClan(Client& client, const std::string& tag, int faction = 0, bool isInviteOnly = false) {
    const Record answer =
        clan(client, "create",
             {{"tag", tag}, {"insignia", 67}, {"faction", faction}, {"invite_only", isInviteOnly}});
    EXPECT_TRUE(answer.contains("clan")) << answer;
    return answer;
  }
  // The clan's record as clients get it
  Record fetchClan(Client& client, const std::string& tag) {
    return runtime::parse(clan(client, "fetch", {{"tag", tag}, {"full", true}})["clan"].get<std::string>());
  }
};

// There is already a clan "WOLVES", and the chat uses "events" for its news.
TEST_F(ClansTest, ClansWithInvalidOrUsedTagsAreRejected) {
  Client& anna = logIn("anna");
  const std::pair<const char*, const char*> errors[] = {
      {"Owls", "invalid_tag_length"}, {"Owls of the night", "invalid_tag_length"},
      {"Owls_", "invalid_tag_chars"}, {"Two  blanks", "invalid_tag_chars"},
      {" Owls", "invalid_tag_chars"}, {"Совы!", "invalid_tag_chars"},
      {"Events", "tag_exists"},       {"wolves", "tag_exists"}};
  for (const auto& [tag, error] : errors) EXPECT_EQ(errorOf(anna, "create", {{"tag", tag}}), error) << tag;
}

TEST_F(ClansTest, ClanSearchIsPaidOnceAndOnlyIfSuccessful) {
  Client &anna = logIn("anna"), &otto = logIn("otto");
  createClan(anna, "Night Owls");
  const int coins = savedCoins("otto");
  EXPECT_FALSE(clan(otto, "search", {{"tag", "Day Owls"}}).contains("clans"));
  EXPECT_EQ(savedCoins("otto"), coins) << "finding nothing costs nothing";

  const Record search{{"tag", "night owls"}, {"__once", "1"}};  // the id of a request that may be repeated
  const Record result = clan(otto, "search", search);
  EXPECT_EQ(clan(otto, "search", search)["softcurrency"], result["softcurrency"])
      << "a repeated request is paid once";
  const Record owls = runtime::parse(result["clans"].get<std::string>())[0];
  EXPECT_EQ(owls["tag"], "Night Owls");
  EXPECT_TRUE(owls["snapshot"]["inv_items"]["items"].contains("bld_clancitadel"))
      << "clients need the citadel, since its level says how many members the clan can have";
}

// Anna leads the clan, and Otto joins and leaves it.
TEST_F(ClansTest, PlayersCanCreateJoinAndLeaveClans) {
  Client &anna = logIn("anna"), &otto = logIn("otto");
  otto.request("personal_data.update", {{"name", "Ot\nto"}, {"fixate", true}});
  createClan(anna, "Night Owls", lobby::CardElementType::AIR);
  EXPECT_EQ(errorOf(anna, "create", {{"tag", "Day Owls"}}), "unknown")
      << "players can have only one clan, but this error has no code of its own";
  EXPECT_EQ(errorOf(anna, "leave_clan"), "leader");

  EXPECT_TRUE(clan(otto, "join", {{"tag", "Night Owls"}}).contains("clan"));
  EXPECT_EQ(errorOf(otto, "join", {{"tag", "Green Oath"}}), "has_clan");
  const Record clanOfBoth = fetchClan(anna, "Night Owls")["snapshot"];
  EXPECT_EQ(clanOfBoth["member_qvuids"], "se@anna\nse@otto");
  EXPECT_THAT(clanOfBoth["member_names"].get<std::string>(), HasSubstr("\nOt to"))
      << "line breaks separate names, so they are removed from them";
  EXPECT_EQ(errorOf(otto, "kick_member", {{"qvuid", "se@anna"}}), "not_leader");
  EXPECT_EQ(errorOf(anna, "kick_member", {{"qvuid", "se@otto"}}), "user_online");
  EXPECT_EQ(errorOf(otto, "leave_clan"), "");
  EXPECT_EQ(fetchClan(anna, "Night Owls")["snapshot"]["members_count"], 1);

  // Otto joins again, and is expelled while he is offline.
  clan(otto, "join", {{"tag", "Night Owls"}});
  closeClient(otto);
  letTimePass(sessionTimeout);
  EXPECT_TRUE(clan(anna, "kick_member", {{"qvuid", "se@otto"}}).contains("clan"));
  EXPECT_FALSE(savedUser("otto").contains("clan_tag"));
  EXPECT_EQ(savedPlayer("otto")["session"]["has_mail_to_fetch"], true) << "the player is notified";
  std::vector<std::string> log;
  for (const Record& entry : runtime::parse(clan(anna, "fetch_log")["log"].get<std::string>())) {
    log.push_back(entry["type"].get<std::string>() + " " + entry["qvuid"].get<std::string>());
  }
  EXPECT_THAT(log, ElementsAre("MEMBER_KICK se@otto", "MEMBER_JOIN se@otto", "MEMBER_LEFT se@otto",
                               "MEMBER_JOIN se@otto", "MEMBER_JOIN se@anna"))
      << "the newest entry comes first";
}

TEST_F(ClansTest, FullClansCantBeJoinedAndArentFound) {
  Client &anna = logIn("anna"), &otto = logIn("otto"), &vera = logIn("vera");
  createClan(anna, "Night Owls");
  editClan("Night Owls", [](Record& clan) {  // which now has 9 members and 10 places
    for (int i = 0; i < 8; ++i) clan["members"]["se@~" + std::to_string(i)] = {{"deposit", 0}};
  });
  EXPECT_EQ(errorOf(otto, "join", {{"tag", "Night Owls"}}), "");
  EXPECT_EQ(errorOf(vera, "join", {{"tag", "Night Owls"}}), "no_room");
  EXPECT_FALSE(savedUser("vera").contains("clan_tag"));

  std::set<std::string> foundTags;
  for (int i = 0; i < 30; ++i) {  // a search without a tag returns three random clans
    for (const Record& found : runtime::parse(clan(vera, "search")["clans"].get<std::string>())) {
      foundTags.insert(found["tag"]);
    }
  }
  EXPECT_THAT(foundTags, ElementsAre("Green Oath", "Raven Order", "Storm Callers", "WOLVES"))
      << "the other clans are full";
}

// Players can only ask to join the clan "Storm Callers", whose leader is a bot.
TEST_F(ClansTest, PlayersCantRepeatARequestToJoinUntilItExpires) {
  Client& vera = logIn("vera");
  const auto askToJoin = [&] { return errorOf(vera, "join", {{"tag", "Storm Callers"}}); };
  EXPECT_EQ(askToJoin(), "");
  EXPECT_FALSE(savedUser("vera").contains("clan_tag")) << "the leader must accept the request";
  EXPECT_FALSE(vera.takeMessage("mail.received").is_null())
      << "the clan's leader is a bot, and answers at once";
  EXPECT_EQ(askToJoin(), "antispam_triggered");
  EXPECT_EQ(errorOf(vera, "search", {{"tag", "Storm Callers"}}), "antispam_triggered");

  const double expiry = clock->unixTime();
  editClan("Storm Callers", [&](Record& clan) { clan["requests"]["se@vera"] = expiry; });
  EXPECT_EQ(askToJoin(), "") << "the first request has expired";
}

TEST_F(ClansTest, JoiningAClanNeedsAClanHall) {
  Client& vera = logIn("vera");
  editPlayer("vera", [](Record& player) { player["user"]["inv_items"]["items"].erase("bld_clanhall"); });
  EXPECT_EQ(errorOf(vera, "join", {{"tag", "Green Oath"}}), "no_clanhall");
}

// The leader gets the request by mail. The player gets the answer by mail, too, and joins by accepting it.
TEST_F(ClansTest, PlayersJoinAfterTheLeaderAcceptsTheirRequest) {
  Client &anna = logIn("anna"), &otto = logIn("otto");
  createClan(anna, "Night Owls", 0, inviteOnly);
  const auto acceptMail = [&](Client& client, const char* name, const char* kind) {
    for (const Record& mail : savedMail(name)) {
      if (mail["kind"] == kind) return client.request("mail: action", {{"id", mail["id"]}, {"accept", true}});
    }
    return Record("no such mail");
  };
  EXPECT_EQ(errorOf(otto, "join", {{"tag", "Night Owls"}}), "");
  EXPECT_TRUE(acceptMail(anna, "anna", "CLAN_JOIN_REQUEST").is_object());
  EXPECT_EQ(fetchClan(anna, "Night Owls")["snapshot"]["members_count"], 1) << "the player must confirm";
  EXPECT_TRUE(acceptMail(otto, "otto", "CLAN_JOIN_ALLOWED").contains("clan"));
  EXPECT_EQ(fetchClan(anna, "Night Owls")["snapshot"]["members_count"], 2);

  // The clan "Storm Callers" has a bot as its leader.
  Client& vera = logIn("vera");
  EXPECT_EQ(errorOf(vera, "join", {{"tag", "Storm Callers"}}), "");
  EXPECT_TRUE(acceptMail(vera, "vera", "CLAN_JOIN_ALLOWED").contains("clan"))
      << "a bot accepts every request";
}

// Anna leads the clan, and Otto is a member.
TEST_F(ClansTest, TreasuryGetsDepositsAndATenthOfWhatMembersEarn) {
  Client &anna = logIn("anna"), &otto = logIn("otto");
  createClan(anna, "Night Owls");
  clan(otto, "join", {{"tag", "Night Owls"}});
  const int honor = savedUser("otto")["honor"];
  for (const Record& pack : {Record(7), Record(-1), Record("1"), Record()}) {
    EXPECT_EQ(errorOf(otto, "deposit", {{"idx", pack}}), "no_pack") << pack;
  }

  constexpr int packOf20000 = 2;
  const char* treasury = "__ct";  // in answers
  // A tenth of the coins for a practice battle, which include bonuses for the player's rank and VIP
  constexpr int shareOfReward = 3;
  const Record answer = clan(otto, "deposit", {{"idx", packOf20000}});
  EXPECT_EQ(answer["honor"], honor + 20000 / 100);
  EXPECT_EQ(answer[treasury], 20000);
  EXPECT_EQ(anna.request("misc: practice_reward")[treasury], 20000 + shareOfReward)
      << "the treasury gets a tenth of what members earn";
  EXPECT_EQ(anna.request("shop.purchase", {{"sku_id", "chest_1"}})[treasury], 20000 + shareOfReward)
      << "the treasury gets nothing of what members buy";
  EXPECT_EQ(savedUser("anna")["pending_honor_x100"], shareOfReward)
      << "a hundredth of a point for each of these coins";

  editClan("Night Owls", [](Record& clan) {
    clan["snapshot"]["inv_items"]["items"]["bld_clantreasury"]["L"] = 2;
    clan["realtime"]["softcurrency"] = 0;
  });
  EXPECT_EQ(clan(otto, "deposit", {{"idx", packOf20000}})[treasury], 20000 + 20000 / 10)
      << "the treasury's level adds a tenth";
  EXPECT_THAT(fetchClan(otto, "Night Owls")["snapshot"]["member_deposits"], ElementsAre(0, 2 * 20000))
      << "of Anna and Otto, without the bonus";
}

TEST_F(ClansTest, ClanBuildingsArePaidFromTheTreasury) {
  Client &anna = logIn("anna"), &otto = logIn("otto");
  createClan(anna, "Night Owls");
  clan(otto, "join", {{"tag", "Night Owls"}});
  const auto errorOfBuilding = [&](Client& client, const char* id) {
    return errorOf(client, "purchase_building", {{"sku_id", id}});
  };
  const auto setTreasury = [&](int coins) {
    editClan("Night Owls", [&](Record& clan) { clan["realtime"]["softcurrency"] = coins; });
  };
  EXPECT_EQ(errorOfBuilding(anna, "bld_clanwall1"), "not_enough") << "the treasury is still empty";
  setTreasury(20000);
  EXPECT_EQ(errorOfBuilding(otto, "bld_clanwall1"), "not_leader");
  for (const char* id : {"bld_castle", "bld_clancitadel", "", "c_red_knight"}) {
    EXPECT_EQ(errorOfBuilding(anna, id), "no_building") << id;
  }
  constexpr int fountainPrice = 15000;
  EXPECT_EQ(clan(anna, "purchase_building", {{"sku_id", "bld_clanfountain"}})["treasury"],
            20000 - fountainPrice);
  EXPECT_EQ(errorOfBuilding(anna, "bld_clanfountain"), "built_already");
  EXPECT_EQ(errorOfBuilding(anna, "bld_clanaltar"), "not_enough") << "it costs 20000 coins";
  EXPECT_EQ(savedClan("Night Owls")["realtime"]["softcurrency"], 20000 - fountainPrice);

  // Upgrades. The citadel's level limits that of the other buildings.
  setTreasury(1000000);
  const auto errorOfUpgrade = [&](const char* id) {
    return errorOf(anna, "upgrade_building", {{"sku_id", id}});
  };
  EXPECT_EQ(errorOfUpgrade("bld_clanfountain"), "no_upgrade") << "no building can be higher than the citadel";
  EXPECT_EQ(errorOfUpgrade("bld_clancitadel"), "no_upgrade") << "the citadel waits for the other buildings";
  for (const char* id : {"bld_clanaltar", "bld_clanmasonry", "bld_clanobelisk"})
    EXPECT_EQ(errorOfBuilding(anna, id), "");
  // Requests that may be repeated have an id (__once), and the price that the client has shown (__price).
  // Here it differs from the server's.
  const Record otherPrice = {{"bld_clantreasury", 5}};
  EXPECT_EQ(errorOf(anna, "upgrade_building",
                    {{"sku_id", "bld_clancitadel"}, {"__once", "1"}, {"__price", otherPrice}}),
            "other_price");
  EXPECT_EQ(errorOfUpgrade("bld_clancitadel"), "");
  EXPECT_EQ(errorOfUpgrade("bld_clanfountain"), "") << "the citadel is higher now";
  EXPECT_EQ(fetchClan(otto, "Night Owls")["snapshot"]["stats"]["citadel"], 1);
}

TEST_F(ClansTest, OnlyWholePointsOfPendingHonorAreCollected) {
  Client& anna = logIn("anna");
  editPlayer("anna", [](Record& player) {
    player["user"]["honor"] = 1000;
    player["user"]["pending_honor_x100"] = 250;  // 2.5 points
  });
  EXPECT_EQ(clan(anna, "collect_pending_honor")["honor"], 1000 + 2);
  EXPECT_EQ(savedUser("anna")["pending_honor_x100"], 50) << "the fraction is kept";
}

// Goods are paid with honour. The clan's faction is fire. Items have a level (L) and a number (N), which is
// the rank for "mrank".
TEST_F(ClansTest, ClanShopSellsOnlyWhatTheFactionAllows) {
  Client& anna = logIn("anna");
  createClan(anna, "Night Owls", lobby::CardElementType::FIRE);
  editClan("Night Owls", [](Record& clan) {
    clan["snapshot"]["inv_items"]["items"]["bld_clanshop"]["L"] = 1;  // reduces prices by 5 percent
  });
  editPlayer("anna", [](Record& player) {
    player["user"]["honor"] = 1000;
    player["user"]["inv_items"]["items"]["mrank"] = {{"N", 2}};  // the second military rank
    player["user"]["inv_items"]["items"].erase("dhero_air");     // the hero of air, which she buys below
  });
  constexpr int rankPrice = 70 * 95 / 100, potionPrice = 50 * 95 / 100, heroPrice = 300 * 95 / 100;

  const auto buy = [&](const char* id) { return clan(anna, "shop_purchase", {{"sku_id", id}}); };
  EXPECT_EQ(buy("mrank_4")["error"], "no_such_rank") << "the third rank comes first";
  EXPECT_EQ(buy("mrank_3")["honor"], 1000 - rankPrice);
  EXPECT_EQ(fetchClan(anna, "Night Owls")["snapshot"]["member_flags"][0], 3)
      << "members see her new rank, the third";
  EXPECT_EQ(buy("respotion_1")["ressurection_points_gain"], 5);
  EXPECT_EQ(buy("dhero_fire")["error"], "excluded") << "all members have the hero of their faction";
  EXPECT_EQ(buy("dhero_air")["honor"], 1000 - rankPrice - potionPrice - heroPrice);
  EXPECT_EQ(buy("dhero_air")["error"], "owned_already");
  EXPECT_EQ(buy("bld_castle")["error"], "no_such_goods");

  int excludedShards = 0;
  for (const std::string& shard : rules().items.factioncardshards) {
    const auto* card = rules().items.find<lobby::InventoryFactionCardShardSKU>(shard)->unit_sku;
    const Record answer = buy(shard.c_str());
    const bool isOpposedToFire = card->element_type == lobby::CardElementType::WATER;
    EXPECT_EQ(answer.contains("error"), isOpposedToFire) << shard;
    excludedShards += isOpposedToFire;
  }
  EXPECT_GT(excludedShards, 0);
}

// The clan's faction is fire. All cards that Anna gets here have level 2.
TEST_F(ClansTest, AltarRaisesACardByResettingAnother) {
  Client& anna = logIn("anna");
  const auto raiseCard = [&](const char* id, const char* resetCard) {
    return anna.request("card: sacrifice", {{"id", id}, {"victim_id", resetCard}});
  };
  createClan(anna, "Night Owls", lobby::CardElementType::FIRE);
  editPlayer("anna", [](Record& player) {
    Record& items = player["user"]["inv_items"]["items"];
    for (const char* card :
         {"c_red_musketer", "c_blue_sprite", "c_green_driad", "c_red_monk", "c_red_exorcist"}) {
      items[card] = {{"N", 1}, {"L", 2}};
    }
    player["user"]["honor"] = 100;
  });
  EXPECT_EQ(raiseCard("c_red_musketer", "c_green_driad")["error"], "no_altar");
  editClan("Night Owls", [](Record& clan) {
    clan["snapshot"]["inv_items"]["items"]["bld_clanaltar"] = {{"N", 1}, {"L", 1}};
  });
  EXPECT_EQ(raiseCard("c_red_musketer", "c_red_musketer")["error"], "no_such_cards")
      << "a card can't be raised by resetting itself";
  EXPECT_EQ(raiseCard("c_red_musketer", "c_red_monk")["error"], "no_such_cards")
      << "the cards have different tiers";
  EXPECT_EQ(raiseCard("c_red_musketer", "c_red_exorcist")["error"], "no_such_cards")
      << "the cards are of different families";
  EXPECT_EQ(raiseCard("c_red_musketer", "c_yellow_imp")["error"], "wrong_level") << "the imp's level isn't 2";
  EXPECT_EQ(raiseCard("c_blue_sprite", "c_green_driad")["error"], "excluded") << "water counters fire";

  const Record answer = raiseCard("c_red_musketer", "c_blue_sprite");
  EXPECT_EQ(answer["new_level"], 2 + 1);
  EXPECT_EQ(answer["honor"], 100 - 20 * 95 / 100) << "an altar of level 1 reduces the price by 5 percent";
  EXPECT_EQ(savedUser("anna")["inv_items"]["items"]["c_blue_sprite"]["L"], 0);
}

// Leaders are absent if they haven't played for two weeks.
TEST_F(ClansTest, MembersCanReplaceAnAbsentLeader) {
  Client &anna = logIn("anna"), &otto = logIn("otto");
  createClan(anna, "Night Owls");
  clan(otto, "join", {{"tag", "Night Owls"}});
  EXPECT_EQ(errorOf(otto, "switch_leader"), "leader_present");
  const auto makeLastLoginEarlier = [&] {
    editPlayer("anna", [](Record& player) {
      Record& lastLogin = player["user"]["last_login_ms"];
      const double days = 24 * 3600e3;
      lastLogin = lastLogin.get<double>() - 15 * days;
    });
  };
  makeLastLoginEarlier();
  anna.request("users.fetch_own_data", {{"given_up", Record::array()}});
  EXPECT_EQ(errorOf(otto, "switch_leader"), "leader_present")
      << "the leader plays without ever closing the game";
  makeLastLoginEarlier();
  EXPECT_EQ(errorOf(otto, "switch_leader"), "");
  const Record snapshot = fetchClan(anna, "Night Owls")["snapshot"];
  EXPECT_EQ(snapshot["member_qvuids"], "se@otto\nse@anna") << "the leader comes first";
  EXPECT_EQ(errorOf(anna, "leave_clan"), "") << "only the current leader can't leave";
}

// The model player "rich" is in the clan "WOLVES", whose other members are four bots.
TEST_F(ClansTest, NewPlayersStartInTheClanOfTheirModelPlayer) {
  restartServerWithPlayersLike("rich");
  logIn("ruth");
  Client& rolf = logIn("rolf");
  const Record wolves = fetchClan(rolf, "WOLVES")["snapshot"];
  EXPECT_EQ(wolves["leader_qvuid"], "se@ruth") << "the first player replaces the bot who led the clan";
  EXPECT_EQ(wolves["members_count"], 4 + 2);
  EXPECT_FALSE(rolf.request("users.fetch", {{"qvuid", "se@~Vera"}, {"fetch_clan", true}})["clan"].is_null())
      << "bots should be in the clan, too";
}

// In old databases each member's record has a copy of the clan. Its list of members was never correct. Here
// the members are Ada and Bob.
TEST_F(ClansTest, ClansOfOldDatabasesAreConvertedOnce) {
  const std::filesystem::path file =
      std::filesystem::temp_directory_path() / ("morvane_clans" + std::to_string(getpid()));
  std::filesystem::remove(file);
  {
    server::Database old(file);
    const Record copyOfClan = {
        {"tag", "WOLVES"},
        {"snapshot",
         {{"leader_qvuid", "se@rich"},
          {"points", 77},
          {"member_qvuids", "se@rich\nse@x"},
          {"members_count", 2}}},
        {"realtime", {{"softcurrency", 500}, {"last_leader_visit", {{"days_ago", 1}}}}}};
    for (const char* id : {"se@ada", "se@bob"}) {
      old.save(
          server::Database::Table::players, id,
          {{"user", {{"clan_tag", "WOLVES"}, {"reg_date", 1.6e12}}}, {"session", {{"clan", copyOfClan}}}});
    }
  }
  for (int start = 0; start < 2; ++start) {  // the second start shouldn't change anything
    restartServer({.port = 0, .database = file});
    const Record wolves = savedClan("WOLVES");
    EXPECT_EQ(wolves["members"].size(), 2u);
    EXPECT_EQ(wolves["snapshot"]["points"], 77);
    EXPECT_EQ(wolves["snapshot"]["leader_qvuid"], "se@ada") << "the leader in the copies isn't a member";
    EXPECT_FALSE(savedPlayer("ada")["session"].contains("clan"));
  }
  stopServer();
  std::filesystem::remove(file);
}
