#include "game_fixture.h"
#include "runtime/bytes.h"
#include "runtime/text.h"
#include "server/clean_text.h"
#include "server/mail.h"

using testing::ElementsAre, testing::IsEmpty, testing::SizeIs;

// Players on one server: what they tell each other, and what they get by mail.
struct PeopleTest : GameFixture {
  void edit(const std::string& name, const std::function<void(Record& player)>& change) {
    Record player = saved(name);
    change(player);
    server->database.save(server::Database::Table::players, "se@" + name, player);
  }
  void joinClan(const std::string& name, const std::string& tag) {
    edit(name, [&](Record& player) { player["user"]["clan_tag"] = tag; });
  }
  int owns(const std::string& name, const char* balance) {
    return runtime::toInteger(saved(name)["user"][balance]);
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
            lines->push_back(Record::parse(news["msg"].get<std::string>()));
        });
    settle();
    return listener;
  }
  // Null: refused
  Record publish(Client& client, const std::string& channel, Record data = Record::object()) {
    std::optional<Record> answer;
    client.link.serverPublish("/chat/" + channel, std::move(data),
                              [&](const runtime::RecordPtr& given) { answer = given ? *given : Record(); });
    EXPECT_TRUE(until([&] { return answer.has_value(); })) << channel;
    return answer.value_or(nullptr);
  }
  bool say(Client& client, const std::string& channel, const std::string& text) {
    pass(1000);
    const bool taken = !publish(client, channel + "/say", {{"text", text}}).is_null();
    settle();
    return taken;
  }
  Record history(Client& client, const std::string& channel) {
    const Record answer = publish(client, channel + "/fetch");
    return answer.is_string() ? Record::parse(answer.get<std::string>()) : Record();
  }

  // Mail, each letter as its lines
  std::vector<std::vector<std::string>> mail(Client& client) {
    const Record box = command(client, "mail", "fetch");
    std::vector<std::vector<std::string>> letters;
    for (const Record& text :
         Record::parse(runtime::inflate(runtime::fromBase64(box["mailbox"].get<std::string>())))) {
      letters.push_back(runtime::split(text.get<std::string>(), "\n"));
    }
    return letters;
  }
  void write(const std::string& name, const server::Mail& letter) {
    server::Game& game = server->game();
    game.change([&] { server::writeMail(game, "se@" + name, letter); });
  }
};

TEST(CleanTextTest, LeavesWhatCanStandInALine) {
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

TEST_F(PeopleTest, HearEachOtherAsTheServerKnowsThem) {
  Client &anna = logIn("anna"), &ben = logIn("ben");
  ask(anna, "personal_data.update", {{"name", "An\nna"}});
  edit("anna", [](Record& player) { player["user"]["inv_items"]["items"]["mrank"] = {{"N", 3}}; });
  const auto heard = listen(ben, "global_en"), own = listen(anna, "global_en");
  pass(1000);
  const Record forged = {
      {"text", "he\u202Ello\n"}, {"reply", "Ben\b"}, {"name", "Admin"}, {"qvuid", "se@ben"}};
  EXPECT_FALSE(publish(anna, "global_en/say", forged).is_null());
  settle();
  const Record line = {0, "se@anna", "An na", 3, clock->unixTime(), "hello", "Ben"};
  EXPECT_THAT(heard->lines, ElementsAre(line));
  EXPECT_THAT(own->lines, ElementsAre(line));
  EXPECT_EQ(history(ben, "global_en"), Record::array({line}));

  for (const char* text : {"", "x", " x ", "\n\n\n"}) EXPECT_FALSE(say(anna, "global_en", text)) << text;
  EXPECT_FALSE(say(anna, "events", "I have won")) << "only the game speaks there";
  for (int i = 0; i < 60; ++i) EXPECT_TRUE(say(ben, "global_en", "line " + std::to_string(i)));
  const Record newest = history(anna, "global_en");
  ASSERT_EQ(newest.size(), 50u);
  EXPECT_EQ(newest[0][5], "line 10");
  EXPECT_EQ(newest[49][5], "line 59");
}

TEST_F(PeopleTest, MayNotFloodTheChat) {
  Client& anna = logIn("anna");
  const auto taken = [&](int lines) {
    int count = 0;
    for (int i = 0; i < lines; ++i) count += !publish(anna, "global_ru/say", {{"text", "spam"}}).is_null();
    return count;
  };
  EXPECT_EQ(taken(10), 3) << "the reserve";
  pass(2000);
  EXPECT_EQ(taken(10), 2);
}

TEST_F(PeopleTest, TalkWithinTheirClanAlone) {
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

TEST_F(PeopleTest, GetTheGoodsOfAMailOnce) {
  Client& ben = logIn("ben");
  mail(ben);
  EXPECT_EQ(ask(ben, "time.sync")["__m"], false);
  write("ben", {.kind = "BROADCAST",
                .attachment = {{"text", "a gift"}},
                .resource = {{"type", "emeralds"}, {"amount", 50}}});
  EXPECT_EQ(ask(ben, "time.sync")["__m"], true);
  const auto letters = mail(ben);
  EXPECT_EQ(ask(ben, "time.sync")["__m"], false);
  ASSERT_THAT(letters, SizeIs(2)) << "with the welcome";
  EXPECT_EQ(letters[0][3], "BROADCAST");
  const std::string id = letters[0][0];

  const int emeralds = owns("ben", "free_hard_currency");
  const auto act = [&](bool accept) {
    return command(ben, "mail", "action", {{"id", id}, {"accept", accept}});
  };
  EXPECT_TRUE(act(false).is_null()) << "can't be declined";
  EXPECT_EQ(act(true)["hardcurrency"], emeralds + 50);
  const Record again = act(true);
  EXPECT_EQ(again["error"], "missing");
  EXPECT_EQ(again["hardcurrency"], emeralds + 50);
  EXPECT_EQ(command(ben, "mail", "delete", {{"id", id}})["error"], "missing");
  EXPECT_THAT(mail(ben), SizeIs(1));
}
