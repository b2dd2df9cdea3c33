// A whole login: the record that the game server sends, and the session that the lobby creates from it.
#include "core/formats.h"
#include "lobby/data/clan_war.h"
#include "lobby/data/duel_results.h"
#include "lobby/data/social_player_rank_table.h"
#include "lobby/rules/chat_message.h"
#include "lobby_fixture.h"
#include "runtime/bytes.h"

namespace lobby {
namespace {

// The expected values are those of the sample player "rich" in assets/data/server.json.
TEST(Login, plainAndPackedLoginRecordsAreRead) {
  for (const Parts parts : {Parts::plain, Parts::packed}) {
    Lobby lobby;
    GameSession& rich = lobby.logInWith(lobby.loginRecord("rich", parts));
    EXPECT_EQ(rich.user.qvuid(), "se@rich");
    EXPECT_EQ(rich.user.softCurrency(), 180000u + 20000u) << "earned and bought coins";
    EXPECT_EQ(rich.user.personalData().name, "Marta");
    EXPECT_TRUE(rich.user.vipAccountActive());
    constexpr std::size_t topLeague = 4;
    EXPECT_EQ(rich.login->duel_hp_tab[topLeague], 5u);
    EXPECT_EQ(rich.dailybonus_stage, 2u);
    EXPECT_TRUE(rich.mailbox.has_unfetched_mail);
    EXPECT_EQ(rich.active_weeklyevent()->type, "GOBLINS");
    EXPECT_EQ(rich.login->toprank_tab_info.at("CLANPOINTS").duration_months, 3u);
    EXPECT_EQ(rich.login->appfriends_used_in_mines.at("oleg"), "bld_emeraldmine");
    EXPECT_EQ(rich.user_clan()->findMember("se@~Vera")->rank, 4u);
    EXPECT_EQ(rich.user_clan()->softcurrency, 60000u);
    EXPECT_FALSE(rich.login->is_first);

    EXPECT_TRUE(lobby.logInWith(lobby.loginRecord("new", parts)).login->is_first);
  }
}

TEST(Login, loginForgetsThePreviousAccount) {
  Lobby lobby;
  lobby.logInAs("rich").achievement_popup_queue.push_back(3);
  const std::weak_ptr<GameSession> rich = lobby.session;
  GameSession& fresh = lobby.logInAs("new");
  EXPECT_TRUE(rich.expired()) << "the previous session should be destroyed";
  EXPECT_EQ(fresh.cachedClan("WOLVES"), nullptr) << "this is the previous player's clan";
  EXPECT_TRUE(fresh.achievement_popup_queue.empty());
  EXPECT_FALSE(fresh.mailbox.has_unfetched_mail);
}

// Each lobby has its own language, clock and player.
TEST(Login, twoSessionsAreIndependent) {
  Lobby russian(core::Language::russian), english;
  russian.logInAs("rich");
  english.logInAs("new");
  const std::string card = "c_red_knight";
  EXPECT_NE(russian.items.find(card)->name, english.items.find(card)->name);
  russian.gameClock.advance(500);
  EXPECT_EQ(english.gameClock.now(), 0) << "only the other lobby's clock has advanced";
  EXPECT_NE(russian.session->user.softCurrency(), english.session->user.softCurrency());
}

TEST(Login, brokenLoginReportsAllFaultsAndKeepsThePreviousSession) {
  Lobby lobby;
  GameSession& before = lobby.logInAs("rich");
  Record broken = lobby.loginRecord("new");
  Record session = partOf(broken, "session");
  session.erase("g_time_ms");
  session["hp_tab"] = {3, 4};
  session["daily_quests"]["daily_duels"] = "none";
  Record config = partOf(broken, "config");
  config.erase("SHOP_PRICELIST");
  broken["session"] = session.dump();
  broken["config"] = config.dump();
  const std::string errors = lobby.errorOfLogin(broken);
  for (const char* key : {"g_time_ms", "hp_tab", "daily_duels", "SHOP_PRICELIST"})
    EXPECT_THAT(errors, HasSubstr(key));
  EXPECT_EQ(lobby.session.get(), &before);

  EXPECT_THAT(lobby.errorOfLogin(Record::object()), HasSubstr("user: missing"));
  broken = lobby.loginRecord("new", Parts::packed);
  broken["user"] = broken["user"].get<std::string>().substr(0, 100);
  EXPECT_THAT(lobby.errorOfLogin(broken), HasSubstr("user: ")) << "the packed text is truncated";
}

TEST(Session, dailyQuestsAndTheirRewardsAreReadFromTheLogin) {
  Lobby lobby;
  GameSession& session = lobby.logInAs("rich");
  const QuestTracker& duels = session.login->daily_quests_tracker.at("daily_duels");
  const QuestTracker& victories = session.login->daily_quests_tracker.at("daily_duel_victories");
  EXPECT_TRUE(duels.consumed() && duels.complete()) << "the player has collected this reward";
  EXPECT_TRUE(victories.complete() && !victories.consumed()) << "the player can collect this reward";
  EXPECT_EQ(victories.rewardResourceType(), "emeralds");
  EXPECT_EQ(victories.rating_reward, 10u);
  EXPECT_EQ(victories.depends_on, "daily_duels");
  EXPECT_EQ(QuestType::Description(victories.id, 2, lobby.language),
            "For 2 victories in duel mode each day you'll receive:");
}

TEST(Session, russianDescriptionOfADailyQuestAgreesWithItsNumber) {
  const core::Language russian(core::Language::russian);
  EXPECT_EQ(QuestType::Description("daily_boss_fights", 2, russian),
            "Каждый день за 2 победы над боссами на Карте Мира вы получите:");
  EXPECT_EQ(QuestType::Description("daily_trophies", 1, russian),
            "Каждый день за открытие 1 трофейного ларца вы получите:");
}

// The server reports progress as {quest, progress, end of the day in milliseconds}.
TEST(Session, newDayResetsDailyQuestsUntilTheServerReportsProgress) {
  Lobby lobby;
  GameSession& session = lobby.logInAs("rich");
  const QuestTracker& duels = session.login->daily_quests_tracker.at("daily_duels");
  const double midnight = session.login->next_day_time;
  bool isQuestKnown = session.updateQuest({"daily_dishes", 1, 5000});
  EXPECT_FALSE(isQuestKnown);
  EXPECT_EQ(session.login->next_day_time, midnight) << "reports about unknown quests should be ignored";

  session.beginNewDay();
  EXPECT_EQ(duels.progress, 0);
  EXPECT_EQ(core::FormatClockTimeInterval((session.login->next_day_time - lobby.gameClock.now()) * 1000),
            "--:--")
      << "the end of the new day isn't known yet";

  isQuestKnown = session.updateQuest({"daily_duels", 1, 5000});
  EXPECT_TRUE(isQuestKnown);
  EXPECT_EQ(duels.progress, 1);
  EXPECT_EQ(session.login->next_day_time, 5) << "in seconds";
}

TEST(Session, weeklyEventStaysOverIfTheClockGoesBack) {
  Lobby lobby;
  GameSession& session = lobby.logInAs("rich");
  lobby.gameClock.setGametime(session.active_weeklyevent()->finish_time);
  EXPECT_EQ(session.active_weeklyevent(), nullptr);
  lobby.gameClock.setGametime(0);
  EXPECT_EQ(session.active_weeklyevent(), nullptr);
}

// After a lost response, the session is updated from a newer login record. Views point to its objects.
TEST(Session, sessionRenewalKeepsTheObjectsThatViewsShow) {
  Lobby lobby;
  GameSession& session = lobby.logInAs("rich");
  const Clan* clan = session.user_clan();
  const InventoryCard* card = session.user.inventoryCard("c_red_knight");
  const ShopPricelistEntry& price = session.server_vars.shop_pricelist.begin()->second;
  const std::uint32_t paid = price.price;
  session.socialuser_map["vk@1"].first_name = "Oleg";

  const auto seasonWithId = [](int id) {
    return Record{/*months=*/3, /*first id=*/1, /*first start=*/0, id};
  };
  Record record = lobby.loginRecord("rich");
  Record changed = partOf(record, "session");
  changed["seasons"]["CLANPOINTS"] = seasonWithId(9);
  changed["clan"]["snapshot"]["points"] = 7;
  changed["dailybonus_slot"] = 4;  // instead of 2
  record["session"] = changed.dump();
  session.renew(record);
  EXPECT_EQ(session.login->toprank_tab_info.at("CLANPOINTS").current_season_id, 9);
  EXPECT_EQ(session.user_clan(), clan);
  EXPECT_EQ(clan->points, 7u);
  EXPECT_EQ(session.user.inventoryCard("c_red_knight"), card);
  EXPECT_EQ(price.price, paid) << "the price list's entries should stay valid";
  EXPECT_EQ(session.dailybonus_stage, 2u) << "only a login offers the daily bonus";
  EXPECT_EQ(session.socialuser_map.at("vk@1").first_name, "Oleg");

  changed["seasons"]["CLANPOINTS"] = seasonWithId(10);
  changed["hp_tab"] = "none";
  record["session"] = changed.dump();
  EXPECT_THROW(session.renew(record), std::runtime_error) << "hp_tab isn't a list";
  EXPECT_EQ(session.login->toprank_tab_info.at("CLANPOINTS").current_season_id, 9)
      << "a broken record should change nothing";
}

TEST(Clan, clanIsUpdatedInPlaceUnlessItsRecordIsInvalid) {
  Lobby lobby;
  GameSession& session = lobby.logInAs("rich");
  Clan* clan = session.user_clan();
  InventoryBuilding* shop = clan->inventoryBuilding(ClanBuildingType::SHOP);
  session.precacheClan({{"tag", "WOLVES"},
                        {"snapshot",
                         {{"points", 7},
                          {"softcurrency", 1},
                          {"members_count", 9},
                          {"inv_items", {{"items", {{"bld_clanshop", {{"L", 0}, {"N", 1}}}}}}}}},
                        {"realtime", {{"softcurrency", 2}}}});
  EXPECT_EQ(session.user_clan(), clan);
  EXPECT_EQ(clan->points, 7u);
  EXPECT_EQ(clan->softcurrency, 2u) << "the realtime value replaces the snapshot's";
  EXPECT_EQ(clan->members->size(), 5u) << "an update without members keeps them";
  EXPECT_EQ(shop->level(), 0u);

  // Each record lacks its snapshot or contains an invalid value besides the new points.
  const Record broken[] = {
      {{"tag", "WOLVES"}},
      // The name isn't a text, factions are 0 to 3, and the second member's id is missing.
      {{"tag", "WOLVES"}, {"snapshot", {{"points", 8}, {"leader_name", {1, 2}}}}},
      {{"tag", "WOLVES"}, {"snapshot", {{"points", 8}, {"faction", 4}}}},
      {{"tag", "WOLVES"}, {"snapshot", {{"points", 8}, {"members_count", 2}, {"member_qvuids", "a"}}}},
      {{"tag", "WOLVES"},
       // Clans own buildings, but no cards, and each building is a record.
       {"snapshot", {{"points", 8}, {"inv_items", {{"items", {{"c_red_knight", {{"N", 1}}}}}}}}}},
      {{"tag", "WOLVES"}, {"snapshot", {{"points", 8}, {"inv_items", {{"items", {{"bld_clanshop", 3}}}}}}}}};
  for (const Record& raw : broken) {
    EXPECT_THROW(session.precacheClan(raw), std::runtime_error) << raw;
    EXPECT_EQ(clan->points, 7u);
  }
  EXPECT_THROW(session.precacheClan({{"snapshot", Record::object()}}), std::runtime_error) << "no tag";
}

// The sample player's clan has buildings and members, such as Vera. The other clan has neither.
TEST(Clan, clanBonusesDependOnItsBuildings) {
  Lobby lobby;
  GameSession& session = lobby.logInAs("rich");
  const Clan& clan = *session.user_clan();
  EXPECT_GE(clan.membersCapacity(), 4u);
  EXPECT_GT(clan.catalystExtraPercents(), 0u);
  EXPECT_TRUE(clan.readyForClanWars());
  Clan& clanWithoutBuildings = session.precacheClan({{"tag", "PAUPERS"}, {"snapshot", Record::object()}});
  EXPECT_EQ(clanWithoutBuildings.catalystExtraPercents() + clanWithoutBuildings.clanshopDiscountPercents(),
            0u);
  EXPECT_EQ(clanWithoutBuildings.findMember("se@~Vera"), nullptr) << "its record contains no members";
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
  Clan& clan = lobby.logInAs("rich").precacheClan({{"tag", "PAUPERS"}, {"snapshot", Record::object()}});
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

// The first player of `war()` had 10 health at the start of both turns, and is dead now, in the cell (2, 2).
// The damage that this player has done was 0, then 20, and is 40 now.
TEST(ClanWar, clanWarShowsEveryMomentOfItsHistory) {
  ClanWar clanWar(war());
  EXPECT_EQ(clanWar.turns_data_available, 2u);
  EXPECT_EQ((*clanWar.map_raw)["width"], 6);
  ClanWarPlayer& player = clanWar.players[0];
  EXPECT_TRUE(player.dead()) << "the war's current state is shown first";
  EXPECT_EQ(clanWar.findPlayerAt(2, 2), nullptr) << "dead players aren't found";
  EXPECT_EQ(player.act, 5u) << "the record's bits for the actions of this turn";

  // A quarter of the way from the second state, with 10 health and 20 damage done, to the present
  player.setTime(1.25);
  EXPECT_EQ(player.hp(), 7u) << "10 + 0.25 * (0 - 10), rounded down";
  EXPECT_EQ(player.damage_done(), 20u + (40u - 20u) / 4u);
  EXPECT_TRUE(player.hasMovementIntent());
  EXPECT_EQ(clanWar.findPlayerAt(2, 1), &player);
  const auto [q, r, s] = player.position();  // cube coordinates: r is 0 in the cell (2, 1), and 1 in (2, 2)
  EXPECT_TRUE(q == 2 && r > 0 && r < 1 && std::abs(q + r + s) < 1e-9) << "should be between both cells";

  for (const double t : {2., 99.5, std::nan("")}) player.setTime(t);
  EXPECT_EQ(player.hp(), 10u) << "NaN shows the start";

  Record firstTurn = war();
  firstTurn["snapshot"]["history"] = "";
  EXPECT_EQ(ClanWar(firstTurn).players.at(0).state().x, 2u) << "a war has no history in its first turn";
}

TEST(ClanWar, clanWarKnowsTheTimeLeftInTheCurrentTurn) {
  const ClanWar clanWar(war());
  constexpr double start = 1000, turn = 100, turns = 5;  // milliseconds
  EXPECT_FALSE(clanWar.nextTurnIsMs(0)) << "the war hasn't begun";
  EXPECT_EQ(clanWar.nextTurnIsMs(start + turn + 30), turn - 30);
  EXPECT_FALSE(clanWar.nextTurnIsMs(start + turns * turn + 30)) << "the war is over";
}

TEST(ClanWar, clanWarIdContainsClansLandAndMapSize) {
  const ClanWar clanWar(war());  // its id is "WOLVES@120@7@BEARS@90@8@lava@6@1700000000"
  const auto id = ClanWarId::parse(clanWar.id);
  EXPECT_EQ(id->sides[1].tag + id->setting, "BEARSlava");
  EXPECT_EQ(id->map_size, 6u);
  EXPECT_FALSE(ClanWarId::parse("12"));
}

TEST(ClanWar, inconsistentClanWarRecordsAreRejected) {
  const struct {
    const char* path;  // of the value that is replaced by an invalid one
    Record value;
  } cases[] = {{"/id", nullptr},
               {"/snapshot", 5},
               {"/snapshot/team_size", 4000000000u},
               {"/snapshot/players_state", Record::array()},
               {"/snapshot/players_state/0/x", 4000000000u},
               {"/snapshot/players_info/0/team", 2},
               {"/snapshot/history", "[[1]]"},
               {"/snapshot/map_file", "x"}};
  for (const auto& [path, value] : cases) {
    Record raw = war();
    raw[Record::json_pointer(path)] = value;
    EXPECT_THROW(ClanWar{raw}, std::exception) << path;
  }
}

std::string packed(const Record& record) { return runtime::toBase64(runtime::deflate(record.dump())); }

// A mail consists of lines: id, time, format version, type, the sender's id, name and picture, the values
// that its text mentions, and optionally a reward. "-" stands for no values.
TEST(Mail, mailOfKnownKindsIsReadAndOtherMailSkipped) {
  const core::Language english(core::Language::english);
  runtime::Log log;
  log.sink = [](const std::string&) {};
  Mailbox mailbox;
  EXPECT_FALSE(mailbox.had_initial_fetch());
  const std::string sender = "se@a\nAnn\n\n";
  const auto mail = [&](const std::string& type, const std::string& valuesAndReward) {
    return "7\n1000\n1\n" + type + "\n" + sender + valuesAndReward;
  };
  // The numbers are the indexes of the entries that are read.
  mailbox.init(
      packed(
          {/*0*/ mail("CLANWAR_KILL", R"({"counter_clan_tag":"BEARS","victim_name":"Bob","turn":0})"
                                      "\n"
                                      R"({"type":"coins","amount":50})"),
           /*1*/ mail("CLAN_JOIN_REQUEST", "-\n-"), /*2*/ mail("BROADCAST", R"({"text":"Hi","pincode":42})"),
           /*3*/
           mail(
               "CLANWAR_FINISHED",
               R"({"clan1":"A","clan2":"B","winner":1,"team_index":1,"turns":3,"duration_sec":3720,"hp":0,"army":9})"
               "\n{broken"),
           /*4*/ mail("CLANWAR_DEAD", "-"), /*skipped*/ mail("FROM_THE_FUTURE", "-"),
           /*5*/ mail("DAILY_QUESTS", R"({"softcurrency_gain":301,"rating_gain":1,"hardcurrency_gain":5})"),
           "8\n1000\n2\nBROADCAST\n" + sender + "-",  // has the unknown format version 2
           "9\n1000",                                 // is truncated
           12}),
      log);
  ASSERT_EQ(mailbox.entries->size(), 6u) << "the last three and the mail from the future can't be read";

  const ReceivedMail& kill = mailbox.entries->at(0);
  EXPECT_EQ(kill.body(english),
            "In the war with clan BEARS your army dealt a deadly blow to the army of player Bob (turn #1). "
            "Your name will be famous for ages!");
  EXPECT_EQ(kill.resource->amount, 50u);
  EXPECT_EQ(kill.flags(), Mailbox::FLAG_ACCEPT_ALLOWED | Mailbox::FLAG_FROM_CLAN);

  const ReceivedMail& joinRequest = mailbox.entries->at(1);
  EXPECT_EQ(joinRequest.subject(english), "Clan join request");
  EXPECT_FALSE(joinRequest.resource || joinRequest.attachment);

  const ReceivedMail& broadcast = mailbox.entries->at(2);
  EXPECT_EQ(broadcast.body(english), "Hi [pin: 42]");

  const ReceivedMail& victory = mailbox.entries->at(3);
  EXPECT_THAT(victory.body(english),
              testing::StartsWith("Our clan 'B' has beaten 'A'! The war lasted 1h. 2min. "));
  EXPECT_FALSE(victory.resource) << "its reward can't be read";

  const ReceivedMail& deathWithoutValues = mailbox.entries->at(4);
  EXPECT_EQ(deathWithoutValues.body(english), "");

  const ReceivedMail& quests = mailbox.entries->at(5);
  EXPECT_THAT(quests.body(english), testing::EndsWith("\n301 coins, 5 emeralds, 1 rating point."));
  EXPECT_THAT(quests.body(core::Language(core::Language::russian)),
              testing::EndsWith("\n301 монету, 5 изумрудов, 1 очко рейтинга."));

  mailbox.entries->at(1).deleted = true;
  mailbox.removeDeleted();
  EXPECT_THROW(mailbox.init("nonsense", log), std::exception);
  EXPECT_EQ(mailbox.entries->size(), 6u - 1u) << "a broken list should change nothing";
}

// A chat message is a list: its type, the sender's id, name and rank, the Unix time in milliseconds, and
// values that depend on the type.
TEST(Chat, chatMessagesOfEveryKindAreRead) {
  constexpr int talk = 0, banned = 1, cardUpgrade = 2, arenaVictory = 5, unknown = 7;
  constexpr double minute = 60e3, hour = 60 * minute;
  runtime::ManualClock clock;
  clock.offset = 180;  // minutes: the player's time is three hours ahead
  const ChatMessage hello({talk, "se@a", "Ann", 3, 6 * hour + 5 * minute, "hello"}, clock);
  EXPECT_EQ(hello.date + hello.text, "09:05hello");
  EXPECT_FALSE(hello.replied_to);
  const ChatMessage victory({arenaVictory, "se@a", "Ann", 3, -minute, "se@b", "Bob", 20, "duel-1"}, clock);
  EXPECT_EQ(victory.date + victory.opponent_name + victory.arena_uuid, "02:59Bobduel-1");
  EXPECT_EQ(ChatMessage({cardUpgrade, "a", "A", 3, 0, "c_red_knight", 4}, clock).card_level, 4u);
  EXPECT_EQ(ChatMessage({banned, "a", "A"}, clock).date, "");
  EXPECT_FALSE(ChatMessage(Record{unknown}, clock).ofKnownType());

  const Record withoutName{talk, "a"}, withoutText{talk, "a", "A", 3, 0},
      withListAsText{talk, "a", "A", 3, 0, {1}}, withUnknownRank{talk, "a", "A", 15, 0, "x"};
  for (const Record& broken : {Record(), withoutName, withoutText, withListAsText, withUnknownRank}) {
    EXPECT_THROW(ChatMessage(broken, clock), std::runtime_error) << broken;
  }
}

TEST(DuelResults, duelResultsAreShownFromThePlayersSide) {
  const DuelResults results({{"result", "P2_VICTORY"},
                             {"my_index", 1},  // the second player
                             {"rating_gain", -3},
                             {"arena", 1},
                             {"special_cards_used", "sp_a;sp_b"},
                             {"bonus_scrolls", 2},
                             {"bonus_softcurrency", 9},
                             {"bonus_catalysts", 0}});
  EXPECT_EQ(results.result, "victory");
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
  EXPECT_THROW(ArenaOffer({1, 2}), std::runtime_error);
}

TEST(FriendRanks, friendsAreRankedByScoreThenByName) {
  const auto friendWith = [](const char* name, unsigned score) {
    platform::SocialNetworkUser profile;
    profile.uid = profile.last_name = name;
    return AppFriendRecord{profile, score};
  };
  // Their ranking is d, a, b, c.
  SocialPlayerRankTable table(
      {friendWith("c", 10), friendWith("b", 30), friendWith("a", 30), friendWith("d", 40)});
  EXPECT_THAT(table.extractUIDS_LessEqual(30, /*max_amount=*/2, /*except_uid=*/"a"), ElementsAre("b", "c"));
  EXPECT_THAT(table.extractUIDS_Greater(10, /*max_amount=*/2, /*except_uid=*/""), ElementsAre("b", "a"))
      << "the closest ranks above c should be first";
  constexpr std::size_t last = 3;
  table.setScore(last, 50);
  EXPECT_EQ(table.list()[0].profile.uid, "c") << "c now has the highest score";
}

// Damages each value of several messages in turn. Each damaged message must either be rejected by an
// exception, or leave an object whose functions can be called.
TEST(DamagedMessage, damagedMessageIsRejectedOrCanBeRead) {
  Lobby lobby;
  lobby.log.sink = [](const std::string&) {};
  GameSession& session = lobby.logInAs("rich");
  const auto readDamaged = [](Record message, const std::function<void(const Record&)>& read) {
    int rejected = 0, accepted = 0;
    damageEachValue(message, [&] {
      try {
        read(message);
        ++accepted;
      } catch (const std::exception&) {
        ++rejected;
      }
    });
    EXPECT_TRUE(rejected > 0 && accepted > 0)
        << "some damage should be found, and some be harmless, as in a text: " << message;
  };

  readDamaged(war(), [&](const Record& raw) {
    ClanWar clanWar(raw);
    clanWar.findPlayer("a");
    clanWar.findPlayerAt(2, 2);
    clanWar.nextTurnIsMs(lobby.deviceClock.unixTime());
    for (ClanWarPlayer& player : clanWar.players) {
      for (const double t : {0., 1.5, 9.}) {
        player.setTime(t);
        player.position();
        EXPECT_EQ(player.dead(), player.hp() == 0);
        player.buff(), player.debuff(), player.damage_done();
      }
    }
  });
  const Record facts{{"clan1", "A"}, {"clan2", "B"},         {"winner", 1},
                     {"turns", 3},   {"duration_sec", 3720}, {"turn", 2}};
  readDamaged(
      {"7", "1000", "1", "CLANWAR_FINISHED", "se@a", "Ann", "", facts, {{"type", "coins"}, {"amount", 5}}},
      [&](const Record& lines) {
        std::string mail;
        for (const Record& line : lines)
          mail += (line.is_string() ? line.get<std::string>() : line.dump()) + "\n";
        Mailbox mailbox;
        mailbox.init(packed({mail}), lobby.log);
        for (const ReceivedMail& received : mailbox.entries.value()) received.body(lobby.language);
        if (mailbox.entries->empty()) throw std::runtime_error("left out");
      });
  // A chat message about a victory in the arena, an offer of an arena duel, and a daily quest's progress
  readDamaged({5, "se@a", "Ann", 3, 1000, "se@b", "Bob", 20, "duel-1"},
              [&](const Record& raw) { ChatMessage(raw, lobby.deviceClock); });
  readDamaged({"se@q", "Q", 900, 800, 300, 7}, [](const Record& raw) { ArenaOffer{raw}; });
  readDamaged({"daily_duels", 1, 5000}, [&](const Record& update) {
    if (!session.updateQuest(update)) throw std::runtime_error("unknown");
  });
}

}  // namespace
}  // namespace lobby
