// Measures 100 requests, each sent when the previous one is answered, by a program whose main loop runs 30 or
// 60 times a second.
#include <benchmark/benchmark.h>

#include "runtime/application.h"
#include "runtime/http_client.h"
#include "tests/runtime/http_server.h"

static void requestsInARow(benchmark::State& state) {
  using namespace std::chrono_literals;
  // The pause makes each answer take at least a millisecond, so 100 requests in a row need at
  // least 100 ms.
  const HttpServer server([](const std::string&) {
    std::this_thread::sleep_for(1ms);
    return HttpServer::ok("{}");
  });
  runtime::Application application{{}};
  application.frameRate = static_cast<double>(state.range(0));
  runtime::HttpClient client(application);
  runtime::HttpCall call;
  int left = 0;
  // The callback captures itself by reference in order to send the following request. With left at
  // 100, the first 99 answers each send another request, and the last one brings left to 0 and
  // ends run().
  const std::function<void(runtime::HttpAnswer)> next = [&](const runtime::HttpAnswer& answer) {
    if (!answer.error.empty()) state.SkipWithError(answer.error.c_str());
    if (--left == 0) return application.quit();
    call = client.send({.url = server.url("/")}, next);
  };
  for (auto _ : state) {
    left = 100;
    call = client.send({.url = server.url("/")}, next);
    application.run();
  }
}
BENCHMARK(requestsInARow)->ArgName("turns")->Arg(30)->Arg(60)->UseRealTime()->Unit(benchmark::kMillisecond);
