// request --player NAME [--server URL | --node URL] [REQUEST [PARAMETERS]]: logs in to the game server, sends
// the request, prints the answer and ends. Without a request it keeps running, prints pushes, and reconnects
// by itself. --node connects directly, without asking the server at --server for the address.
//   request --player anna misc.commands '{"command": "practice_reward"}'
#include <cstdio>
#include <nlohmann/json.hpp>

#include "net/bayeux_server_backend.h"
#include "net/http.h"
#include "runtime/application.h"
#include "runtime/bytes.h"

using runtime::Record, runtime::RecordPtr;

// Decompresses the records of a login.
static Record readable(Record answer) {
  for (const char* name : {"user", "config", "session"}) {
    if (!answer.contains(name) || !answer[name].is_string()) continue;
    const std::string text = answer[name];
    answer[name] = runtime::parse(text.starts_with('{') ? text : runtime::inflate(runtime::fromBase64(text)));
  }
  return answer;
}

static void print(const std::string& line) {
  std::printf("%s\n", line.c_str());
  std::fflush(stdout);
}

int main(int count, char** words) {
  std::string server = "http://127.0.0.1:7780", node, player, request;
  Record parameters = Record::object();
  for (int i = 1; i < count; ++i) {
    const std::string word = words[i];
    const bool hasValue = i + 1 < count;
    if (word == "--player" && hasValue) {
      player = words[++i];
    } else if (word == "--server" && hasValue) {
      server = words[++i];
    } else if (word == "--node" && hasValue) {
      node = words[++i];
    } else if (request.empty()) {
      request = word;
    } else {
      parameters = runtime::parseOrNull(word);
    }
  }
  if (player.empty() || !parameters.is_object()) {
    std::fprintf(
        stderr,
        "request --player NAME [--server URL | --node URL] [REQUEST [PARAMETERS]]\n"
        "Logs in as NAME, sends REQUEST with PARAMETERS (JSON) and prints the response. Without a REQUEST,\n"
        "prints all pushes until it is stopped. --node connects to this address directly, instead of asking the\n"
        "server for one.\n");
    return 2;
  }

  runtime::Application application({});
  runtime::HttpClient client(application);
  net::HTTP http(application, client);
  net::BayeuxServerConfig config;
  config.BALANCER_URL = server + "/pavlyte_release/selector/";
  config.NODE_URL = node;
  config.SERVER_PROTOCOL = "pavlyte_release";
  config.LOGIN_PLATFORM_ID = "se";
  config.VIEWER_ID = player;
  config.LANG_CODE = "en";
  net::BayeuxServerBackend link(application, client, http, config);
  bool connected = false;
  constexpr double patience = 20;  // seconds
  const runtime::DelayedCall silence(application.timers, patience * 1000, [&] {
    if (connected && request.empty()) return;
    print("No response from " + (node.empty() ? server : node) +
          ". Is the server running, and is its public address correct?");
    if (!request.empty()) application.quit(1);
  });
  const auto pushes = link.notifications.add([](const Record& push) { print(push.dump()); });
  link.start(
      [&](bool again) {
        connected = true;
        if (request.empty()) return print(again ? "reconnected" : "connected");
        link.enqueueRequest(request, parameters, [&](const RecordPtr& answer) {
          print(answer ? readable(*answer).dump(2) : "rejected");
          application.quit(answer ? 0 : 1);
        });
      },
      [&](const std::string& refusal) {
        print("The login was rejected: " + refusal);
        application.quit(1);
        return false;
      });
  return application.run();
}
