#include "net/bayeux_client.h"

#include "peer.h"

using testing::ElementsAre, testing::IsEmpty;

struct BayeuxClientTest : Peer {
  std::shared_ptr<net::BayeuxClient> session =
      std::make_shared<net::BayeuxClient>(application, client, url("/bayeux"));
  std::vector<std::string> heard;
  std::vector<net::Subscription> listeners;

  void listen(const char* channel) {
    listeners.push_back(session->addListener(channel, [this, channel](const runtime::RecordPtr& message) {
      heard.push_back(channel + std::string(" < ") + runtime::toText((*message)["channel"]) +
                      (runtime::member(*message, "successful") == false ? " failed" : ""));
    }));
  }
  // Answers the next request, which must be of that kind.
  Record receive(const char* path, const Record& answer) {
    const Exchange exchange = next();
    EXPECT_TRUE(exchange) << path;
    if (!exchange) return Record::array({Record::object()});
    EXPECT_EQ(exchange->path, std::string("/bayeux/") + path);
    exchange->answer(answer.dump());
    settle();
    return Record::parse(exchange->body);
  }
  static Record handshaken(const Record& more = Record::object()) {
    Record reply = {{"channel", "/meta/handshake"},
                    {"successful", true},
                    {"clientId", "c"},
                    {"supportedConnectionTypes", {"long-polling"}}};
    reply.update(more);
    return Record::array({reply});
  }
  const Record connected = Record::array({{{"channel", "/meta/connect"}, {"successful", true}}});
};

TEST_F(BayeuxClientTest, HoldsWhatIsPublishedDuringALogin) {
  session->handshake({});
  session->publish("/a", {{"x", 1}});
  session->publish("/b", nullptr);
  const auto room = session->subscribe("/room", [](const auto&) {});
  receive("handshake", handshaken());
  const Record held = receive("", Record::array({{{"channel", "/a"}, {"successful", true}}}));
  EXPECT_EQ(held.size(), 3u);
  EXPECT_EQ(held[0]["clientId"], "c");
  EXPECT_FALSE(held[1].contains("data"));
  EXPECT_FALSE(held[1].contains("ext"));
  EXPECT_EQ(held[2]["subscription"], "/room");

  // If the login fails for good, so do they.
  session->handshake({});
  session->publish("/c", 1);
  listen("/meta/publish");
  listen("/meta/unsuccessful");
  asked.clear();
  receive("handshake", handshaken({{"supportedConnectionTypes", {"websocket"}}}));
  EXPECT_THAT(heard, ElementsAre("/meta/unsuccessful < /meta/handshake failed", "/meta/publish < /c failed",
                                 "/meta/unsuccessful < /c failed"));
  EXPECT_TRUE(session->isDisconnected());
  EXPECT_THROW(session->publish("/d", 1), std::runtime_error);
}

TEST_F(BayeuxClientTest, TellsWhoeverListensAlongThePath) {
  for (const char* channel : {"/a/b/c", "/a/b/*", "/a/b/**", "/a/*", "/a/**", "/**", "/*"}) listen(channel);
  session->handshake({});
  receive("handshake", handshaken({{"x-messages", 2}}));
  EXPECT_THAT(asked, IsEmpty()) << "two messages are to come first";
  heard.clear();
  session->publish("/x", 1);
  const Record delivery = {{"channel", "/a/b/c"}, {"data", 1}};
  receive("", Record::array({delivery, {{"channel", "top"}, {"data", 1}}}));
  EXPECT_THAT(heard, ElementsAre("/a/b/c < /a/b/c", "/a/b/* < /a/b/c", "/a/b/** < /a/b/c", "/a/** < /a/b/c",
                                 "/** < /a/b/c"));
  receive("connect", connected);
}

TEST_F(BayeuxClientTest, LogsInAnewWhenPollsHaveFailedForTooLong) {
  session->handshake({});
  receive("handshake", handshaken({{"advice", {{"timeout", 3000}, {"maxInterval", 1000}}}}));
  int polls = 0;
  std::string path;
  while (path != "/bayeux/handshake" && polls < 10) {
    const Exchange exchange = next();
    ASSERT_TRUE(exchange);
    path = exchange->path;
    polls += path == "/bayeux/connect";
    exchange->answer("");
    settle();
    pass(4100);
  }
  EXPECT_EQ(polls, 2);
}
