/*
 * Runs the HTTP client against a local server in the same process. The server's thread records
 * each request and picks a redirect or the prepared response, while the client's answers arrive in
 * the test's own thread, when it turns the application's loop. So a test first sets the response
 * and the redirects, then sends, and then keeps the loop turning until the answer is there. What
 * the server recorded is read after that.
 */
#include "runtime/http_client.h"

#include <gmock/gmock.h>

#include <map>
#include <utility>
#include <vector>

#include "http_server.h"
#include "runtime/application.h"
#include "runtime/compression.h"

namespace runtime {

using namespace std::string_literals;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::StartsWith;

// The order of the members matters. The server comes last, so its thread starts when everything
// that its handler uses exists, and it is stopped before any of that is destroyed. The client
// needs the application, which therefore comes first.
struct HttpClientTest : testing::Test {
  Application application{{}};
  HttpClient client{application};
  std::vector<HttpAnswer> answers;
  std::vector<std::string> receivedRequests;  // by the server, with their headers
  std::string serverResponse = HttpServer::ok("fine");
  std::map<std::string, std::string> redirects;  // from these paths to these addresses
  HttpServer server{[this](const std::string& request) {
    receivedRequests.push_back(request);
    for (const auto& [path, address] : redirects) {
      // The blank after the path makes the match exact: "/old" matches "GET /old HTTP/1.1", but
      // not "GET /older HTTP/1.1".
      if (request.starts_with("GET " + path + " ")) return redirectTo(address);
    }
    return serverResponse;
  }};

  static std::string redirectTo(const std::string& address) {
    // The length of 0 tells the client that the response ends after its headers, although the
    // connection stays open.
    return "HTTP/1.1 302 Found\r\nX-Old: 1\r\nContent-Length: 0\r\nLocation: " + address + "\r\n\r\n";
  }

  HttpCall send(HttpRequest request) {
    // The caller must keep the returned call until the answer is there, or detach it, since
    // destroying it cancels the request.
    return client.send(std::move(request),
                       [this](HttpAnswer answer) { answers.push_back(std::move(answer)); });
  }
  // Runs the loop until the condition is met, or for five seconds.
  void runUntil(const std::function<bool()>& condition) {
    // The condition is checked before each turn, so nothing is waited for if it is already met. A
    // timeout isn't reported here; callers check the result themselves.
    for (int i = 0; i < 500 && !condition(); ++i) {
      application.turn();
      application.network.wait(10);
    }
  }
  void awaitAnswers(std::size_t count) {
    runUntil([&] { return answers.size() >= count; });
    // This fails after a timeout, but also if one turn has brought more answers than expected.
    EXPECT_EQ(answers.size(), count);
  }
  HttpAnswer sendAndAwaitAnswer(HttpRequest request) {
    // The call lives until this function returns, so the request isn't cancelled while its answer
    // is awaited.
    const HttpCall call = send(std::move(request));
    // The callback must not run inside send(), but later, from the loop.
    EXPECT_THAT(answers, IsEmpty());
    awaitAnswers(1);
    // After a timeout, this adds an empty answer, so that front() is valid and the test goes on
    // with failed expectations instead of crashing.
    answers.resize(1);
    return std::exchange(answers, {}).front();
  }
};

TEST_F(HttpClientTest, httpClientReceivesHeadersAndBinaryBodies) {
  // The suffix s at the end applies to the whole joined literal. Without it, the string would end
  // before the zero byte that begins the body.
  serverResponse =
      "HTTP/1.1 404 Not Found\r\n"
      "set-cookie: a=1; path=/\r\n"
      "Set-Cookie: b=2\r\n"
      "Content-Length: 3\r\n"
      "\r\n"
      "\0\1\2"s;
  const HttpAnswer answer = sendAndAwaitAnswer({.url = server.url("/")});

  EXPECT_EQ(answer.error, "") << "a response with an error status is still a response";
  EXPECT_EQ(answer.status, 404);
  EXPECT_EQ(answer.body, "\0\1\2"s);
  // Both cookies must be found by a spelling that neither of them uses. They keep their own
  // spelling and the order in which they arrived.
  const auto [first, last] = answer.headers.equal_range("SET-COOKIE");
  const std::vector cookies(first, last);
  EXPECT_THAT(cookies, ElementsAre(std::pair("set-cookie", "a=1; path=/"), std::pair("Set-Cookie", "b=2")))
      << "header names should be found in any letter case";
}

TEST_F(HttpClientTest, httpClientSendsHeadersAndBinaryBodies) {
  const HttpAnswer answer = sendAndAwaitAnswer({.url = server.url("/do?x=1"),
                                                .method = "POST",
                                                .headers = {{"Cookie", "c=3\r\nX-Other: 4"}},
                                                .body = "\0packed"s});
  EXPECT_EQ(answer.body, "fine");

  const std::string& request = receivedRequests.front();
  EXPECT_THAT(request, StartsWith("POST /do?x=1 HTTP/1.1\r\n"));
  EXPECT_THAT(request, HasSubstr("\r\nCookie: c=3X-Other: 4\r\n")) << "line breaks can't add another header";
  EXPECT_TRUE(request.ends_with("\r\n\r\n\0packed"s));
}

TEST_F(HttpClientTest, httpClientDoesntStoreCookies) {
  serverResponse = "HTTP/1.1 200 OK\r\nSet-Cookie: b=2\r\nContent-Length: 0\r\n\r\n";
  sendAndAwaitAnswer({.url = server.url("/"), .headers = {{"Cookie", "c=3"}}});

  // This uses the same client as before but passes no headers, so any cookie in the request would
  // have to come from the client's memory.
  sendAndAwaitAnswer({.url = server.url("/")});
  EXPECT_THAT(receivedRequests.back(), Not(HasSubstr("Cookie")))
      << "neither the cookie that was received nor the one that was sent";
}

// The server redirects requests for "/old" to "/new". The redirect has a header "X-Old", but no body.
TEST_F(HttpClientTest, httpClientFollowsRedirects) {
  redirects = {{"/old", "/new"}};
  serverResponse = HttpServer::ok("the new page");  // for all other paths
  const HttpAnswer answer = sendAndAwaitAnswer({.url = server.url("/old")});
  EXPECT_EQ(answer.body, "the new page");
  EXPECT_EQ(answer.headers.count("X-Old"), 0u) << "only the last response's headers should be returned";
}

// The test's server is also the proxy. Proxies get the whole URL instead of its path.
TEST_F(HttpClientTest, onlyRequestsToOtherMachinesUseTheProxy) {
  setenv("http_proxy", server.url("").c_str(), /*overwrite=*/1);
  // These variables can exempt addresses from the proxy, so values inherited from the environment
  // could change the result.
  unsetenv("no_proxy");
  unsetenv("NO_PROXY");
  sendAndAwaitAnswer({.url = server.url("/here")});
  // Names under ".example" are reserved and belong to no real machine, so this request is only
  // answered if it goes through the proxy.
  sendAndAwaitAnswer({.url = "http://pictures.example/there"});
  // The environment belongs to the whole process, so the proxy would otherwise stay set for later
  // tests.
  unsetenv("http_proxy");
  EXPECT_THAT(receivedRequests,
              ElementsAre(StartsWith("GET /here "), StartsWith("GET http://pictures.example/there ")));
}

TEST_F(HttpClientTest, httpClientRejectsOtherProtocolsEvenInRedirects) {
  // The first case begins with a permitted protocol and reaches the forbidden one through the
  // server's redirect, so checking the first URL alone isn't enough.
  redirects = {{"/redirect", "file:///etc/hostname"}};
  const std::pair<std::string, std::string> cases[] = {
      // Some messages write "Protocol", others "protocol".
      {server.url("/redirect"), "rotocol"},
      {"file:///etc/hostname", "rotocol"},
      {"nonsense://x", "rotocol"},
      {"", "URL"},
  };
  for (const auto& [url, expectedError] : cases) {
    const HttpAnswer answer = sendAndAwaitAnswer({.url = url});
    EXPECT_THAT(answer.error, HasSubstr(expectedError)) << url;
    EXPECT_EQ(answer.body, "");
  }
}

TEST_F(HttpClientTest, httpClientRejectsResponsesLongerThanTheLimit) {
  serverResponse = HttpServer::ok("fine");
  // The limit is inclusive: the body "fine" has 4 bytes, so it fits into 4 but not into 3.
  const HttpAnswer fitting = sendAndAwaitAnswer({.url = server.url("/"), .maxLength = 4});
  EXPECT_EQ(fitting.body, "fine");

  const HttpAnswer tooLong = sendAndAwaitAnswer({.url = server.url("/"), .maxLength = 3});
  EXPECT_THAT(tooLong.error, HasSubstr("longer than 3"));
  EXPECT_EQ(tooLong.body, "");
}

TEST_F(HttpClientTest, compressedResponseCountsWithItsUnpackedLength) {
  // Equal letters shrink to a small fraction of their length, so the packed body is far below the
  // limit of 99,999. The request can only be rejected if the unpacked bytes are counted, of which
  // there is one too many.
  const std::string packed = deflate(std::string(100'000, 'x'));
  serverResponse =
      "HTTP/1.1 200 OK\r\n"
      "Content-Encoding: deflate\r\n"
      "Content-Length: " +
      std::to_string(packed.size()) + "\r\n\r\n" + packed;

  const HttpAnswer tooLong = sendAndAwaitAnswer({.url = server.url("/"), .maxLength = 99'999});
  EXPECT_THAT(tooLong.error, HasSubstr("longer than 99999"));
  EXPECT_EQ(tooLong.body, "");

  const HttpAnswer fitting = sendAndAwaitAnswer({.url = server.url("/")});
  EXPECT_EQ(fitting.body.size(), 100'000u) << "the response should be unpacked";
}

TEST_F(HttpClientTest, callbackOfACancelledRequestIsNeverCalled) {
  bool isCallbackCalled = false;
  const auto callback = [&](const HttpAnswer&) { isCallbackCalled = true; };
  {
    const HttpCall cancelledCall = client.send({.url = server.url("/cancelled")}, callback);
    // One turn gives the request a chance to start, so that it is cancelled while it is under way
    // and not just before it is sent.
    application.turn();
  }  // destroying the call cancels the request

  // An answer to the cancelled request would arrive before this one.
  sendAndAwaitAnswer({.url = server.url("/next")});
  EXPECT_FALSE(isCallbackCalled);
}

TEST_F(HttpClientTest, detachedRequestIsStillSentAndAnswered) {
  {
    HttpCall call = send({.url = server.url("/detached")});
    call.detach();  // otherwise, destroying the call would cancel the request
  }
  awaitAnswers(1);
  EXPECT_THAT(receivedRequests, ElementsAre(StartsWith("GET /detached")));
}

TEST_F(HttpClientTest, callbackMayReplaceItsOwnCallByANewRequest) {
  HttpCall call;
  bool isSecondAnswered = false;
  const auto handleSecondAnswer = [&](const HttpAnswer&) { isSecondAnswered = true; };
  const auto sendSecondRequest = [&](const HttpAnswer&) {
    // The assignment replaces the first call while that call's own callback is still running. The
    // client must cope with this and still send the second request.
    call = client.send({.url = server.url("/second")}, handleSecondAnswer);
  };
  call = client.send({.url = server.url("/first")}, sendSecondRequest);

  runUntil([&] { return isSecondAnswered; });
  EXPECT_TRUE(isSecondAnswered);
  EXPECT_THAT(receivedRequests, ElementsAre(StartsWith("GET /first"), StartsWith("GET /second")));
}

}  // namespace runtime
