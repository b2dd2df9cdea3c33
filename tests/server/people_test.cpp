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
    game.change([&] {
      const std::string id = "se@" + name;
      server::Clan* clan = game.clan(tag);
      if (!clan) clan = &game.addClan(server::Clan::newRecord(tag, id, clock->unixTime()));
      clan->add(id);
      game.player(id).user()["clan_tag"] = tag;
    });
  }

  // Chat
  struct Listener {
    std::vector<Record> lines;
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
  bool say(Client& client, const std::string& channel, const std::string& text) {
    pass(1s);
    const bool taken = !isRejected(publish(client, channel + "/say", {{"text", text}}));
    pass(500ms);
    return taken;
  }
  Record history(Client& client, const std::string& channel) {
    const Record answer = publish(client, channel + "/fetch");
    return answer.is_string() ? runtime::parse(answer.get<std::string>()) : Record();
  }

  // The player's mail, each message as a list of lines
  std::vector<std::vector<std::string>> mail(Client& client) {
    const Record box = client.request("mail: fetch");
    std::vector<std::vector<std::string>> letters;
    for (const Record& text :
         runtime::parse(runtime::inflate(runtime::fromBase64(box["mailbox"].get<std::string>())))) {
      letters.push_back(runtime::split(text.get<std::string>(), "\n"));
    }
    return letters;
  }
  void write(const std::string& name, const server::Mail& letter) {
    server::Game& game = server->game();
    game.change([&] { server::writeMail(game, "se@" + name, letter); });
  }
};

TEST(CleanTextTest, CleanedTextIsOneVisibleLineOrEmpty) {
  const std::pair<std::string, std::string> texts[] = {
      {"  Привет, мир!\n", "Привет, мир!"},
      {"a\nb\bc\rd", "a bcd"},
      {"\u202Eabc\u200F\u2066", "abc"},
      {"Zoe\u0301", "Zoe\u0301"},
      {"e\u0301\u0302\u0303\u0304\u0305x\u0301", "e\u0301\u0302x\u0301"},
      {"مرحبا", "مرحبا"},
      {std::string(500, 'x'), std::string(100, 'x')},
      {"\u200B\u2060", ""},
  };
  for (const auto& [text, clean] : texts) EXPECT_EQ(server::cleaned(text, 100), clean);
}

TEST_F(PeopleTest, ChatShowsTheSavedNameAndRankOfSenders) {
  Client &anna = logIn("anna"), &ben = logIn("ben");
  anna.request("personal_data.update", {{"name", "An\nna"}});
  editPlayer("anna", [](Record& player) { player["user"]["inv_items"]["items"]["mrank"] = {{"N", 3}}; });
  const auto heard = listen(ben, "global_en"), own = listen(anna, "global_en");
  pass(1s);
  const Record forged = {
      {"text", "he\u202Ello\n"}, {"reply", "Ben\b"}, {"name", "Admin"}, {"qvuid", "se@ben"}};
  const Record line = {0, "se@anna", "An na", 3, clock->unixTime(), "hello", "Ben"};
  EXPECT_FALSE(isRejected(publish(anna, "global_en/say", forged)));
  pass(500ms);
  EXPECT_THAT(heard->lines, ElementsAre(line));
  EXPECT_THAT(own->lines, ElementsAre(line));
  EXPECT_EQ(history(ben, "global_en"), Record::array({line}));

  // Clients repeat a line if they get no answer.
  const Record numbered = {{"text", "only once"}, {"number", "a-1"}};
  for (int i = 0; i < 2; ++i) EXPECT_FALSE(isRejected(publish(anna, "global_en/say", numbered)));
  EXPECT_EQ(history(ben, "global_en").size(), 2u);
  pass(1s);

  for (const char* text : {"", "x", " x ", "\n\n\n"}) EXPECT_FALSE(say(anna, "global_en", text)) << text;
  EXPECT_FALSE(say(anna, "events", "I have won")) << "only the server writes there";
  for (int i = 0; i < 60; ++i) EXPECT_TRUE(say(ben, "global_en", "line " + std::to_string(i)));
  const Record newest = history(anna, "global_en");
  ASSERT_EQ(newest.size(), 50u);
  EXPECT_EQ(newest[0][5], "line 10");
  EXPECT_EQ(newest[49][5], "line 59");
}

// Each delivery makes all clients poll again, so there must be few.
TEST_F(PeopleTest, ChatLinesAreDeliveredInBatches) {
  Client &anna = logIn("anna"), &ben = logIn("ben");
  const auto heard = listen(ben, "global_en");
  std::size_t wakings = 0, last = 0;
  for (int i = 0; i < 40; ++i) {
    server->game().change([&] { server->game().publish("/chat/global_en", {{"msg", "[]"}}); });
    pass(50ms);
    wakings += last != heard->lines.size();
    last = heard->lines.size();
  }
  pass(500ms);
  EXPECT_EQ(heard->lines.size(), 40u);
  EXPECT_LE(wakings, 5u) << "deliveries in two seconds";

  for (int i = 0; i < 2; ++i) publish(anna, "global_en/say", {{"text", "line"}});
  EXPECT_EQ(history(ben, "global_en").size(), 2u);
  EXPECT_EQ(heard->lines.size(), 42u) << "lines arrive before the history that contains them";
  pass(1s);
  EXPECT_EQ(heard->lines.size(), 42u);
}

TEST_F(PeopleTest, ChatIsRateLimited) {
  Client& anna = logIn("anna");
  const auto taken = [&](int lines) {
    int count = 0;
    for (int i = 0; i < lines; ++i) count += !isRejected(publish(anna, "global_ru/say", {{"text", "spam"}}));
    return count;
  };
  EXPECT_EQ(taken(10), 3) << "at most three lines at once";
  pass(2s);
  EXPECT_EQ(taken(10), 2);
}

TEST_F(PeopleTest, ClanChatIsOnlyForMembers) {
  Client &anna = logIn("anna"), &ben = logIn("ben"), &carla = logIn("carla");
  joinClan("anna", "Iron Oak");
  joinClan("ben", "Iron Oak");
  const auto heard = listen(ben, "Iron Oak"), overheard = listen(carla, "Iron Oak");
  EXPECT_TRUE(say(anna, "Iron Oak", "only for us"));
  EXPECT_FALSE(say(carla, "Iron Oak", "let me in"));
  EXPECT_TRUE(history(carla, "Iron Oak").is_null());
  EXPECT_THAT(heard->lines, SizeIs(1));
  EXPECT_THAT(overheard->lines, IsEmpty());

  server::Game& game = server->game();
  game.change([&] { game.player("se@ben").user().erase("clan_tag"); });
  EXPECT_TRUE(say(anna, "Iron Oak", "he is gone"));
  EXPECT_THAT(heard->lines, SizeIs(1));
}

TEST_F(PeopleTest, GiftsInMailAreGivenOnce) {
  Client& ben = logIn("ben");
  mail(ben);
  EXPECT_EQ(ben.request("time.sync")["__m"], false);
  write("ben", {.kind = "BROADCAST",
                .attachment = {{"text", "a gift"}},
                .resource = {{"type", "emeralds"}, {"amount", 50}}});
  EXPECT_EQ(ben.request("time.sync")["__m"], true);
  const auto letters = mail(ben);
  EXPECT_EQ(ben.request("time.sync")["__m"], false);
  ASSERT_THAT(letters, SizeIs(2)) << "including the welcome message";
  EXPECT_EQ(letters[0][3], "BROADCAST");
  const std::string id = letters[0][0];

  const int emeralds = savedEmeralds("ben");
  const auto act = [&](bool accept) { return ben.request("mail: action", {{"id", id}, {"accept", accept}}); };
  EXPECT_TRUE(isRejected(act(false))) << "can't be declined";
  EXPECT_EQ(act(true)["hardcurrency"], emeralds + 50);
  const Record again = act(true);
  EXPECT_EQ(again["error"], "missing");
  EXPECT_EQ(again["hardcurrency"], emeralds + 50);
  EXPECT_EQ(ben.request("mail: delete", {{"id", id}})["error"], "missing");
  EXPECT_THAT(mail(ben), SizeIs(1));

  write("ben", {.kind = "BROADCAST", .resource = {{"type", "emeralds"}, {"amount", 50}}});
  for (int i = 0; i < 250; ++i) write("ben", {.kind = "CLANWAR_DEAD"});
  EXPECT_EQ(mail(ben).back()[3], "BROADCAST") << "a full mailbox keeps its gifts";
}

TEST_F(PeopleTest, MailOfAnUnknownTypeCantBeAccepted) {
  Client& ben = logIn("ben");
  write("ben", {.kind = "BROADCASTS", .resource = {{"type", "emeralds"}, {"amount", 50}}});
  const std::string id = mail(ben)[0][0];
  const int emeralds = savedEmeralds("ben");
  EXPECT_TRUE(isRejected(ben.request("mail: action", {{"id", id}, {"accept", true}})));
  EXPECT_EQ(savedEmeralds("ben"), emeralds);
  EXPECT_EQ(mail(ben)[0][0], id) << "it is still in the mailbox";
}

TEST_F(PeopleTest, BroadcastsReachOnlyTheirAudience) {
  Client& anna = logIn("anna");
  logIn("ben");
  editPlayer("anna", [](Record& player) { player["session"]["superuser"] = "1"; });
  editPlayer("ben", [](Record& player) { player["language"] = "en"; });
  editPlayer("anna", [](Record& player) { player["language"] = "en"; });
  pass(1s);
  const Record letter = {{"locale", "en"},      {"text", "Cheers!"},    {"reward_type", "coins"},
                         {"reward_amount", 70}, {"expiration_days", 3}, {"pincode", "12"}};
  Client& stranger = logIn("oleg");
  EXPECT_TRUE(isRejected(stranger.request("admin: broadcast_email", letter)))
      << "the player isn't a superuser";
  EXPECT_FALSE(anna.request("admin: broadcast_email", letter).contains("error_msg"));
  pass(1s);
  logIn("dora");
  editPlayer("dora", [](Record& player) { player["language"] = "en"; });

  const auto received = [&](const std::string& name) {
    editPlayer(name, [](Record& player) { player["language"] = "en"; });
    Client& client = *std::ranges::find_if(clients, [&](const auto& it) {
                        return it->link.config.VIEWER_ID == name;
                      })->get();
    std::string id;
    for (const auto& lines : mail(client)) {
      if (lines[7].find("Cheers!") != std::string::npos) id = lines[0];
    }
    return id;
  };
  const std::string id = received("ben");
  EXPECT_FALSE(id.empty());
  EXPECT_EQ(received("anna"), id);
  EXPECT_EQ(received("dora"), "") << "she registered after the broadcast";
  Client& ben = *clients[1];
  const int coins = savedCoins("ben");
  const Record accept = {{"id", id}, {"accept", true}};
  EXPECT_EQ(ben.request("mail: action", accept)["softcurrency"], coins + 70);
  EXPECT_EQ(ben.request("mail: action", accept)["error"], "missing");
  EXPECT_EQ(received("ben"), "");
  EXPECT_EQ(received("anna"), id) << "another player has accepted it, not she";
  skipTime(3 * 24h);
  EXPECT_TRUE(logIn("anna").request("mail: action", accept).contains("softcurrency"))
      << "seen before it expired";
  editPlayer("oleg", [](Record& player) { player["language"] = "en"; });
  EXPECT_EQ(logIn("oleg").request("mail: action", accept)["error"], "missing")
      << "not seen before it expired";
}

TEST_F(PeopleTest, RankingsAreKeptForEachSeason) {
  Client &anna = logIn("anna"), &ben = logIn("ben");
  editPlayer("anna", [](Record& player) { player["user"]["rating"] = 120; });
  editPlayer("ben", [](Record& player) { player["user"]["rating"] = 300; });
  ben.request("time.sync");
  const Record paid = anna.request("misc: practice_reward");
  anna.request("personal_data.update", {{"name", "Anna\b"}});
  const auto table = [&](Client& client, const char* type, int season) {
    const Record answer = client.request("ranktable.fetch", {{"table_type", type}, {"season_id", season}});
    return isRejected(answer) ? "refused"
                              : runtime::inflate(runtime::fromBase64(answer["table"].get<std::string>()));
  };
  server::Game& game = server->game();
  EXPECT_THAT(table(anna, "RATING", 1), testing::StartsWith("se@~Agnes\nAgnes\b2300\r"));
  // Empties these tables, since the bots would be first.
  for (const char* list : {"RATING", "DUELMMR"}) server->database.forgetScores(list);
  ben.request("time.sync");
  anna.request("time.sync");
  const std::string ratings = "se@ben\b300\rse@anna\nAnna\b120\r",
                    coins = "se@anna\nAnna\b" + paid["softcurrency_gain"].dump() + "\r";
  EXPECT_EQ(table(anna, "RATING", 1), ratings);
  EXPECT_EQ(table(anna, "COINSINCOME", 1), coins);
  EXPECT_THAT(table(anna, "CLANPOINTS", 1), testing::Not(testing::HasSubstr("OAK")));
  joinClan("anna", "OAKEN");
  game.change([&] { game.clan("OAKEN")->mutableRecord()["snapshot"]["points"] = 40; });
  EXPECT_THAT(table(anna, "CLANPOINTS", 1), testing::HasSubstr("OAKEN\nOAKEN\b40\r"));
  game.change([&] { game.clan("OAKEN")->mutableRecord()["snapshot"]["points"] = 50; });
  EXPECT_THAT(table(anna, "CLANPOINTS", 1), testing::HasSubstr("OAKEN\nOAKEN\b50\r"));
  for (const int season : {0, 2, -1}) EXPECT_EQ(table(anna, "RATING", season), "refused") << season;
  EXPECT_EQ(table(anna, "LUCK", 1), "refused");

  skipTime(20 * 24h);  // into December
  Client& again = logIn("anna");
  EXPECT_EQ(savedPlayer("anna")["session"]["seasons"]["RATING"][3], 2);
  EXPECT_EQ(savedPlayer("anna")["session"]["seasons"]["CLANPOINTS"][3], 1)
      << "these seasons last three months";
  editPlayer("anna", [](Record& player) { player["user"]["rating"] = 500; });
  again.request("time.sync");
  EXPECT_EQ(table(again, "RATING", 1), ratings) << "past seasons don't change";
  EXPECT_EQ(table(again, "COINSINCOME", 1), coins);
  EXPECT_EQ(table(again, "RATING", 2), "se@anna\nAnna\b500\rse@ben\b300\r");
  EXPECT_EQ(table(again, "COINSINCOME", 2), "");

  // A system clock that is wrong for an evening doesn't change the seasons and their tables.
  for (const double wrong : {3 * 365 * 864e5, -1.5e12, -25 * 864e5}) {
    moveSystemClock(Milliseconds(wrong));
    Client& vera = logIn("vera");
    vera.request("misc: practice_reward");
    moveSystemClock(-Milliseconds(wrong));
    logIn("anna");
    EXPECT_EQ(savedPlayer("anna")["session"]["seasons"]["RATING"][3], 2) << wrong;
    EXPECT_EQ(table(logIn("anna"), "RATING", 1), ratings) << wrong;
    EXPECT_EQ(table(logIn("anna"), "COINSINCOME", 1), coins) << wrong;
  }
  skipTime(70 * 24h);
  EXPECT_EQ(table(logIn("anna"), "CLANPOINTS", 2), "");
  EXPECT_THAT(table(logIn("anna"), "RATING", 2), testing::HasSubstr("se@anna\nAnna\b500"));
  EXPECT_EQ(savedPlayer("anna")["session"]["seasons"]["RATING"][3], 4);
}

TEST_F(PeopleTest, BlockedPlayersAndReferrersAreSaved) {
  Client& vera = logIn("vera");
  pass(1s);
  Client& anna = logIn("anna");
  vera.request("personal_data.update", {{"name", "Vera"}});
  for (const char* whom : {"se@anna", "se@nobody", ""}) {
    EXPECT_TRUE(isRejected(anna.request("misc: chat_ban_user", {{"qvuid", whom}}))) << whom;
  }
  EXPECT_FALSE(isRejected(anna.request("misc: chat_ban_user", {{"qvuid", "se@vera"}})));
  EXPECT_EQ(savedUser("anna")["chat_banlist"], "se@vera");
  EXPECT_EQ(anna.request("users.fetch_personal_data",
                         {{"qvuids", {"se@nobody", "se@vera"}}, {"only_names", true}})["names"],
            Record({"", "Vera"}));
  EXPECT_EQ(anna.request("users: detect_appfriends", {{"uids", {"nobody", "vera", 7, "anna"}}})["result"],
            Record({1, 3}));
  EXPECT_FALSE(isRejected(anna.request("misc: chat_unban_user", {{"qvuid", "se@vera"}})));
  EXPECT_EQ(savedUser("anna")["chat_banlist"], "");

  const auto name = [&](Client& client, const char* whom) {
    const Record answer = client.request("misc: commit_referrer", {{"uid", whom}});
    return !hasFailed(answer);
  };
  EXPECT_FALSE(name(vera, "anna")) << "the referrer must have registered earlier";
  EXPECT_FALSE(name(anna, "anna"));
  EXPECT_TRUE(name(anna, "vera"));
  EXPECT_FALSE(name(anna, "vera"));
  EXPECT_EQ(savedUser("vera")["referrals"], "se@anna");

  const auto takePrize = [&] { return anna.request("misc: take_referral_program_prize"); };
  EXPECT_TRUE(isRejected(takePrize())) << "she has invited nobody";
  editPlayer("anna", [](Record& player) { player["user"]["referrals"] = "se@x;se@y"; });
  const std::string card = takePrize()["card_id"];
  EXPECT_EQ(savedUser("anna")["inv_items"]["items"][card]["N"], 1);
  EXPECT_TRUE(isRejected(takePrize()));
}

TEST_F(PeopleTest, AdministratorsCanRewardMuteBanAndResetPlayers) {
  Client &anna = logIn("anna"), &ben = logIn("ben");
  const auto admin = [&](const char* name, const Record& data) {
    return anna.request(std::string("admin: ") + name, data);
  };
  const Record coins = {{"uid", "ben"}, {"resource", "coins"}, {"amount", 100}};
  EXPECT_TRUE(isRejected(admin("add_resource", coins))) << "she isn't a superuser yet";
  editPlayer("anna", [](Record& player) { player["session"]["superuser"] = "1"; });
  const int before = savedCoins("ben");
  EXPECT_FALSE(admin("add_resource", coins).contains("error_msg"));
  deliverMessages();
  EXPECT_EQ(ben.takeMessage("resource.add")["amount"], before + 100);
  admin("add_resource", {{"uid", "se@ben"}, {"resource", "coins"}, {"amount", -2000000000}});
  EXPECT_EQ(savedCoins("ben"), 0);
  EXPECT_TRUE(
      admin("add_resource", {{"uid", "nobody"}, {"resource", "coins"}, {"amount", 1}}).contains("error_msg"));
  EXPECT_TRUE(
      admin("add_resource", {{"uid", "ben"}, {"resource", "luck"}, {"amount", 1}}).contains("error_msg"));

  const auto heard = listen(anna, "global_en");
  admin("restrict_user", {{"type", "mute"}, {"uid", "ben"}, {"period", 1}, {"reason", "noise"}});
  EXPECT_TRUE(say(ben, "global_en", "can you hear me?"));
  EXPECT_THAT(heard->lines, IsEmpty());
  pass(60s);
  EXPECT_TRUE(say(ben, "global_en", "and now?"));
  EXPECT_THAT(heard->lines, SizeIs(1));

  admin("restrict_user", {{"type", "ban"}, {"uid", "ben"}, {"period", 10}, {"reason", "noise"}});
  deliverMessages();
  EXPECT_FALSE(ben.takeMessage("session.admin_closed").is_null());
  EXPECT_TRUE(isRejected(ben.request("misc: practice_reward")));
  Client& back = logIn("ben");
  EXPECT_EQ(savedPlayer("ben")["session"]["ban"]["reason"], "noise");
  EXPECT_GT(savedPlayer("ben")["session"]["ban"]["endtime"], 0)
      << "lobbies show a ban without an end as permanent";
  EXPECT_FALSE(isRejected(back.request("users.fetch_own_data")));
  EXPECT_TRUE(isRejected(back.request("misc: practice_reward")));
  admin("restrict_user", {{"type", "unban"}, {"uid", "ben"}});
  EXPECT_FALSE(isRejected(back.request("misc: practice_reward")));

  editPlayer("ben", [](Record& player) { player["user"]["rating"] = 5000; });
  admin("reset_tops", {{"uid", "ben"}});
  EXPECT_FALSE(isRejected(back.request("time.sync")));
  for (const auto& score : server->database.bestScores("RATING", 100)) EXPECT_NE(score.id, "se@ben");

  editPlayer("ben", [](Record& player) { player["user"]["runes"] = 77; });
  admin("copy_user", {{"uid", "ben"}});
  EXPECT_EQ(member(savedUser("anna"), "runes"), Record());
  Client& copy = logIn("anna");
  EXPECT_EQ(savedUser("anna")["runes"], 77);
  copy.request("admin: reset_user", {{"uid", "anna"}});
  logIn("anna");
  EXPECT_EQ(member(savedUser("anna"), "runes"), Record());
}
