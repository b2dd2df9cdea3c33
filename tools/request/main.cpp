// request --player NAME [--server URL | --node URL] [REQUEST [PARAMETERS]]: logs in to the game server, sends
// the request, prints the answer and ends. Without a request it keeps running, prints pushes, and reconnects
// by itself. --node connects directly, without asking the server at --server for the address.
//   request --player anna misc.commands '{"command": "practice_reward"}'
#include <cstdio>
#include <map>
#include <nlohmann/json.hpp>

#include "net/bayeux_server_backend.h"
#include "net/http.h"
#include "runtime/application.h"
#include "runtime/compression.h"
#include "runtime/encodings.h"

using runtime::Record, runtime::RecordPtr;

// Decompresses the parts of a login's answer. The answers to other requests stay as they are.
static Record decompressed(Record answer) {
  for (const char* name : {"user", "config", "session"}) {
    const bool isText = answer.contains(name) && answer[name].is_string();
    if (!isText) continue;
    std::string text = answer[name];
    const bool isCompressed = !text.starts_with('{');  // otherwise it is JSON
    if (isCompressed) text = runtime::inflate(runtime::fromBase64(text));
    answer[name] = runtime::parse(text);
  }
  return answer;
}

static void print(const std::string& line) {
  std::printf("%s\n", line.c_str());
  std::fflush(stdout);  // so that programs that read the output get each line at once
}

struct Options {
  std::string server = "http://127.0.0.1:7780", node, player, request;
  Record parameters = Record::object();
};

static Options parse(int count, char** words) {
  Options options;
  const std::map<std::string, std::string*> settings = {
      {"--player", &options.player}, {"--server", &options.server}, {"--node", &options.node}};
  for (int i = 1; i < count; ++i) {
    const std::string word = words[i];
    const auto setting = settings.find(word);
    const bool hasValue = i + 1 < count;
    if (setting != settings.end() && hasValue) {
      std::string& value = *setting->second;
      ++i;
      value = words[i];
    } else if (options.request.empty()) {
      options.request = word;
    } else {
      options.parameters = runtime::parseOrNull(word);
    }
  }
  return options;
}

static net::BayeuxServerConfig configOf(const Options& options) {
  net::BayeuxServerConfig config;
  config.BALANCER_URL = options.server + "/pavlyte_release/selector/";
  config.NODE_URL = options.node;
  config.SERVER_PROTOCOL = "pavlyte_release";  // the paths of all requests begin with this name
  config.LOGIN_PLATFORM_ID = "se";             // for players without a social network
  config.VIEWER_ID = options.player;
  config.LANG_CODE = "en";
  return config;
}

static constexpr char help[] =
    "request --player NAME [--server URL | --node URL] [REQUEST [PARAMETERS]]\n"
    "Logs in as NAME, sends REQUEST with PARAMETERS (JSON) and prints the response. Without a REQUEST,\n"
    "prints all pushes until it is stopped. --node connects to this address directly, instead of asking the\n"
    "server for one.\n";

int main(int count, char** words) {
  const Options options = parse(count, words);
  const bool areOptionsValid = !options.player.empty() && options.parameters.is_object();
  if (!areOptionsValid) {
    std::fputs(help, stderr);
    return 2;
  }

  runtime::Application application({});
  runtime::HttpClient client(application);
  net::HTTP http(application, client);
  net::BayeuxServerBackend connection(application, client, http, configOf(options));
  const bool keepsRunning = options.request.empty();
  bool isConnected = false;

  constexpr double timeout = 20'000;  // milliseconds
  const runtime::DelayedCall timer(application.timers, timeout, [&] {
    if (isConnected && keepsRunning) return;
    const std::string& address = options.node.empty() ? options.server : options.node;
    print("No response from " + address + ". Is the server running, and is its public address correct?");
    if (!keepsRunning) application.quit(1);
  });
  const auto pushes = connection.notifications.add([](const Record& push) { print(push.dump()); });

  const auto printAnswer = [&](const RecordPtr& answer) {
    if (answer) {
      constexpr int indentation = 2;
      print(decompressed(*answer).dump(indentation));
      application.quit(0);
    } else {
      print("rejected");
      application.quit(1);
    }
  };
  const auto onConnected = [&](bool isReconnected) {
    isConnected = true;
    if (keepsRunning) {
      print(isReconnected ? "reconnected" : "connected");
    } else {
      connection.enqueueRequest(options.request, options.parameters, printAnswer);
    }
  };
  const auto onRejected = [&](const std::string& reason) {
    print("The login was rejected: " + reason);
    application.quit(1);
    return false;  // doesn't try again
  };
  connection.start(onConnected, onRejected);
  return application.run();
}
