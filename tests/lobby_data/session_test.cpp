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

TEST(Login, plainAndPackedLoginRecordsAreRead) {
  for (const Parts parts : {Parts::plain, Parts::packed}) {
    Lobby lobby;
    GameSession& rich = lobby.logInWith(lobby.loginRecord("rich", parts));
    EXPECT_EQ(rich.user.qvuid(), "se@rich");
    EXPECT_EQ(rich.user.softCurrency(), 200000u);
    EXPECT_EQ(rich.user.personalData().name, "Marta");
    EXPECT_TRUE(rich.user.vipAccountActive());
    EXPECT_EQ(rich.login->duel_hp_tab[4], 5u);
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
  EXPECT_TRUE(rich.expired());
  EXPECT_EQ(fresh.cachedClan("WOLVES"), nullptr);
  EXPECT_TRUE(fresh.achievement_popup_queue.empty());
  EXPECT_FALSE(fresh.mailbox.has_unfetched_mail);
}

TEST(Login, twoSessionsAreIndependent) {
  Lobby russian(core::Language::russian), english;
  russian.logInAs("rich");
  english.logInAs("new");
  const std::string card = "c_red_knight";
  EXPECT_NE(russian.items.find(card)->name, english.items.find(card)->name);
  russian.gameClock.advance(500);
  EXPECT_EQ(english.gameClock.now(), 0);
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
  EXPECT_THAT(lobby.errorOfLogin(broken), HasSubstr("user: "));
}

TEST(Session, dailyQuestsCountUntilTheDayEnds) {
  Lobby lobby;
  GameSession& session = lobby.logInAs("rich");
  QuestTracker& duels = session.login->daily_quests_tracker.at("daily_duels");
  QuestTracker& victories = session.login->daily_quests_tracker.at("daily_duel_victories");
  EXPECT_TRUE(duels.consumed() && duels.complete());
  EXPECT_TRUE(victories.complete() && !victories.consumed());
  EXPECT_EQ(victories.rewardResourceType(), "emeralds");
  EXPECT_EQ(victories.rating_reward, 10u);
  EXPECT_EQ(victories.depends_on, "daily_duels");
  EXPECT_EQ(QuestType::Description(victories.id, 2, lobby.language),
            "For 2 victories in duel mode each day you'll receive:");
  const core::Language russian(core::Language::russian);
  EXPECT_EQ(QuestType::Description("daily_boss_fights", 2, russian),
            "Каждый день за 2 победы над боссами на Карте Мира вы получите:");
  EXPECT_EQ(QuestType::Description("daily_trophies", 1, russian),
            "Каждый день за открытие 1 трофейного ларца вы получите:");

  const double midnight = session.login->next_day_time;
  EXPECT_FALSE(session.updateQuest({"daily_dishes", 1, 5000}));
  EXPECT_EQ(session.login->next_day_time, midnight);
  session.beginNewDay();
  EXPECT_EQ(duels.progress, 0);
  EXPECT_EQ(core::FormatClockTimeInterval((session.login->next_day_time - lobby.gameClock.now()) * 1000),
            "--:--");
  EXPECT_TRUE(session.updateQuest({"daily_duels", 1, 5000}));
  EXPECT_EQ(duels.progress, 1);
  EXPECT_EQ(session.login->next_day_time, 5);
}

TEST(Session, weeklyEventStaysOverIfTheClockGoesBack) {
  Lobby lobby;
  GameSession& session = lobby.logInAs("rich");
  lobby.gameClock.setGametime(session.active_weeklyevent()->finish_time);
  EXPECT_EQ(session.active_weeklyevent(), nullptr);
  lobby.gameClock.setGametime(0);
  EXPECT_EQ(session.active_weeklyevent(), nullptr);
}

TEST(Session, sessionRenewalKeepsTheObjectsThatViewsShow) {
  Lobby lobby;
  GameSession& session = lobby.logInAs("rich");
  const Clan* clan = session.user_clan();
  const InventoryCard* card = session.user.inventoryCard("c_red_knight");
  const ShopPricelistEntry& price = session.server_vars.shop_pricelist.begin()->second;
  const std::uint32_t paid = price.price;
  session.socialuser_map["vk@1"].first_name = "Oleg";

  Record record = lobby.loginRecord("rich");
  Record changed = partOf(record, "session");
  changed["seasons"]["CLANPOINTS"] = {3, 1, 0, 9};
  changed["clan"]["snapshot"]["points"] = 7;
  changed["dailybonus_slot"] = 4;
  record["session"] = changed.dump();
  session.renew(record);
  EXPECT_EQ(session.login->toprank_tab_info.at("CLANPOINTS").current_season_id, 9);
  EXPECT_EQ(session.user_clan(), clan);
  EXPECT_EQ(clan->points, 7u);
  EXPECT_EQ(session.user.inventoryCard("c_red_knight"), card);
  EXPECT_EQ(price.price, paid);
  EXPECT_EQ(session.dailybonus_stage, 2u) << "only a login offers the daily bonus";
  EXPECT_EQ(session.socialuser_map.at("vk@1").first_name, "Oleg");

  changed["seasons"]["CLANPOINTS"] = {3, 1, 0, 10};
  changed["hp_tab"] = "none";
  record["session"] = changed.dump();
  EXPECT_THROW(session.renew(record), std::runtime_error);
  EXPECT_EQ(session.login->toprank_tab_info.at("CLANPOINTS").current_season_id, 9);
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
  EXPECT_EQ(clan->softcurrency, 2u);
  EXPECT_EQ(clan->members->size(), 5u) << "an update without members keeps them";
  EXPECT_EQ(shop->level(), 0u);

  const Record broken[] = {
      {{"tag", "WOLVES"}},
      {{"tag", "WOLVES"}, {"snapshot", {{"points", 8}, {"leader_name", {1, 2}}}}},
      {{"tag", "WOLVES"}, {"snapshot", {{"points", 8}, {"faction", 4}}}},
      {{"tag", "WOLVES"}, {"snapshot", {{"points", 8}, {"members_count", 2}, {"member_qvuids", "a"}}}},
      {{"tag", "WOLVES"},
       {"snapshot", {{"points", 8}, {"inv_items", {{"items", {{"c_red_knight", {{"N", 1}}}}}}}}}},
      {{"tag", "WOLVES"}, {"snapshot", {{"points", 8}, {"inv_items", {{"items", {{"bld_clanshop", 3}}}}}}}}};
  for (const Record& raw : broken) {
    EXPECT_THROW(session.precacheClan(raw), std::runtime_error) << raw;
    EXPECT_EQ(clan->points, 7u);
  }
  EXPECT_THROW(session.precacheClan({{"snapshot", Record::object()}}), std::runtime_error);
}

TEST(Clan, clanBonusesDependOnItsBuildings) {
  Lobby lobby;
  GameSession& session = lobby.logInAs("rich");
  Clan& clan = *session.user_clan();
  EXPECT_GE(clan.membersCapacity(), 4u);
  EXPECT_GT(clan.catalystExtraPercents(), 0u);
  EXPECT_TRUE(clan.readyForClanWars());
  EXPECT_FALSE(clan.leaderAbsentTooLong());
  clan.last_leader_visit = 0;
  EXPECT_TRUE(clan.leaderAbsentTooLong());
  Clan& poor = session.precacheClan({{"tag", "PAUPERS"}, {"snapshot", Record::object()}});
  EXPECT_EQ(poor.catalystExtraPercents() + poor.clanshopDiscountPercents(), 0u);
  EXPECT_EQ(poor.findMember("se@~Vera"), nullptr);
  poor.onNewClanWar("a");
  poor.onNewClanWar("b");
  EXPECT_EQ(poor.active_wars, "b;a");
}

// Returns the record of a clan war with one player on each side, after two turns.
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

TEST(ClanWar, clanWarShowsEveryMomentOfItsHistory) {
  ClanWar clanWar(war());
  EXPECT_EQ(clanWar.turns_data_available, 2u);
  EXPECT_EQ((*clanWar.map_raw)["width"], 6);
  ClanWarPlayer& player = clanWar.players[0];
  EXPECT_TRUE(player.dead()) << "the war's current state is shown first";
  EXPECT_EQ(clanWar.findPlayerAt(2, 2), nullptr) << "dead players aren't found";
  EXPECT_EQ(player.act, 5u);

  player.setTime(1.25);
  EXPECT_EQ(player.hp(), 7u);
  EXPECT_EQ(player.damage_done(), 25u);
  EXPECT_TRUE(player.hasMovementIntent());
  EXPECT_EQ(clanWar.findPlayerAt(2, 1), &player);
  const auto [q, r, s] = player.position();
  EXPECT_TRUE(q == 2 && r > 0 && r < 1 && std::abs(q + r + s) < 1e-9);
  for (const double t : {2., 99.5, std::nan("")}) player.setTime(t);
  EXPECT_EQ(player.hp(), 10u) << "NaN shows the start";

  EXPECT_FALSE(clanWar.nextTurnIsMs(0)) << "the war hasn't begun";
  EXPECT_EQ(clanWar.nextTurnIsMs(1130), 70);
  EXPECT_FALSE(clanWar.nextTurnIsMs(1530));

  Record begun = war();
  begun["snapshot"]["history"] = "";
  EXPECT_EQ(ClanWar(begun).players.at(0).state().x, 2u) << "a war has no history in its first turn";

  const auto id = ClanWarId::parse(clanWar.id);
  EXPECT_EQ(id->sides[1].tag + id->setting, "BEARSlava");
  EXPECT_EQ(id->map_size, 6u);
  EXPECT_FALSE(ClanWarId::parse("12"));
}

TEST(ClanWar, inconsistentClanWarRecordsAreRejected) {
  const struct {
    const char* path;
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

TEST(Mail, mailOfKnownKindsIsReadAndOtherMailSkipped) {
  const core::Language english(core::Language::english);
  runtime::Log log;
  log.sink = [](const std::string&) {};
  Mailbox mailbox;
  EXPECT_FALSE(mailbox.had_initial_fetch());
  const std::string start = "7\n1000\n1\n", sender = "\nse@a\nAnn\n\n";
  mailbox.init(
      packed(
          {start + "CLANWAR_KILL" + sender + R"({"counter_clan_tag":"BEARS","victim_name":"Bob","turn":0})" +
               "\n" + R"({"type":"coins","amount":50})",
           start + "CLAN_JOIN_REQUEST" + sender + "-\n-",
           start + "BROADCAST" + sender + R"({"text":"Hi","pincode":42})",
           start + "CLANWAR_FINISHED" + sender +
               R"({"clan1":"A","clan2":"B","winner":1,"team_index":1,"turns":3,"duration_sec":3720,"hp":0,"army":9})" +
               "\n{broken",
           start + "CLANWAR_DEAD" + sender + "-", start + "FROM_THE_FUTURE" + sender + "-",
           start + "DAILY_QUESTS" + sender +
               R"({"softcurrency_gain":301,"rating_gain":1,"hardcurrency_gain":5})",
           "8\n1000\n2\nBROADCAST" + sender + "-", "9\n1000", 12}),
      log);
  ASSERT_EQ(mailbox.entries->size(), 6u);
  const auto& mails = *mailbox.entries;
  EXPECT_EQ(
      mails[0].body(english),
      "In the war with clan BEARS your army dealt a deadly blow to the army of player Bob (turn #1). Your "
      "name "
      "will be famous for ages!");
  EXPECT_EQ(mails[0].resource->amount, 50u);
  EXPECT_EQ(mails[0].flags(), Mailbox::FLAG_ACCEPT_ALLOWED | Mailbox::FLAG_FROM_CLAN);
  EXPECT_EQ(mails[1].subject(english), "Clan join request");
  EXPECT_FALSE(mails[1].resource || mails[1].attachment);
  EXPECT_EQ(mails[2].body(english), "Hi [pin: 42]");
  EXPECT_THAT(mails[3].body(english),
              testing::StartsWith("Our clan 'B' has beaten 'A'! The war lasted 1h. 2min. "));
  EXPECT_FALSE(mails[3].resource);
  EXPECT_EQ(mails[4].body(english), "");
  EXPECT_THAT(mails[5].body(english), testing::EndsWith("\n301 coins, 5 emeralds, 1 rating point."));
  EXPECT_THAT(mails[5].body(core::Language(core::Language::russian)),
              testing::EndsWith("\n301 монету, 5 изумрудов, 1 очко рейтинга."));

  (*mailbox.entries)[1].deleted = true;
  mailbox.removeDeleted();
  EXPECT_THROW(mailbox.init("nonsense", log), std::exception);
  EXPECT_EQ(mailbox.entries->size(), 5u);
}

TEST(Chat, chatLinesOfEveryKindAreRead) {
  runtime::ManualClock clock;
  clock.offset = 180;
  const ChatMessage talk({0, "se@a", "Ann", 3, 6 * 3600e3 + 5 * 60e3, "hello"}, clock);
  EXPECT_EQ(talk.date + talk.text, "09:05hello");
  EXPECT_FALSE(talk.replied_to);
  const ChatMessage victory({5, "se@a", "Ann", 3, -60e3, "se@b", "Bob", 20, "duel-1"}, clock);
  EXPECT_EQ(victory.date + victory.opponent_name + victory.arena_uuid, "02:59Bobduel-1");
  EXPECT_EQ(ChatMessage({2, "a", "A", 3, 0, "c_red_knight", 4}, clock).card_level, 4u);
  EXPECT_EQ(ChatMessage({1, "a", "A"}, clock).date, "");
  EXPECT_FALSE(ChatMessage(Record{7}, clock).ofKnownType());
  for (const Record& broken : {Record(), Record{0, "a"}, Record{0, "a", "A", 3, 0},
                               Record{0, "a", "A", 3, 0, {1}}, Record{0, "a", "A", 15, 0, "x"}}) {
    EXPECT_THROW(ChatMessage(broken, clock), std::runtime_error) << broken;
  }
}

TEST(DuelResults, duelResultsAreShownFromThePlayersSide) {
  const DuelResults results({{"result", "P2_VICTORY"},
                             {"my_index", 1},
                             {"rating_gain", -3},
                             {"arena", 1},
                             {"special_cards_used", "sp_a;sp_b"},
                             {"bonus_scrolls", 2},
                             {"bonus_softcurrency", 9},
                             {"bonus_catalysts", 0}});
  EXPECT_EQ(results.result, "victory");
  EXPECT_EQ(results.rating_gain, -3);
  EXPECT_FALSE(results.arena);
  EXPECT_THAT(results.special_cards_used, ElementsAre("sp_a", "sp_b"));
  EXPECT_THAT(results.bonuses, ElementsAre(std::pair{"coins", 9u}, std::pair{"scrolls", 2u}));

  const ArenaOffer offer({"se@q", "Q", 900, 800, 300, 7});
  EXPECT_EQ(offer.rating, 900u);
  EXPECT_EQ(offer.mmr, 800u);
  EXPECT_EQ(offer.bet, 300u);
  EXPECT_THROW(ArenaOffer({1, 2}), std::runtime_error);
}

TEST(FriendRanks, friendsAreRankedByScoreThenByName) {
  const auto one = [](const char* name, unsigned score) {
    platform::SocialNetworkUser profile;
    profile.uid = profile.last_name = name;
    return AppFriendRecord{profile, score};
  };
  SocialPlayerRankTable table({one("c", 10), one("b", 30), one("a", 30), one("d", 40)});
  EXPECT_THAT(table.extractUIDS_LessEqual(30, 2, "a"), ElementsAre("b", "c"));
  EXPECT_THAT(table.extractUIDS_Greater(10, 2, ""), ElementsAre("b", "a"));
  table.setScore(3, 50);
  EXPECT_EQ(table.list()[0].profile.uid, "c");
}

TEST(DamagedMessage, damagedMessageIsRejectedOrCanBeRead) {
  Lobby lobby;
  lobby.log.sink = [](const std::string&) {};
  GameSession& session = lobby.logInAs("rich");
  const auto tryAll = [](Record message, const std::function<void(const Record&)>& read) {
    int refused = 0, taken = 0;
    damageEachValue(message, [&] {
      try {
        read(message);
        ++taken;
      } catch (const std::exception&) {
        ++refused;
      }
    });
    EXPECT_TRUE(refused > 0 && taken > 0) << message;
  };

  tryAll(war(), [&](const Record& raw) {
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
  tryAll({"7", "1000", "1", "CLANWAR_FINISHED", "se@a", "Ann", "", facts, {{"type", "coins"}, {"amount", 5}}},
         [&](const Record& lines) {
           std::string mail;
           for (const Record& line : lines)
             mail += (line.is_string() ? line.get<std::string>() : line.dump()) + "\n";
           Mailbox mailbox;
           mailbox.init(packed({mail}), lobby.log);
           for (const ReceivedMail& received : mailbox.entries.value()) received.body(lobby.language);
           if (mailbox.entries->empty()) throw std::runtime_error("left out");
         });
  tryAll({5, "se@a", "Ann", 3, 1000, "se@b", "Bob", 20, "duel-1"},
         [&](const Record& raw) { ChatMessage(raw, lobby.deviceClock); });
  tryAll({"se@q", "Q", 900, 800, 300, 7}, [](const Record& raw) { ArenaOffer{raw}; });
  tryAll({"daily_duels", 1, 5000}, [&](const Record& update) {
    if (!session.updateQuest(update)) throw std::runtime_error("unknown");
  });
}

}  // namespace
}  // namespace lobby
