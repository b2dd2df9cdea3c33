/*
 * Exercises the rules for clans by sending requests to a test server as one or more logged-in
 * players and checking both the answers and the saved records. The fixture wraps each request in a
 * small method, and further helpers unpack answers or change saved data directly, so that a test
 * can reach states such as a full clan, an expired request or an absent leader without long play.
 * Tests create players by logging them in, usually found a clan with the first one, and then mix
 * requests with such edits. The order of steps matters, since a step often needs what earlier ones
 * have left behind: VIP to found a clan, a free place to join it.
 */
#include <set>

#include "game_fixture.h"
#include "lobby/rules/enums.h"

using testing::_, testing::ElementsAre, testing::HasSubstr;

// New players start like the model player "founder", who is rich and has a clan hall, but no clan.
struct ClansTest : GameFixture {
  // Clans that exist from the start. Their leaders and members are bots.
  static constexpr char openClan[] = "Green Oath";
  // Joining this clan only sends a request, which its leader, a bot, answers at once. Tests in
  // which a player has to decide about requests create a clan of their own with `isInviteOnly`.
  static constexpr char inviteOnlyClan[] = "Storm Callers";

  // GoogleTest constructs a new fixture for each test, so each one starts with a freshly started
  // server. A test that needs another model player or database restarts the server again.
  ClansTest() { restartServerWithPlayersLike("founder"); }

  // Requests. All return the server's answer.

  Record searchClan(Client& client, const std::string& tag) {
    // The answer contains "clans" only if a clan was found, and only then does the search cost
    // coins.
    return client.request("clan: search", {{"tag", tag}});
  }
  // Makes the player the leader if the current one has been absent for long.
  Record takeLead(Client& client) { return client.request("clan: switch_leader"); }
  // The leader accepts the request of a player who wants to join, which has arrived by mail.
  Record acceptRequestToJoin(Client& leader) { return acceptNewestMail(leader, "CLAN_JOIN_REQUEST"); }
  // The player joins the clan whose leader has accepted the request, by answering the leader's mail.
  Record confirmJoining(Client& client) { return acceptNewestMail(client, "CLAN_JOIN_ALLOWED"); }
  // Saved mail is sorted with the newest first, so the first match is the newest mail of this
  // kind. Newer mails of other kinds are skipped.
  Record acceptNewestMail(Client& client, const std::string& kind) {
    for (const Record& mail : savedMail(client.name)) {
      if (mail["kind"] == kind) return acceptMail(client, mail["id"]);
    }
    // This marks the test as failed but doesn't stop it. The test goes on with a null record as
    // the answer, so further failures may follow from this one.
    ADD_FAILURE() << client.name << " has no mail " << kind;
    return nullptr;
  }
  // Moves coins to the clan's treasury. Clients choose one of three amounts by its index: 0, 1 or 2.
  Record deposit(Client& client, const Record& index) {
    // The index is a record, not an int, so that tests can also send text or null, which the
    // server must reject.
    return client.request("clan: deposit", {{"idx", index}});
  }
  static constexpr int amountOf20000 = 2;  // the index of 20000 coins
  Record buyClanBuilding(Client& leader, const std::string& building) {
    return leader.request("clan: purchase_building", {{"sku_id", building}});
  }
  Record upgradeClanBuilding(Client& leader, const std::string& building) {
    return leader.request("clan: upgrade_building", {{"sku_id", building}});
  }
  // Like `upgradeClanBuilding`, but also sends the price that the client has shown to the player.
  Record upgradeForShownPrice(Client& leader, const std::string& building, int shownPrice) {
    const Record data = {{"sku_id", building}, {"__price", {{"bld_clantreasury", shownPrice}}}};
    // The request always has the number "1". The server treats a request that comes again with its
    // number as a repetition, so a second upgrade by the same client needs a number of its own.
    return leader.request("clan: upgrade_building", numbered(data, "1"));
  }
  // Buys something in the clan's shop, which is paid with honour.
  Record buyWithHonor(Client& client, const std::string& item) {
    return client.request("clan: shop_purchase", {{"sku_id", item}});
  }
  // At the clan's altar, the player raises a card by one level. Another card loses all its levels.
  Record raiseCard(Client& client, const std::string& card, const std::string& resetCard) {
    return client.request("card: sacrifice", {{"id", card}, {"victim_id", resetCard}});
  }

  // Clans

  // What clients get about the clan and its members
  Record fetchClan(Client& client, const std::string& tag) {
    // The answer holds the clan as text, which has to be parsed once more. Only the snapshot is
    // returned; for the treasury or the saved table of members, tests read the clan with
    // `savedClan`.
    const Record answer = client.request("clan: fetch", {{"tag", tag}, {"full", true}});
    return runtime::parse(answer["clan"].get<std::string>())["snapshot"];
  }
  // The clans in the answer to a search
  static Record clansIn(const Record& answer) { return runtime::parse(answer["clans"].get<std::string>()); }
  // Clients can also search without a tag. Returns the tags of the clans that the server proposes then.
  std::vector<std::string> fetchProposedClans(Client& client) {
    std::vector<std::string> tags;
    // `clansIn` returns a new record, which the loop keeps alive until its end. The answer it was
    // parsed from is already gone by then. The order of the clans is kept, since deserted ones
    // must come last.
    for (const Record& clan : clansIn(client.request("clan: search"))) tags.push_back(clan["tag"]);
    return tags;
  }
  // Returns all clans that the server proposes in many searches. It draws three each time.
  std::set<std::string> fetchAllProposedClans(Client& client) {
    // A set drops the repetitions and sorts the tags, so tests can list them in alphabetical order
    // although the server draws them at random.
    std::set<std::string> proposedClans;
    // Many searches make it unlikely that a clan is missed by chance. If three of four clans are
    // drawn with equal chances, a given clan is left out of one search with a chance of 1/4, and
    // out of all 30 with (1/4)^30, which is less than 1e-18.
    for (int i = 0; i < 30; ++i) {
      for (const std::string& tag : fetchProposedClans(client)) proposedClans.insert(tag);
    }
    return proposedClans;
  }
  // The entries of the log of the player's clan, such as "MEMBER_JOIN se@otto"
  std::vector<std::string> fetchClanLog(Client& client) {
    const Record answer = client.request("clan: fetch_log");
    std::vector<std::string> entries;
    for (const Record& entry : runtime::parse(answer["log"].get<std::string>())) {
      // The entries keep the order of the answer, which is part of what the test of the log
      // checks.
      entries.push_back(entry["type"].get<std::string>() + " " + entry["qvuid"].get<std::string>());
    }
    return entries;
  }
  // The coins in the clan's treasury. All answers to members contain them.
  static Record treasuryIn(const Record& answer) { return answer["__ct"]; }
  // This replaces the amount instead of adding to it. Tests call it after `createClan`, when the
  // clan's record exists.
  void setTreasury(const std::string& tag, int coins) {
    editClan(tag, [&](Record& clan) { clan["realtime"]["softcurrency"] = coins; });
  }
  // In these tests, new players have VIP.
  void endVip(const std::string& name) {
    // Zero is the start of Unix time, so VIP ended long ago. Tests call this after the player has
    // founded a clan, because that needs VIP.
    editPlayer(name, [](Record& player) { player["session"]["vip_ends_ms"] = 0; });
  }
  // The ids are "se@~0", "se@~1" and so on, with the "~" that marks bots. Each call starts again
  // at 0 and overwrites entries with the same id, so calls with 3 and then 5 leave 5 bots, not 8.
  void addBots(const std::string& tag, int number) {
    editClan(tag, [&](Record& clan) {
      for (int i = 0; i < number; ++i) clan["members"]["se@~" + std::to_string(i)] = {{"deposit", 0}};
    });
  }
};

TEST_F(ClansTest, ClansWithInvalidOrUsedTagsAreRejected) {
  Client& anna = logIn("anna");

  // Each tag is meant to break a single rule. "Owls_" and " Owls" have five characters, one more
  // than the tag that is too short. "Совушки" has 7 letters, which are 14 bytes in UTF-8, so it
  // lies between the rejected lengths 4 and 17 whichever of them is counted.
  const struct {
    const char *tag, *error, *reason;
  } cases[] = {{"Owls", "invalid_tag_length", "4 characters are too few"},
               {"Owls of the night", "invalid_tag_length", "17 characters are too many"},
               {"Owls_", "invalid_tag_chars", "only letters, digits and spaces are allowed"},
               {"Two  blanks", "invalid_tag_chars", "two spaces in a row aren't allowed"},
               {" Owls", "invalid_tag_chars", "tags can't begin with a space"},
               {"Совушки", "invalid_tag_chars", "only Latin letters are allowed"},
               {"Events", "tag_exists", "the chat uses this name for its news"},
               {"wolves", "tag_exists", "there is already a clan \"WOLVES\""}};
  // Anna must remain without a clan throughout the loop. If one of the tags were accepted, the
  // cases after it would fail too, because a player who has a clan can't create another.
  for (const auto& [tag, error, reason] : cases) {
    EXPECT_EQ(errorOf(createClan(anna, tag)), error) << tag << ": " << reason;
  }
}

TEST_F(ClansTest, ClanSearchIsPaidOnceAndOnlyIfSuccessful) {
  Client &anna = logIn("anna"), &otto = logIn("otto");
  createClan(anna, "Night Owls");
  constexpr int searchPrice = 100;
  // Otto gets a known amount, so that the exact price can be checked: 1000 coins before the
  // successful search and 900 after it.
  setCoins("otto", 1000);

  EXPECT_FALSE(searchClan(otto, "Day Owls").contains("clans")) << "there is no such clan";
  EXPECT_EQ(savedCoins("otto"), 1000) << "finding nothing costs nothing";

  // Clients repeat a request, with the same number, if they get no answer.
  const Record search = numbered({{"tag", "Night Owls"}}, "1");
  // This doesn't use `searchClan`, because that method sends no number, and the server needs one
  // to recognise the repetition.
  const Record answer = otto.request("clan: search", search);
  EXPECT_EQ(savedCoins("otto"), 1000 - searchPrice);

  // If the server paid for this again, 800 coins would be left instead of 900.
  const Record secondAnswer = otto.request("clan: search", search);
  EXPECT_EQ(savedCoins("otto"), 1000 - searchPrice) << "a repeated request is paid once";
  EXPECT_EQ(secondAnswer["softcurrency"], answer["softcurrency"]) << "it gets the same answer";
}

TEST_F(ClansTest, ClanSearchIgnoresTheLetterCaseAndReturnsTheClansCitadel) {
  Client &anna = logIn("anna"), &otto = logIn("otto");
  createClan(anna, "Night Owls");

  // The found clan is copied into a record of its own. A reference to the element would dangle,
  // since the parsed list is a temporary that ends with this line.
  const Record foundClan = clansIn(searchClan(otto, "night owls"))[0];
  EXPECT_EQ(foundClan["tag"], "Night Owls");
  EXPECT_TRUE(foundClan["snapshot"]["inv_items"]["items"].contains("bld_clancitadel"))
      << "clients need the citadel, since its level says how many members the clan can have";
}

TEST_F(ClansTest, PlayersCanCreateJoinAndLeaveClans) {
  Client &anna = logIn("anna"), &otto = logIn("otto");

  // The clan gets a faction here so that the next line can check that the server has stored the
  // choice and shows it to members.
  EXPECT_TRUE(createClan(anna, "Night Owls", {.faction = lobby::CardElementType::AIR}).contains("clan"));
  EXPECT_EQ(fetchClan(anna, "Night Owls")["faction"], lobby::CardElementType::AIR);
  EXPECT_EQ(errorOf(createClan(anna, "Day Owls")), "unknown")
      << "players can have only one clan, but this error has no code of its own";
  EXPECT_EQ(errorOf(leaveClan(anna)), "leader") << "the leader can't leave";

  EXPECT_TRUE(joinClan(otto, "Night Owls").contains("clan"));
  // Anyone with a clan hall can join this clan at once, so the error can only come from the clan
  // that Otto already has.
  EXPECT_EQ(errorOf(joinClan(otto, openClan)), "has_clan");
  // The ids are one text with a line for each member, and the leader's id comes first.
  EXPECT_EQ(fetchClan(anna, "Night Owls")["member_qvuids"], "se@anna\nse@otto");

  EXPECT_EQ(errorOf(leaveClan(otto)), "");
  EXPECT_EQ(fetchClan(anna, "Night Owls")["members_count"], 1) << "only Anna is left";
}

TEST_F(ClansTest, CreatingAndManagingAClanNeedsVip) {
  Client &anna = logIn("anna"), &otto = logIn("otto");
  createClan(anna, "Night Owls");
  // With coins in the treasury, the purchase below can't fail because the treasury is empty.
  setTreasury("Night Owls", 20000);

  // VIP ends only now, since Anna needed it to create the clan. Otto loses it too, so that his
  // attempt to create one fails although he has no clan yet.
  for (const char* name : {"anna", "otto"}) endVip(name);
  EXPECT_EQ(errorOf(buyClanBuilding(anna, "bld_clanwall1")), "no_vip");
  EXPECT_EQ(errorOf(createClan(otto, "Day Owls")), "unknown") << "this error has no code of its own";
}

// Clients get the names of all members as one text, with a line for each name.
TEST_F(ClansTest, MembersNamesAreListedWithoutTheirLineBreaks) {
  Client &anna = logIn("anna"), &otto = logIn("otto");
  otto.request("personal_data.update", {{"name", "Ot\nto"}, {"fixate", true}});
  createClan(anna, "Night Owls");
  joinClan(otto, "Night Owls");

  const std::string names = fetchClan(anna, "Night Owls")["member_names"];
  // The line break inside the name has become a space. The one before "Ot" is the separator after
  // Anna's name, so this also shows that Otto's name starts a line of its own.
  EXPECT_THAT(names, HasSubstr("\nOt to"));
}

TEST_F(ClansTest, LeadersCanExpelMembersWhoAreOffline) {
  Client &anna = logIn("anna"), &otto = logIn("otto");
  createClan(anna, "Night Owls");
  joinClan(otto, "Night Owls");
  EXPECT_EQ(errorOf(expel(otto, "se@anna")), "not_leader");
  EXPECT_EQ(errorOf(expel(anna, "se@otto")), "user_online");

  // Otto can't get a message while he is offline. The server therefore has to change his saved
  // record and leave a mark in his session, which is what the checks below read.
  logOut(otto);
  EXPECT_TRUE(expel(anna, "se@otto").contains("clan"));
  EXPECT_FALSE(savedUser("otto").contains("clan_tag")) << "he should have no clan now";
  EXPECT_EQ(savedSession("otto")["has_mail_to_fetch"], true) << "he should be notified";
}

// Otherwise, leaders would buy VIP for nothing.
TEST_F(ClansTest, LeadersOnlyNeedVipForAnExpulsionThatIsPossible) {
  Client &anna = logIn("anna"), &otto = logIn("otto");
  createClan(anna, "Night Owls");
  joinClan(otto, "Night Owls");
  endVip("anna");
  // Anna has no VIP here either. The error shows that the server checks whether the player is
  // online before it checks VIP; in the other order, she would get "no_vip" for an expulsion that
  // can't happen yet.
  EXPECT_EQ(errorOf(expel(anna, "se@otto")), "user_online");

  logOut(otto);
  EXPECT_EQ(errorOf(expel(anna, "se@otto")), "no_vip");
  EXPECT_EQ(savedUser("otto")["clan_tag"], "Night Owls");
}

TEST_F(ClansTest, ClanLogListsWhoHasJoinedAndLeft) {
  Client &anna = logIn("anna"), &otto = logIn("otto");
  createClan(anna, "Night Owls");
  joinClan(otto, "Night Owls");
  leaveClan(otto);
  joinClan(otto, "Night Owls");
  logOut(otto);  // since players who are online can't be expelled
  expel(anna, "se@otto");

  // Read from the end, the list follows the steps above. The oldest entry shows that founding a
  // clan is logged as the leader's joining, and the newest that an expulsion has a type of its
  // own, different from leaving.
  EXPECT_THAT(fetchClanLog(anna),
              ElementsAre("MEMBER_KICK se@otto", "MEMBER_JOIN se@otto", "MEMBER_LEFT se@otto",
                          "MEMBER_JOIN se@otto", "MEMBER_JOIN se@anna"))
      << "the newest entry comes first";
}

TEST_F(ClansTest, FullClansCantBeJoinedAndArentFound) {
  Client &anna = logIn("anna"), &otto = logIn("otto"), &vera = logIn("vera");
  constexpr int places = 10;  // of a new clan
  createClan(anna, "Night Owls");
  addBots("Night Owls", places - 2);  // leaves one place besides Anna's

  EXPECT_EQ(errorOf(joinClan(otto, "Night Owls")), "") << "there is a place left";
  // Anna, eight bots and Otto make 1 + 8 + 1 = 10 members, so no place is left for Vera.
  EXPECT_EQ(errorOf(joinClan(vera, "Night Owls")), "no_room");
  EXPECT_FALSE(savedUser("vera").contains("clan_tag"));

  EXPECT_THAT(fetchAllProposedClans(vera),
              ElementsAre("Green Oath", "Raven Order", "Storm Callers", "WOLVES"))
      << "the other two clans, \"Night Owls\" and \"Ember Guild\", are full";
}

// Anna, who leads the "Night Owls", hasn't played for two weeks. All other clans are led by bots.
TEST_F(ClansTest, ClanSearchProposesDesertedClansLast) {
  createClan(logIn("anna"), "Night Owls");
  closeAllClients();
  skipTime(14 * 24h);
  Client& vera = logIn("vera");
  // The "Night Owls" have nine free places, yet they don't appear in any of the searches: four
  // other clans have room, which is enough to fill the three places of each answer.
  EXPECT_THAT(fetchAllProposedClans(vera),
              ElementsAre("Green Oath", "Raven Order", "Storm Callers", "WOLVES"));

  // Without room, these two clans drop out. Only "Raven Order" and "Storm Callers" remain for the
  // three places, so the deserted clan gets the last one. The order of the first two isn't
  // checked.
  for (const char* tag : {"Green Oath", "WOLVES"}) {
    editClan(tag, [](Record& clan) { clan["room"] = 0; });
  }
  EXPECT_THAT(fetchProposedClans(vera), ElementsAre(_, _, "Night Owls")) << "only two others have room";
}

TEST_F(ClansTest, PlayersCantRepeatARequestToJoinUntilItExpires) {
  Client& vera = logIn("vera");

  EXPECT_EQ(errorOf(joinClan(vera, inviteOnlyClan)), "");
  EXPECT_FALSE(savedUser("vera").contains("clan_tag")) << "this only sends a request to the leader";

  // The leader, a bot, has already accepted the first request, but Vera hasn't confirmed. Her
  // request stays registered until it expires, and this is what blocks the second one.
  EXPECT_EQ(errorOf(joinClan(vera, inviteOnlyClan)), "antispam_triggered");
  EXPECT_EQ(errorOf(searchClan(vera, inviteOnlyClan)), "antispam_triggered")
      << "the search should say that she can't ask again yet";

  const double now = clock->unixTime();
  // The clan keeps the time of expiry, in milliseconds, under the id of the player. Changing only
  // this entry ends the waiting time without moving the clock for everything else.
  editClan(inviteOnlyClan, [&](Record& clan) { clan["requests"]["se@vera"] = now; });  // when it expires
  EXPECT_EQ(errorOf(joinClan(vera, inviteOnlyClan)), "") << "the first request has expired";
}

TEST_F(ClansTest, JoiningAClanNeedsAClanHall) {
  Client& vera = logIn("vera");
  // Vera got a clan hall from the model player. Without this line, she would simply join the open
  // clan.
  takeItemAway("vera", "bld_clanhall");
  EXPECT_EQ(errorOf(joinClan(vera, openClan)), "no_clanhall");
}

TEST_F(ClansTest, PlayersJoinAfterTheLeaderAcceptsTheirRequest) {
  Client &anna = logIn("anna"), &otto = logIn("otto");
  // Joining such a clan takes three steps: the request reaches the leader as a mail, accepting it
  // sends a permission to the player, and the player's answer to that mail makes him a member.
  createClan(anna, "Night Owls", {.isInviteOnly = true});

  EXPECT_EQ(errorOf(joinClan(otto, "Night Owls")), "") << "this sends a request to the leader";
  EXPECT_EQ(errorOf(acceptRequestToJoin(anna)), "");
  EXPECT_EQ(fetchClan(anna, "Night Owls")["members_count"], 1) << "Otto must confirm that he joins";

  EXPECT_TRUE(confirmJoining(otto).contains("clan"));
  EXPECT_EQ(fetchClan(anna, "Night Owls")["members_count"], 2);
}

TEST_F(ClansTest, LeadersCantAcceptPlayersIntoAFullClan) {
  Client &anna = logIn("anna"), &otto = logIn("otto");
  createClan(anna, "Night Owls", {.isInviteOnly = true});
  // Otto must ask before the bots take the remaining places, since `joinClan` fails with "no_room"
  // when a clan is full. This way the clan fills up between his request and Anna's answer.
  joinClan(otto, "Night Owls");
  addBots("Night Owls", 9);  // and Anna; a new clan has ten places

  EXPECT_EQ(errorOf(acceptRequestToJoin(anna)), "cannot_join");
  // A failed acceptance must leave the mail in place, because the request would be lost otherwise.
  EXPECT_EQ(savedMail("anna")[0]["kind"], "CLAN_JOIN_REQUEST") << "she can still accept it later";
}

TEST_F(ClansTest, ExpelledPlayersCantReturnWithAnEarlierPermission) {
  Client &anna = logIn("anna"), &otto = logIn("otto");
  createClan(anna, "Night Owls", {.isInviteOnly = true});
  // Otto asks twice and is accepted twice, so he has two permissions. One lets him join, and the
  // other is still unused when he is expelled.
  for (int i = 0; i < 2; ++i) {
    joinClan(otto, "Night Owls");
    acceptRequestToJoin(anna);
    // Otto can only ask again when his request has expired.
    editClan("Night Owls", [](Record& clan) { clan["requests"].clear(); });
  }
  confirmJoining(otto);
  // The permission that he has just used is gone from his mail, so the newest one left is the
  // other. Its id is kept here because the expulsion should make this mail unusable.
  const Record unusedPermission = savedMail("otto")[0];
  ASSERT_EQ(unusedPermission["kind"], "CLAN_JOIN_ALLOWED");

  logOut(otto);  // since players who are online can't be expelled
  expel(anna, "se@otto");
  EXPECT_EQ(errorOf(acceptMail(logIn("otto"), unusedPermission["id"])), "missing");
}

TEST_F(ClansTest, PlayersCantJoinIfTheLeaderDeclinesTheirRequest) {
  Client &anna = logIn("anna"), &otto = logIn("otto");
  createClan(anna, "Night Owls", {.isInviteOnly = true});
  joinClan(otto, "Night Owls");

  const Record request = savedMail("anna")[0];  // the newest mail
  // Declining is the same action on the mail as accepting, with "accept" set to false.
  anna.request("mail: action", {{"id", request["id"]}, {"accept", false}});
  EXPECT_EQ(savedMail("otto")[0]["kind"], "CLAN_JOIN_FORBIDDEN");
}

TEST_F(ClansTest, BotsWhoLeadClansAcceptEveryRequestToJoin) {
  Client& vera = logIn("vera");
  EXPECT_EQ(errorOf(joinClan(vera, inviteOnlyClan)), "");
  // Her own request to join already triggers the bot's answer, so the message has arrived without
  // any step by another player. She still has to confirm, like any player whose request was
  // accepted.
  EXPECT_TRUE(vera.hasMessage("mail.received")) << "the bot should answer at once";
  EXPECT_TRUE(confirmJoining(vera).contains("clan")) << "the bot should have accepted her request";
}

TEST_F(ClansTest, TreasuryGetsDepositsAndATenthOfWhatMembersEarn) {
  Client &anna = logIn("anna"), &otto = logIn("otto");
  createClan(anna, "Night Owls");
  joinClan(otto, "Night Owls");

  // The honour at the start comes from the model player, so it is read before the deposit instead
  // of being assumed.
  const int honor = savedUser("otto")["honor"];
  setCoins("otto", 50000);
  const Record answer = deposit(otto, amountOf20000);
  EXPECT_EQ(treasuryIn(answer), 20000);
  EXPECT_EQ(savedCoins("otto"), 50000 - 20000);
  EXPECT_EQ(answer["honor"], honor + 20000 / 100) << "a point for each 100 coins";

  const Record victory = reportPracticeVictory(anna);
  // 20 coins with 22 percent more are 24.4, and 50 percent more make 36.6, of which 36 count.
  // Rounding down after the first step gives 24 * 1.5 = 36 as well. A tenth of 36 is 3.6, so the
  // treasury gets 3.
  constexpr int reward = 36, tenthOfReward = 3;
  EXPECT_EQ(victory["softcurrency_gain"], reward)
      << "20 coins, 22 percent more for Anna's rank, and then 50 percent for VIP";
  EXPECT_EQ(treasuryIn(victory), 20000 + tenthOfReward);
  // The field counts hundredths of a point. Three coins give 3/100 of a point, which is saved as
  // 3.
  EXPECT_EQ(savedUser("anna")["pending_honor_x100"], tenthOfReward)
      << "she gets a hundredth of a point for each of these coins";
  EXPECT_EQ(treasuryIn(buyInShop(anna, "chest_1")), 20000 + tenthOfReward)
      << "the treasury gets nothing of what members buy";
}

TEST_F(ClansTest, TreasuryAddsABonusForItsLevelToDeposits) {
  Client &anna = logIn("anna"), &otto = logIn("otto");
  createClan(anna, "Night Owls");
  joinClan(otto, "Night Owls");
  giveClanBuilding("Night Owls", "bld_clantreasury", /*level=*/2);

  const Record answer = deposit(otto, amountOf20000);
  // Otto pays 20000 coins and the treasury gets 22000. His honour is still counted from 20000, so
  // he gains 200 points and not 220.
  EXPECT_EQ(treasuryIn(answer), 20000 + 20000 / 10) << "a treasury of level 2 adds a tenth";
  EXPECT_EQ(answer["honor_gain"], 20000 / 100) << "players get none for the bonus";

  deposit(otto, amountOf20000);
  // The list has a number for each member in the order of their ids, with the leader first. Two
  // deposits count as 40000 for Otto, although the treasury got more.
  EXPECT_THAT(fetchClan(otto, "Night Owls")["member_deposits"], ElementsAre(0, 2 * 20000))
      << "of Anna and Otto, without the bonus";
}

TEST_F(ClansTest, DepositsOfOtherAmountsThanThoseOfferedAreRejected) {
  Client& anna = logIn("anna");
  createClan(anna, "Night Owls");

  // The text "1" would be a valid index if the server converted it to a number. It must be
  // rejected because of its type.
  const Record text = "1", missing = nullptr;
  // The numbers are wrapped in `Record` because all elements of a braced list in such a loop need
  // the same type.
  for (const Record& index : {Record(7), Record(-1), text, missing}) {
    EXPECT_EQ(errorOf(deposit(anna, index)), "no_pack") << "only the indexes 0, 1 and 2 exist: " << index;
  }
}

TEST_F(ClansTest, ClanBuildingsArePaidFromTheTreasury) {
  Client &anna = logIn("anna"), &otto = logIn("otto");
  createClan(anna, "Night Owls");
  joinClan(otto, "Night Owls");
  EXPECT_EQ(errorOf(buyClanBuilding(anna, "bld_clanwall1")), "not_enough") << "the treasury is still empty";

  setTreasury("Night Owls", 20000);
  EXPECT_EQ(errorOf(buyClanBuilding(otto, "bld_clanwall1")), "not_leader");
  // Anna is the leader and the treasury has coins, so these purchases fail only because of the
  // item.
  const std::pair<const char*, const char*> otherItems[] = {
      {"bld_castle", "it is a player's building"},
      {"bld_clancitadel", "clans have it from the start"},
      {"", "there is no such building"},
      {"c_red_knight", "it is a card"}};
  for (const auto& [item, reason] : otherItems) {
    EXPECT_EQ(errorOf(buyClanBuilding(anna, item)), "no_building") << item << ": " << reason;
  }

  constexpr int fountainPrice = 15000;
  EXPECT_EQ(buyClanBuilding(anna, "bld_clanfountain")["treasury"], 20000 - fountainPrice);
  // Only 5000 coins are left, less than the price of 15000. The error shows that the server looks
  // for an existing building before it compares the price with the treasury.
  EXPECT_EQ(errorOf(buyClanBuilding(anna, "bld_clanfountain")), "built_already");
  EXPECT_EQ(errorOf(buyClanBuilding(anna, "bld_clanaltar")), "not_enough") << "it costs 20000 coins";
  EXPECT_EQ(savedClan("Night Owls")["realtime"]["softcurrency"], 20000 - fountainPrice)
      << "rejected purchases cost nothing";
}

// All buildings of a new clan have level 0.
TEST_F(ClansTest, CitadelLimitsTheLevelOfOtherClanBuildings) {
  Client& anna = logIn("anna");
  createClan(anna, "Night Owls");
  // The treasury gets far more than the purchases need, so that a refusal comes from the levels
  // and not from the price.
  setTreasury("Night Owls", 1000000);
  buyClanBuilding(anna, "bld_clanfountain");
  // The fountain would rise from level 0 to 1, while the citadel still has level 0.
  EXPECT_EQ(errorOf(upgradeClanBuilding(anna, "bld_clanfountain")), "no_upgrade")
      << "no building can be higher than the citadel";
  EXPECT_EQ(errorOf(upgradeClanBuilding(anna, "bld_clancitadel")), "no_upgrade")
      << "the citadel needs three buildings that are missing";

  // These buildings only have to exist: at level 0, they are enough for the citadel's first
  // upgrade.
  for (const char* building : {"bld_clanaltar", "bld_clanmasonry", "bld_clanobelisk"}) {
    EXPECT_EQ(errorOf(buyClanBuilding(anna, building)), "") << building;
  }
  EXPECT_EQ(errorOf(upgradeClanBuilding(anna, "bld_clancitadel")), "");
  EXPECT_EQ(fetchClan(anna, "Night Owls")["stats"]["citadel"], 1);
  // Level 1 is allowed now, because a building may be as high as the citadel but not higher.
  EXPECT_EQ(errorOf(upgradeClanBuilding(anna, "bld_clanfountain")), "") << "the citadel is higher now";
}

TEST_F(ClansTest, ClanBuildingIsNotUpgradedIfTheClientShowsAnotherPrice) {
  Client& anna = logIn("anna");
  createClan(anna, "Night Owls");
  setTreasury("Night Owls", 1000000);
  // The other conditions for the upgrade have to be met. If a building were missing, the error
  // would be "no_upgrade", and the test wouldn't reach the comparison of prices.
  for (const char* building : {"bld_clanfountain", "bld_clanaltar", "bld_clanmasonry", "bld_clanobelisk"}) {
    giveClanBuilding("Night Owls", building, /*level=*/0);  // the citadel's upgrade needs these
  }

  EXPECT_EQ(errorOf(upgradeForShownPrice(anna, "bld_clancitadel", /*shownPrice=*/5)), "other_price");
  // "L" is the level of an item. Reading it back shows that the refusal came before any change.
  EXPECT_EQ(fetchClan(anna, "Night Owls")["inv_items"]["items"]["bld_clancitadel"]["L"], 0)
      << "the citadel should keep its level";
}

TEST_F(ClansTest, OnlyWholePointsOfPendingHonorAreCollected) {
  Client& anna = logIn("anna");
  // Dividing 250 by 100 gives 2 whole points and a rest of 50, which must not be lost when the
  // points are collected. Anna doesn't need a clan for this.
  editUser("anna", {{"honor", 1000}, {"pending_honor_x100", 250}});  // 2.5 points are pending

  const Record answer = anna.request("clan: collect_pending_honor");
  EXPECT_EQ(answer["honor"], 1000 + 2);
  EXPECT_EQ(savedUser("anna")["pending_honor_x100"], 50) << "half a point should stay pending";
}

TEST_F(ClansTest, ClanShopIsPaidWithHonor) {
  Client& anna = logIn("anna");
  createClan(anna, "Night Owls");
  giveClanBuilding("Night Owls", "bld_clanshop", /*level=*/1);  // reduces prices by 5 percent
  // Multiplying first matters with whole numbers, since 95 / 100 alone would be 0. The potion
  // costs 47 instead of 47.5, and the hero 285, so Anna has 953 points after the first purchase
  // and 668 after the second.
  constexpr int potionPrice = 50 * 95 / 100, heroPrice = 300 * 95 / 100;
  takeItemAway("anna", "dhero_air");  // a hero, whom she will buy
  // Setting the extra points to 0 makes the saved number equal to what the potion adds.
  editUser("anna", {{"honor", 1000}, {"respts_extra", 0}});

  const Record answer = buyWithHonor(anna, "respotion_1");
  EXPECT_EQ(answer["honor"], 1000 - potionPrice);
  EXPECT_EQ(answer["ressurection_points_gain"], 5) << "the smallest potion has 5 points";
  EXPECT_EQ(savedUser("anna")["respts_extra"], 5) << "she should have these points now";

  EXPECT_EQ(buyWithHonor(anna, "dhero_air")["honor"], 1000 - potionPrice - heroPrice);
  EXPECT_EQ(errorOf(buyWithHonor(anna, "dhero_air")), "owned_already");
  EXPECT_EQ(errorOf(buyWithHonor(anna, "bld_castle")), "no_such_goods") << "the castle isn't for sale here";
}

TEST_F(ClansTest, MilitaryRanksAreBoughtInTheirOrder) {
  Client& anna = logIn("anna");
  createClan(anna, "Night Owls");
  giveClanBuilding("Night Owls", "bld_clanshop", /*level=*/1);  // reduces prices by 5 percent
  // With two copies, Anna has the second rank, so "mrank_3" is the only one she can buy next.
  giveItem("anna", "mrank", {.copies = 2});                     // the number of these items is her rank
  editUser("anna", {{"honor", 1000}});
  // This is 66, since 66.5 is rounded down. She keeps 934 points.
  constexpr int priceOfThirdRank = 70 * 95 / 100;

  EXPECT_EQ(errorOf(buyWithHonor(anna, "mrank_4")), "no_such_rank") << "the third rank comes first";
  EXPECT_EQ(buyWithHonor(anna, "mrank_3")["honor"], 1000 - priceOfThirdRank);
  const Record ranksOfMembers = fetchClan(anna, "Night Owls")["member_flags"];
  // The list has one number for each member. Anna is the only one, so her rank is the whole list.
  EXPECT_EQ(ranksOfMembers, Record::array({3})) << "members should see her new rank";
}

TEST_F(ClansTest, ClanShopSellsOnlyWhatTheFactionAllows) {
  Client& anna = logIn("anna");
  createClan(anna, "Night Owls", {.faction = lobby::CardElementType::FIRE});
  editUser("anna", {{"honor", 1000}});

  EXPECT_EQ(errorOf(buyWithHonor(anna, "dhero_fire")), "excluded")
      << "all members have the hero of their faction";

  // Shards of cards, by the element of the card
  EXPECT_EQ(errorOf(buyWithHonor(anna, "shrd_octopus")), "excluded") << "water is opposed to fire";
  for (const char* shard : {"shrd_executor", "shrd_crock", "shrd_mercenary"}) {
    // The number of shards at the start depends on the model player, so the test compares it with
    // the number after the purchase.
    const int shards = savedCopies("anna", shard);
    EXPECT_EQ(errorOf(buyWithHonor(anna, shard)), "") << shard << ": only water is opposed to fire";
    EXPECT_EQ(savedCopies("anna", shard), shards + 1) << shard;
  }
}

TEST_F(ClansTest, AltarRaisesACardByResettingAnother) {
  Client& anna = logIn("anna");
  createClan(anna, "Night Owls", {.faction = lobby::CardElementType::FIRE});
  // The cards start at the same level, since both cards of a pair must have it. The imp is left
  // out on purpose for the case "wrong_level" below.
  for (const char* card :
       {"c_red_musketer", "c_blue_sprite", "c_green_driad", "c_red_monk", "c_red_exorcist"}) {
    giveItem("anna", card, {.level = 2});
  }
  editUser("anna", {{"honor", 100}});
  EXPECT_EQ(errorOf(raiseCard(anna, "c_red_musketer", /*resetCard=*/"c_green_driad")), "no_altar");

  giveClanBuilding("Night Owls", "bld_clanaltar", /*level=*/1);
  const struct {
    const char *card, *resetCard, *error, *reason;
  } cases[] = {
      {"c_red_musketer", "c_red_musketer", "no_such_cards", "a card can't be raised by resetting itself"},
      {"c_red_musketer", "c_red_monk", "no_such_cards", "the cards have different tiers"},
      {"c_red_musketer", "c_red_exorcist", "no_such_cards", "the cards have different subtiers"},
      {"c_red_musketer", "c_yellow_imp", "wrong_level", "the imp's level isn't 2"},
      {"c_blue_sprite", "c_green_driad", "excluded", "water can't be raised in a clan of fire"},
  };
  // None of these attempts may change a level or cost honour. The successful one after the loop
  // relies on cards that still have level 2 and on 100 points.
  for (const auto& [card, resetCard, error, reason] : cases) {
    EXPECT_EQ(errorOf(raiseCard(anna, card, resetCard)), error) << reason;
  }

  // The clan's faction only limits which card is raised. The sprite, which can't be raised here
  // because it belongs to water, can still be the one that is reset.
  const Record answer = raiseCard(anna, "c_red_musketer", /*resetCard=*/"c_blue_sprite");
  EXPECT_EQ(answer["new_level"], 2 + 1);
  EXPECT_EQ(savedLevel("anna", "c_red_musketer"), 2 + 1);
  constexpr int fullPrice = 20;  // for raising a card of level 2
  // The reduced price is 20 * 95 / 100 = 19, so 81 points are left.
  EXPECT_EQ(answer["honor"], 100 - fullPrice * 95 / 100)
      << "an altar of level 1 reduces the price by 5 percent";
  EXPECT_EQ(savedItem("anna", "c_blue_sprite")["L"], 0) << "she should keep the card, without its levels";
}

// Leaders are absent if they haven't played for two weeks.
TEST_F(ClansTest, MembersWithVipCanReplaceAnAbsentLeader) {
  Client &anna = logIn("anna"), &otto = logIn("otto"), &vera = logIn("vera");
  createClan(anna, "Night Owls");
  for (Client* member : {&otto, &vera}) joinClan(*member, "Night Owls");
  endVip("vera");
  EXPECT_EQ(errorOf(takeLead(otto)), "leader_present");

  // Only the saved time of Anna's last login is moved back, by 15 days, which is one more than the
  // limit. The clock stays as it is, so Otto and Vera don't become absent as well. The time counts
  // from her registration, so the result may be negative.
  const auto pretendThatAnnaWasAbsent = [&] {
    constexpr double day = 24 * 3600e3;  // milliseconds
    const double lastLogin = savedUser("anna")["last_login_ms"];
    editUser("anna", {{"last_login_ms", lastLogin - 15 * day}});
  };
  pretendThatAnnaWasAbsent();
  // Fetching the data again counts as playing and renews the time of the last login, even though
  // Anna doesn't log in again.
  refreshData(anna);
  EXPECT_EQ(errorOf(takeLead(otto)), "leader_present") << "the leader plays without ever closing the game";

  // The refresh has undone the first change, so it has to be repeated.
  pretendThatAnnaWasAbsent();
  // Vera must try before Otto. Once he leads the clan, its leader is present again, and her
  // attempt would no longer depend on VIP.
  EXPECT_EQ(errorOf(takeLead(vera)), "no_vip");
  EXPECT_EQ(errorOf(takeLead(otto)), "");
  // Otto and Anna have changed places at the front of the list. Anna stays in the clan as an
  // ordinary member.
  EXPECT_EQ(fetchClan(anna, "Night Owls")["member_qvuids"], "se@otto\nse@anna\nse@vera")
      << "the leader comes first";
  EXPECT_EQ(errorOf(leaveClan(anna)), "") << "only the current leader can't leave";
}

// New players get a copy of a record in server.json. Here it is "rich", whose clan "WOLVES" has four bots as
// members. The ids of bots contain a "~".
TEST_F(ClansTest, NewPlayersStartInTheClanOfTheirModelPlayer) {
  // This replaces the server that the constructor has started, so that new players are copies of
  // another record.
  restartServerWithPlayersLike("rich");
  // Ruth has to log in before Rolf, because the first player takes the lead from the bot.
  logIn("ruth");
  Client& rolf = logIn("rolf");

  const Record wolves = fetchClan(rolf, "WOLVES");
  EXPECT_EQ(wolves["members_count"], 4 + 2) << "four bots, Ruth and Rolf";
  EXPECT_EQ(wolves["leader_qvuid"], "se@ruth") << "the first player should lead the clan instead of a bot";

  const Record bot = rolf.request("users.fetch", {{"qvuid", "se@~Vera"}, {"fetch_clan", true}});
  EXPECT_FALSE(bot["clan"].is_null()) << "bots should be in the clan, too";
}

// Agnes and Zora are bots with very different ratings: 2300 and 20.
TEST_F(ClansTest, BotsHavePlayedLatelyAndAsMuchAsTheirRatingSuggests) {
  // Twelve days are below the limit of two weeks for absent leaders, so Agnes still counts as
  // active at first.
  skipTime(12 * 24h);
  Client& anna = logIn("anna");
  const auto fetchUser = [&](const char* id) {
    const Record answer = anna.request("users.fetch", {{"qvuid", id}});
    return runtime::parse(answer["user"].get<std::string>());
  };
  const Record agnes = fetchUser("se@~Agnes"), zora = fetchUser("se@~Zora");
  EXPECT_EQ(agnes["stats"]["duels_played"], 435);
  EXPECT_EQ(zora["stats"]["duels_played"], 3);

  const auto timeSinceLogin = [&](const Record& user) {
    // The last login is saved as the time since registration, so both numbers have to be added to
    // get a Unix time in milliseconds.
    const double lastLogin = double(user["reg_date"]) + double(user["last_login_ms"]);
    return clock->unixTime() - lastLogin;
  };
  EXPECT_EQ(timeSinceLogin(agnes), Milliseconds(2h).count());
  // This makes 14 days since the start of the test. The time since Agnes's login jumps from 2
  // hours to at least 14 days instead of growing by 2 days, while Boris still appears to have
  // played 2 hours ago.
  skipTime(2 * 24h);
  EXPECT_GE(timeSinceLogin(fetchUser("se@~Agnes")), Milliseconds(14 * 24h).count())
      << "the members of her clan read that she has been away for a long time, and can take the lead";
  EXPECT_EQ(timeSinceLogin(fetchUser("se@~Boris")), Milliseconds(2h).count()) << "he is in the same clan";
}

// Saves a database with the players Ada and Bob, who are members of the clan "WOLVES", as servers did
// formerly: each player's record has a copy of the clan.
static void saveOldDatabaseOfAdaAndBob(const std::string& file, const Record& copiedSnapshot) {
  const Record realtime = {{"softcurrency", 500}, {"last_leader_visit", {{"days_ago", 1}}}};
  // The copy has no table of members apart from the lists in the snapshot. The actual members can
  // only be found by the "clan_tag" in the players' records.
  const Record copyOfClan = {{"tag", "WOLVES"}, {"snapshot", copiedSnapshot}, {"realtime", realtime}};
  const Record player = {{"user", {{"clan_tag", "WOLVES"}, {"reg_date", 1.6e12}}},
                         {"session", {{"clan", copyOfClan}}}};

  // The database object ends with this function, before the test starts a server with the same
  // file.
  server::Database database(file);
  for (const char* id : {"se@ada", "se@bob"}) database.save(server::Database::Table::players, id, player);
}

// In old databases, each member's record has a copy of the clan. Its list of members was never correct. Here,
// the copies list Rich and two others, but the actual members are Ada and Bob.
TEST_F(ClansTest, ClansOfOldDatabasesAreConvertedOnce) {
  const TemporaryFolder folder("clans");
  const std::string file = folder.path / "server.db";
  // The copies contradict the players' records on purpose: they name three members, and neither
  // Ada nor Bob is among them. Only data such as the points should be taken from them.
  saveOldDatabaseOfAdaAndBob(file, {{"points", 77},
                                    {"leader_qvuid", "se@rich"},
                                    {"member_qvuids", "se@rich\nse@x\nse@y"},
                                    {"members_count", 3}});

  // The second round opens the file that the first one has converted. The same checks must hold,
  // although the players' records no longer contain copies to convert.
  for (const char* start : {"first start", "second start, which shouldn't change anything"}) {
    SCOPED_TRACE(start);
    restartServer({.port = 0, .database = file});
    const Record wolves = savedClan("WOLVES");
    EXPECT_EQ(wolves["snapshot"]["points"], 77) << "as in the copies";
    // The members come from the players' records, so there are 2 and not the 3 that the copies
    // claim.
    EXPECT_EQ(wolves["members"].size(), 2u) << "Ada and Bob";
    EXPECT_EQ(wolves["snapshot"]["leader_qvuid"], "se@ada")
        << "the first member should lead it, since Rich isn't in the clan";
    EXPECT_FALSE(savedSession("ada").contains("clan")) << "the copy in her record should be removed";
  }
  // The folder is destroyed when this test's body ends, which is earlier than the fixture. The
  // server has to stop before that, since it uses the database in the folder.
  stopServer();
}
