#include "net/http.h"

#include <fstream>

#include "net/loader_with_timeout.h"
#include "peer.h"

using testing::ElementsAre, testing::IsEmpty;

struct HttpTest : Peer {
  net::HTTP http{application, client};
  std::vector<std::string> results;  // of requests, as described below

  // Asks for a record, which the server has to send as JSONP: inside the call of a function. The result is
  // the record after "success", or the error after "failure", such as `failure {"error":"Timeout"}`.
  void requestRecord(Milliseconds timeout = 2s) {
    http.RequestViaJSONP(url("/selector/"), timeout.count(), [this](bool success, const Record& data) {
      results.push_back((success ? "success " : "failure ") + data.dump());
    });
  }
  // Returns a callback that adds the answer's text to `results`, or "failure".
  net::HTTP::TextCallback reportAnswer() {
    return [this](const std::optional<std::string>& text) { results.push_back(text.value_or("failure")); };
  }
  // Waits for the result of a request, and returns it.
  std::string nextResult() {
    const bool hasResult = runUntil([this] { return !results.empty(); });
    return hasResult ? runtime::takeFirst(results) : "no result arrived";
  }
};

TEST(HttpAddressTest, OnlyHttpsAndThisMachineAreSafeForLogins) {
  for (const char* safe : {"https://example.org", "http://localhost", "http://127.0.0.1:80",
                           "http://127.0.0.1/a@b", "http://127.0.1.1/", "http://[::1]:7780/selector/"}) {
    EXPECT_TRUE(net::HTTP::isEncryptedOrLocal(safe)) << safe;
  }
  for (const char* unsafe : {"http://example.org", "http://localhost.example.org",
                             "http://127.0.0.1.example.org", "http://127.0.0.1@example.org",
                             "http://127.0.0.1:80@example.org", "http://localhost:password@example.org/"}) {
    EXPECT_FALSE(net::HTTP::isEncryptedOrLocal(unsafe)) << unsafe;
  }
}

// In JSONP, a record is sent inside the call of a function. The client asks for a function whose name is the
// request's number, but accepts any name in the answer.
TEST_F(HttpTest, JsonpAnswersAreParsedOrReportedAsErrors) {
  const struct {
    const char *requestNumber, *answer, *expected;
  } cases[] = {
      {"0", R"(0({"node_url":"http://a"}))", R"(success {"node_url":"http://a"})"},
      {"1", R"_(f({"a":"(b)"});)_", R"_(success {"a":"(b)"})_"},  // the text contains parentheses, too
      {"2", "", R"(failure {"error":"Empty response"})"},
  };
  for (const auto& [requestNumber, answer, expected] : cases) {
    requestRecord(/*timeout=*/2s);
    const Exchange exchange = nextRequest();
    ASSERT_TRUE(exchange);
    EXPECT_EQ(exchange->parameter("callback"), requestNumber);
    EXPECT_EQ(exchange->parameter("tm"), "2000") << "the timeout in milliseconds";
    exchange->answer(answer);
    EXPECT_EQ(nextResult(), expected);
  }

  for (const char* withoutRecord : {"{}", ")(", "0(nonsense)", "0(12)"}) {
    requestRecord();
    nextRequest()->answer(withoutRecord);
    EXPECT_THAT(nextResult(), testing::StartsWith("failure {\"error\"")) << withoutRecord;
  }
}

TEST_F(HttpTest, AnswersAfterATimeoutAreIgnored) {
  requestRecord(/*timeout=*/500ms);
  const Exchange exchange = nextRequest();
  wait(600ms);
  EXPECT_THAT(results, ElementsAre(R"(failure {"error":"Timeout"})"));

  results.clear();
  exchange->answer(R"(0({"a":1}))");  // a valid answer: the record {"a":1} as JSONP
  deliverMessages();
  EXPECT_THAT(results, IsEmpty());
}

TEST_F(HttpTest, UnreachableServersAndUnknownProtocolsAreReportedAsErrors) {
  const struct {
    const char *address, *expectedError;
  } cases[] = {{"http://127.0.0.1:1/", "Network error."},  // no server listens on this port
               {"gopher:none", "Unable to load requested URL."}};
  for (const auto& [address, expectedError] : cases) {
    std::string error;
    http.RequestViaJSONP(address, /*timeout_ms=*/2000,
                         [&](bool, const Record& data) { error = runtime::toText(data["error"]); });
    ASSERT_TRUE(runUntil([&] { return !error.empty(); }));
    EXPECT_EQ(error, expectedError);
  }
}

TEST_F(HttpTest, ArgumentsAreSentAsQueryAndAnswersParsedAsJson) {
  std::vector<runtime::RecordPtr> answers;
  const auto sendRequest = [&] {
    http.GET_JSON(url("/pay"), /*arguments=*/{{"a b", "ж&="}, {"zero", 0}},
                  [&](const runtime::RecordPtr& answer) { answers.push_back(answer); });
  };

  sendRequest();
  const Exchange exchange = nextRequest();
  EXPECT_EQ(exchange->parameter("a b"), "ж&=");
  EXPECT_EQ(exchange->parameter("zero"), "0");
  exchange->answer("[1]");
  ASSERT_TRUE(runUntil([&] { return answers.size() == 1; }));
  EXPECT_EQ(*answers[0], Record::array({1}));

  sendRequest();
  nextRequest()->answer("<html>");
  ASSERT_TRUE(runUntil([&] { return answers.size() == 2; }));
  EXPECT_FALSE(answers[1]) << "the second answer isn't JSON";
}

TEST_F(HttpTest, DataAndFormsArePosted) {
  const std::string data("\0\xff", 2);  // two bytes that aren't text
  http.POSTBinaryData(url("/upload"), data, reportAnswer());
  const Exchange upload = nextRequest();
  EXPECT_EQ(upload->method, "POST");
  EXPECT_EQ(upload->body, data);
  upload->answer("stored");

  http.POST(url("/form"), {{"a", "b c"}, {"none", nullptr}, {"zero", 0}}, reportAnswer());
  const Exchange form = nextRequest();
  EXPECT_EQ(form->body, "a=b%20c&zero=0") << "null isn't sent";
  form->answer("");

  ASSERT_TRUE(runUntil([&] { return results.size() == 2; }));
  EXPECT_THAT(results, ElementsAre("stored", ""));
}

TEST_F(HttpTest, RequestFailsAfterItsTimeout) {
  http.GET(url("/late?x=1"), {{"y", 2}}, reportAnswer(), /*timeout_sec=*/1);
  const Exchange exchange = nextRequest();
  EXPECT_EQ(exchange->parameter("x"), "1");
  EXPECT_EQ(exchange->parameter("y"), "2") << "arguments are added to a query";

  wait(1100ms);
  EXPECT_THAT(results, ElementsAre("failure"));
}

// Returns the bytes of a picture file.
std::string pngOfWidth(int width) {
  const char* path = "/tmp/net_http_test.png";
  runtime::Picture(width, /*height=*/2).save(path);
  std::ifstream file(path, std::ios::binary);
  const std::string bytes{std::istreambuf_iterator<char>(file), {}};
  std::remove(path);
  return bytes;
}

TEST_F(HttpTest, PictureLoaderReportsEachPictureOrNull) {
  net::LoaderWithTimeout loader(application, client, /*timeout_ms=*/5000);
  std::vector<int> widths;  // of the reported pictures; 0 for null
  const auto listener = loader.ended.add(
      [&](const runtime::PicturePtr& picture) { widths.push_back(picture ? picture->width() : 0); });
  const auto waitForResult = [&] { return runUntil([&] { return !loader.loading(); }); };

  const std::string png = pngOfWidth(3);
  const std::string truncated = png.substr(0, 20);
  for (const std::string& answer : {png, truncated, std::string("<html>")}) {
    loader.load(url("/picture"));
    EXPECT_THROW(loader.load(url("/another")), runtime::AssertionError) << "it loads one picture at a time";
    nextRequest()->answer(answer);
    ASSERT_TRUE(waitForResult());
  }
  EXPECT_THAT(widths, ElementsAre(3, 0, 0)) << "only the first answer is a valid picture";

  widths.clear();
  loader.loadBytes(png);
  EXPECT_TRUE(loader.loading());
  ASSERT_TRUE(waitForResult());
  EXPECT_THAT(widths, ElementsAre(3));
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
