#include <filesystem>
#include <set>

#include "game_fixture.h"
#include "lobby/rules/enums.h"

using testing::ElementsAre, testing::HasSubstr;

// New players start like the model player "founder", who is rich and has a clan hall, but no clan.
struct ClansTest : GameFixture {
  ClansTest() { restartServerWithPlayersLike("founder"); }

  Record clan(Client& client, const char* name, Record data = Record::object()) {
    return client.request(std::string("clan: ") + name, std::move(data));
  }
  // The answer's "error"; "failed" if there is no answer
  std::string refusal(Client& client, const char* name, Record data = Record::object()) {
    const Record answer = clan(client, name, std::move(data));
    return isRejected(answer) ? "failed" : runtime::toText(member(answer, "error"));
  }
  Record createClan(Client& client, const std::string& tag, int faction = 0, bool inviteOnly = false) {
    const Record answer =
        clan(client, "create",
             {{"tag", tag}, {"insignia", 67}, {"faction", faction}, {"invite_only", inviteOnly}});
    EXPECT_TRUE(answer.contains("clan")) << answer;
    return answer;
  }
  Record fetched(Client& client, const std::string& tag) {
    return runtime::parse(clan(client, "fetch", {{"tag", tag}, {"full", true}})["clan"].get<std::string>());
  }
};

TEST_F(ClansTest, PlayersFoundJoinAndLeaveClans) {
  Client &anna = logIn("anna"), &otto = logIn("otto");
  const auto fault = [&](const char* tag) { return refusal(anna, "create", {{"tag", tag}}); };
  const std::pair<const char*, const char*> faults[] = {
      {"Owls", "invalid_tag_length"}, {"Owls of the night", "invalid_tag_length"},
      {"Owls_", "invalid_tag_chars"}, {"Two  blanks", "invalid_tag_chars"},
      {" Owls", "invalid_tag_chars"}, {"Совы!", "invalid_tag_chars"},
      {"Events", "tag_exists"},       {"wolves", "tag_exists"}};
  for (const auto& [tag, expected] : faults) EXPECT_EQ(fault(tag), expected) << tag;

  otto.request("personal_data.update", {{"name", "Ot\nto"}, {"fixate", true}});
  createClan(anna, "Night Owls", lobby::CardElementType::AIR);
  EXPECT_EQ(refusal(anna, "create", {{"tag", "Day Owls"}}), "unknown") << "players can have only one clan";
  EXPECT_EQ(refusal(anna, "leave_clan"), "leader");

  const int coins = savedCoins("otto");
  EXPECT_FALSE(clan(otto, "search", {{"tag", "Day Owls"}}).contains("clans"));
  EXPECT_EQ(savedCoins("otto"), coins) << "finding nothing costs nothing";
  const Record search{{"tag", "night owls"}, {"__once", "1"}};
  const Record result = clan(otto, "search", search);
  EXPECT_EQ(clan(otto, "search", search)["softcurrency"], result["softcurrency"])
      << "a repeated request is paid once";
  const Record owls = runtime::parse(result["clans"].get<std::string>())[0];
  EXPECT_EQ(owls["tag"], "Night Owls");
  EXPECT_TRUE(owls["snapshot"]["inv_items"]["items"].contains("bld_clancitadel"))
      << "without a citadel there are no places";
  EXPECT_TRUE(clan(otto, "join", {{"tag", "Night Owls"}}).contains("clan"));
  EXPECT_EQ(refusal(otto, "join", {{"tag", "Green Oath"}}), "has_clan");

  const Record both = fetched(anna, "Night Owls")["snapshot"];
  EXPECT_EQ(both["member_qvuids"], "se@anna\nse@otto");
  EXPECT_THAT(both["member_names"].get<std::string>(), HasSubstr("\nOt to"));
  EXPECT_EQ(refusal(otto, "kick_member", {{"qvuid", "se@anna"}}), "not_leader");
  EXPECT_EQ(refusal(anna, "kick_member", {{"qvuid", "se@otto"}}), "user_online");
  EXPECT_EQ(refusal(otto, "leave_clan"), "");
  EXPECT_EQ(fetched(anna, "Night Owls")["snapshot"]["members_count"], 1);

  clan(otto, "join", {{"tag", "Night Owls"}});
  closeClient(otto);
  pass(sessionTimeout);
  EXPECT_TRUE(clan(anna, "kick_member", {{"qvuid", "se@otto"}}).contains("clan"));
  EXPECT_FALSE(savedUser("otto").contains("clan_tag"));
  EXPECT_EQ(savedPlayer("otto")["session"]["has_mail_to_fetch"], true) << "the player is notified";
  std::vector<std::string> told;
  for (const Record& entry : runtime::parse(clan(anna, "fetch_log")["log"].get<std::string>())) {
    told.push_back(entry["type"].get<std::string>() + " " + entry["qvuid"].get<std::string>());
  }
  EXPECT_THAT(told, ElementsAre("MEMBER_KICK se@otto", "MEMBER_JOIN se@otto", "MEMBER_LEFT se@otto",
                                "MEMBER_JOIN se@otto", "MEMBER_JOIN se@anna"));
}

TEST_F(ClansTest, JoiningAClanNeedsAFreePlaceAndSometimesTheLeadersConsent) {
  Client &anna = logIn("anna"), &otto = logIn("otto"), &vera = logIn("vera");
  createClan(anna, "Night Owls");
  editClan("Night Owls", [](Record& clan) {
    for (int i = 0; i < 8; ++i) clan["members"]["se@~" + std::to_string(i)] = {{"deposit", 0}};
  });
  EXPECT_EQ(refusal(otto, "join", {{"tag", "Night Owls"}}), "");
  EXPECT_EQ(refusal(vera, "join", {{"tag", "Night Owls"}}), "no_room");
  EXPECT_FALSE(savedUser("vera").contains("clan_tag"));

  const auto ask = [&] { return refusal(vera, "join", {{"tag", "Storm Callers"}}); };
  EXPECT_EQ(ask(), "");
  EXPECT_FALSE(savedUser("vera").contains("clan_tag")) << "the leader must accept the request";
  EXPECT_FALSE(vera.takeMessage("mail.received").is_null())
      << "the clan's leader is a bot, and answers at once";
  EXPECT_EQ(ask(), "antispam_triggered");
  EXPECT_EQ(refusal(vera, "search", {{"tag", "Storm Callers"}}), "antispam_triggered");
  editClan("Storm Callers", [](Record& clan) { clan["requests"]["se@vera"] = 1.7e12; });
  EXPECT_EQ(ask(), "") << "the first request has expired";

  std::set<std::string> seen;
  for (int i = 0; i < 30; ++i) {
    for (const Record& clan : runtime::parse(clan(vera, "search")["clans"].get<std::string>())) {
      seen.insert(clan["tag"]);
    }
  }
  EXPECT_THAT(seen, ElementsAre("Green Oath", "Raven Order", "Storm Callers", "WOLVES"))
      << "the other clans are full";
  editPlayer("vera", [](Record& player) { player["user"]["inv_items"]["items"].erase("bld_clanhall"); });
  EXPECT_EQ(refusal(vera, "join", {{"tag", "Green Oath"}}), "no_clanhall");
}

TEST_F(ClansTest, PlayersJoinAfterTheLeaderAcceptsTheirRequest) {
  Client &anna = logIn("anna"), &otto = logIn("otto");
  createClan(anna, "Night Owls", 0, true);
  const auto accept = [&](Client& client, const char* name, const char* kind) {
    for (const Record& letter : savedMail(name)) {
      if (letter["kind"] == kind)
        return client.request("mail: action", {{"id", letter["id"]}, {"accept", true}});
    }
    return Record("no such letter");
  };
  EXPECT_EQ(refusal(otto, "join", {{"tag", "Night Owls"}}), "");
  EXPECT_TRUE(accept(anna, "anna", "CLAN_JOIN_REQUEST").is_object());
  EXPECT_EQ(fetched(anna, "Night Owls")["snapshot"]["members_count"], 1) << "the player must confirm";
  EXPECT_TRUE(accept(otto, "otto", "CLAN_JOIN_ALLOWED").contains("clan"));
  EXPECT_EQ(fetched(anna, "Night Owls")["snapshot"]["members_count"], 2);

  Client& vera = logIn("vera");
  EXPECT_EQ(refusal(vera, "join", {{"tag", "Storm Callers"}}), "");
  EXPECT_TRUE(accept(vera, "vera", "CLAN_JOIN_ALLOWED").contains("clan")) << "a bot accepts every request";
}

TEST_F(ClansTest, ClanBuildingsArePaidFromTheTreasury) {
  Client &anna = logIn("anna"), &otto = logIn("otto");
  createClan(anna, "Night Owls");
  clan(otto, "join", {{"tag", "Night Owls"}});
  const auto build = [&](Client& who, const char* id) {
    return refusal(who, "purchase_building", {{"sku_id", id}});
  };
  EXPECT_EQ(build(anna, "bld_clanwall1"), "not_enough");
  const int honor = savedUser("otto")["honor"];
  for (const Record& pack : {Record(7), Record(-1), Record("1"), Record()}) {
    EXPECT_EQ(refusal(otto, "deposit", {{"idx", pack}}), "no_pack") << pack;
  }
  const Record given = clan(otto, "deposit", {{"idx", 2}});
  EXPECT_EQ(given["honor"], honor + 200);
  EXPECT_EQ(given["__ct"], 20000);
  EXPECT_EQ(anna.request("misc: practice_reward")["__ct"], 20003)
      << "the treasury gets a tenth of what members earn";
  EXPECT_EQ(anna.request("shop.purchase", {{"sku_id", "chest_1"}})["__ct"], 20003)
      << "the treasury gets nothing of what members buy";
  EXPECT_EQ(savedUser("anna")["pending_honor_x100"], 3);

  EXPECT_EQ(build(otto, "bld_clanwall1"), "not_leader");
  for (const char* id : {"bld_castle", "bld_clancitadel", "", "c_red_knight"}) {
    EXPECT_EQ(build(anna, id), "no_building") << id;
  }
  EXPECT_EQ(clan(anna, "purchase_building", {{"sku_id", "bld_clanfountain"}})["treasury"], 5003);
  EXPECT_EQ(build(anna, "bld_clanfountain"), "built_already");
  EXPECT_EQ(build(anna, "bld_clanaltar"), "not_enough");
  EXPECT_EQ(savedClan("Night Owls")["realtime"]["softcurrency"], 5003);

  editClan("Night Owls", [](Record& clan) { clan["realtime"]["softcurrency"] = 1000000; });
  const auto upgrade = [&](const char* id) { return refusal(anna, "upgrade_building", {{"sku_id", id}}); };
  EXPECT_EQ(upgrade("bld_clanfountain"), "no_upgrade") << "no building can be higher than the citadel";
  EXPECT_EQ(upgrade("bld_clancitadel"), "no_upgrade") << "the citadel waits for the other buildings";
  for (const char* id : {"bld_clanaltar", "bld_clanmasonry", "bld_clanobelisk"})
    EXPECT_EQ(build(anna, id), "");
  EXPECT_EQ(refusal(anna, "upgrade_building",
                    {{"sku_id", "bld_clancitadel"}, {"__once", "1"}, {"__price", {{"bld_clantreasury", 5}}}}),
            "other_price");
  EXPECT_EQ(upgrade("bld_clancitadel"), "");
  EXPECT_EQ(upgrade("bld_clanfountain"), "");
  editClan("Night Owls", [](Record& clan) {
    clan["snapshot"]["inv_items"]["items"]["bld_clantreasury"]["L"] = 2;
    clan["realtime"]["softcurrency"] = 0;
  });
  EXPECT_EQ(clan(otto, "deposit", {{"idx", 2}})["__ct"], 22000) << "the treasury's level adds a tenth";
  const Record clan = fetched(otto, "Night Owls")["snapshot"];
  EXPECT_EQ(clan["stats"]["citadel"], 1);
  EXPECT_THAT(clan["member_deposits"], ElementsAre(0, 40000));
}

TEST_F(ClansTest, ClanShopSellsOnlyWhatTheFactionAllows) {
  Client& anna = logIn("anna");
  createClan(anna, "Night Owls", lobby::CardElementType::FIRE);
  editClan("Night Owls", [](Record& clan) {
    clan["snapshot"]["inv_items"]["items"]["bld_clanshop"]["L"] = 1;  // reduces prices by 5 percent
  });
  editPlayer("anna", [](Record& player) {
    player["user"]["honor"] = 1000;
    player["user"]["pending_honor_x100"] = 250;
    player["user"]["inv_items"]["items"]["mrank"] = {{"N", 2}};
    player["user"]["inv_items"]["items"].erase("dhero_air");
  });
  EXPECT_EQ(clan(anna, "collect_pending_honor")["honor"], 1002);
  EXPECT_EQ(savedUser("anna")["pending_honor_x100"], 50) << "the fraction is kept";

  const auto buy = [&](const char* id) { return clan(anna, "shop_purchase", {{"sku_id", id}}); };
  EXPECT_EQ(buy("mrank_4")["error"], "no_such_rank");
  EXPECT_EQ(buy("mrank_3")["honor"], 1002 - 66);
  EXPECT_EQ(fetched(anna, "Night Owls")["snapshot"]["member_flags"][0], 3);
  EXPECT_EQ(buy("respotion_1")["ressurection_points_gain"], 5);
  EXPECT_EQ(buy("dhero_fire")["error"], "excluded") << "all members have the hero of their faction";
  EXPECT_EQ(buy("dhero_air")["honor"], 1002 - 66 - 47 - 285);
  EXPECT_EQ(buy("dhero_air")["error"], "owned_already");
  EXPECT_EQ(buy("bld_castle")["error"], "no_such_goods");
  int excluded = 0;
  for (const std::string& shard : rules().items.factioncardshards) {
    const auto* card = rules().items.find<lobby::InventoryFactionCardShardSKU>(shard)->unit_sku;
    const Record answer = buy(shard.c_str());
    const bool counters = card->element_type == lobby::CardElementType::WATER;
    EXPECT_EQ(answer.contains("error"), counters) << shard;
    excluded += counters;
  }
  EXPECT_GT(excluded, 0);
}

TEST_F(ClansTest, AltarRaisesACardByResettingAnother) {
  Client& anna = logIn("anna");
  const auto offer = [&](const char* id, const char* victim) {
    return anna.request("card: sacrifice", {{"id", id}, {"victim_id", victim}});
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
  EXPECT_EQ(offer("c_red_musketer", "c_green_driad")["error"], "no_altar");
  editClan("Night Owls", [](Record& clan) {
    clan["snapshot"]["inv_items"]["items"]["bld_clanaltar"] = {{"N", 1}, {"L", 1}};
  });
  EXPECT_EQ(offer("c_red_musketer", "c_red_musketer")["error"], "no_such_cards");
  EXPECT_EQ(offer("c_red_musketer", "c_red_monk")["error"], "no_such_cards")
      << "the cards have different tiers";
  EXPECT_EQ(offer("c_red_musketer", "c_red_exorcist")["error"], "no_such_cards")
      << "the cards are of different families";
  EXPECT_EQ(offer("c_red_musketer", "c_yellow_imp")["error"], "wrong_level");
  EXPECT_EQ(offer("c_blue_sprite", "c_green_driad")["error"], "excluded") << "water counters fire";
  const Record risen = offer("c_red_musketer", "c_blue_sprite");
  EXPECT_EQ(risen["new_level"], 3);
  EXPECT_EQ(risen["honor"], 100 - 19);
  EXPECT_EQ(savedUser("anna")["inv_items"]["items"]["c_blue_sprite"]["L"], 0);
}

TEST_F(ClansTest, MembersCanReplaceAnAbsentLeader) {
  Client &anna = logIn("anna"), &otto = logIn("otto");
  createClan(anna, "Night Owls");
  clan(otto, "join", {{"tag", "Night Owls"}});
  EXPECT_EQ(refusal(otto, "switch_leader"), "leader_present");
  const auto passTwoWeeks = [&] {
    editPlayer("anna", [](Record& player) {
      Record& visit = player["user"]["last_login_ms"];
      visit = visit.get<double>() - 15 * 24 * 3600e3;
    });
  };
  passTwoWeeks();
  anna.request("users.fetch_own_data", {{"given_up", Record::array()}});
  EXPECT_EQ(refusal(otto, "switch_leader"), "leader_present")
      << "the leader plays without ever closing the game";
  passTwoWeeks();
  EXPECT_EQ(refusal(otto, "switch_leader"), "");
  const Record snapshot = fetched(anna, "Night Owls")["snapshot"];
  EXPECT_EQ(snapshot["member_qvuids"], "se@otto\nse@anna") << "the leader comes first";
  EXPECT_EQ(refusal(anna, "leave_clan"), "");
}

TEST_F(ClansTest, NewPlayersStartInTheClanOfTheirModelPlayer) {
  restartServerWithPlayersLike("rich");
  logIn("ruth");
  Client& rolf = logIn("rolf");
  const Record wolves = fetched(rolf, "WOLVES")["snapshot"];
  EXPECT_EQ(wolves["leader_qvuid"], "se@ruth");
  EXPECT_EQ(wolves["members_count"], 6);
  EXPECT_FALSE(rolf.request("users.fetch", {{"qvuid", "se@~Vera"}, {"fetch_clan", true}})["clan"].is_null());
}

// In old databases each member's record has a copy of the clan.
TEST_F(ClansTest, ClansOfOldDatabasesAreConvertedOnce) {
  const std::filesystem::path file =
      std::filesystem::temp_directory_path() / ("morvane_clans" + std::to_string(getpid()));
  std::filesystem::remove(file);
  {
    server::Database old(file);
    const Record copy = {{"tag", "WOLVES"},
                         {"snapshot",
                          {{"leader_qvuid", "se@rich"},
                           {"points", 77},
                           {"member_qvuids", "se@rich\nse@x"},
                           {"members_count", 2}}},
                         {"realtime", {{"softcurrency", 500}, {"last_leader_visit", {{"days_ago", 1}}}}}};
    for (const char* id : {"se@ada", "se@bob"}) {
      old.save(server::Database::Table::players, id,
               {{"user", {{"clan_tag", "WOLVES"}, {"reg_date", 1.6e12}}}, {"session", {{"clan", copy}}}});
    }
  }
  for (int start = 0; start < 2; ++start) {
    restartServer({.port = 0, .database = file});
    const Record wolves = savedClan("WOLVES");
    EXPECT_EQ(wolves["members"].size(), 2u);
    EXPECT_EQ(wolves["snapshot"]["points"], 77);
    EXPECT_EQ(wolves["snapshot"]["leader_qvuid"], "se@ada");
    EXPECT_FALSE(savedPlayer("ada")["session"].contains("clan"));
  }
  stopServer();
  std::filesystem::remove(file);
}
