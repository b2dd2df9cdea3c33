#include "net/bayeux_client.h"

#include "peer.h"

using testing::ElementsAre, testing::IsEmpty;

struct BayeuxClientTest : Peer {
  std::shared_ptr<net::BayeuxClient> session =
      std::make_shared<net::BayeuxClient>(application, client, url("/bayeux"));
  std::vector<std::string> received;  // such as "/a/* < /a/b": the listener's channel and the message's
  std::vector<net::Subscription> listeners;

  void listen(const char* channel) {
    listeners.push_back(session->addListener(channel, [this, channel](const runtime::RecordPtr& message) {
      received.push_back(channel + std::string(" < ") + runtime::toText((*message)["channel"]) +
                         (runtime::member(*message, "successful") == false ? " failed" : ""));
    }));
  }
  // The server answers the next request, whose path has to end in this message type. Returns the request's
  // messages.
  Record serverAnswers(const char* path, const Record& answer) {
    const Exchange exchange = nextRequest();
    EXPECT_TRUE(exchange) << path;
    if (!exchange) return Record::array({Record::object()});
    EXPECT_EQ(exchange->path, std::string("/bayeux/") + path);
    exchange->answer(answer.dump());
    deliverMessages();
    return runtime::parse(exchange->body);
  }
  static Record loginAccepted(const Record& more = Record::object()) {
    Record reply = {{"channel", "/meta/handshake"},
                    {"successful", true},
                    {"clientId", "c"},
                    {"supportedConnectionTypes", {"long-polling"}}};
    reply.update(more);
    return Record::array({reply});
  }
  const Record pollAnswer = Record::array({{{"channel", "/meta/connect"}, {"successful", true}}});
};

TEST_F(BayeuxClientTest, MessagesPublishedDuringALoginAreSentAfterIt) {
  session->handshake({});
  session->publish("/a", {{"x", 1}});
  session->publish("/b", nullptr);
  const auto room = session->subscribe("/room", [](const auto&) {});
  serverAnswers("handshake", loginAccepted());
  const Record held = serverAnswers("", Record::array({{{"channel", "/a"}, {"successful", true}}}));
  EXPECT_EQ(held.size(), 3u);
  EXPECT_EQ(held[0]["clientId"], "c");
  EXPECT_FALSE(held[1].contains("data"));
  EXPECT_FALSE(held[1].contains("ext"));
  EXPECT_EQ(held[2]["subscription"], "/room");

  // If the login fails for good, messages that were held back fail, too.
  session->handshake({});
  session->publish("/c", 1);
  listen("/meta/publish");
  listen("/meta/unsuccessful");
  pendingRequests.clear();
  serverAnswers("handshake", loginAccepted({{"supportedConnectionTypes", {"websocket"}}}));
  EXPECT_THAT(received, ElementsAre("/meta/unsuccessful < /meta/handshake failed",
                                    "/meta/publish < /c failed", "/meta/unsuccessful < /c failed"));
  EXPECT_TRUE(session->isDisconnected());
  EXPECT_THROW(session->publish("/d", 1), std::runtime_error);
}

TEST_F(BayeuxClientTest, MessagesSentTogetherUseOneRequestEvenIfTheCallbackThrows) {
  session->handshake({});
  serverAnswers("handshake", loginAccepted());
  nextRequest();  // the poll
  session->sendTogether([&] {
    session->publish("/a", 1);
    session->sendTogether([&] {
      session->publish("/b", 2);
      throw std::runtime_error("no room");
    });
    session->publish("/c", 3);
  });
  const Record answer = Record::array({{{"channel", "/a"}, {"successful", true}}});
  EXPECT_EQ(serverAnswers("", answer).size(), 3u);
  session->publish("/d", 4);
  EXPECT_EQ(serverAnswers("", answer).size(), 1u) << "messages are no longer held back";
}

TEST_F(BayeuxClientTest, MessagesReachExactAndWildcardListeners) {
  for (const char* channel : {"/a/b/c", "/a/b/*", "/a/b/**", "/a/*", "/a/**", "/**", "/*"}) listen(channel);
  session->handshake({});
  serverAnswers("handshake", loginAccepted({{"x-messages", 2}}));
  EXPECT_THAT(pendingRequests, IsEmpty()) << "two messages have to arrive first";
  received.clear();
  session->publish("/x", 1);
  const Record delivery = {{"channel", "/a/b/c"}, {"data", 1}};
  serverAnswers("", Record::array({delivery, {{"channel", "top"}, {"data", 1}}}));
  EXPECT_THAT(received, ElementsAre("/a/b/c < /a/b/c", "/a/b/* < /a/b/c", "/a/b/** < /a/b/c",
                                    "/a/** < /a/b/c", "/** < /a/b/c"));
  serverAnswers("connect", pollAnswer);
}

TEST_F(BayeuxClientTest, MessagesInAnAnswerWithoutAPollReplyAreHandledUnlessTheServerResendsThem) {
  const Record news = Record::array({{{"channel", "/a"}, {"data", 1}}});
  for (const bool sendsAgain : {false, true}) {
    session->handshake({});
    serverAnswers("handshake", loginAccepted({{"ext", {{"ack", sendsAgain}}}}));
    listen("/a");
    serverAnswers("connect", news);
    EXPECT_EQ(received.size(), sendsAgain ? 0u : 1u);
    received.clear();
    listeners.clear();
    wait(5s);
    serverAnswers("connect", pollAnswer);
    pendingRequests.clear();
  }
}

TEST_F(BayeuxClientTest, SessionLogsInAgainWhenPollsFailForTooLong) {
  session->handshake({});
  serverAnswers("handshake", loginAccepted({{"advice", {{"timeout", 3000}, {"maxInterval", 1000}}}}));
  int polls = 0;
  std::string path;
  while (path != "/bayeux/handshake" && polls < 10) {
    const Exchange exchange = nextRequest();
    ASSERT_TRUE(exchange);
    path = exchange->path;
    polls += path == "/bayeux/connect";
    exchange->answer("");
    deliverMessages();
    wait(4100ms);
  }
  EXPECT_EQ(polls, 2);
}

TEST_F(BayeuxClientTest, RetryDelayIsResetAfterEachOutage) {
  session->handshake({});
  serverAnswers("handshake", loginAccepted());
  for (int outage = 0; outage < 3; ++outage) {
    serverAnswers("connect", nullptr);
    wait(1s);
    serverAnswers("connect", pollAnswer);
  }
}

TEST_F(BayeuxClientTest, RetryNowSkipsTheDelayUnlessTheServerRejectsTheLogin) {
  session->handshake({});
  serverAnswers("handshake", loginAccepted());
  serverAnswers("connect", nullptr);
  session->retryNow();
  const auto refusal = [](const char* channel) {
    return Record::array(
        {{{"channel", channel}, {"successful", false}, {"advice", {{"reconnect", "handshake"}}}}});
  };
  serverAnswers("connect", refusal("/meta/connect"));
  for (int login = 0; login < 2; ++login) serverAnswers("handshake", refusal("/meta/handshake"));
  session->retryNow();
  deliverMessages();
  EXPECT_THAT(pendingRequests, IsEmpty());
  wait(1s);
  serverAnswers("handshake", loginAccepted());
}

TEST_F(BayeuxClientTest, EachSenderGetsTheReplyToItsOwnMessage) {
  std::vector<std::string> replies;
  Record last;
  const auto note = [&](const char* name) {
    return [&, name](const runtime::RecordPtr& reply) {
      last = *reply;
      replies.push_back(name + std::string(last["successful"] == true ? "" : " refused"));
    };
  };
  // Answers all messages of the next request in the same way, and returns the first.
  const auto reply = [&](bool successful, const Record& more = Record::object()) {
    const Exchange exchange = nextRequest();
    const Record sent = runtime::parse(exchange->body);
    Record answers = Record::array();
    for (const Record& message : sent) {
      answers.push_back({{"id", message["id"]}, {"channel", message["channel"]}, {"successful", successful}});
      answers.back().update(more);
    }
    exchange->answer(answers.dump());
    deliverMessages();
    return sent[0];
  };
  const auto own = runtime::share({{"own", 1}});

  session->handshake(*own, note("handshake"));
  EXPECT_EQ(reply(true, loginAccepted()[0])["own"], 1);
  EXPECT_EQ(last["reestablish"], false);
  EXPECT_EQ(session->getClientId(), "c");
  const Exchange poll = nextRequest();
  EXPECT_EQ(session->getStatus(), "connected");
  session->publish("/a", 1, note("publish"), own);
  EXPECT_EQ(reply(true)["own"], 1);
  const net::Subscription room = session->subscribe("/room", {}, note("subscribe"), own);
  EXPECT_EQ(reply(false, {{"subscription", "/room"}})["own"], 1);
  const net::Subscription hall = session->subscribe("/hall", {}, note("subscribe"));
  reply(true);
  session->unsubscribe(hall, note("unsubscribe"), own);
  EXPECT_EQ(reply(true)["subscription"], "/hall");
  session->publish("/b", 2, note("publish"));
  nextRequest()->answer("");
  deliverMessages();
  EXPECT_EQ(last["failure"]["message"]["data"], 2);
  listen("/meta/disconnect");
  listen("/meta/unsuccessful");
  session->disconnect(note("disconnect"), own);
  EXPECT_EQ(reply(false)["own"], 1);
  EXPECT_THAT(replies, ElementsAre("handshake", "publish", "subscribe refused", "subscribe", "unsubscribe",
                                   "publish refused", "disconnect refused"));
  EXPECT_THAT(received, ElementsAre("/meta/disconnect < /meta/disconnect failed",
                                    "/meta/unsuccessful < /meta/disconnect failed"));
  EXPECT_EQ(session->getStatus(), "disconnected");
  EXPECT_THROW(session->unsubscribe(room, {}), std::runtime_error);
}

TEST_F(BayeuxClientTest, HeldBackMessagesAreCancelledWhenTheServerWantsNoSession) {
  listen("/meta/publish");
  session->handshake({});
  session->publish("/a", 1);
  serverAnswers("handshake", loginAccepted({{"advice", {{"reconnect", "none"}}}}));
  EXPECT_TRUE(session->isDisconnected());
  for (const Exchange& late : pendingRequests) late->answer(R"([{"channel": "/a", "successful": true}])");
  deliverMessages();
  EXPECT_THAT(received, IsEmpty());
}

TEST_F(BayeuxClientTest, SessionCanBeEndedDuringTheLogin) {
  listen("/meta/**");
  session->handshake({});
  const Exchange login = nextRequest();
  bool ended = false;
  session->publish("/a", 1, [&](const runtime::RecordPtr& reply) {
    EXPECT_EQ((*reply)["failure"]["reason"], "Disconnected");
  });
  session->disconnect([&](const runtime::RecordPtr&) { ended = true; });
  EXPECT_FALSE(ended);
  login->answer(Record(loginAccepted()).dump());
  deliverMessages();
  wait(10ms);
  EXPECT_TRUE(ended);
  EXPECT_EQ(session->getStatus(), "disconnected");
  EXPECT_THAT(pendingRequests, IsEmpty()) << "neither a disconnect without a session nor held messages";
}

TEST_F(BayeuxClientTest, MessageTypeIsNotAppendedToUrlsOfFilesOrWithAQuery) {
  const std::pair<const char*, const char*> cases[] = {{"/a/", "/a/handshake"},
                                                       {"", "/handshake"},
                                                       {"/v1.0/a", "/v1.0/a/handshake"},
                                                       {"/a/b.php", "/a/b.php"}};
  for (const auto& [address, path] : cases) {
    session = std::make_shared<net::BayeuxClient>(application, client, url(address));
    session->handshake({});
    EXPECT_EQ(nextRequest()->path, path);
  }
  session = std::make_shared<net::BayeuxClient>(application, client, url("/a?key=b"));
  session->handshake({});
  EXPECT_EQ(nextRequest()->parameter("key"), "b");
}

TEST_F(BayeuxClientTest, BatchedMessagesPassThroughExtensions) {
  struct Stamp : net::MessageExtension {
    void registered(const std::string& name, net::BayeuxClient&) override { EXPECT_EQ(name, "stamp"); }
    void outgoing(Record& message) override { message["stamp"] = message["id"] = true; }
  };
  EXPECT_FALSE(session->registerExtension("ack", std::make_shared<Stamp>()));
  EXPECT_TRUE(session->registerExtension("stamp", std::make_shared<Stamp>()));
  EXPECT_TRUE(session->unregisterExtension("sig"));
  session->setAutoBatch(true);
  session->ackEnabled = false;
  session->handshake({});
  const Record login = serverAnswers("handshake", loginAccepted())[0];
  EXPECT_EQ(login["ext"]["ack"], false);
  EXPECT_EQ(login["id"], "1") << "extensions can't change the id";
  const Exchange poll = nextRequest();
  for (const char* channel : {"/a", "/b", "/c"}) session->publish(channel, 1);
  const Record answer = Record::array({{{"channel", "/a"}, {"successful", true}}});
  EXPECT_EQ(serverAnswers("", answer).size(), 1u);
  const Record rest = serverAnswers("", answer);
  EXPECT_EQ(rest.size(), 2u);
  EXPECT_EQ(rest[1]["stamp"], true);
  EXPECT_FALSE(rest[1].contains("ext")) << "the extension that signs it was removed";
}
