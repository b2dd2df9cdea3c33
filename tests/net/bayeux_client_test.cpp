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
  // Expects a request whose path ends in this message type, and answers it. Returns the request's messages.
  Record expectAndAnswer(const char* path, const Record& answer) {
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
  expectAndAnswer(aLogin, loginAccepted());
  const Record sent = expectAndAnswer(aMessage, Record::array({{{"channel", "/a"}, {"successful", true}}}));
  EXPECT_EQ(sent.size(), 3u);
  EXPECT_EQ(sent[0]["clientId"], "c") << "the client's id in the answer to the login";
  EXPECT_FALSE(sent[1].contains("data")) << "the second message was published without data";
  EXPECT_FALSE(sent[1].contains("ext")) << "only data is signed";
  EXPECT_EQ(sent[2]["subscription"], "/room");
}

// The server only offers a type of connection that the client doesn't support, so the login fails for good.
// `received` contains the channel of each listener and that of its message.
TEST_F(BayeuxClientTest, MessagesPublishedDuringALoginFailIfTheLoginFails) {
  session->handshake({});
  session->publish("/c", 1);
  listen("/meta/publish");
  listen("/meta/unsuccessful");
  expectAndAnswer(aLogin, loginAccepted({{"supportedConnectionTypes", {"websocket"}}}));
  EXPECT_THAT(received, ElementsAre("/meta/unsuccessful < /meta/handshake failed",
                                    "/meta/publish < /c failed", "/meta/unsuccessful < /c failed"));
  EXPECT_TRUE(session->isDisconnected());
  EXPECT_THROW(session->publish("/d", 1), std::runtime_error);
}

TEST_F(BayeuxClientTest, MessagesSentTogetherUseOneRequestEvenIfTheCallbackThrows) {
  session->handshake({});
  expectAndAnswer(aLogin, loginAccepted());
  nextRequest();  // the poll
  session->sendTogether([&] {
    session->publish("/a", 1);
    session->sendTogether([&] {
      session->publish("/b", 2);
      throw std::runtime_error("no room");
    });
    session->publish("/c", 3);
  });
  const Record accepted = Record::array({{{"channel", "/a"}, {"successful", true}}});
  const Record sentTogether = expectAndAnswer(aMessage, accepted);
  EXPECT_EQ(sentTogether.size(), 3u);
  session->publish("/d", 4);
  EXPECT_EQ(expectAndAnswer(aMessage, accepted).size(), 1u) << "messages are no longer held back";
}

// The answer to the login announces two messages, which the server sends before the first poll. `received`
// contains the channel of each listener and that of its message. No listener's pattern matches "top".
TEST_F(BayeuxClientTest, MessagesReachExactAndWildcardListeners) {
  for (const char* channel : {"/a/b/c", "/a/b/*", "/a/b/**", "/a/*", "/a/**", "/**", "/*"}) listen(channel);
  session->handshake({});
  expectAndAnswer(aLogin, loginAccepted({{"x-messages", 2}}));
  EXPECT_THAT(requestsAtServer, IsEmpty()) << "two messages have to arrive before the client polls";
  received.clear();
  session->publish("/x", 1);  // a request whose answer delivers the messages
  const Record first = {{"channel", "/a/b/c"}, {"data", 1}}, second = {{"channel", "top"}, {"data", 1}};
  expectAndAnswer(aMessage, Record::array({first, second}));
  EXPECT_THAT(received, ElementsAre("/a/b/c < /a/b/c", "/a/b/* < /a/b/c", "/a/b/** < /a/b/c",
                                    "/a/** < /a/b/c", "/** < /a/b/c"));
  expectAndAnswer(aPoll, pollAnswer);  // follows the second message
}

// A server that supports acknowledgements ("ack") sends messages again until the client has acknowledged
// them. That needs a number in the poll's reply. Without it, the client skips the messages, since they will
// come again.
TEST_F(BayeuxClientTest, MessagesInAnAnswerWithoutAPollReplyAreHandledUnlessTheServerResendsThem) {
  const Record messageWithoutPollReply = Record::array({{{"channel", "/a"}, {"data", 1}}});
  for (const bool serverResends : {false, true}) {
    session->handshake({});
    expectAndAnswer(aLogin, loginAccepted({{"ext", {{"ack", serverResends}}}}));
    listen("/a");
    expectAndAnswer(aPoll, messageWithoutPollReply);
    EXPECT_EQ(received.size(), serverResends ? 0u : 1u);

    // The poll counts as failed, and the client polls again.
    received.clear();
    listeners.clear();
    wait(5s);
    expectAndAnswer(aPoll, pollAnswer);
    requestsAtServer.clear();
  }
}

// The server ends a session that hasn't polled for 3000 + 1000 ms. It answers every poll with an empty text,
// which counts as a failure. The first poll fails at 0 s, and the second one at 4.1 s, which is too late.
TEST_F(BayeuxClientTest, SessionLogsInAgainWhenPollsFailForTooLong) {
  session->handshake({});
  expectAndAnswer(aLogin, loginAccepted({{"advice", {{"timeout", 3000}, {"maxInterval", 1000}}}}));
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
  EXPECT_EQ(polls, 2) << "after the second failed poll, the client should log in again";
}

// The first retry of each outage follows within a second. Without a reset, the delay would grow to 2 and 3 s.
TEST_F(BayeuxClientTest, RetryDelayIsResetAfterEachOutage) {
  session->handshake({});
  expectAndAnswer(aLogin, loginAccepted());
  const Record invalidAnswer = nullptr;
  for (int outage = 0; outage < 3; ++outage) {
    expectAndAnswer(aPoll, invalidAnswer);
    wait(1s);
    expectAndAnswer(aPoll, pollAnswer);
  }
}

// The client's clock only advances in `wait`, so requests before that are sent without a delay.
TEST_F(BayeuxClientTest, RetryNowSkipsTheDelayUnlessTheServerRejectsTheLogin) {
  session->handshake({});
  expectAndAnswer(aLogin, loginAccepted());
  const Record invalidAnswer = nullptr;
  expectAndAnswer(aPoll, invalidAnswer);
  session->retryNow();  // skips the delay of 1 s before the next poll
  const auto rejection = [](const char* channel) {
    return Record::array(
        {{{"channel", channel}, {"successful", false}, {"advice", {{"reconnect", "handshake"}}}}});
  };
  expectAndAnswer(aPoll, rejection("/meta/connect"));  // advises the client to log in again

  // The client logs in at once, and again after the first rejection. After the second one, it waits for 1 s.
  for (int login = 0; login < 2; ++login) expectAndAnswer(aLogin, rejection("/meta/handshake"));
  session->retryNow();
  deliverMessages();
  EXPECT_THAT(requestsAtServer, IsEmpty()) << "the delay after a rejected login can't be skipped";
  wait(1s);
  expectAndAnswer(aLogin, loginAccepted());
}

// Sends each kind of message with a callback for its reply, most of them with a field of the sender's own.
// `received` contains the channel of each listener and that of its message.
TEST_F(BayeuxClientTest, EachSenderGetsTheReplyToItsOwnMessage) {
  std::vector<std::string> replies;  // the messages whose callbacks were called, in this order
  Record lastReply;
  const auto note = [&](const char* name) {
    return [&, name](const runtime::RecordPtr& reply) {
      lastReply = *reply;
      replies.push_back(name + std::string(lastReply["successful"] == true ? "" : " refused"));
    };
  };
  // The server accepts or rejects all messages of the next request. Returns the first of them.
  constexpr bool accepted = true, rejected = false;
  const auto serverReplies = [&](bool successful, const Record& more = Record::object()) {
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
  const auto ownField = runtime::share({{"own", 1}});

  session->handshake(*ownField, note("handshake"));
  EXPECT_EQ(serverReplies(accepted, loginAccepted()[0])["own"], 1);
  EXPECT_EQ(lastReply["reestablish"], false) << "it is the session's first login";
  EXPECT_EQ(session->getClientId(), "c");
  const Exchange poll = nextRequest();
  EXPECT_EQ(session->getStatus(), "connected");

  // Messages that the server accepts or rejects
  session->publish("/a", 1, note("publish"), ownField);
  EXPECT_EQ(serverReplies(accepted)["own"], 1);
  const net::Subscription room = session->subscribe("/room", {}, note("subscribe"), ownField);
  EXPECT_EQ(serverReplies(rejected, {{"subscription", "/room"}})["own"], 1);
  const net::Subscription hall = session->subscribe("/hall", {}, note("subscribe"));
  serverReplies(accepted);
  session->unsubscribe(hall, note("unsubscribe"), ownField);
  EXPECT_EQ(serverReplies(accepted)["subscription"], "/hall");

  // A message that is lost, since the answer to its request is invalid
  session->publish("/b", 2, note("publish"));
  nextRequest()->answer("");
  deliverMessages();
  EXPECT_EQ(lastReply["failure"]["message"]["data"], 2) << "the reply should contain the lost message";

  // The session ends even if the server rejects that.
  listen("/meta/disconnect");
  listen("/meta/unsuccessful");
  session->disconnect(note("disconnect"), ownField);
  EXPECT_EQ(serverReplies(rejected)["own"], 1);
  EXPECT_THAT(replies, ElementsAre("handshake", "publish", "subscribe refused", "subscribe", "unsubscribe",
                                   "publish refused", "disconnect refused"));
  EXPECT_THAT(received, ElementsAre("/meta/disconnect < /meta/disconnect failed",
                                    "/meta/unsuccessful < /meta/disconnect failed"));
  EXPECT_EQ(session->getStatus(), "disconnected");
  EXPECT_THROW(session->unsubscribe(room, {}), std::runtime_error) << "the session has ended";
}

// The server accepts the login, but advises not to connect. The client sends the message that it held back
// during the login, and cancels the request at once. It may have reached the server by then, which answers
// too late.
TEST_F(BayeuxClientTest, HeldBackMessagesAreCancelledWhenTheServerWantsNoSession) {
  listen("/meta/publish");
  session->handshake({});
  session->publish("/a", 1);
  expectAndAnswer(aLogin, loginAccepted({{"advice", {{"reconnect", "none"}}}}));
  EXPECT_TRUE(session->isDisconnected());
  for (const Exchange& late : requestsAtServer) late->answer(R"([{"channel": "/a", "successful": true}])");
  deliverMessages();
  EXPECT_THAT(received, IsEmpty()) << "replies to canceled messages are ignored";
}

TEST_F(BayeuxClientTest, SessionCanBeEndedDuringTheLogin) {
  listen("/meta/**");
  session->handshake({});
  const Exchange login = nextRequest();  // isn't answered yet
  bool ended = false;
  session->publish("/a", 1, [&](const runtime::RecordPtr& reply) {  // is held back until the login ends
    EXPECT_EQ((*reply)["failure"]["reason"], "Disconnected");
  });
  session->disconnect([&](const runtime::RecordPtr&) { ended = true; });
  EXPECT_FALSE(ended) << "callbacks are only called in the next loop iteration";
  login->answer(Record(loginAccepted()).dump());
  deliverMessages();
  wait(10ms);
  EXPECT_TRUE(ended);
  EXPECT_EQ(session->getStatus(), "disconnected");
  EXPECT_THAT(requestsAtServer, IsEmpty())
      << "before the login, there is no session to end, and the held message should be dropped";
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

// The extension "stamp" adds a field to each message, and tries to change the id. "ack" (acknowledges
// messages) and "sig" (signs them) exist from the start.
TEST_F(BayeuxClientTest, BatchedMessagesPassThroughExtensions) {
  struct Stamp : net::MessageExtension {
    void registered(const std::string& name, net::BayeuxClient&) override { EXPECT_EQ(name, "stamp"); }
    void outgoing(Record& message) override { message["stamp"] = message["id"] = true; }
  };
  EXPECT_FALSE(session->registerExtension("ack", std::make_shared<Stamp>())) << "the name is used already";
  EXPECT_TRUE(session->registerExtension("stamp", std::make_shared<Stamp>()));
  EXPECT_TRUE(session->unregisterExtension("sig"));
  session->setAutoBatch(true);
  session->ackEnabled = false;
  session->handshake({});
  const Record login = expectAndAnswer(aLogin, loginAccepted())[0];
  EXPECT_EQ(login["ext"]["ack"], false);
  EXPECT_EQ(login["id"], "1") << "extensions can't change the id";
  const Exchange poll = nextRequest();
  for (const char* channel : {"/a", "/b", "/c"}) session->publish(channel, 1);
  const Record accepted = Record::array({{{"channel", "/a"}, {"successful", true}}});
  EXPECT_EQ(expectAndAnswer(aMessage, accepted).size(), 1u) << "the first message is sent at once";
  const Record batch = expectAndAnswer(aMessage, accepted);  // the messages to "/b" and "/c"
  EXPECT_EQ(batch.size(), 2u) << "messages that waited for the first request are sent together";
  EXPECT_EQ(batch[1]["stamp"], true);
  EXPECT_FALSE(batch[1].contains("ext")) << "the extension that signs it was removed";
}
