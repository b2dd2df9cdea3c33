// morvane, the game's program. `./run --help` lists its options.
#include <cstdio>
#include <map>

#include "lobby/client.h"
#include "runtime/picture.h"
#include "runtime/program.h"
#include "runtime/window.h"

// Reads the start options, such as {"--server", "http://127.0.0.1:7780"}. Each is followed by its value.
static lobby::Client::Options optionsOf(const std::vector<std::string>& words) {
  lobby::Client::Options options;
  const std::map<std::string, std::function<void(const std::string&)>> setters = {
      {"--server", [&](const std::string& value) { options.server = value; }},
      {"--analytics", [&](const std::string& value) { options.analytics = value; }},
      {"--replay", [&](const std::string& value) { options.replay = value; }},
      {"--subscriptions", [&](const std::string& value) { options.test_subscriptions = value == "test"; }},
      {"--adverts", [&](const std::string& value) { options.test_adverts = value == "test"; }},
  };
  for (std::size_t i = 0; i < words.size(); i += 2) {
    const std::string& name = words[i];
    const auto setter = setters.find(name);
    const bool is_known = setter != setters.end();
    const bool has_value = i + 1 < words.size();
    if (!is_known || !has_value) {
      throw runtime::WrongOption("unknown option or missing value: " + name + "; --help lists the options");
    }
    const auto& set_option = setter->second;
    set_option(words[i + 1]);
  }
  return options;
}

// Sets the window's icon. If that fails, the error is only logged.
static void showIcon(runtime::Application& application) {
  constexpr int size = 128;
  application.errors.guard([&] {
    const auto coin = runtime::Picture::load(application.files.path("assets/ui/coin0009.png"));
    application.window()->setIcon(coin->scaled(size, size));
  });
}

int main(int count, char** words) {
  runtime::ignoreOutputSignals();
  const auto start = [](runtime::Application& application, const std::vector<std::string>& options) {
    showIcon(application);
    const auto client = std::make_shared<lobby::Client>(application, optionsOf(options));
    const auto is_lobby_shown = [&client = *client] { return client.preloader == nullptr; };
    return runtime::Scene(client, is_lobby_shown);
  };
  return runtime::runProgram(count, words, "Morvane", start);
}
