#include "game_fixture.h"
#include "runtime/text.h"
#include "server/clean_text.h"
#include "server/mail.h"

using testing::ElementsAre, testing::HasSubstr, testing::IsEmpty, testing::Not, testing::SizeIs;

// Chat, mail, rankings, and requests of administrators
struct PeopleTest : GameFixture {
  // Adds the player to the clan, which is founded if there is none with this tag.
  void addToClan(const std::string& name, const std::string& tag) {
    server::Game& game = server->game();
    game.runTransaction([&] {
      const std::string id = "se@" + name;
      server::Clan* clan = game.clan(tag);
      if (!clan) {
        const server::Clan::Founding founding{.tag = tag, .leader = id, .unixMs = clock->unixTime()};
        clan = &game.addClan(server::Clan::newRecord(founding));
      }
      clan->add(id);
      game.player(id).user()["clan_tag"] = tag;
    });
  }
  void chooseName(Client& client, const std::string& name) {
    client.request("personal_data.update", {{"name", name}});
  }

  // Chat. Its channels are "global_en", "global_ru", "events" for news, and one for each clan, named by its
  // tag.

  struct ChatWindow {
    std::vector<Record> lines;  // that the client has received
    net::Subscription subscription;
  };
  // Lets the client receive new lines of this channel.
  std::unique_ptr<ChatWindow> openChat(Client& client, const std::string& channel) {
    auto window = std::make_unique<ChatWindow>();
    const auto onNews = [lines = &window->lines](const Record& news) {
      const Record& line = member(news, "msg");
      if (line.is_string()) lines->push_back(runtime::parse(line.get<std::string>()));
    };
    window->subscription = client.link.subscribeChannel("/chat/" + channel, onNews);
    deliverMessages();
    return window;
  }
  // Sends a line with these fields to a channel. Returns whether the server has accepted it.
  bool sendLine(Client& client, const std::string& channel, const Record& fields) {
    return !isRejected(publish(client, channel + "/say", fields));
  }
  // Like `sendLine`, but waits before, because of the rate limit, and until everybody has received the line.
  bool say(Client& client, const std::string& channel, const std::string& text) {
    letTimePass(1s);
    const bool isAccepted = sendLine(client, channel, {{"text", text}});
    letTimePass(500ms);
    return isAccepted;
  }
  // The saved lines, oldest first; null if the player may not read the channel
  Record fetchHistory(Client& client, const std::string& channel) {
    const Record answer = publish(client, channel + "/fetch", Record::object());
    return answer.is_string() ? runtime::parse(answer.get<std::string>()) : Record();
  }
  // Publishes a message for the chat. Returns the answer, or null if the message was rejected.
  Record publish(Client& client, const std::string& path, Record data) {
    std::optional<Record> answer;
    const auto onAnswer = [&](const runtime::RecordPtr& given) { answer = given ? *given : Record(); };
    client.link.serverPublish("/chat/" + path, std::move(data), onAnswer);
    EXPECT_TRUE(runUntil([&] { return answer.has_value(); })) << path;
    return answer.value_or(nullptr);
  }

  // Mail

  struct ReceivedMail {
    std::string id, kind, attachment;
  };
  // The player's mail, newest first
  std::vector<ReceivedMail> fetchMail(Client& client) {
    constexpr std::size_t idLine = 0, kindLine = 3, attachmentLine = 7;
    const Record answer = client.request("mail: fetch");
    std::vector<ReceivedMail> mails;
    for (const Record& text : runtime::parse(unpacked(answer["mailbox"]))) {
      const std::vector<std::string> lines = runtime::split(text.get<std::string>(), "\n");
      mails.push_back({.id = lines[idLine], .kind = lines[kindLine], .attachment = lines[attachmentLine]});
    }
    return mails;
  }
  void sendMail(const std::string& name, const server::Mail& mail) {
    server::Game& game = server->game();
    game.runTransaction([&] { server::writeMail(game, "se@" + name, mail); });
  }
  // All answers tell the client whether there is new mail.
  Record hasNewMail(Client& client) { return sendAnyRequest(client)["__m"]; }

  // Rankings. The tables are "RATING", "COINSINCOME" and "CLANPOINTS", among others.

  // The rows of a ranking, best first: "id\nname\bscore\r", or "id\bscore\r" for players without a name.
  // "rejected" if there is no such ranking.
  std::string fetchRanking(Client& client, const char* table, int season) {
    const Record answer = client.request("ranktable.fetch", {{"table_type", table}, {"season_id", season}});
    return isRejected(answer) ? "rejected" : unpacked(answer["table"]);
  }
  void setRating(const std::string& name, int rating) { editUser(name, {{"rating", rating}}); }
  // Each request updates the player's ratings in the rankings.
  void updateRatings(Client& client) { sendAnyRequest(client); }
  void gainClanPoints(const std::string& tag, int points) {
    server::Game& game = server->game();
    game.runTransaction([&] { game.clan(tag)->gainPoints(points); });
  }

  // Administrators, who are called superusers

  void makeSuperuser(const std::string& name) {
    editPlayer(name, [](Record& player) { player["session"]["superuser"] = "1"; });
  }
  // Adds coins or another resource to what the player has, or takes them away if `amount` is negative.
  Record addResource(Client& superuser, const char* player, const char* resource, int amount) {
    return superuser.request("admin: add_resource",
                             {{"uid", player}, {"resource", resource}, {"amount", amount}});
  }
  struct Restriction {
    const char* type;  // "mute" or "ban"
    int minutes;
    const char* reason = "";
  };
  void restrictPlayer(Client& superuser, const char* player, const Restriction& restriction) {
    superuser.request("admin: restrict_user", {{"type", restriction.type},
                                               {"uid", player},
                                               {"period", restriction.minutes},
                                               {"reason", restriction.reason}});
  }
};

TEST(CleanTextTest, CleanedTextIsOneVisibleLineOrEmpty) {
  const struct {
    const char* rule;
    std::string text, cleaned;
  } cases[] = {
      {"spaces around the text are removed", "  Привет, мир!\n", "Привет, мир!"},
      {"newlines become spaces", "a\nb", "a b"},
      {"other control characters are removed", "a\bb\rc", "abc"},
      {"marks that change the writing direction are removed", "\u202Etext\u200F\u2066", "text"},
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

TEST_F(PeopleTest, ChatShowsTheSavedNameAndRankOfSenders) {
  Client &anna = logIn("anna"), &ben = logIn("ben");
  constexpr int rank = 3;
  chooseName(anna, "Anna");
  giveItem("anna", "mrank", {.copies = rank});  // the number of these items is the military rank
  const auto annasChat = openChat(anna, "global_en"), bensChat = openChat(ben, "global_en");

  const std::string text = "hello", repliesTo = "Vera";
  Record request = {{"text", text}, {"reply", repliesTo}};
  request.update({{"name", "Admin"}, {"qvuid", "se@ben"}});  // forged, as if Ben had sent it as "Admin"
  EXPECT_TRUE(sendLine(anna, "global_en", request));
  const double sentAt = clock->unixTime();
  letTimePass(500ms);  // until everybody has received the line

  constexpr int writtenByPlayer = 0;  // the type of the line
  const Record line = {writtenByPlayer, "se@anna", "Anna", rank, sentAt, text, repliesTo};
  EXPECT_THAT(bensChat->lines, ElementsAre(line));
  EXPECT_THAT(annasChat->lines, ElementsAre(line));
  EXPECT_EQ(fetchHistory(ben, "global_en"), Record::array({line}));
}

TEST_F(PeopleTest, ControlCharactersAreRemovedFromChatLines) {
  Client& anna = logIn("anna");
  chooseName(anna, "An\bna");
  const auto chat = openChat(anna, "global_en");
  const std::string rightToLeft = "\u202E";  // changes the writing direction
  sendLine(anna, "global_en", {{"text", "he" + rightToLeft + "llo\n"}, {"reply", "Ben\b"}});
  letTimePass(500ms);  // until everybody has received the line

  const Record line = fetchHistory(anna, "global_en")[0];
  constexpr std::size_t sender = 2, text = 5, repliesTo = 6;  // indexes in a line
  EXPECT_EQ(line[sender], "Anna");
  EXPECT_EQ(line[text], "hello");
  EXPECT_EQ(line[repliesTo], "Ben");
  EXPECT_THAT(chat->lines, ElementsAre(line)) << "open chats should get the same line";
}

// Clients repeat a line, with the same number, if they get no answer.
TEST_F(PeopleTest, RepeatedChatLineIsShownOnce) {
  Client& anna = logIn("anna");
  const Record line = {{"text", "only once"}, {"number", "a-1"}};
  EXPECT_TRUE(sendLine(anna, "global_en", line));
  EXPECT_TRUE(sendLine(anna, "global_en", line));
  EXPECT_EQ(fetchHistory(anna, "global_en").size(), 1u);
}

TEST_F(PeopleTest, ChatRejectsShortLinesAndLinesAmongTheNews) {
  Client& anna = logIn("anna");
  for (const char* text : {"", "x", " x ", "\n\n\n"}) {
    EXPECT_FALSE(say(anna, "global_en", text)) << "fewer than two characters without spaces: " << text;
  }
  EXPECT_FALSE(say(anna, "events", "I have won")) << "only the server writes there";
}

TEST_F(PeopleTest, ChatKeepsTheNewestFiftyLines) {
  Client& ben = logIn("ben");
  for (int i = 0; i < 60; ++i) EXPECT_TRUE(say(ben, "global_en", "line " + std::to_string(i)));

  const Record lines = fetchHistory(ben, "global_en");
  constexpr std::size_t text = 5;  // index in a line
  ASSERT_EQ(lines.size(), 50u);
  EXPECT_EQ(lines[0][text], "line 10");
  EXPECT_EQ(lines[49][text], "line 59");
}

// Everybody may have blocked this player. Others would then find an empty chat after their login.
TEST_F(PeopleTest, SinglePlayerCantRemoveTheChatLinesOfOthers) {
  Client &anna = logIn("anna"), &ben = logIn("ben");
  say(anna, "global_en", "hello");
  for (int i = 0; i < 60; ++i) say(ben, "global_en", "spam");

  const Record lines = fetchHistory(anna, "global_en");
  constexpr std::size_t text = 5;  // index in a line
  EXPECT_EQ(lines[0][text], "hello");
}

// Each delivery makes all clients poll again, so the server collects lines for half a second.
TEST_F(PeopleTest, ChatLinesAreDeliveredInBatches) {
  Client& ben = logIn("ben");
  const auto chat = openChat(ben, "global_en");

  // The server itself publishes a line every 50 ms, for two seconds. Players couldn't send so many.
  int deliveries = 0;
  for (int i = 0; i < 40; ++i) {
    const std::size_t linesBefore = chat->lines.size();
    server->game().runTransaction([&] { server->game().publish("/chat/global_en", {{"msg", "[]"}}); });
    letTimePass(50ms);
    const bool hasReceivedLines = chat->lines.size() > linesBefore;
    if (hasReceivedLines) ++deliveries;
  }
  EXPECT_LE(deliveries, 1 + 4) << "the first line at once, and then a delivery every half a second";

  letTimePass(500ms);
  EXPECT_EQ(chat->lines.size(), 40u) << "all lines should have arrived";
}

// Otherwise clients would show lines twice. After a pause in the chat, the first line is delivered at once,
// but the second one would usually wait for half a second.
TEST_F(PeopleTest, ChatLinesArriveBeforeTheHistoryThatContainsThem) {
  Client &anna = logIn("anna"), &ben = logIn("ben");
  const auto bensChat = openChat(ben, "global_en");
  letTimePass(500ms);  // the pause

  for (int i = 0; i < 2; ++i) sendLine(anna, "global_en", {{"text", "line"}});
  EXPECT_EQ(fetchHistory(ben, "global_en").size(), 2u);
  EXPECT_EQ(bensChat->lines.size(), 2u) << "both lines should have arrived with the history";

  letTimePass(1s);
  EXPECT_EQ(bensChat->lines.size(), 2u) << "no line should arrive later";
}

// Players can send one line per second, and three at once after a pause.
TEST_F(PeopleTest, ChatIsRateLimited) {
  Client& anna = logIn("anna");
  const auto sendTenLines = [&] {  // returns how many the server has accepted
    int accepted = 0;
    for (int i = 0; i < 10; ++i) {
      if (sendLine(anna, "global_ru", {{"text", "spam"}})) ++accepted;
    }
    return accepted;
  };

  EXPECT_EQ(sendTenLines(), 3);
  letTimePass(2s);
  EXPECT_EQ(sendTenLines(), 2);
  letTimePass(10s);
  EXPECT_EQ(sendTenLines(), 3) << "a longer pause shouldn't allow more";
}

TEST_F(PeopleTest, ClanChatIsOnlyForMembers) {
  Client &anna = logIn("anna"), &ben = logIn("ben"), &carla = logIn("carla");
  for (const char* member : {"anna", "ben"}) addToClan(member, "Iron Oak");
  const auto bensChat = openChat(ben, "Iron Oak"), carlasChat = openChat(carla, "Iron Oak");

  EXPECT_TRUE(say(anna, "Iron Oak", "only for us"));
  EXPECT_THAT(bensChat->lines, SizeIs(1));
  EXPECT_THAT(carlasChat->lines, IsEmpty()) << "Carla isn't in the clan";
  EXPECT_FALSE(say(carla, "Iron Oak", "let me in"));
  EXPECT_TRUE(fetchHistory(carla, "Iron Oak").is_null()) << "she can't read earlier lines either";

  server::Game& game = server->game();
  game.runTransaction([&] { game.player("se@ben").user().erase("clan_tag"); });  // Ben leaves the clan
  EXPECT_TRUE(say(anna, "Iron Oak", "he is gone"));
  EXPECT_THAT(bensChat->lines, SizeIs(1)) << "he shouldn't get lines after he has left the clan";
}

TEST_F(PeopleTest, ClientsAreToldWhetherThereIsNewMail) {
  Client& ben = logIn("ben");
  fetchMail(ben);  // the welcome message
  EXPECT_EQ(hasNewMail(ben), false);
  sendMail("ben", {.kind = "BROADCAST", .attachment = {{"text", "hello"}}});
  EXPECT_EQ(hasNewMail(ben), true);
  fetchMail(ben);
  EXPECT_EQ(hasNewMail(ben), false);
}

TEST_F(PeopleTest, GiftsInMailAreGivenOnce) {
  Client& ben = logIn("ben");
  sendMail("ben", {.kind = "BROADCAST",
                   .attachment = {{"text", "a gift"}},
                   .resource = {{"type", "emeralds"}, {"amount", 50}}});
  const std::vector<ReceivedMail> mails = fetchMail(ben);
  ASSERT_THAT(mails, SizeIs(2)) << "including the welcome message";
  EXPECT_EQ(mails[0].kind, "BROADCAST");
  const std::string id = mails[0].id;

  const int emeralds = savedEmeralds("ben");
  EXPECT_TRUE(isRejected(ben.request("mail: action", {{"id", id}, {"accept", false}})))
      << "gifts can't be declined";
  EXPECT_EQ(acceptMail(ben, id)["hardcurrency"], emeralds + 50);

  const Record secondAnswer = acceptMail(ben, id);
  EXPECT_EQ(errorOf(secondAnswer), "missing") << "accepting the gift has removed the mail";
  EXPECT_EQ(secondAnswer["hardcurrency"], emeralds + 50) << "he shouldn't get the gift again";
  EXPECT_EQ(errorOf(ben.request("mail: delete", {{"id", id}})), "missing");
  EXPECT_THAT(fetchMail(ben), SizeIs(1)) << "only the welcome message should be left";
}

// A mailbox has room for 200 messages. Then the oldest ones without a gift are deleted.
TEST_F(PeopleTest, FullMailboxKeepsItsGifts) {
  Client& ben = logIn("ben");
  sendMail("ben", {.kind = "BROADCAST", .resource = {{"type", "emeralds"}, {"amount", 50}}});
  for (int i = 0; i < 250; ++i) sendMail("ben", {.kind = "CLANWAR_DEAD"});

  int gifts = 0;
  for (const ReceivedMail& mail : fetchMail(ben)) {
    if (mail.kind == "BROADCAST") ++gifts;
  }
  EXPECT_EQ(gifts, 2) << "this gift and that of the welcome message";
}

TEST_F(PeopleTest, MailOfAnUnknownTypeCantBeAccepted) {
  Client& ben = logIn("ben");
  const char* unknownType = "BROADCASTS";  // instead of "BROADCAST"
  sendMail("ben", {.kind = unknownType, .resource = {{"type", "emeralds"}, {"amount", 50}}});
  const std::string id = fetchMail(ben)[0].id;
  const int emeralds = savedEmeralds("ben");

  EXPECT_TRUE(isRejected(acceptMail(ben, id)));
  EXPECT_EQ(savedEmeralds("ben"), emeralds);
  EXPECT_EQ(fetchMail(ben)[0].id, id) << "it is still in the mailbox";
}

// Anna, a superuser, sends coins to all players with English games.
struct BroadcastTest : PeopleTest {
  Client &anna = logInWithLanguage("en", "anna"), &ben = logInWithLanguage("en", "ben");
  Client& oleg = logInWithLanguage("ru", "oleg");

  BroadcastTest() {
    makeSuperuser("anna");
    letTimePass(1s);  // since only players who have registered before the broadcast get it
  }
  Client& logInWithLanguage(const char* language, const std::string& name) {
    Client& client = logIn(name);
    editPlayer(name, [&](Record& player) { player["language"] = language; });
    return client;
  }
  struct Broadcast {
    int coins = 70;
    int daysUntilExpiry = 3;
  };
  Record sendBroadcast(Client& client, const Broadcast& broadcast) {
    return client.request("admin: broadcast_email", {{"locale", "en"},
                                                     {"text", "Cheers!"},
                                                     {"reward_type", "coins"},
                                                     {"reward_amount", broadcast.coins},
                                                     {"expiration_days", broadcast.daysUntilExpiry},
                                                     {"pincode", "12"}});
  }
  Record sendBroadcast(Client& client) { return sendBroadcast(client, {}); }
  // Returns the id of the broadcast in the player's mailbox; "" if it isn't there.
  std::string fetchBroadcastId(Client& client) {
    for (const ReceivedMail& mail : fetchMail(client)) {
      const bool isBroadcast = mail.attachment.find("Cheers!") != std::string::npos;
      if (isBroadcast) return mail.id;
    }
    return "";
  }
};

TEST_F(BroadcastTest, BroadcastsReachOnlyTheirAudience) {
  EXPECT_TRUE(isRejected(sendBroadcast(oleg))) << "he isn't a superuser";
  EXPECT_FALSE(sendBroadcast(anna).contains("error_msg"));
  letTimePass(1s);
  Client& dora = logInWithLanguage("en", "dora");

  const std::string id = fetchBroadcastId(ben);
  EXPECT_FALSE(id.empty());
  EXPECT_EQ(fetchBroadcastId(anna), id);
  EXPECT_EQ(fetchBroadcastId(oleg), "") << "his game is in Russian";
  EXPECT_EQ(fetchBroadcastId(dora), "") << "she registered after the broadcast";
}

TEST_F(BroadcastTest, EachPlayerCanAcceptABroadcastOnce) {
  sendBroadcast(anna, {.coins = 70});
  const std::string id = fetchBroadcastId(ben);

  const int coins = savedCoins("ben");
  EXPECT_EQ(acceptMail(ben, id)["softcurrency"], coins + 70);
  EXPECT_EQ(errorOf(acceptMail(ben, id)), "missing") << "he has already accepted it";
  EXPECT_EQ(fetchBroadcastId(ben), "");
  EXPECT_EQ(fetchBroadcastId(anna), id) << "another player has accepted it, not she";

  sendBroadcast(anna);
  acceptMail(ben, fetchBroadcastId(ben));
  EXPECT_EQ(fetchBroadcastId(ben), "") << "accepting the second one shouldn't bring back the first";
}

TEST_F(BroadcastTest, ExpiredBroadcastCanOnlyBeAcceptedByPlayersWhoHaveSeenIt) {
  sendBroadcast(anna, {.daysUntilExpiry = 3});
  const std::string id = fetchBroadcastId(anna);  // Anna has now seen it, but Ben hasn't

  skipTime(3 * 24h);
  const Record annasAnswer = acceptMail(logInWithLanguage("en", "anna"), id);
  EXPECT_EQ(errorOf(annasAnswer), "");
  EXPECT_TRUE(annasAnswer.contains("softcurrency")) << "she should get the coins";
  EXPECT_EQ(errorOf(acceptMail(logInWithLanguage("en", "ben"), id)), "missing");
}

// A row is "id\nname\bpoints\r".
TEST_F(PeopleTest, RankingsListPlayersAndClans) {
  Client& anna = logIn("anna");
  constexpr int season = 1;
  EXPECT_THAT(fetchRanking(anna, "RATING", season), testing::StartsWith("se@~Agnes\nAgnes\b2300\r"))
      << "this bot has the highest rating at the start";

  EXPECT_THAT(fetchRanking(anna, "CLANPOINTS", season),
              testing::StartsWith("WOLVES\nWOLVES\b5400\rEmber Guild\nEmber Guild\b2950\r"))
      << "these clans of bots have the most points at the start";
  EXPECT_THAT(fetchRanking(anna, "CLANPOINTS", season), Not(HasSubstr("OAKEN")));
  addToClan("anna", "OAKEN");  // founds this clan
  int total = 0;
  for (const int points : {40, 10}) {
    gainClanPoints("OAKEN", points);
    total += points;
    const std::string row = "OAKEN\nOAKEN\b" + std::to_string(total) + "\r";
    EXPECT_THAT(fetchRanking(anna, "CLANPOINTS", season), HasSubstr(row));
  }
}

TEST_F(PeopleTest, UnknownRankingsAndSeasonsAreRejected) {
  Client& anna = logIn("anna");
  for (const int season : {0, 2, -1}) {
    EXPECT_EQ(fetchRanking(anna, "RATING", season), "rejected") << "only season 1 has begun, not " << season;
  }
  EXPECT_EQ(fetchRanking(anna, "LUCK", 1), "rejected") << "there is no such ranking";
}

// The server starts in November. Players' seasons last a month, those of clans three months.
struct SeasonsTest : PeopleTest {
  static constexpr int november = 1, december = 2, february = 4;    // seasons of players
  static constexpr int novemberToJanuary = 1, februaryToApril = 2;  // seasons of clans
  // The rankings of November, best first
  const std::string novembersRatings = bensRow(300) + annasRow(120);
  std::string novembersCoins;  // only Anna has earned some

  static std::string annasRow(int points) { return "se@anna\nAnna\b" + std::to_string(points) + "\r"; }
  // Ben has chosen no name.
  static std::string bensRow(int points) { return "se@ben\b" + std::to_string(points) + "\r"; }

  // In November, Anna has a rating of 120, earns some coins and leads a clan with 50 points. Ben has a rating
  // of 300 and no name.
  SeasonsTest() {
    Client &anna = logIn("anna"), &ben = logIn("ben");
    setRating("anna", 120);
    setRating("ben", 300);
    const Record reward = reportPracticeVictory(anna);
    chooseName(anna, "Anna\b");
    addToClan("anna", "OAKEN");
    gainClanPoints("OAKEN", 50);
    novembersCoins = annasRow(reward["softcurrency_gain"]);

    // Empties these tables, since the bots would be first.
    for (const char* table : {"RATING", "DUELMMR"}) server->database().forgetScores(table);
    for (Client* client : {&ben, &anna}) updateRatings(*client);
  }
  // The current season at Anna's last login
  Record currentSeason(const char* table) {
    constexpr std::size_t current = 3;  // index in the season's record
    return savedSession("anna")["seasons"][table][current];
  }
  static constexpr std::pair<const char*, Milliseconds> clockErrors[] = {
      {"three years ahead", 3 * 365 * 24h},
      {"47 years behind", -47 * 365 * 24h},
      {"25 days behind, in November", -25 * 24h}};
  // Somebody sets the system clock to a wrong time, and corrects it after Vera has earned some coins.
  void letClockBeWrong(Milliseconds error) {
    moveSystemClock(error);
    reportPracticeVictory(logIn("vera"));  // adds her to the ranking by coins
    moveSystemClock(-error);
  }
  Client& continueInDecember(int annasRating) {
    skipTime(20 * 24h);  // the server started on 14 November
    Client& anna = logIn("anna");
    setRating("anna", annasRating);
    updateRatings(anna);
    return anna;
  }
};

TEST_F(SeasonsTest, RankingsAreKeptForEachSeason) {
  Client& annaInNovember = logIn("anna");
  EXPECT_EQ(fetchRanking(annaInNovember, "RATING", november), novembersRatings);
  EXPECT_EQ(fetchRanking(annaInNovember, "COINSINCOME", november), novembersCoins);

  Client& anna = continueInDecember(/*annasRating=*/500);
  EXPECT_EQ(currentSeason("RATING"), december);
  EXPECT_EQ(currentSeason("CLANPOINTS"), novemberToJanuary);
  EXPECT_EQ(fetchRanking(anna, "RATING", november), novembersRatings) << "past seasons don't change";
  EXPECT_EQ(fetchRanking(anna, "COINSINCOME", november), novembersCoins);
  EXPECT_EQ(fetchRanking(anna, "RATING", december), annasRow(500) + bensRow(300))
      << "Ben still has his rating of November";
  EXPECT_EQ(fetchRanking(anna, "COINSINCOME", december), "") << "nobody has earned coins in December";
}

TEST_F(SeasonsTest, WrongSystemClockDoesNotChangeSeasonsAndTheirRankings) {
  continueInDecember(/*annasRating=*/500);
  for (const auto& [wrongTime, error] : clockErrors) {
    SCOPED_TRACE(std::string("after the clock was ") + wrongTime);
    letClockBeWrong(error);

    Client& anna = logIn("anna");
    EXPECT_EQ(currentSeason("RATING"), december);
    EXPECT_EQ(fetchRanking(anna, "RATING", november), novembersRatings);
    EXPECT_EQ(fetchRanking(anna, "COINSINCOME", november), novembersCoins);
  }
}

TEST_F(SeasonsTest, LaterSeasonsBeginOnTimeAfterTheSystemClockWasWrong) {
  continueInDecember(/*annasRating=*/500);
  for (const auto& [wrongTime, error] : clockErrors) letClockBeWrong(error);

  skipTime(70 * 24h);  // from December into February
  Client& anna = logIn("anna");
  EXPECT_EQ(currentSeason("RATING"), february);
  EXPECT_THAT(fetchRanking(anna, "RATING", december), HasSubstr(annasRow(500)));
  EXPECT_EQ(fetchRanking(anna, "CLANPOINTS", februaryToApril), "")
      << "clans begin the new season without points";
}

TEST_F(PeopleTest, BlockedPlayersAreSaved) {
  logIn("vera");
  Client& anna = logIn("anna");
  const auto block = [&](const char* id) { return anna.request("misc: chat_ban_user", {{"qvuid", id}}); };
  const auto unblock = [&](const char* id) { return anna.request("misc: chat_unban_user", {{"qvuid", id}}); };

  for (const char* id : {"se@anna", "se@nobody", ""}) {
    EXPECT_TRUE(isRejected(block(id))) << "only other players can be blocked, not \"" << id << '"';
  }
  EXPECT_FALSE(isRejected(block("se@vera")));
  EXPECT_EQ(savedUser("anna")["chat_banlist"], "se@vera");

  EXPECT_FALSE(isRejected(unblock("se@vera")));
  EXPECT_EQ(savedUser("anna")["chat_banlist"], "");
}

TEST_F(PeopleTest, NamesOfPlayersAreFoundByTheirIds) {
  Client &vera = logIn("vera"), &anna = logIn("anna");
  chooseName(vera, "Vera");

  const Record ids = {"se@nobody", "se@vera"};
  const Record answer = anna.request("users.fetch_personal_data", {{"qvuids", ids}, {"only_names", true}});
  EXPECT_EQ(answer["names"], Record({"", "Vera"})) << "unknown players have an empty name";
}

// Clients omit the prefix "se@" of these ids, since friends have the same one as the player.
TEST_F(PeopleTest, FriendsWhoPlayTheGameAreFound) {
  logIn("vera");
  logIn("otto");
  Client& anna = logIn("anna");

  const Record invalidId = 7;
  const Record friends = {"nobody", "vera", invalidId, "otto"};
  const Record answer = anna.request("users: detect_appfriends", {{"uids", friends}});
  EXPECT_EQ(answer["result"], Record({1, 3})) << "the indexes of Vera and Otto in the list";
}

TEST_F(PeopleTest, PlayersCanNameOneReferrerWhoRegisteredEarlier) {
  Client& vera = logIn("vera");
  letTimePass(1s);
  Client& anna = logIn("anna");
  const auto nameReferrer = [&](Client& client, const char* referrer) {
    return client.request("misc: commit_referrer", {{"uid", referrer}});
  };

  EXPECT_TRUE(hasFailed(nameReferrer(vera, "anna"))) << "Anna has registered later";
  EXPECT_TRUE(hasFailed(nameReferrer(anna, "anna"))) << "players can't name themselves";
  EXPECT_FALSE(hasFailed(nameReferrer(anna, "vera")));
  EXPECT_TRUE(hasFailed(nameReferrer(anna, "vera"))) << "she has already named a referrer";
  EXPECT_EQ(savedUser("vera")["referrals"], "se@anna");
}

// There is a prize for players who have named a referrer, and were named by two others.
TEST_F(PeopleTest, ReferralPrizeIsGivenOnceForTwoReferrals) {
  logIn("vera");
  letTimePass(1s);  // since referrers must have registered earlier
  Client& anna = logIn("anna");
  anna.request("misc: commit_referrer", {{"uid", "vera"}});
  const auto takePrize = [&] { return anna.request("misc: take_referral_program_prize"); };
  EXPECT_TRUE(isRejected(takePrize())) << "she has invited nobody";

  editUser("anna", {{"referrals", "se@x;se@y"}});
  const std::string card = takePrize()["card_id"];
  EXPECT_EQ(savedCopies("anna", card), 1);
  EXPECT_TRUE(isRejected(takePrize())) << "she already has the prize";
}

TEST_F(PeopleTest, SuperusersCanGiveAndTakeResources) {
  Client &anna = logIn("anna"), &ben = logIn("ben");
  EXPECT_TRUE(isRejected(addResource(anna, "ben", "coins", 100))) << "she isn't a superuser yet";

  makeSuperuser("anna");
  const int coins = savedCoins("ben");
  EXPECT_FALSE(addResource(anna, "ben", "coins", 100).contains("error_msg"));
  deliverMessages();
  EXPECT_EQ(ben.takeMessage("resource.add")["amount"], coins + 100) << "the message has the new total";

  addResource(anna, "se@ben", "coins", -2000000000);  // superusers can also use the whole id
  EXPECT_EQ(savedCoins("ben"), 0) << "more coins were taken than he had";

  EXPECT_TRUE(addResource(anna, "nobody", "coins", 1).contains("error_msg")) << "there is no such player";
  EXPECT_TRUE(addResource(anna, "ben", "luck", 1).contains("error_msg")) << "there is no such resource";
}

// Muted players don't notice it: the server accepts their lines, but nobody gets them.
TEST_F(PeopleTest, NobodyGetsTheChatLinesOfMutedPlayers) {
  Client &anna = logIn("anna"), &ben = logIn("ben");
  makeSuperuser("anna");
  const auto annasChat = openChat(anna, "global_en");

  restrictPlayer(anna, "ben", {.type = "mute", .minutes = 1});
  EXPECT_TRUE(say(ben, "global_en", "can you hear me?"));
  EXPECT_THAT(annasChat->lines, IsEmpty());

  letTimePass(60s);
  EXPECT_TRUE(say(ben, "global_en", "and now?"));
  EXPECT_THAT(annasChat->lines, SizeIs(1)) << "he isn't muted any more";
}

TEST_F(PeopleTest, BannedPlayersCanLogInButNotPlay) {
  Client &anna = logIn("anna"), &ben = logIn("ben");
  makeSuperuser("anna");

  restrictPlayer(anna, "ben", {.type = "ban", .minutes = 10, .reason = "noise"});
  deliverMessages();
  EXPECT_TRUE(ben.hasMessage("session.admin_closed")) << "his game should be closed";
  EXPECT_TRUE(isRejected(reportPracticeVictory(ben)));

  Client& benAfterLogin = logIn("ben");
  const Record ban = savedSession("ben")["ban"];
  EXPECT_EQ(ban["reason"], "noise");
  EXPECT_GT(ban["endtime"], 0) << "lobbies show a ban without an end as permanent";
  EXPECT_FALSE(isRejected(fetchDataAfterStart(benAfterLogin)));
  EXPECT_TRUE(isRejected(reportPracticeVictory(benAfterLogin))) << "he is still banned";

  anna.request("admin: restrict_user", {{"type", "unban"}, {"uid", "ben"}});
  EXPECT_FALSE(isRejected(reportPracticeVictory(benAfterLogin)));
}

TEST_F(PeopleTest, ResetPlayersStayBannedUntilTheirBanEnds) {
  Client& anna = logIn("anna");
  logIn("ben");
  makeSuperuser("anna");
  restrictPlayer(anna, "ben", {.type = "ban", .minutes = 1});

  anna.request("admin: reset_user", {{"uid", "ben"}});
  Client& benAfterReset = logIn("ben");
  EXPECT_TRUE(isRejected(reportPracticeVictory(benAfterReset)));
  letTimePass(60s);
  EXPECT_FALSE(isRejected(reportPracticeVictory(benAfterReset)));
}

TEST_F(PeopleTest, SuperusersCanRemovePlayersFromRankings) {
  Client &anna = logIn("anna"), &ben = logIn("ben");
  makeSuperuser("anna");
  setRating("ben", 5000);

  anna.request("admin: reset_tops", {{"uid", "ben"}});
  EXPECT_FALSE(isRejected(sendAnyRequest(ben)));  // usually updates the player's rating in the rankings
  for (const auto& score : server->database().bestScores("RATING", 100)) {
    EXPECT_NE(score.id, "se@ben") << "he should stay out of the ranking";
  }
}

// Both take effect at the next login. New players have no runes.
TEST_F(PeopleTest, SuperusersCanCopyAndResetPlayers) {
  Client& anna = logIn("anna");
  logIn("ben");
  makeSuperuser("anna");
  editUser("ben", {{"runes", 77}});

  anna.request("admin: copy_user", {{"uid", "ben"}});
  EXPECT_EQ(member(savedUser("anna"), "runes"), Record()) << "she hasn't logged in again yet";
  Client& annaWithCopy = logIn("anna");
  EXPECT_EQ(savedUser("anna")["runes"], 77) << "she should have Ben's runes";

  annaWithCopy.request("admin: reset_user", {{"uid", "anna"}});
  logIn("anna");
  EXPECT_EQ(member(savedUser("anna"), "runes"), Record()) << "she should be like a new player";
}
