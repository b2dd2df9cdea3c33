#include "runtime/tcp_client.h"

#include <arpa/inet.h>
#include <gmock/gmock.h>
#include <netdb.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <optional>
#include <thread>
#include <utility>

#include "runtime/application.h"

namespace runtime {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

struct TcpClientTest : testing::Test {
  Application application{{}};
  int listener = socket(AF_INET, SOCK_STREAM, 0), peer = -1;
  std::uint16_t port = 0;
  std::optional<TcpClient> client;
  std::vector<std::string> events;

  TcpClientTest() {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof address;
    bind(listener, reinterpret_cast<sockaddr*>(&address), size);
    listen(listener, 1);
    getsockname(listener, reinterpret_cast<sockaddr*>(&address), &size);
    port = ntohs(address.sin_port);
  }
  ~TcpClientTest() override {
    close(listener);
    close(peer);
  }

  void connect(const std::string& host = "127.0.0.1") {
    client.emplace(application, host, port);
    client->opened = [this] { events.push_back("opened"); };
    client->received = [this](const std::string& bytes) { events.push_back(bytes); };
    client->closed = [this](const std::string&) { events.push_back("closed"); };
  }
  // Runs the client until the condition is met, or for five seconds.
  void runUntil(const std::function<bool()>& condition) {
    for (int i = 0; i < 5000 && !condition(); ++i) {
      application.turn();
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
  }
  // Runs the client until this is its latest event.
  void awaitEvent(const std::string& event) {
    runUntil([&] { return !events.empty() && events.back() == event; });
  }

  // The server's side of the connection is `peer`.
  void acceptClient() { peer = accept(listener, nullptr, nullptr); }
  void closePeer() { close(std::exchange(peer, -1)); }
  void openConnection() {
    connect();
    awaitEvent("opened");
    acceptClient();
  }
};

TEST_F(TcpClientTest, tcpClientSendsAndReceivesOnceConnected) {
  connect();
  client->send("early ");  // before the connection is open
  EXPECT_THAT(events, IsEmpty());
  awaitEvent("opened");
  acceptClient();
  client->send("late");
  std::string received(10, ' ');
  EXPECT_EQ(recv(peer, received.data(), received.size(), MSG_WAITALL), 10);
  EXPECT_EQ(received, "early late");

  send(peer, "hello", 5, 0);
  awaitEvent("hello");
  closePeer();
  awaitEvent("closed");
  EXPECT_THAT(events, ElementsAre("opened", "hello", "closed"));
  EXPECT_FALSE(client->connected());
  client->send("ignored, since the connection is closed");
}

TEST_F(TcpClientTest, tcpClientSendsMoreThanTheSocketTakesAtOnce) {
  openConnection();
  const std::string largeMessage(20'000'000, 'x');
  client->send(largeMessage);

  std::atomic<std::size_t> numReceived = 0;
  std::thread server([&] {
    std::string buffer(1 << 16, ' ');
    while (numReceived < largeMessage.size()) {
      const ssize_t size = recv(peer, buffer.data(), buffer.size(), 0);
      if (size <= 0) return;  // the connection has ended
      numReceived += static_cast<std::size_t>(size);
    }
  });
  runUntil([&] { return numReceived == largeMessage.size(); });
  client.reset();  // ends the connection, since the server would wait forever if something was missing
  server.join();
  EXPECT_EQ(numReceived, largeMessage.size());
}

TEST_F(TcpClientTest, tcpClientReceivesTheLastDataIfThePeerClosesDuringSending) {
  openConnection();
  ASSERT_EQ(write(peer, "farewell", 8), 8);
  closePeer();
  client->send("hello");                                       // the closed side answers with a reset
  std::this_thread::sleep_for(std::chrono::milliseconds(15));  // until the reset has arrived
  client->send("hello again");                                 // so this fails
  client->send("hello again");                                 // and this, too

  awaitEvent("closed");
  EXPECT_THAT(events, ElementsAre("opened", "farewell", "closed"));
}

TEST_F(TcpClientTest, tcpClientReportsAFailedConnection) {
  close(listener);  // nobody accepts connections any more
  connect();
  awaitEvent("closed");
  EXPECT_THAT(events, ElementsAre("closed"));

  events.clear();
  connect("no such host");
  awaitEvent("closed");
  EXPECT_THAT(events, ElementsAre("closed"));
}

TEST_F(TcpClientTest, tcpClientMayBeDestroyedInItsOwnCallbacks) {
  connect();
  client->opened = [this] {
    events.push_back("opened");
    client.reset();
  };
  awaitEvent("opened");
  application.turn();
  EXPECT_THAT(events, SizeIs(1)) << "a destroyed client shouldn't report anything";
}

// The callback destroys the client to which it belongs, and only then uses its argument and its captures.
TEST_F(TcpClientTest, tcpClientReportsItsFailureEvenIfTheCallbackDestroysIt) {
  connect("no such host");
  client->closed = [this](const std::string& reason) {
    client.reset();
    events.push_back(reason);
  };
  const std::string unknownHost = gai_strerror(EAI_NONAME);
  awaitEvent(unknownHost);
  EXPECT_THAT(events, ElementsAre(unknownHost));
}

}  // namespace runtime
