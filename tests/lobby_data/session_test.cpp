// A whole login: the record that the game server sends, and the session that the lobby creates from it.
#include "core/formats.h"
#include "lobby/data/clan_war.h"
#include "lobby/data/duel_results.h"
#include "lobby/data/social_player_rank_table.h"
#include "lobby/rules/chat_message.h"
#include "lobby_fixture.h"
#include "runtime/compression.h"
#include "runtime/encodings.h"

namespace lobby {
namespace {

// A login record consists of JSON texts, which are compressed in a packed record. The expected values are
// those of the sample player "rich" in assets/data/server.json.
TEST(Login, plainAndPackedLoginRecordsAreRead) {
  for (const Parts parts : {Parts::plain, Parts::packed}) {
    SCOPED_TRACE(parts == Parts::packed ? "packed" : "plain");
    Lobby lobby;
    GameSession& rich = lobby.logInWith(lobby.loginRecord("rich", parts));

    EXPECT_EQ(rich.user.qvuid(), "se@rich");
    EXPECT_EQ(rich.user.softCurrency(), 180000u + 20000u) << "earned and bought coins";
    EXPECT_EQ(rich.user.personalData().name, "Marta");
    EXPECT_TRUE(rich.user.vipAccountActive());
    constexpr std::size_t topLeague = 4;
    EXPECT_EQ(rich.login->duel_hp_tab[topLeague], 5u) << "the health in duels of this league";
    EXPECT_EQ(rich.dailybonus_stage, 2u);
    EXPECT_TRUE(rich.mailbox.has_unfetched_mail);
    EXPECT_EQ(rich.active_weeklyevent()->type, "GOBLINS");
    EXPECT_EQ(rich.login->toprank_tab_info.at("CLANPOINTS").duration_months, 3u);
    EXPECT_EQ(rich.login->appfriends_used_in_mines.at("oleg"), "bld_emeraldmine");
    EXPECT_EQ(rich.user_clan()->findMember("se@~Vera")->rank, 4u);
    EXPECT_EQ(rich.user_clan()->softcurrency, 60000u);
    EXPECT_FALSE(rich.login->is_first);

    GameSession& newPlayer = lobby.logInWith(lobby.loginRecord("new", parts));
    EXPECT_TRUE(newPlayer.login->is_first);
  }
}

TEST(Login, loginForgetsThePreviousAccount) {
  Lobby lobby;
  GameSession& rich = lobby.logInAs("rich");
  rich.achievement_popup_queue.push_back(/*achievement=*/3);
  const std::weak_ptr<GameSession> previousSession = lobby.session;

  GameSession& newPlayer = lobby.logInAs("new");
  EXPECT_TRUE(previousSession.expired()) << "the previous session should be destroyed";
  EXPECT_EQ(newPlayer.cachedClan("WOLVES"), nullptr) << "this is the previous player's clan";
  EXPECT_TRUE(newPlayer.achievement_popup_queue.empty());
  EXPECT_FALSE(newPlayer.mailbox.has_unfetched_mail) << "only the previous player has mail";
}

// Each lobby has its own language, clock and player.
TEST(Login, twoSessionsAreIndependent) {
  Lobby russian(core::Language::russian);
  Lobby english(core::Language::english);
  russian.logInAs("rich");
  english.logInAs("new");

  const std::string card = "c_red_knight";
  EXPECT_NE(russian.items.find(card)->name, english.items.find(card)->name);
  EXPECT_NE(russian.session->user.softCurrency(), english.session->user.softCurrency());

  russian.gameClock.advance(/*seconds=*/500);
  EXPECT_EQ(english.gameClock.now(), 0) << "only the other lobby's clock has advanced";
}

TEST(Login, brokenLoginReportsAllFaultsAndKeepsThePreviousSession) {
  Lobby lobby;
  const GameSession& previousSession = lobby.logInAs("rich");
  Record broken = lobby.loginRecord("new");
  // A change to null removes the value.
  changePart(broken, "session",
             {{"g_time_ms", nullptr}, {"hp_tab", {3, 4}}, {"daily_quests", {{"daily_duels", "none"}}}});
  changePart(broken, "config", {{"SHOP_PRICELIST", nullptr}});

  const std::string errors = lobby.errorOfLogin(broken);
  EXPECT_THAT(errors, HasSubstr("g_time_ms")) << "it is missing";
  EXPECT_THAT(errors, HasSubstr("hp_tab")) << "it needs a value for each of the five leagues";
  EXPECT_THAT(errors, HasSubstr("daily_duels")) << "it isn't a list";
  EXPECT_THAT(errors, HasSubstr("SHOP_PRICELIST")) << "it is missing";
  EXPECT_EQ(lobby.session.get(), &previousSession);
}

TEST(Login, errorNamesTheMissingOrTruncatedPartOfTheLogin) {
  Lobby lobby;
  EXPECT_THAT(lobby.errorOfLogin(Record::object()), HasSubstr("user: missing"));

  Record truncated = lobby.loginRecord("new", Parts::packed);
  const std::string packedUser = truncated["user"];
  truncated["user"] = packedUser.substr(0, 100);
  EXPECT_THAT(lobby.errorOfLogin(truncated), HasSubstr("user: "));
}

TEST(Session, dailyQuestsAndTheirRewardsAreReadFromTheLogin) {
  Lobby lobby;
  GameSession& session = lobby.logInAs("rich");

  const QuestTracker& duels = session.login->daily_quests_tracker.at("daily_duels");
  EXPECT_TRUE(duels.complete());
  EXPECT_TRUE(duels.consumed()) << "the player has collected this reward";

  const QuestTracker& victories = session.login->daily_quests_tracker.at("daily_duel_victories");
  EXPECT_TRUE(victories.complete());
  EXPECT_FALSE(victories.consumed()) << "the player can still collect this reward";
  EXPECT_EQ(victories.rewardResourceType(), "emeralds");
  EXPECT_EQ(victories.rating_reward, 10u);
  EXPECT_EQ(victories.depends_on, "daily_duels");
  EXPECT_EQ(QuestType::Description(victories.id, /*threshold=*/2, lobby.language),
            "For 2 victories in duel mode each day you'll receive:");
}

TEST(Session, russianDescriptionOfADailyQuestAgreesWithItsNumber) {
  const core::Language russian(core::Language::russian);
  EXPECT_EQ(QuestType::Description("daily_boss_fights", /*threshold=*/2, russian),
            "Каждый день за 2 победы над боссами на Карте Мира вы получите:");
  EXPECT_EQ(QuestType::Description("daily_trophies", /*threshold=*/1, russian),
            "Каждый день за открытие 1 трофейного ларца вы получите:");
}

// The server reports progress as {quest, progress, end of the day in milliseconds}.
TEST(Session, newDayResetsDailyQuestsUntilTheServerReportsProgress) {
  Lobby lobby;
  GameSession& session = lobby.logInAs("rich");
  const QuestTracker& duels = session.login->daily_quests_tracker.at("daily_duels");  // is complete

  session.beginNewDay();
  EXPECT_EQ(duels.progress, 0);
  EXPECT_EQ(session.login->next_day_time, std::numeric_limits<double>::infinity())
      << "the end of the new day isn't known yet";

  const bool isQuestKnown = session.updateQuest({"daily_duels", /*progress=*/1, /*next_day_ms=*/5000});
  EXPECT_TRUE(isQuestKnown);
  EXPECT_EQ(duels.progress, 1);
  EXPECT_EQ(session.login->next_day_time, 5) << "in seconds";
}

TEST(Session, progressOfAnUnknownQuestIsIgnored) {
  Lobby lobby;
  GameSession& session = lobby.logInAs("rich");
  const double endOfDay = session.login->next_day_time;

  const bool isQuestKnown = session.updateQuest({"daily_dishes", /*progress=*/1, /*next_day_ms=*/5000});
  EXPECT_FALSE(isQuestKnown);
  EXPECT_EQ(session.login->next_day_time, endOfDay);
}

TEST(Session, weeklyEventStaysOverIfTheClockGoesBack) {
  Lobby lobby;
  GameSession& session = lobby.logInAs("rich");
  const double eventEnd = session.active_weeklyevent()->finish_time;

  lobby.gameClock.setGametime(eventEnd);
  EXPECT_EQ(session.active_weeklyevent(), nullptr);

  lobby.gameClock.setGametime(0);
  EXPECT_EQ(session.active_weeklyevent(), nullptr);
}

// Returns a change of a login record's part "session": the clans' season has this id.
Record seasonOfClans(int id) {
  constexpr int months = 3, firstId = 1, firstStart = 0;
  return {{"seasons", {{"CLANPOINTS", Record::array({months, firstId, firstStart, id})}}}};
}

// After a lost response, the session is updated from a newer login record. Views point to its objects.
TEST(Session, sessionRenewalKeepsTheObjectsThatViewsShow) {
  Lobby lobby;
  GameSession& session = lobby.logInAs("rich");
  const Clan* clan = session.user_clan();
  const InventoryCard* card = session.user.inventoryCard("c_red_knight");
  const ShopPricelistEntry* price = &session.server_vars.shop_pricelist.begin()->second;
  const std::uint32_t amount = price->price;
  session.socialuser_map["vk@1"].first_name = "Oleg";  // the profile of a friend, which isn't in the record

  Record newer = lobby.loginRecord("rich");
  changePart(newer, "session", seasonOfClans(9));
  changePart(newer, "session", {{"clan", {{"snapshot", {{"points", 7}}}}}});
  session.renew(newer);
  EXPECT_EQ(session.login->toprank_tab_info.at("CLANPOINTS").current_season_id, 9);
  EXPECT_EQ(session.user_clan(), clan);
  EXPECT_EQ(clan->points, 7u);
  EXPECT_EQ(session.user.inventoryCard("c_red_knight"), card);
  EXPECT_EQ(&session.server_vars.shop_pricelist.begin()->second, price);
  EXPECT_EQ(price->price, amount);
  EXPECT_EQ(session.socialuser_map.at("vk@1").first_name, "Oleg");
}

// The number of the bonus that the player can collect is `dailybonus_slot` in the record, and
// `dailybonus_stage` in the session. A new one is only offered on a new day.
TEST(Session, sessionRenewalOnTheSameDayKeepsTheDailyBonus) {
  Lobby lobby;
  GameSession& session = lobby.logInAs("rich");
  EXPECT_EQ(session.dailybonus_stage, 2u);

  Record newer = lobby.loginRecord("rich");  // the clock hasn't advanced since the login
  changePart(newer, "session", {{"dailybonus_slot", 4}});
  session.renew(newer);
  EXPECT_EQ(session.dailybonus_stage, 2u);
}

TEST(Session, renewalFromABrokenRecordChangesNothing) {
  Lobby lobby;
  Record record = lobby.loginRecord("rich");
  changePart(record, "session", seasonOfClans(9));
  GameSession& session = lobby.logInWith(record);

  changePart(record, "session", seasonOfClans(10));
  changePart(record, "session", {{"hp_tab", "none"}});  // should be a list
  EXPECT_THROW(session.renew(record), std::runtime_error);
  EXPECT_EQ(session.login->toprank_tab_info.at("CLANPOINTS").current_season_id, 9);
}

// The sample player's clan has five members, and its shop has level 2.
TEST(Clan, clanIsUpdatedInPlace) {
  Lobby lobby;
  GameSession& session = lobby.logInAs("rich");
  Clan* clan = session.user_clan();
  InventoryBuilding* shop = clan->inventoryBuilding("bld_clanshop");

  const Record shopOnTheLowestLevel = {{"items", {{"bld_clanshop", {{"L", 0}, {"N", 1}}}}}};
  session.precacheClan(
      {{"tag", "WOLVES"},
       {"snapshot",
        {{"points", 7}, {"softcurrency", 1}, {"members_count", 9}, {"inv_items", shopOnTheLowestLevel}}},
       {"realtime", {{"softcurrency", 2}}}});

  EXPECT_EQ(session.user_clan(), clan);
  EXPECT_EQ(clan->points, 7u);
  EXPECT_EQ(clan->softcurrency, 2u) << "the realtime value replaces the snapshot's";
  EXPECT_EQ(clan->members->size(), 5u)
      << "their new number doesn't matter, since the update lists no members";
  EXPECT_EQ(shop->level(), 0u);
}

TEST(Clan, invalidRecordDoesNotChangeTheClan) {
  Lobby lobby;
  GameSession& session = lobby.logInAs("rich");
  const auto wolves = [](const Record& snapshot) {
    return Record{{"tag", "WOLVES"}, {"snapshot", snapshot}};
  };
  const Clan& clan = session.precacheClan(wolves({{"points", 7}}));

  const Record cardOfAClan = {{"items", {{"c_red_knight", {{"N", 1}}}}}};
  const Record buildingWithoutAnEntry = {{"items", {{"bld_clanshop", 3}}}};
  const struct {
    const char* fault;
    Record record;
  } cases[] = {{"the snapshot is missing", {{"tag", "WOLVES"}}},
               {"the leader's name isn't a text", wolves({{"points", 8}, {"leader_name", {1, 2}}})},
               {"there is no faction 4", wolves({{"points", 8}, {"faction", 4}})},
               {"the second member's id is missing",
                wolves({{"points", 8}, {"members_count", 2}, {"member_qvuids", "a"}})},
               {"clans can't own cards", wolves({{"points", 8}, {"inv_items", cardOfAClan}})},
               {"the building's entry isn't an object",
                wolves({{"points", 8}, {"inv_items", buildingWithoutAnEntry}})}};
  for (const auto& [fault, record] : cases) {
    EXPECT_THROW(session.precacheClan(record), std::runtime_error) << fault;
    EXPECT_EQ(clan.points, 7u) << fault;
  }

  const Record withoutTag = {{"snapshot", Record::object()}};
  EXPECT_THROW(session.precacheClan(withoutTag), std::runtime_error);
}

// The sample player's clan has buildings, and five members such as Vera. The other clan has neither.
TEST(Clan, clanBonusesDependOnItsBuildings) {
  Lobby lobby;
  GameSession& session = lobby.logInAs("rich");
  const Clan& clan = *session.user_clan();
  EXPECT_GE(clan.membersCapacity(), 5u) << "the citadel should have room for all members";
  EXPECT_GT(clan.catalystExtraPercents(), 0u) << "from the obelisk";
  EXPECT_TRUE(clan.readyForClanWars()) << "wars require the gates";

  Clan& emptyClan = session.precacheClan({{"tag", "PAUPERS"}, {"snapshot", Record::object()}});
  EXPECT_EQ(emptyClan.membersCapacity(), 0u);
  EXPECT_EQ(emptyClan.catalystExtraPercents(), 0u);
  EXPECT_EQ(emptyClan.clanshopDiscountPercents(), 0u);
  EXPECT_EQ(emptyClan.findMember("se@~Vera"), nullptr) << "Vera is a member of the other clan";
}

TEST(Clan, leaderIsAbsentTooLongAfterAnOldVisit) {
  Lobby lobby;
  Clan& clan = *lobby.logInAs("rich").user_clan();
  EXPECT_FALSE(clan.leaderAbsentTooLong());
  clan.last_leader_visit = 0;  // in 1970
  EXPECT_TRUE(clan.leaderAbsentTooLong());
}

TEST(Clan, newestClanWarIsTheFirstInTheList) {
  Lobby lobby;
  GameSession& session = lobby.logInAs("rich");
  Clan& clan = session.precacheClan({{"tag", "PAUPERS"}, {"snapshot", Record::object()}});

  clan.onNewClanWar("a");
  clan.onNewClanWar("b");
  EXPECT_EQ(clan.active_wars, "b;a");
}

// Returns the record of a clan war with one player on each side, after two of its five turns. The first
// player moves down from (2, 1) to (2, 2), and is dead by now. The history contains a list for each turn,
// with the states of both players: health, x, y, x and y of the next cell, strength added, strength removed,
// damage done.
Record war() {
  return {{"id", "WOLVES@120@7@BEARS@90@8@lava@6@1700000000"},
          {"snapshot",
           {{"team_size", 1},
            {"reg_date", 1000},
            {"turn_duration_ms", 100},
            {"total_turns", 5},
            {"players_info", {{{"team", 0}, {"qvuid", "a"}, {"weapons", 3}}, {{"team", 1}, {"qvuid", "b"}}}},
            {"players_state",
             {{{"hp", 0}, {"x", 2}, {"y", 2}, {"nx", 2}, {"ny", 2}, {"act", 5}, {"dmg", 40}, {"mrk", 1}},
              {{"hp", 8}, {"x", 5}, {"y", 5}, {"nx", 5}, {"ny", 5}}}},
            {"history", "[[10,1,1,2,1,0,0,0],[9,6,6,6,6,0,0,0]];[[10,2,1,2,2,0,0,20],[9,6,5,5,5,0,0,0]]"},
            {"map_file", R"({"width": 6})"}}}};
}

TEST(ClanWar, historyMapAndActionsAreReadFromTheRecord) {
  const ClanWar clanWar(war());
  EXPECT_EQ(clanWar.turns_data_available, 2u) << "the history contains two turns";
  EXPECT_EQ((*clanWar.map_raw)["width"], 6);
  EXPECT_EQ(clanWar.players[0].act, 5u) << "the record's bits for the actions of this turn";
}

// The first player of `war()` was alive in the cell (2, 1) at the start of the last turn, and is dead in the
// cell (2, 2) now. In its first turn, a war has no history.
TEST(ClanWar, clanWarShowsItsCurrentStateFirst) {
  const Record withHistory = war();
  Record withoutHistory = war();
  withoutHistory["snapshot"]["history"] = "";
  for (const Record& record : {withHistory, withoutHistory}) {
    ClanWar clanWar(record);
    const ClanWarPlayer& player = clanWar.players[0];
    EXPECT_TRUE(player.dead());
    EXPECT_EQ(player.state().x, 2u);
    EXPECT_EQ(player.state().y, 2u);
    EXPECT_EQ(clanWar.findPlayerAt(2, 2), nullptr) << "only living players are found";
  }
}

// When the second turn began, the first player of `war()` was in the cell (2, 1), with 10 health, and had
// done 20 damage. Now the player is dead in the cell (2, 2), and has done 40 damage.
TEST(ClanWar, clanWarShowsEveryMomentOfItsHistory) {
  ClanWar clanWar(war());
  ClanWarPlayer& player = clanWar.players[0];

  player.setTime(1.25);  // a quarter of the second turn
  EXPECT_EQ(player.hp(), 7u) << "10 - 10 / 4, rounded down";
  EXPECT_EQ(player.damage_done(), 20u + (40u - 20u) / 4u);
  EXPECT_TRUE(player.hasMovementIntent()) << "the player is leaving the cell (2, 1)";
  EXPECT_EQ(clanWar.findPlayerAt(2, 1), &player) << "players are found in the cell that they are leaving";

  // In cube coordinates, r is 0 in the cell (2, 1), and 1 in the cell (2, 2).
  const auto [q, r, s] = player.position();
  EXPECT_EQ(q, 2) << "the column stays the same";
  EXPECT_GT(r, 0) << "the player should be between both cells";
  EXPECT_LT(r, 1) << "the player should be between both cells";
  EXPECT_NEAR(q + r + s, 0, 1e-9) << "the sum of cube coordinates is always 0";
}

// Times are counted in turns. The history of `war()` begins at 0, and 2 is the present.
TEST(ClanWar, timeOutsideOfTheHistoryShowsItsEndOrStart) {
  ClanWar clanWar(war());
  ClanWarPlayer& player = clanWar.players[0];
  for (const double presentOrLater : {2., 99.5}) {
    player.setTime(presentOrLater);
    EXPECT_TRUE(player.dead()) << "the player is dead now";
  }
  for (const double earlierOrInvalid : {-1., std::nan("")}) {
    player.setTime(earlierOrInvalid);
    EXPECT_EQ(player.hp(), 10u) << "the health at the start";
  }
}

TEST(ClanWar, clanWarKnowsTheTimeLeftInTheCurrentTurn) {
  constexpr double start = 1000, turn = 100;  // milliseconds
  constexpr int numTurns = 5;
  Record raw = war();
  raw["snapshot"]["reg_date"] = start;
  raw["snapshot"]["turn_duration_ms"] = turn;
  raw["snapshot"]["total_turns"] = numTurns;
  const ClanWar clanWar(raw);

  EXPECT_FALSE(clanWar.nextTurnIsMs(/*now_ms=*/0)) << "the war hasn't begun";
  EXPECT_EQ(clanWar.nextTurnIsMs(start + turn + 30), turn - 30) << "the second turn began 30 ms ago";
  EXPECT_FALSE(clanWar.nextTurnIsMs(start + numTurns * turn + 30)) << "the war is over";
}

TEST(ClanWar, clanWarIdContainsClansLandAndMapSize) {
  const ClanWar clanWar(war());
  const auto id = ClanWarId::parse(clanWar.id);  // "WOLVES@120@7@BEARS@90@8@lava@6@1700000000"
  EXPECT_EQ(id->sides[1].tag, "BEARS");
  EXPECT_EQ(id->setting, "lava");
  EXPECT_EQ(id->map_size, 6u);

  EXPECT_FALSE(ClanWarId::parse("12")) << "this isn't the id of a clan war";
}

TEST(ClanWar, inconsistentClanWarRecordsAreRejected) {
  constexpr std::uint32_t tooLarge = 4000000000;
  const struct {
    const char* path;  // of the value that is replaced by an invalid one
    Record value;
    const char* fault;
  } cases[] = {{"/id", nullptr, "the id is missing"},
               {"/snapshot", 5, "the snapshot isn't an object"},
               {"/snapshot/team_size", tooLarge, "there aren't so many players"},
               {"/snapshot/players_state", Record::array(), "the players' states are missing"},
               {"/snapshot/players_state/0/x", tooLarge, "this column isn't on the map"},
               {"/snapshot/players_info/0/team", 2, "there is no team 2"},
               {"/snapshot/history", "[[1]]", "the turn lacks the players' states"},
               {"/snapshot/map_file", "x", "the map can't be unpacked"}};
  for (const auto& [path, value, fault] : cases) {
    Record raw = war();
    raw[Record::json_pointer(path)] = value;
    EXPECT_THROW(ClanWar{raw}, std::exception) << path << ": " << fault;
  }
}

std::string packed(const Record& record) { return runtime::toBase64(runtime::deflate(record.dump())); }

class Mail : public testing::Test {
 protected:
  Mail() {
    log.sink = [](const std::string&) {};  // skipped mail is logged
  }

  // Returns a mail from Ann as the server sends it, in lines: id, time, format version, type, the sender's
  // id, name and picture, the values that the text mentions, and a reward. "-" stands for no values or
  // reward.
  static std::string mail(const std::string& type, const std::string& values = "-",
                          const std::string& reward = "-", const std::string& formatVersion = "1") {
    return "7\n1000\n" + formatVersion + "\n" + type + "\nse@a\nAnn\n\n" + values + "\n" + reward;
  }
  ReceivedMail read(const std::string& mail) {
    mailbox.init(packed({mail}), log);
    return mailbox.entries->at(0);
  }

  runtime::Log log;
  Mailbox mailbox;
  const core::Language english{core::Language::english}, russian{core::Language::russian};
};

TEST_F(Mail, mailThatCannotBeReadIsSkipped) {
  const std::string unknownFormat = mail("BROADCAST", /*values=*/"-", /*reward=*/"-", /*formatVersion=*/"2");
  const std::string truncated = "9\n1000";
  constexpr int notAText = 12;
  const std::string complete = mail("CLANWAR_DEAD");
  const std::string withoutReward = complete.substr(0, complete.rfind('\n'));  // this line is optional

  mailbox.init(
      packed({mail("CLANWAR_KILL"), mail("CLAN_JOIN_REQUEST"), mail("BROADCAST"), mail("CLANWAR_FINISHED"),
              withoutReward, mail("UNKNOWN_TYPE"), mail("DAILY_QUESTS"), unknownFormat, truncated, notAText}),
      log);
  std::vector<std::string> types;
  for (const ReceivedMail& received : *mailbox.entries) types.push_back(received.type);
  EXPECT_THAT(types, ElementsAre("CLANWAR_KILL", "CLAN_JOIN_REQUEST", "BROADCAST", "CLANWAR_FINISHED",
                                 "CLANWAR_DEAD", "DAILY_QUESTS"))
      << "the order should stay the same";
}

TEST_F(Mail, invalidListOfMailsChangesNothing) {
  EXPECT_THROW(mailbox.init("nonsense", log), std::exception);
  EXPECT_FALSE(mailbox.had_initial_fetch());

  mailbox.init(packed({mail("BROADCAST"), mail("BROADCAST")}), log);
  EXPECT_TRUE(mailbox.had_initial_fetch());
  EXPECT_THROW(mailbox.init("nonsense", log), std::exception);
  EXPECT_EQ(mailbox.entries->size(), 2u);
}

TEST_F(Mail, deletedMailIsRemoved) {
  mailbox.init(packed({mail("BROADCAST"), mail("BROADCAST")}), log);
  mailbox.entries->at(1).deleted = true;
  mailbox.removeDeleted();
  EXPECT_EQ(mailbox.entries->size(), 1u);
}

TEST_F(Mail, mailAboutAKillContainsItsReward) {
  const ReceivedMail kill =
      read(mail("CLANWAR_KILL", R"({"counter_clan_tag": "BEARS", "victim_name": "Bob", "turn": 0})",
                /*reward=*/R"({"type": "coins", "amount": 50})"));
  EXPECT_EQ(kill.body(english),
            "In the war with clan BEARS your army dealt a deadly blow to the army of player Bob (turn #1). "
            "Your name will be famous for ages!");
  EXPECT_EQ(kill.resource->amount, 50u);
  EXPECT_EQ(kill.flags(), Mailbox::FLAG_ACCEPT_ALLOWED | Mailbox::FLAG_FROM_CLAN);
}

// "-" stands for no values or reward.
TEST_F(Mail, mailNeedsNeitherValuesNorAReward) {
  const ReceivedMail joinRequest = read(mail("CLAN_JOIN_REQUEST", /*values=*/"-", /*reward=*/"-"));
  EXPECT_EQ(joinRequest.subject(english), "Clan join request");
  EXPECT_FALSE(joinRequest.attachment) << "it has no values";
  EXPECT_FALSE(joinRequest.resource) << "it has no reward";

  const ReceivedMail deathInAClanWar = read(mail("CLANWAR_DEAD", /*values=*/"-"));
  EXPECT_EQ(deathInAClanWar.body(english), "") << "this text consists of values";
}

// The clans have the indexes 0 and 1. The damage, coins and points are missing in this record, so they are 0.
TEST_F(Mail, mailAboutAClanWarSaysHowItEnded) {
  constexpr int secondClan = 1, ownClan = secondClan;
  constexpr int healthOfTheArmy = 0;  // at the end of the war
  const Record war = {{"clan1", "A"},
                      {"clan2", "B"},
                      {"winner", secondClan},
                      {"team_index", ownClan},
                      {"turns", 3},
                      {"duration_sec", 62 * 60},
                      {"army", 9},
                      {"hp", healthOfTheArmy}};
  const ReceivedMail victory = read(mail("CLANWAR_FINISHED", war.dump()));
  EXPECT_EQ(victory.body(english),
            "Our clan 'B' has beaten 'A'! The war lasted 1h. 2min. Turns: 3. Your army (power 9) fell "
            "heroically after dealing 0 damage. The winning clan gets 0 coins and 0 clan points.");
}

TEST_F(Mail, rewardThatCannotBeReadIsLeftOut) {
  const ReceivedMail victory = read(mail("CLANWAR_FINISHED", /*values=*/"{}", /*reward=*/"{broken"));
  EXPECT_FALSE(victory.resource);
}

TEST_F(Mail, mailFromTheAdministrationMentionsItsValues) {
  const ReceivedMail broadcast = read(mail("BROADCAST", R"({"text": "Hi", "pincode": 42})"));
  EXPECT_EQ(broadcast.body(english), "Hi [pin: 42]");

  const ReceivedMail quests =
      read(mail("DAILY_QUESTS", R"({"softcurrency_gain": 301, "rating_gain": 1, "hardcurrency_gain": 5})"));
  EXPECT_THAT(quests.body(english), testing::EndsWith("\n301 coins, 5 emeralds, 1 rating point."));
  EXPECT_THAT(quests.body(russian), testing::EndsWith("\n301 монету, 5 изумрудов, 1 очко рейтинга."));
}

// A chat message is a list: its type, the sender's id, name and rank, the Unix time in milliseconds, and
// values that depend on the type.
TEST(Chat, chatMessagesOfEveryKindAreRead) {
  constexpr int talk = 0, banned = 1, cardUpgrade = 2, cardFromShards = 3, cardFromLottery = 4,
                arenaVictory = 5, unknownType = 6;
  constexpr int rank = 3, time = 0;
  const runtime::ManualClock clock;

  const ChatMessage hello({talk, "se@a", "Ann", rank, time, "hello"}, clock);
  EXPECT_EQ(hello.text, "hello");
  EXPECT_FALSE(hello.replied_to);

  const ChatMessage bannedPlayer({banned, "se@a", "Ann"}, clock);
  EXPECT_EQ(bannedPlayer.date, "") << "an entry of the list of banned players has no time";

  const ChatMessage upgrade({cardUpgrade, "se@a", "Ann", rank, time, "c_red_knight", /*level=*/4}, clock);
  EXPECT_EQ(upgrade.card_level, 4u);
  for (const int newCard : {cardFromShards, cardFromLottery}) {
    const ChatMessage message({newCard, "se@a", "Ann", rank, time, "c_red_knight"}, clock);
    EXPECT_EQ(message.card_id, "c_red_knight");
  }

  constexpr int gameVersion = 20;
  const ChatMessage victory({arenaVictory, "se@a", "Ann", rank, time, "se@b", "Bob", gameVersion, "duel-1"},
                            clock);
  EXPECT_EQ(victory.date, "00:00");
  EXPECT_EQ(victory.opponent_name, "Bob");
  EXPECT_EQ(victory.arena_gameplay_version, gameVersion);
  EXPECT_EQ(victory.arena_uuid, "duel-1");

  const ChatMessage ofANewerGame(Record::array({unknownType}), clock);
  EXPECT_FALSE(ofANewerGame.ofKnownType());
}

TEST(Chat, chatMessageShowsTheLocalTime) {
  constexpr double minute = 60e3, hour = 60 * minute;  // milliseconds
  runtime::ManualClock clock;
  clock.offset = 180;  // minutes: the player's time is three hours ahead
  const auto dateOf = [&](double unixTime) {
    return ChatMessage({/*type=*/0, "se@a", "Ann", /*rank=*/3, unixTime, "hello"}, clock).date;
  };
  EXPECT_EQ(dateOf(6 * hour + 5 * minute), "09:05");
  EXPECT_EQ(dateOf(-minute), "02:59") << "a minute before 1970";
}

TEST(Chat, invalidChatMessagesAreRejected) {
  constexpr int talk = 0, unknownRank = 15;  // ranks are 0 to 14
  const struct {
    const char* fault;
    Record message;
  } cases[] = {{"not a list", Record()},
               {"no name", {talk, "se@a"}},
               {"no text", {talk, "se@a", "Ann", 3, 0}},
               {"a list instead of the text", {talk, "se@a", "Ann", 3, 0, Record::array({1})}},
               {"an unknown rank", {talk, "se@a", "Ann", unknownRank, 0, "hello"}}};
  const runtime::ManualClock clock;
  for (const auto& [fault, message] : cases) {
    EXPECT_THROW(ChatMessage(message, clock), std::runtime_error) << fault;
  }
}

TEST(DuelResults, duelResultsAreShownFromThePlayersSide) {
  constexpr int secondPlayer = 1;
  const DuelResults results({{"result", "P2_VICTORY"},
                             {"my_index", secondPlayer},
                             {"rating_gain", -3},
                             {"arena", 1},
                             {"special_cards_used", "sp_a;sp_b"},
                             {"bonus_scrolls", 2},
                             {"bonus_softcurrency", 9},
                             {"bonus_catalysts", 0}});

  EXPECT_EQ(results.result, "victory") << "P2 is the second player";
  EXPECT_EQ(results.rating_gain, -3);
  EXPECT_FALSE(results.arena) << "only the value true marks arena duels";
  EXPECT_THAT(results.special_cards_used, ElementsAre("sp_a", "sp_b"));
  EXPECT_THAT(results.bonuses, ElementsAre(std::pair{"coins", 9u}, std::pair{"scrolls", 2u}))
      << "a bonus of 0 isn't shown";
}

TEST(DuelResults, arenaOfferIsReadFromAList) {
  constexpr unsigned rating = 900, mmr = 800, bet = 300, key = 7;
  const ArenaOffer offer({"se@q", "Q", rating, mmr, bet, key});
  EXPECT_EQ(offer.rating, rating);
  EXPECT_EQ(offer.mmr, mmr);
  EXPECT_EQ(offer.bet, bet);

  const Record tooShort = {1, 2};
  EXPECT_THROW(ArenaOffer{tooShort}, std::runtime_error);
}

AppFriendRecord friendWithScore(const char* name, unsigned score) {
  AppFriendRecord result;
  result.profile.uid = name;
  result.profile.last_name = name;
  result.score = score;
  return result;
}

TEST(FriendRanks, friendsAreRankedByScoreThenByName) {
  SocialPlayerRankTable table({friendWithScore("c", 10), friendWithScore("b", 30), friendWithScore("a", 30),
                               friendWithScore("d", 40)});

  // Their ranking is d, a, b, c.
  EXPECT_THAT(table.extractUIDS_LessEqual(/*score=*/30, /*max_amount=*/2, /*except_uid=*/"a"),
              ElementsAre("b", "c"));
  EXPECT_THAT(table.extractUIDS_Greater(/*score=*/10, /*max_amount=*/2, /*except_uid=*/""),
              ElementsAre("b", "a"))
      << "the closest ranks above c should be first";

  constexpr std::size_t lastRank = 3;
  table.setScore(lastRank, 50);
  EXPECT_EQ(table.list()[0].profile.uid, "c") << "c now has the highest score";
}

// Damages each value of the message in turn, and reads each damaged message. `read` throws an exception if it
// rejects the message.
void readWithDamages(Record message, const std::function<void(const Record&)>& read) {
  int rejected = 0, accepted = 0;
  damageEachValue(message, [&] {
    try {
      read(message);
      ++accepted;
    } catch (const std::exception&) {
      ++rejected;
    }
  });
  EXPECT_GT(rejected, 0) << "some damage should be found: " << message;
  EXPECT_GT(accepted, 0) << "some damage should be harmless, as in a text: " << message;
}

// Reads a clan war, and calls the functions that the war's screen uses.
void readClanWar(const Record& raw) {
  ClanWar clanWar(raw);
  clanWar.findPlayer("a");
  clanWar.findPlayerAt(2, 2);
  clanWar.nextTurnIsMs(/*now_ms=*/1.8e12);
  for (ClanWarPlayer& player : clanWar.players) {
    for (const double time : {0., 1.5, 9.}) {
      player.setTime(time);
      player.position();
      EXPECT_EQ(player.dead(), player.hp() == 0);
      player.buff();
      player.debuff();
      player.damage_done();
    }
  }
}

// Reads a mail from the list of its lines, and creates its text.
void readMailLines(const Record& lines) {
  std::string mail;
  for (const Record& line : lines) {
    mail += line.is_string() ? line.get<std::string>() : line.dump();
    mail += "\n";
  }
  runtime::Log log;
  log.sink = [](const std::string&) {};
  Mailbox mailbox;
  mailbox.init(packed({mail}), log);
  if (mailbox.entries->empty()) throw std::runtime_error("the mail was skipped");
  mailbox.entries->at(0).body(core::Language(core::Language::english));
}

// Damages each value of several messages in turn. Each damaged message must either be rejected by an
// exception, or be read without a crash.
TEST(DamagedMessage, damagedMessageIsRejectedOrCanBeRead) {
  Lobby lobby;
  lobby.disableLog();
  GameSession& session = lobby.logInAs("rich");

  readWithDamages(war(), readClanWar);

  constexpr char mailId[] = "7", sentAt[] = "1000", formatVersion[] = "1", noPicture[] = "";
  const Record valuesOfMail = {
      {"clan1", "A"}, {"clan2", "B"}, {"winner", 1}, {"turns", 3}, {"duration_sec", 62 * 60}};
  const Record reward = {{"type", "coins"}, {"amount", 5}};
  const Record linesOfMail = {mailId,    sentAt,       formatVersion, "CLANWAR_FINISHED", "se@a", "Ann",
                              noPicture, valuesOfMail, reward};
  readWithDamages(linesOfMail, readMailLines);

  constexpr int arenaVictory = 5, rank = 3, time = 1000, gameVersion = 20;
  const Record chatMessage = {arenaVictory, "se@a", "Ann", rank, time, "se@b", "Bob", gameVersion, "duel-1"};
  readWithDamages(chatMessage, [&](const Record& raw) { ChatMessage(raw, lobby.deviceClock); });

  constexpr int rating = 900, mmr = 800, bet = 300, key = 7;
  const Record arenaOffer = {"se@q", "Q", rating, mmr, bet, key};
  readWithDamages(arenaOffer, [](const Record& raw) { ArenaOffer{raw}; });

  constexpr int progress = 1, endOfDay = 5000;
  const Record progressOfAQuest = {"daily_duels", progress, endOfDay};
  readWithDamages(progressOfAQuest, [&](const Record& raw) {
    const bool isQuestKnown = session.updateQuest(raw);
    if (!isQuestKnown) throw std::runtime_error("an unknown quest");  // counts as rejected
  });
}

}  // namespace
}  // namespace lobby
