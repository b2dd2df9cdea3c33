#include "core/game_clock.h"
#include "net/server.h"
#include "peer.h"

using testing::ElementsAre, testing::IsEmpty;

// The connection, seen from the server: what the client sends, in which order, and how it recovers.
struct SessionTest : Peer {
  net::HTTP http{application, client};
  std::shared_ptr<net::BayeuxServerBackend> link = std::make_shared<net::BayeuxServerBackend>(
      application, client, http,
      net::BayeuxServerConfig{.BALANCER_URL = url("/pavlyte_release/selector/"),
                              .NODE_URL = {},
                              .SERVER_PROTOCOL = "pavlyte_release",
                              .LOGIN_PLATFORM_ID = "gp",
                              .NATIVE_PLATFORM_ID = {},
                              .STAGING_APP = false,
                              .VIEWER_ID = "anna",
                              .AUTH_DATA = {},
                              .TRAFFIC_MARK = {},
                              .REFERRER_UID = {},
                              .LANG_CODE = "en",
                              .APP_VERSION = "1.2.3"});
  std::vector<std::string> heard;  // all answers and events that the connection has reported
  bool tryAgain = false;
  std::vector<runtime::Listener> listeners;

  void SetUp() override {
    listeners.push_back(link->notifications.add(
        [this](const Record& push) { heard.push_back("push " + runtime::toText(push["__cmd"])); }));
    listeners.push_back(link->reconnections.add([this] { heard.push_back("reconnection"); }));
    link->start([this](bool again) { heard.push_back(again ? "again" : "connected"); },
                [this](const std::string& error) {
                  heard.push_back("refused: " + error);
                  return tryAgain;
                });
    next()->answer("0({\"node_url\":\"" + url("") + "\"})");
  }

  // Returns the next request's messages. The request stays open as `current`.
  Exchange current;
  Record receive(const std::string& path) {
    current = next();
    EXPECT_TRUE(current) << "there was no request for " << path;
    if (!current) return Record::array({Record::object()});
    EXPECT_EQ(current->path, "/pavlyte_release/bayeux/" + path);
    return runtime::parse(current->body);
  }
  void answer(const Record& messages) {
    current->answer(messages.dump());
    settle();
  }

  static Record handshaken() {
    return {{"channel", "/meta/handshake"},
            {"successful", true},
            {"clientId", "c1"},
            {"supportedConnectionTypes", {"long-polling"}},
            {"ext", {{"ack", true}}},
            {"advice", {{"reconnect", "retry"}, {"interval", 0}, {"timeout", 15000}}}};
  }
  static Record connected(int ack) {
    return {{"channel", "/meta/connect"}, {"successful", true}, {"ext", {{"ack", ack}}}};
  }
  static Record published() { return {{"channel", "/do"}, {"successful", true}}; }
  static Record data(const char* channel, const Record& data) {
    return {{"channel", channel}, {"data", data}};
  }

  void logIn() {
    receive("handshake");
    answer(Record::array({handshaken()}));
    receive("connect");
    answer(Record::array({connected(0)}));
    heard.clear();
  }
  // Sends a request. Its answer, or "none" for null, is added to `heard`.
  net::SentRequest request(const char* name) {
    return link->enqueueRequest(name, {}, [this, name](const runtime::RecordPtr& answer) {
      heard.push_back(name + std::string(" ") + (answer ? answer->dump() : "none"));
    });
  }
};

TEST_F(SessionTest, KnownServerIsUsedWithoutTheBalancer) {
  receive("handshake");
  net::BayeuxServerConfig config = link->config;
  config.NODE_URL = url("");
  config.REFERRER_UID = "ben";
  net::BayeuxServerBackend direct(application, client, http, config);
  direct.start({}, {});
  EXPECT_EQ(receive("handshake")[0]["ext"]["authentication"]["referrer"], "ben");
}

TEST_F(SessionTest, LoginIsNotSentToAServerWithoutHttps) {
  net::BayeuxServerBackend careful(application, client, http, link->config);
  receive("handshake");
  careful.start({}, {});
  next()->answer(R"(1({"node_url": "http://127.0.0.1.example.com"}))");
  settle();
  pass(2000);
  const Exchange again = next();
  ASSERT_TRUE(again);
  EXPECT_EQ(again->path, "/pavlyte_release/selector/") << "the client asks the balancer again";
}

TEST_F(SessionTest, LoginIsFollowedByPollsThatAcknowledgeMessages) {
  const Record handshake = receive("handshake")[0];
  EXPECT_EQ(handshake["id"], "1");
  EXPECT_EQ(handshake["advice"].dump(), R"({"timeout":60000,"interval":0})") << "times are whole numbers";
  EXPECT_EQ(handshake["supportedConnectionTypes"], Record::array({"long-polling"}));
  EXPECT_EQ(handshake["ext"]["ack"], true);
  EXPECT_EQ(handshake["ext"]["authentication"],
            runtime::parse(R"({"pid":"gp","pid_native":null,"uid":"anna","timezone_offset_min":0,
                              "traffic_mark":"default","lang":"en","auth":null,"app_version":"1.2.3"})"));
  answer(Record::array({handshaken()}));

  Record connect = receive("connect")[0];
  EXPECT_EQ(connect["clientId"], "c1");
  EXPECT_EQ(connect["ext"]["ack"], -1);
  EXPECT_EQ(connect["advice"]["timeout"], 0);
  EXPECT_FALSE(request("early").sent());
  answer(Record::array({connected(0), data("/notification", {{"__cmd", "resource.add"}})}));
  EXPECT_THAT(heard, ElementsAre("connected", "push resource.add"));

  connect = receive("connect")[0];
  EXPECT_EQ(connect["ext"]["ack"], 0);
  EXPECT_FALSE(connect.contains("advice"));
  const Exchange poll = current;

  EXPECT_TRUE(request("time.sync").sent());
  const Record publish = receive("")[0];
  EXPECT_EQ(publish["data"], Record({{"__cmd", "time.sync"}, {"__cbid", 1}}));
  EXPECT_TRUE(publish["ext"]["sig"].is_string());
  answer(Record::array({published()}));
  heard.clear();
  poll->answer(Record::array({connected(1), data("/do", {{"__cbid", 1}, {"a", 2}}),
                              data("/do", {{"__cbid", 1}, {"a", 3}})})
                   .dump());
  settle();
  EXPECT_THAT(heard, ElementsAre(R"(time.sync {"__cbid":1,"a":2})"));
}

TEST_F(SessionTest, LostRequestFailsAllRequestsThatWaitForIt) {
  logIn();
  receive("connect");
  for (const char* name : {"a", "b", "c", "d"}) request(name);
  EXPECT_EQ(receive("")[0]["data"]["__cmd"], "a");
  EXPECT_THAT(asked, IsEmpty());
  answer(Record::array({published()}));
  EXPECT_EQ(receive("")[0]["data"]["__cmd"], "b");
  pass(10100);
  pass(10);
  pass(10);
  EXPECT_THAT(heard, ElementsAre("b none", "c none", "d none"));
  EXPECT_THAT(asked, IsEmpty());
  request("e");
  EXPECT_EQ(receive("")[0]["data"]["__cmd"], "e");
}

TEST_F(SessionTest, CookiesOfTheServerAreSentBack) {
  receive("handshake");
  current->headers["set-cookie"] = "BAYEUX_BROWSER=b1; Path=/";
  answer(Record::array({handshaken()}));
  receive("connect");
  EXPECT_EQ(current->header("Cookie"), "BAYEUX_BROWSER=b1");
  current->headers["Set-Cookie"] = "__cfduid=g; Secure";
  answer(Record::array({connected(0)}));
  receive("connect");
  EXPECT_EQ(current->header("Cookie"), "BAYEUX_BROWSER=b1;__cfduid=g");
  current->headers["Set-Cookie"] = "BAYEUX_BROWSER=b2";  // ignored, because it has no attributes
  answer(Record::array({connected(1)}));
  receive("connect");
  EXPECT_EQ(current->header("Cookie"), "BAYEUX_BROWSER=b1;__cfduid=g");
}

TEST_F(SessionTest, LostConnectionIsRetriedWithGrowingDelays) {
  logIn();
  request("waiting");
  receive("connect");
  const char* broken[] = {"", "<html>", "[]", "{}", "[1]", R"([{"channel":"/do","data":{"__cbid":0}}])"};
  int pause = 0;
  for (const char* answer : broken) {
    current->answer(answer, 500);
    settle();
    const double longest = 1000 * std::min(++pause, 5);  // random jitter takes away up to half of it
    pass(longest / 2 - 100);
    std::erase_if(asked, [](const Exchange& exchange) { return exchange->path.ends_with("/bayeux/"); });
    EXPECT_THAT(asked, IsEmpty()) << "too early after " << answer;
    pass(longest / 2 + 200);
    const Record connect = receive("connect")[0];
    EXPECT_EQ(connect["advice"]["timeout"], 0);
    EXPECT_EQ(connect["ext"]["ack"], 0);
  }
  EXPECT_THAT(heard, ElementsAre("waiting none"));
  EXPECT_FALSE(request("refused").sent());
  answer(Record::array({connected(1)}));
  EXPECT_THAT(heard, ElementsAre("waiting none", "again", "reconnection"));
}

TEST_F(SessionTest, SessionLogsInAgainWhenTheServerHasForgottenIt) {
  logIn();
  receive("connect");
  answer(Record::array(
      {{{"channel", "/meta/connect"}, {"successful", false}, {"advice", {{"reconnect", "handshake"}}}}}));
  pass(10);
  EXPECT_FALSE(receive("handshake")[0].contains("clientId"));
  Record reply = handshaken();
  reply.erase("advice");  // the advice of the lost session mustn't apply any more
  answer(Record::array({reply}));
  pass(10);
  EXPECT_EQ(receive("connect")[0]["ext"]["ack"], -1);
  answer(Record::array({connected(0)}));
  EXPECT_THAT(heard, ElementsAre("again", "reconnection"));
  pass(10);
  receive("connect");
}

TEST_F(SessionTest, RejectedLoginIsRetriedDependingOnTheReason) {
  const auto refusal = [](const char* reason) {
    return Record::array({{{"channel", "/meta/handshake"},
                           {"successful", false},
                           {"error", reason},
                           {"ext", {{"com.acme.auth", {{"error_msg", reason}}}}},
                           {"advice", {{"reconnect", "none"}}}}});
  };
  const std::pair<const char*, double> cases[] = {{"403::Handshake denied", 5000},
                                                  {"session_conflict", 1000}};
  for (const auto& [reason, pause] : cases) {
    receive("handshake");
    answer(refusal(reason));
    pass(pause - 10);
    settle();
    EXPECT_THAT(asked, IsEmpty());
    pass(20);
  }
  tryAgain = true;
  receive("handshake");
  answer(refusal("later"));
  pass(10);
  tryAgain = false;
  receive("handshake");
  answer(refusal("update_required"));
  pass(60000);
  settle();
  EXPECT_THAT(asked, IsEmpty());
  EXPECT_THAT(heard, ElementsAre("refused: later", "refused: update_required"));
}

TEST_F(SessionTest, CriticalErrorInAnAnswerEndsTheSession) {
  logIn();
  receive("connect");
  const Exchange poll = current;
  request("a");
  request("b");
  receive("");
  answer(Record::array({published()}));
  receive("");
  answer(Record::array({published()}));
  poll->answer(
      Record::array({connected(1), data("/do", {{"__cbid", 0}, {"__error", "x"}, {"__noncritical", true}}),
                     data("/do", {{"__cbid", 1}, {"__error", "x"}, {"__noncritical", 1}}),
                     data("/notification", {{"__cmd", "session.conflict"}})})
          .dump());
  settle();
  receive("disconnect");
  answer(Record::array({{{"channel", "/meta/disconnect"}, {"successful", true}}}));
  EXPECT_THAT(heard, ElementsAre("a none", "push server.error", "b none"));
  pass(60000);
  settle();
  EXPECT_THAT(asked, IsEmpty());
  EXPECT_FALSE(request("c").sent());
}

TEST_F(SessionTest, SessionConflictIsReportedOnce) {
  logIn();
  receive("connect");
  const Record conflict = data("/notification", {{"__cmd", "session.conflict"}});
  answer(Record::array({connected(1), conflict, conflict}));
  EXPECT_THAT(heard, ElementsAre("push session.conflict"));
  receive("disconnect");
}

// If it continued, this device would take over the session after the battle.
TEST_F(SessionTest, ReconnectionEndsIfThePlayerFightsOnAnotherDevice) {
  logIn();
  receive("connect");
  answer(Record::array(
      {{{"channel", "/meta/connect"}, {"successful", false}, {"advice", {{"reconnect", "handshake"}}}}}));
  // After a mere session conflict the login is retried, since the other session may be the player's own
  // previous one.
  for (const char* refusal : {"session_conflict", "fights_elsewhere"}) {
    EXPECT_THAT(heard, IsEmpty());
    receive("handshake");
    answer(Record::array({{{"channel", "/meta/handshake"},
                           {"successful", false},
                           {"ext", {{"com.acme.auth", {{"error_msg", refusal}}}}},
                           {"advice", {{"reconnect", "none"}}}}}));
    pass(1010);
  }
  EXPECT_THAT(heard, ElementsAre("push session.conflict"));
  pass(60000);
  settle();
  EXPECT_THAT(asked, IsEmpty());
}

TEST_F(SessionTest, ChannelMessagesReachTheirSendersAndSubscribers) {
  logIn();
  receive("connect");
  Exchange poll = current;
  auto room = link->subscribeChannel(
      "/room", [this](const Record& message) { heard.push_back("room " + message.dump()); });
  EXPECT_EQ(receive("")[0]["subscription"], "/room");
  answer(Record::array({{{"channel", "/meta/subscribe"}, {"successful", true}, {"subscription", "/room"}}}));
  for (const char* name : {"first", "second"}) {
    link->serverPublish("/fetch", {{"x", 1}}, [this, name](const runtime::RecordPtr& answer) {
      heard.push_back(name + std::string(" ") + (answer ? answer->dump() : "none"));
    });
    receive("");
    answer(Record::array({{{"channel", "/fetch"}, {"successful", true}}}));
  }
  poll->answer(
      Record::array({connected(1), data("/fetch", 1), data("/room", 2), data("/fetch", 3), data("/fetch", 4)})
          .dump());
  settle();
  EXPECT_THAT(heard, ElementsAre("first 1", "room 2", "second 3"));
  receive("connect");
  room.reset();
  EXPECT_EQ(receive("")[0]["channel"], "/meta/unsubscribe");
}

TEST_F(SessionTest, ConnectionDestroyedInACallbackIsDisconnected) {
  logIn();
  receive("connect");
  const Exchange poll = current;
  bool withdrawn = true;
  link->enqueueRequest("a", {}, [this](const runtime::RecordPtr&) { link.reset(); });
  link->enqueueRequest("b", {}, [&](const runtime::RecordPtr&) { withdrawn = false; }).ignoreAnswer();
  receive("");
  answer(Record::array({published()}));
  receive("");
  poll->answer(
      Record::array({connected(1), data("/do", {{"__cbid", 0}}), data("/do", {{"__cbid", 1}})}).dump());
  settle();
  EXPECT_FALSE(link);
  EXPECT_TRUE(withdrawn);
  EXPECT_EQ(receive("disconnect")[0]["clientId"], "c1");
}

struct News : net::AnswerNews {
  std::vector<std::string>& heard;
  explicit News(std::vector<std::string>& heard) : heard(heard) {}

  void onUnfetchedMail(bool waiting) override { heard.push_back(waiting ? "mail" : "no mail"); }
  void onPendingHonor(std::uint32_t hundredths) override {
    heard.push_back("honor " + std::to_string(hundredths));
  }
  void onClanTreasury(std::uint32_t coins) override { heard.push_back("coins " + std::to_string(coins)); }
  void onAchievements(std::uint32_t mask) override { heard.push_back("mask " + std::to_string(mask)); }
};

TEST_F(SessionTest, NewsInAnAnswerIsReportedBeforeItsCallbackIsCalled) {
  core::GameClock time;
  News news(heard);
  net::Server server(time, news);
  EXPECT_FALSE(server.Request("early", {}).sent()) << "nobody is logged in";
  logIn();
  server.transport = link;
  receive("connect");
  const Exchange poll = current;
  const auto say = [this](const runtime::RecordPtr& answer) { heard.push_back(answer ? "answer" : "none"); };
  EXPECT_TRUE(server.Command("clan", "leave", {{"a", 1}}, say).sent());
  EXPECT_EQ(receive("")[0]["data"],
            Record({{"a", 1}, {"command", "leave"}, {"__cmd", "clan.commands"}, {"__cbid", 0}}));
  server.Request("silent", {});
  server.Request("withdrawn", {}, say).ignoreAnswer();
  const Record answers[] = {
      {{"__cbid", 0}, {"__g_time", 90000}, {"__a", 5}, {"__ct", 7}, {"__ph", nullptr}, {"__m", ""}},
      {{"__cbid", 1}, {"__g_time", 500000}, {"__m", 1}},
  };
  Record messages = Record::array({connected(1)});
  for (const Record& answer : answers) messages.push_back(data("/do", answer));
  answer(Record::array({published()}));
  poll->answer(messages.dump());
  settle();
  EXPECT_THAT(heard, ElementsAre("no mail", "honor 0", "coins 7", "mask 5", "answer"));
  EXPECT_EQ(time.now(), 90);
  server.Suspend();
  EXPECT_FALSE(server.Request("late", {}, say).sent());
}
