#include "net/http.h"

#include <fstream>

#include "net/loader_with_timeout.h"
#include "peer.h"

using testing::ElementsAre, testing::IsEmpty;

struct HttpTest : Peer {
  net::HTTP http{application, client};
  std::vector<std::string> results;  // of requests: "yes" or "no" for success or failure, and the data

  static std::string failure(const std::string& error) { return "no " + Record({{"error", error}}).dump(); }

  // Asks for a record, which the server has to send as JSONP: inside the call of a function.
  void requestRecord(Milliseconds timeout = 2s) {
    http.RequestViaJSONP(url("/selector/"), timeout.count(), [this](bool success, const Record& data) {
      results.push_back((success ? "yes " : "no ") + data.dump());
    });
  }
};

TEST(HttpAddressTest, OnlyHttpsAndThisMachineAreSafeForLogins) {
  for (const char* safe : {"https://example.org", "http://localhost", "http://127.0.0.1:80",
                           "http://127.0.0.1/a@b", "http://[::1]:7780/selector/"}) {
    EXPECT_TRUE(net::HTTP::isEncryptedOrLocal(safe)) << safe;
  }
  for (const char* unsafe :
       {"http://example.org", "http://localhost.example.org", "http://127.0.0.1@example.org",
        "http://127.0.0.1:80@example.org", "http://localhost:password@example.org/"}) {
    EXPECT_FALSE(net::HTTP::isEncryptedOrLocal(unsafe)) << unsafe;
  }
}

// In JSONP, a record is sent inside the call of a function, whose name is the request's number.
TEST_F(HttpTest, JsonpAnswersAreParsedOrReportedAsErrors) {
  const std::pair<const char*, const char*> cases[] = {
      {R"(0({"node_url":"http://a"}))", R"(yes {"node_url":"http://a"})"},
      {R"_(f({"a":"(b)"});)_", R"_(yes {"a":"(b)"})_"},
      {"", R"(no {"error":"Empty response"})"},
  };
  int requestNumber = 0;
  for (const auto& [answer, expected] : cases) {
    requestRecord();
    const Exchange exchange = nextRequest();
    ASSERT_TRUE(exchange);
    EXPECT_EQ(exchange->parameter("callback"), std::to_string(requestNumber++));
    EXPECT_EQ(exchange->parameter("tm"), "2000") << "the timeout in milliseconds";
    exchange->answer(answer);
    ASSERT_TRUE(runUntil([&] { return !results.empty(); }));
    EXPECT_EQ(runtime::takeFirst(results), expected);
  }
  for (const char* invalid : {"{}", ")(", "0(nonsense)", "0(12)"}) {
    requestRecord();
    nextRequest()->answer(invalid);
    ASSERT_TRUE(runUntil([&] { return !results.empty(); }));
    EXPECT_THAT(runtime::takeFirst(results), testing::StartsWith("no {\"error\"")) << invalid;
  }
}

TEST_F(HttpTest, AnswersAfterATimeoutAreIgnored) {
  requestRecord(/*timeout=*/500ms);
  const Exchange exchange = nextRequest();
  wait(600ms);
  EXPECT_THAT(results, ElementsAre(failure("Timeout")));
  results.clear();
  exchange->answer(R"(0({"a":1}))");  // a valid answer: the record {"a":1} as JSONP
  deliverMessages();
  EXPECT_THAT(results, IsEmpty());
}

TEST_F(HttpTest, UnreachableServersAndUnknownProtocolsAreReportedAsErrors) {
  const std::pair<const char*, const char*> cases[] = {
      {"http://127.0.0.1:1/", "Network error."},  // nobody listens on this port
      {"gopher:none", "Unable to load requested URL."}};
  for (const auto& [address, expected] : cases) {
    std::string error;
    http.RequestViaJSONP(address, 2000,
                         [&](bool, const Record& data) { error = runtime::toText(data["error"]); });
    ASSERT_TRUE(runUntil([&] { return !error.empty(); }));
    EXPECT_EQ(error, expected);
  }
}

TEST_F(HttpTest, ArgumentsAreSentAsQueryAndAnswersParsedAsJson) {
  std::vector<runtime::RecordPtr> answers;
  const auto sendRequest = [&] {
    http.GET_JSON(url("/pay"), {{"a b", "ж&="}, {"none", nullptr}, {"zero", 0}, {"empty", ""}},
                  [&](const runtime::RecordPtr& answer) { answers.push_back(answer); });
  };
  sendRequest();
  const Exchange exchange = nextRequest();
  EXPECT_EQ(exchange->parameter("a b"), "ж&=");
  EXPECT_EQ(exchange->parameter("zero"), "0");
  exchange->answer("[1]");
  sendRequest();
  nextRequest()->answer("<html>");
  ASSERT_TRUE(runUntil([&] { return answers.size() == 2; }));
  EXPECT_EQ(*answers[0], Record::array({1}));
  EXPECT_FALSE(answers[1]) << "the second answer isn't JSON";
}

TEST_F(HttpTest, DataAndFormsArePosted) {
  std::vector<std::string> answers;
  const auto note = [&](const std::optional<std::string>& text) { answers.push_back(text.value_or("none")); };
  const std::string data("\0\xff", 2);
  http.POSTBinaryData(url("/upload"), data, note);
  Exchange exchange = nextRequest();
  EXPECT_EQ(exchange->method, "POST");
  EXPECT_EQ(exchange->body, data);
  exchange->answer("stored");
  http.POST(url("/form"), {{"a", "b c"}, {"none", nullptr}, {"zero", 0}}, note);
  exchange = nextRequest();
  EXPECT_EQ(exchange->body, "a=b%20c&zero=0") << "null isn't sent";
  exchange->answer("");
  ASSERT_TRUE(runUntil([&] { return answers.size() == 2; }));
  EXPECT_THAT(answers, ElementsAre("stored", ""));
}

TEST_F(HttpTest, RequestFailsAfterItsTimeout) {
  std::vector<std::string> answers;
  const auto note = [&](const std::optional<std::string>& text) { answers.push_back(text.value_or("none")); };
  http.GET(url("/late?x=1"), {{"y", 2}}, note, /*timeout_sec=*/1);
  const Exchange exchange = nextRequest();
  EXPECT_EQ(exchange->parameter("x") + exchange->parameter("y"), "12") << "arguments are added to a query";
  wait(1100ms);
  EXPECT_THAT(answers, ElementsAre("none"));
}

TEST_F(HttpTest, PictureLoaderReportsEachPictureOrNull) {
  net::LoaderWithTimeout loader(application, client, /*timeout_ms=*/5500);
  std::vector<int> widths;  // of the reported pictures; 0 for null
  const auto listener = loader.ended.add(
      [&](const runtime::PicturePtr& picture) { widths.push_back(picture ? picture->width() : 0); });

  constexpr int width = 3;
  runtime::Picture(width, 2).save("/tmp/net_http_test.png");
  std::ifstream file("/tmp/net_http_test.png", std::ios::binary);
  const std::string png{std::istreambuf_iterator<char>(file), {}};
  std::remove("/tmp/net_http_test.png");
  const std::string truncated = png.substr(0, 20);
  for (const std::string& answer : {png, truncated, std::string("<html>")}) {
    loader.load(url("/picture"));
    EXPECT_THROW(loader.load(url("/another")), runtime::AssertionError) << "it loads one picture at a time";
    nextRequest()->answer(answer);
    ASSERT_TRUE(runUntil([&] { return !loader.loading(); }));
  }
  loader.loadBytes(png);
  EXPECT_TRUE(loader.loading());
  application.turn();
  application.turn();
  EXPECT_THAT(widths, ElementsAre(width, 0, 0, width));
}

TEST_F(HttpTest, PictureLoaderReportsNullAfterItsTimeoutAndNothingOnceClosed) {
  net::LoaderWithTimeout loader(application, client, /*timeout_ms=*/5500);
  std::vector<runtime::PicturePtr> pictures;
  const auto listener =
      loader.ended.add([&](const runtime::PicturePtr& picture) { pictures.push_back(picture); });
  loader.load(url("/slow"));
  wait(5600ms);
  EXPECT_THAT(pictures, ElementsAre(nullptr));
  pictures.clear();
  loader.load(url("/closed"));
  loader.close();
  wait(6s);
  EXPECT_THAT(pictures, IsEmpty());
}
