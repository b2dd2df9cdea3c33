// Serves the game to lobbies on this machine, or to others.
#include <fcntl.h>
#include <sys/file.h>
#include <sys/resource.h>
#include <unistd.h>

#include <cstdio>
#include <map>

#include "net/http.h"
#include "runtime/application.h"
#include "runtime/program.h"
#include "runtime/text.h"
#include "server/game_server.h"
#include "server/patient_clock.h"

static constexpr char help[] = R"(game_server [OPTION VALUE]...
serves the game until it is ended, and prints its address when it is ready. If the port has a game server
already, it prints that one's and ends.
  --address 127.0.0.1  where it listens
  --public https://…   where players elsewhere find it: the address of a web server before it
  --port 7780          0: any that is free
  --database FILE      what players own lies there; otherwise in the user's folder
  --like rich          whom new players are like, of those in assets/data/server.json
  --rules FILE.json    lies over server.json and holds only what differs
  --store test         sells for no money, to whoever asks
  --while FILE         ends when nobody holds a lock (flock) on it any more
)";

// Without a file handle left nobody can tell. If its folder is gone, nobody will ever hold it.
static bool isFree(const std::string& file) {
  const int lock = open(file.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
  if (lock < 0) return errno == ENOENT;
  const bool taken = flock(lock, LOCK_EX | LOCK_NB) == 0;
  close(lock);
  return taken;
}

// What the server at that place says of itself; "" if there is none
static std::string ask(runtime::Application& application, const server::GameServer::Options& options) {
  static constexpr double patience = 2000;
  runtime::HttpClient client(application);
  net::HTTP http(application, client);
  std::string found;
  bool answered = false;
  http.RequestViaJSONP("http://" + options.address + ":" + std::to_string(options.port) + "/selector/",
                       patience, [&](bool, const runtime::Record& data) {
                         found = runtime::toText(runtime::member(data, "node_url"));
                         answered = true;
                       });
  while (!answered) {
    application.network.wait(100);
    application.turn();
  }
  return found;
}

// Each player holds two connections.
static void allowManyConnections() {
  rlimit files{};
  getrlimit(RLIMIT_NOFILE, &files);
  files.rlim_cur = files.rlim_max;
  setrlimit(RLIMIT_NOFILE, &files);
}

static int serve(const std::vector<std::string>& words) {
  runtime::Application application({});
  std::string holder, rulesFile;
  server::GameServer::Options options{.database = application.userFile("server.db").string()};
  const std::map<std::string, std::function<void(const std::string&)>> settings = {
      {"--address", [&](const std::string& value) { options.address = value; }},
      {"--public",
       [&](const std::string& value) {
         options.publicAddress = value.substr(0, value.find_last_not_of('/') + 1);
       }},
      {"--port",
       [&](const std::string& value) { options.port = static_cast<std::uint16_t>(std::stoi(value)); }},
      {"--database", [&](const std::string& value) { options.database = value; }},
      {"--like", [&](const std::string& value) { options.like = value; }},
      {"--rules", [&](const std::string& value) { rulesFile = value; }},
      {"--store", [&](const std::string& value) { options.testStore = value == "test"; }},
      {"--while", [&](const std::string& value) { holder = value; }},
  };
  for (std::size_t i = 0; i < words.size(); i += 2) {
    const auto setting = settings.find(words[i]);
    if (setting == settings.end() || i + 1 == words.size()) {
      throw std::runtime_error("what is " + words[i] + "? --help tells what there is.");
    }
    setting->second(words[i + 1]);
  }

  if (const std::string other = options.port == 0 ? "" : ask(application, options); !other.empty()) {
    std::printf("%s\n", other.c_str());
    return 0;
  }
  allowManyConnections();
  const server::Rules rules(application.file("assets"), rulesFile);
  const server::PatientClock clock(*application.clock, application.log);
  server::GameServer server(rules, clock, application.log, options);
  std::printf("%s\n", server.address().c_str());
  std::fflush(stdout);
  static constexpr double pause = 1000;  // between two looks at the lock
  double looked = application.clock->milliseconds();
  while (true) {
    server.turn(200);
    if (holder.empty() || application.clock->milliseconds() < looked + pause) continue;
    looked = application.clock->milliseconds();
    if (isFree(holder)) return 0;
  }
}

int main(int count, char** words) {
  runtime::outliveBrokenOutput();
  if (count > 1 && std::string_view(words[1]) == "--help") return std::fputs(help, stdout), 0;
  try {
    return serve({words + 1, words + count});
  } catch (const std::exception& error) {
    std::fprintf(stderr, "game_server: %s\n", error.what());
    return 1;
  }
}
