#include "game_fixture.h"
#include "runtime/bytes.h"
#include "runtime/text.h"
#include "server/clean_text.h"
#include "server/mail.h"

using testing::ElementsAre, testing::IsEmpty, testing::SizeIs;

// Chat, mail, rankings, and requests of administrators
struct PeopleTest : GameFixture {
  void joinClan(const std::string& name, const std::string& tag) {
    server::Game& game = server->game();
    game.runTransaction([&] {
      const std::string id = "se@" + name;
      server::Clan* clan = game.clan(tag);
      if (!clan) clan = &game.addClan(server::Clan::newRecord(tag, id, clock->unixTime()));
      clan->add(id);
      game.player(id).user()["clan_tag"] = tag;
    });
  }

  // Chat
  struct Listener {
    std::vector<Record> lines;  // that the client has received
    net::Subscription subscription;
  };
  std::unique_ptr<Listener> listen(Client& client, const std::string& channel) {
    auto listener = std::make_unique<Listener>();
    listener->subscription =
        client.link.subscribeChannel("/chat/" + channel, [lines = &listener->lines](const Record& news) {
          if (member(news, "msg").is_string())
            lines->push_back(runtime::parse(news["msg"].get<std::string>()));
        });
    deliverMessages();
    return listener;
  }
  // Publishes a message on a channel of the chat. Returns the answer, or null if the message was rejected.
  Record publish(Client& client, const std::string& channel, Record data = Record::object()) {
    std::optional<Record> answer;
    client.link.serverPublish("/chat/" + channel, std::move(data),
                              [&](const runtime::RecordPtr& given) { answer = given ? *given : Record(); });
    EXPECT_TRUE(runUntil([&] { return answer.has_value(); })) << channel;
    return answer.value_or(nullptr);
  }
  // Returns whether the server accepted the line. Waits before, because of the rate limit, and until all
  // listeners have received the line.
  bool say(Client& client, const std::string& channel, const std::string& text) {
    letTimePass(1s);
    const bool isAccepted = !isRejected(publish(client, channel + "/say", {{"text", text}}));
    letTimePass(500ms);
    return isAccepted;
  }
  // The saved lines, oldest first; null if the player may not read the channel
  Record history(Client& client, const std::string& channel) {
    const Record answer = publish(client, channel + "/fetch");
    return answer.is_string() ? runtime::parse(answer.get<std::string>()) : Record();
  }

  // The player's mail, newest first. Each is a list of fields:
  static constexpr std::size_t mailId = 0, mailKind = 3, mailAttachment = 7;
  std::vector<std::vector<std::string>> fetchMail(Client& client) {
    const Record answer = client.request("mail: fetch");
    std::vector<std::vector<std::string>> mails;
    for (const Record& text :
         runtime::parse(runtime::inflate(runtime::fromBase64(answer["mailbox"].get<std::string>())))) {
      mails.push_back(runtime::split(text.get<std::string>(), "\n"));
    }
    return mails;
  }
  void sendMail(const std::string& name, const server::Mail& mail) {
    server::Game& game = server->game();
    game.runTransaction([&] { server::writeMail(game, "se@" + name, mail); });
  }
  // All answers tell the client whether there is new mail.
  Record hasNewMail(Client& client) { return client.request("time.sync")["__m"]; }

  // The rows of a ranking, best first: "id\nname\bscore\r", or "id\bscore\r" for players without a name.
  // "rejected" if there is no such ranking.
  std::string ranking(Client& client, const char* table, int season) {
    const Record answer = client.request("ranktable.fetch", {{"table_type", table}, {"season_id", season}});
    return isRejected(answer) ? "rejected"
                              : runtime::inflate(runtime::fromBase64(answer["table"].get<std::string>()));
  }
  void setRating(const std::string& name, int rating) {
    editPlayer(name, [&](Record& player) { player["user"]["rating"] = rating; });
  }
  void setClanPoints(const std::string& tag, int points) {
    server::Game& game = server->game();
    game.runTransaction([&] { game.clan(tag)->mutableRecord()["snapshot"]["points"] = points; });
  }

  void makeSuperuser(const std::string& name) {
    editPlayer(name, [](Record& player) { player["session"]["superuser"] = "1"; });
  }
};

TEST(CleanTextTest, CleanedTextIsOneVisibleLineOrEmpty) {
  const struct {
    const char* rule;
    std::string text, cleaned;
  } cases[] = {
      {"spaces around the text are removed", "  Привет, мир!\n", "Привет, мир!"},
      {"line breaks become spaces, other control characters are removed", "a\nb\bc\rd", "a bcd"},
      {"marks that change the writing direction are removed", "\u202Eabc\u200F\u2066", "abc"},
      {"accents stay", "Zoe\u0301", "Zoe\u0301"},
      {"each letter can have two accents", "e\u0301\u0302\u0303\u0304\u0305x\u0301", "e\u0301\u0302x\u0301"},
      {"letters that are written from right to left stay", "مرحبا", "مرحبا"},
      {"long texts are truncated", std::string(500, 'x'), std::string(100, 'x')},
      {"invisible text becomes empty", "\u200B\u2060", ""},
  };
  for (const auto& [rule, text, cleaned] : cases) {
    EXPECT_EQ(server::cleaned(text, /*longest=*/100), cleaned) << rule;
  }
}

// Anna's request claims that an administrator has sent the line.
TEST_F(PeopleTest, ChatShowsTheSavedNameAndRankOfSenders) {
  Client &anna = logIn("anna"), &ben = logIn("ben");
  anna.request("personal_data.update", {{"name", "An\nna"}});
  constexpr int rank = 3;
  editPlayer("anna", [&](Record& player) { player["user"]["inv_items"]["items"]["mrank"] = {{"N", rank}}; });
  const auto bensChat = listen(ben, "global_en"), annasChat = listen(anna, "global_en");
  letTimePass(1s);
  const Record forged = {
      {"text", "he\u202Ello\n"}, {"reply", "Ben\b"}, {"name", "Admin"}, {"qvuid", "se@ben"}};
  constexpr int talk = 0;  // the type of lines that players write
  const Record line = {talk, "se@anna", "An na", rank, clock->unixTime(), "hello", "Ben"};
  EXPECT_FALSE(isRejected(publish(anna, "global_en/say", forged)));
  letTimePass(500ms);
  EXPECT_THAT(bensChat->lines, ElementsAre(line));
  EXPECT_THAT(annasChat->lines, ElementsAre(line));
  EXPECT_EQ(history(ben, "global_en"), Record::array({line}));
}

// Clients repeat a line if they get no answer.
TEST_F(PeopleTest, RepeatedChatLineIsShownOnce) {
  Client& anna = logIn("anna");
  const Record line = {{"text", "only once"}, {"number", "a-1"}};
  for (int i = 0; i < 2; ++i) EXPECT_FALSE(isRejected(publish(anna, "global_en/say", line)));
  EXPECT_EQ(history(anna, "global_en").size(), 1u);
}

TEST_F(PeopleTest, ChatRejectsShortLinesAndLinesAmongTheNews) {
  Client& anna = logIn("anna");
  for (const char* text : {"", "x", " x ", "\n\n\n"}) EXPECT_FALSE(say(anna, "global_en", text)) << text;
  EXPECT_FALSE(say(anna, "events", "I have won")) << "only the server writes there";
}

TEST_F(PeopleTest, ChatKeepsTheNewestFiftyLines) {
  Client& ben = logIn("ben");
  for (int i = 0; i < 60; ++i) EXPECT_TRUE(say(ben, "global_en", "line " + std::to_string(i)));
  const Record lines = history(ben, "global_en");
  constexpr std::size_t text = 5;  // index in a line
  ASSERT_EQ(lines.size(), 50u);
  EXPECT_EQ(lines[0][text], "line 10");
  EXPECT_EQ(lines[49][text], "line 59");
}

// Each delivery makes all clients poll again, so there must be few.
TEST_F(PeopleTest, ChatLinesAreDeliveredInBatches) {
  Client& ben = logIn("ben");
  const auto chat = listen(ben, "global_en");
  std::size_t deliveries = 0, formerLines = 0;
  for (int i = 0; i < 40; ++i) {  // two seconds
    server->game().runTransaction([&] { server->game().publish("/chat/global_en", {{"msg", "[]"}}); });
    letTimePass(50ms);
    deliveries += formerLines != chat->lines.size();
    formerLines = chat->lines.size();
  }
  letTimePass(500ms);
  EXPECT_EQ(chat->lines.size(), 40u);
  EXPECT_LE(deliveries, 5u) << "deliveries in two seconds";
}

// Otherwise clients would show lines twice.
TEST_F(PeopleTest, ChatLinesArriveBeforeTheHistoryThatContainsThem) {
  Client &anna = logIn("anna"), &ben = logIn("ben");
  const auto chat = listen(ben, "global_en");
  letTimePass(500ms);
  for (int i = 0; i < 2; ++i) publish(anna, "global_en/say", {{"text", "line"}});
  EXPECT_EQ(history(ben, "global_en").size(), 2u);
  EXPECT_EQ(chat->lines.size(), 2u) << "both lines should have arrived with the history";
  letTimePass(1s);
  EXPECT_EQ(chat->lines.size(), 2u) << "no line should arrive later";
}

// Players can send one line per second, and three at once after a pause.
TEST_F(PeopleTest, ChatIsRateLimited) {
  Client& anna = logIn("anna");
  const auto sendTenLines = [&] {  // returns how many were accepted
    int accepted = 0;
    for (int i = 0; i < 10; ++i) accepted += !isRejected(publish(anna, "global_ru/say", {{"text", "spam"}}));
    return accepted;
  };
  EXPECT_EQ(sendTenLines(), 3);
  letTimePass(2s);
  EXPECT_EQ(sendTenLines(), 2);
}

// Anna and Ben are in the clan, and Carla isn't.
TEST_F(PeopleTest, ClanChatIsOnlyForMembers) {
  Client &anna = logIn("anna"), &ben = logIn("ben"), &carla = logIn("carla");
  joinClan("anna", "Iron Oak");
  joinClan("ben", "Iron Oak");
  const auto bensChat = listen(ben, "Iron Oak"), carlasChat = listen(carla, "Iron Oak");
  EXPECT_TRUE(say(anna, "Iron Oak", "only for us"));
  EXPECT_FALSE(say(carla, "Iron Oak", "let me in"));
  EXPECT_TRUE(history(carla, "Iron Oak").is_null());
  EXPECT_THAT(bensChat->lines, SizeIs(1));
  EXPECT_THAT(carlasChat->lines, IsEmpty());

  server::Game& game = server->game();
  game.runTransaction([&] { game.player("se@ben").user().erase("clan_tag"); });
  EXPECT_TRUE(say(anna, "Iron Oak", "he is gone"));
  EXPECT_THAT(bensChat->lines, SizeIs(1)) << "he shouldn't get lines after he has left the clan";
}

TEST_F(PeopleTest, GiftsInMailAreGivenOnce) {
  Client& ben = logIn("ben");
  fetchMail(ben);
  EXPECT_EQ(hasNewMail(ben), false);
  sendMail("ben", {.kind = "BROADCAST",
                   .attachment = {{"text", "a gift"}},
                   .resource = {{"type", "emeralds"}, {"amount", 50}}});
  EXPECT_EQ(hasNewMail(ben), true);
  const auto mails = fetchMail(ben);
  EXPECT_EQ(hasNewMail(ben), false);
  ASSERT_THAT(mails, SizeIs(2)) << "including the welcome message";
  EXPECT_EQ(mails[0][mailKind], "BROADCAST");
  const std::string id = mails[0][mailId];

  const int emeralds = savedEmeralds("ben");
  const auto answerMail = [&](bool accept) {
    return ben.request("mail: action", {{"id", id}, {"accept", accept}});
  };
  EXPECT_TRUE(isRejected(answerMail(/*accept=*/false))) << "gifts can't be declined";
  EXPECT_EQ(answerMail(/*accept=*/true)["hardcurrency"], emeralds + 50);
  const Record secondAnswer = answerMail(/*accept=*/true);
  EXPECT_EQ(secondAnswer["error"], "missing");
  EXPECT_EQ(secondAnswer["hardcurrency"], emeralds + 50);
  EXPECT_EQ(ben.request("mail: delete", {{"id", id}})["error"], "missing");
  EXPECT_THAT(fetchMail(ben), SizeIs(1)) << "only the welcome message should be left";
}

// A mailbox has room for 200 messages. Then the oldest ones without a gift are deleted.
TEST_F(PeopleTest, FullMailboxKeepsItsGifts) {
  Client& ben = logIn("ben");
  sendMail("ben", {.kind = "BROADCAST", .resource = {{"type", "emeralds"}, {"amount", 50}}});
  for (int i = 0; i < 250; ++i) sendMail("ben", {.kind = "CLANWAR_DEAD"});
  int gifts = 0;
  for (const auto& mail : fetchMail(ben)) gifts += mail[mailKind] == "BROADCAST";
  EXPECT_EQ(gifts, 2) << "this gift and that of the welcome message";
}

TEST_F(PeopleTest, MailOfAnUnknownTypeCantBeAccepted) {
  Client& ben = logIn("ben");
  sendMail("ben", {.kind = "BROADCASTS", .resource = {{"type", "emeralds"}, {"amount", 50}}});
  const std::string id = fetchMail(ben)[0][mailId];
  const int emeralds = savedEmeralds("ben");
  EXPECT_TRUE(isRejected(ben.request("mail: action", {{"id", id}, {"accept", true}})));
  EXPECT_EQ(savedEmeralds("ben"), emeralds);
  EXPECT_EQ(fetchMail(ben)[0][mailId], id) << "it is still in the mailbox";
}

// Anna, a superuser, sends 70 coins to all players with English games. Each can accept them once. Players who
// haven't seen the mail after three days don't get it any more.
TEST_F(PeopleTest, BroadcastsReachOnlyTheirAudience) {
  Client &anna = logIn("anna"), &ben = logIn("ben");
  const auto useEnglish = [&](const std::string& name) {  // until the next login
    editPlayer(name, [](Record& player) { player["language"] = "en"; });
  };
  makeSuperuser("anna");
  useEnglish("ben");
  useEnglish("anna");
  letTimePass(1s);
  const Record broadcast = {{"locale", "en"},      {"text", "Cheers!"},    {"reward_type", "coins"},
                            {"reward_amount", 70}, {"expiration_days", 3}, {"pincode", "12"}};
  Client& oleg = logIn("oleg");
  EXPECT_TRUE(isRejected(oleg.request("admin: broadcast_email", broadcast))) << "he isn't a superuser";
  EXPECT_FALSE(anna.request("admin: broadcast_email", broadcast).contains("error_msg"));
  letTimePass(1s);
  Client& dora = logIn("dora");
  useEnglish("dora");

  const auto fetchBroadcastId = [&](Client& client) {  // "" if the player hasn't received it
    useEnglish(client.link.config.VIEWER_ID);
    std::string id;
    for (const auto& mail : fetchMail(client)) {
      if (mail[mailAttachment].find("Cheers!") != std::string::npos) id = mail[mailId];
    }
    return id;
  };
  const std::string id = fetchBroadcastId(ben);
  EXPECT_FALSE(id.empty());
  EXPECT_EQ(fetchBroadcastId(anna), id);
  EXPECT_EQ(fetchBroadcastId(dora), "") << "she registered after the broadcast";

  const int coins = savedCoins("ben");
  const Record accept = {{"id", id}, {"accept", true}};
  EXPECT_EQ(ben.request("mail: action", accept)["softcurrency"], coins + 70);
  EXPECT_EQ(ben.request("mail: action", accept)["error"], "missing") << "he has already accepted it";
  EXPECT_EQ(fetchBroadcastId(ben), "");
  EXPECT_EQ(fetchBroadcastId(anna), id) << "another player has accepted it, not she";

  skipTime(3 * 24h);
  EXPECT_TRUE(logIn("anna").request("mail: action", accept).contains("softcurrency"))
      << "seen before it expired";
  useEnglish("oleg");
  EXPECT_EQ(logIn("oleg").request("mail: action", accept)["error"], "missing")
      << "not seen before it expired";
}

// A row is "id\nname\bpoints\r". Only season 1 has begun.
TEST_F(PeopleTest, RankingsListPlayersAndClans) {
  Client& anna = logIn("anna");
  EXPECT_THAT(ranking(anna, "RATING", 1), testing::StartsWith("se@~Agnes\nAgnes\b2300\r"))
      << "the best bot should be first";
  EXPECT_THAT(ranking(anna, "CLANPOINTS", 1), testing::Not(testing::HasSubstr("OAK")));
  joinClan("anna", "OAKEN");
  setClanPoints("OAKEN", 40);
  EXPECT_THAT(ranking(anna, "CLANPOINTS", 1), testing::HasSubstr("OAKEN\nOAKEN\b40\r"));
  setClanPoints("OAKEN", 50);
  EXPECT_THAT(ranking(anna, "CLANPOINTS", 1), testing::HasSubstr("OAKEN\nOAKEN\b50\r"));
  for (const int season : {0, 2, -1}) EXPECT_EQ(ranking(anna, "RATING", season), "rejected") << season;
  EXPECT_EQ(ranking(anna, "LUCK", 1), "rejected") << "there is no such ranking";
}

// Players' seasons last a month: 1 is November, 2 December, and 4 February. Those of clans last three months:
// 1 begins in November, and 2 in February. A row is "id\nname\bpoints\r", or "id\bpoints\r" without a name.
TEST_F(PeopleTest, RankingsAreKeptForEachSeason) {
  Client &anna = logIn("anna"), &ben = logIn("ben");
  const auto currentSeason = [&](const char* table) {
    constexpr std::size_t current = 3;
    return savedPlayer("anna")["session"]["seasons"][table][current];
  };
  setRating("anna", 120);
  setRating("ben", 300);
  ben.request("time.sync");
  const Record reward = anna.request("misc: practice_reward");
  anna.request("personal_data.update", {{"name", "Anna\b"}});
  joinClan("anna", "OAKEN");
  setClanPoints("OAKEN", 50);
  // Empties these tables, since the bots would be first.
  for (const char* table : {"RATING", "DUELMMR"}) server->database.forgetScores(table);
  ben.request("time.sync");  // each request updates the player's ratings in the tables
  anna.request("time.sync");
  const std::string ratings = "se@ben\b300\rse@anna\nAnna\b120\r",
                    coins = "se@anna\nAnna\b" + reward["softcurrency_gain"].dump() + "\r";
  EXPECT_EQ(ranking(anna, "RATING", 1), ratings);
  EXPECT_EQ(ranking(anna, "COINSINCOME", 1), coins);

  skipTime(20 * 24h);  // into December
  Client& annaInDecember = logIn("anna");
  EXPECT_EQ(currentSeason("RATING"), 2);
  EXPECT_EQ(currentSeason("CLANPOINTS"), 1) << "these seasons last three months";
  setRating("anna", 500);
  annaInDecember.request("time.sync");
  EXPECT_EQ(ranking(annaInDecember, "RATING", 1), ratings) << "past seasons don't change";
  EXPECT_EQ(ranking(annaInDecember, "COINSINCOME", 1), coins);
  EXPECT_EQ(ranking(annaInDecember, "RATING", 2), "se@anna\nAnna\b500\rse@ben\b300\r");
  EXPECT_EQ(ranking(annaInDecember, "COINSINCOME", 2), "") << "nobody has earned coins in December";

  // A system clock that is wrong for an evening doesn't change the seasons and their tables.
  const std::pair<const char*, Milliseconds> clockErrors[] = {{"three years ahead", 3 * 365 * 24h},
                                                              {"in 1976", Milliseconds(-1.5e12)},
                                                              {"in the first season", -25 * 24h}};
  for (const auto& [wrongDate, error] : clockErrors) {
    moveSystemClock(error);
    Client& vera = logIn("vera");
    vera.request("misc: practice_reward");
    moveSystemClock(-error);
    logIn("anna");
    EXPECT_EQ(currentSeason("RATING"), 2) << "after the clock was " << wrongDate;
    EXPECT_EQ(ranking(logIn("anna"), "RATING", 1), ratings) << "after the clock was " << wrongDate;
    EXPECT_EQ(ranking(logIn("anna"), "COINSINCOME", 1), coins) << "after the clock was " << wrongDate;
  }

  skipTime(70 * 24h);  // into February
  EXPECT_EQ(ranking(logIn("anna"), "CLANPOINTS", 2), "") << "clans begin the new season without points";
  EXPECT_THAT(ranking(logIn("anna"), "RATING", 2), testing::HasSubstr("se@anna\nAnna\b500"));
  EXPECT_EQ(currentSeason("RATING"), 4);
}

TEST_F(PeopleTest, BlockedPlayersAreSaved) {
  logIn("vera");
  Client& anna = logIn("anna");
  for (const char* id : {"se@anna", "se@nobody", ""}) {
    EXPECT_TRUE(isRejected(anna.request("misc: chat_ban_user", {{"qvuid", id}}))) << id;
  }
  EXPECT_FALSE(isRejected(anna.request("misc: chat_ban_user", {{"qvuid", "se@vera"}})));
  EXPECT_EQ(savedUser("anna")["chat_banlist"], "se@vera");
  EXPECT_FALSE(isRejected(anna.request("misc: chat_unban_user", {{"qvuid", "se@vera"}})));
  EXPECT_EQ(savedUser("anna")["chat_banlist"], "");
}

TEST_F(PeopleTest, PlayersAreFoundByTheirIds) {
  Client &vera = logIn("vera"), &anna = logIn("anna");
  vera.request("personal_data.update", {{"name", "Vera"}});
  EXPECT_EQ(anna.request("users.fetch_personal_data",
                         {{"qvuids", {"se@nobody", "se@vera"}}, {"only_names", true}})["names"],
            Record({"", "Vera"}));
  EXPECT_EQ(anna.request("users: detect_appfriends", {{"uids", {"nobody", "vera", 7, "anna"}}})["result"],
            Record({1, 3}))
      << "the indexes of Vera and Anna in the list";
}

// Vera registers before Anna.
TEST_F(PeopleTest, PlayersCanNameOneReferrerWhoRegisteredEarlier) {
  Client& vera = logIn("vera");
  letTimePass(1s);
  Client& anna = logIn("anna");
  const auto nameReferrer = [&](Client& client, const char* referrer) {  // returns whether it was accepted
    return !hasFailed(client.request("misc: commit_referrer", {{"uid", referrer}}));
  };
  EXPECT_FALSE(nameReferrer(vera, "anna")) << "the referrer must have registered earlier";
  EXPECT_FALSE(nameReferrer(anna, "anna"));
  EXPECT_TRUE(nameReferrer(anna, "vera"));
  EXPECT_FALSE(nameReferrer(anna, "vera")) << "she has already named a referrer";
  EXPECT_EQ(savedUser("vera")["referrals"], "se@anna");

  // There is a prize for those who have named a referrer and were named by two players.
  const auto takePrize = [&] { return anna.request("misc: take_referral_program_prize"); };
  EXPECT_TRUE(isRejected(takePrize())) << "she has invited nobody";
  editPlayer("anna", [](Record& player) { player["user"]["referrals"] = "se@x;se@y"; });
  const std::string card = takePrize()["card_id"];
  EXPECT_EQ(savedUser("anna")["inv_items"]["items"][card]["N"], 1);
  EXPECT_TRUE(isRejected(takePrize())) << "she already has the prize";
}

TEST_F(PeopleTest, SuperusersCanGiveAndTakeResources) {
  Client &anna = logIn("anna"), &ben = logIn("ben");
  const auto addResource = [&](const char* player, const char* resource, int amount) {
    return anna.request("admin: add_resource", {{"uid", player}, {"resource", resource}, {"amount", amount}});
  };
  EXPECT_TRUE(isRejected(addResource("ben", "coins", 100))) << "she isn't a superuser yet";
  makeSuperuser("anna");
  const int coins = savedCoins("ben");
  EXPECT_FALSE(addResource("ben", "coins", 100).contains("error_msg"));
  deliverMessages();
  EXPECT_EQ(ben.takeMessage("resource.add")["amount"], coins + 100) << "the message has the new total";
  addResource("se@ben", "coins", -2000000000);
  EXPECT_EQ(savedCoins("ben"), 0);
  EXPECT_TRUE(addResource("nobody", "coins", 1).contains("error_msg"));
  EXPECT_TRUE(addResource("ben", "luck", 1).contains("error_msg"));
}

// Muted players don't notice it: the server accepts their lines, but nobody gets them.
TEST_F(PeopleTest, NobodyGetsTheChatLinesOfMutedPlayers) {
  Client &anna = logIn("anna"), &ben = logIn("ben");
  makeSuperuser("anna");
  const auto annasChat = listen(anna, "global_en");
  constexpr int minutes = 1;
  anna.request("admin: restrict_user",
               {{"type", "mute"}, {"uid", "ben"}, {"period", minutes}, {"reason", "noise"}});
  EXPECT_TRUE(say(ben, "global_en", "can you hear me?"));
  EXPECT_THAT(annasChat->lines, IsEmpty());
  letTimePass(60s);
  EXPECT_TRUE(say(ben, "global_en", "and now?"));
  EXPECT_THAT(annasChat->lines, SizeIs(1));
}

TEST_F(PeopleTest, BannedPlayersCanLogInButNotPlay) {
  Client &anna = logIn("anna"), &ben = logIn("ben");
  makeSuperuser("anna");
  anna.request("admin: restrict_user",
               {{"type", "ban"}, {"uid", "ben"}, {"period", 10}, {"reason", "noise"}});
  deliverMessages();
  EXPECT_FALSE(ben.takeMessage("session.admin_closed").is_null()) << "his game should be closed";
  EXPECT_TRUE(isRejected(ben.request("misc: practice_reward")));

  Client& benAfterLogin = logIn("ben");
  EXPECT_EQ(savedPlayer("ben")["session"]["ban"]["reason"], "noise");
  EXPECT_GT(savedPlayer("ben")["session"]["ban"]["endtime"], 0)
      << "lobbies show a ban without an end as permanent";
  EXPECT_FALSE(isRejected(benAfterLogin.request("users.fetch_own_data")));
  EXPECT_TRUE(isRejected(benAfterLogin.request("misc: practice_reward")));
  anna.request("admin: restrict_user", {{"type", "unban"}, {"uid", "ben"}});
  EXPECT_FALSE(isRejected(benAfterLogin.request("misc: practice_reward")));
}

TEST_F(PeopleTest, SuperusersCanRemovePlayersFromRankings) {
  Client &anna = logIn("anna"), &ben = logIn("ben");
  makeSuperuser("anna");
  setRating("ben", 5000);
  anna.request("admin: reset_tops", {{"uid", "ben"}});
  // Each request updates the player's ratings in the rankings, but not after such a removal.
  EXPECT_FALSE(isRejected(ben.request("time.sync")));
  for (const auto& score : server->database.bestScores("RATING", 100)) EXPECT_NE(score.id, "se@ben");
}

// Both take effect at the next login. New players have no runes.
TEST_F(PeopleTest, SuperusersCanCopyAndResetPlayers) {
  Client& anna = logIn("anna");
  logIn("ben");
  makeSuperuser("anna");
  editPlayer("ben", [](Record& player) { player["user"]["runes"] = 77; });
  anna.request("admin: copy_user", {{"uid", "ben"}});
  EXPECT_EQ(member(savedUser("anna"), "runes"), Record()) << "she hasn't logged in again yet";
  Client& annaWithCopy = logIn("anna");
  EXPECT_EQ(savedUser("anna")["runes"], 77);
  annaWithCopy.request("admin: reset_user", {{"uid", "anna"}});
  logIn("anna");
  EXPECT_EQ(member(savedUser("anna"), "runes"), Record());
}
