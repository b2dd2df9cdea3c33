// Runs the game server, for lobbies on this machine or on others.
#include <fcntl.h>
#include <sys/file.h>
#include <sys/resource.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <cstdio>
#include <map>
#include <memory>
#include <system_error>

#include "runtime/application.h"
#include "runtime/program.h"
#include "server/game_server.h"
#include "server/patient_clock.h"

static constexpr char help[] = R"(game_server [OPTION VALUE]...
Runs the game server until it is stopped by Ctrl+C or SIGTERM. Prints its address as soon as games can connect. If
a server with the same database is already running, prints the address of that one and exits.

  --address 127.0.0.1  network address to listen on
  --public https://…   address for games on other machines: that of a web server that forwards requests to this port
  --port 7780          0 chooses a free one; so does the default if another program uses 7780
  --database FILE      players and clans; by default server.db in the user's folder
  --like rich          new players start as this player of assets/data/server.json
  --rules FILE.json    replaces single values of server.json
  --store test         test store, which sells everything for free
  --while FILE         exits when no process holds a lock (flock) on FILE any more
)";

// The file beside a database that has the address of its server. The server holds a lock on it while it runs.
class AddressFile {
 public:
  explicit AddressFile(const std::string& database)
      : file_(open((database + ".address").c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600)) {}
  ~AddressFile() { close(file_); }
  AddressFile(const AddressFile&) = delete;

  // Returns the address of another server that already uses this database. If there is none, locks the file
  // and returns "".
  std::string lockOrReadOther() {
    static constexpr useconds_t pause = 20000;
    while (flock(file_, LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK) {
      char text[256];
      const ssize_t size = pread(file_, text, sizeof text, 0);
      if (size > 0) return {text, static_cast<std::size_t>(size)};
      usleep(pause);  // the other server is just starting or ending
    }
    write("");
    return "";
  }
  void write(const std::string& address) {
    if (ftruncate(file_, 0) != 0 || pwrite(file_, address.data(), address.size(), 0) < 0) return;
  }

 private:
  const int file_;
};

// True if no game is running any more. The file then stays locked, so that new games wait until this program
// has ended. If the file can't be opened, games may still be running, unless its folder is gone.
static bool isOver(const std::string& playing) {
  const int lock = open(playing.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
  if (lock < 0) return errno == ENOENT;
  if (flock(lock, LOCK_EX | LOCK_NB) == 0) return true;
  close(lock);
  return false;
}

// These signals end the program properly, so that the database is a single file afterwards.
static volatile std::sig_atomic_t isEnded = 0;
static void handleSignals() {
  const auto end = [](int) { isEnded = 1; };
  for (const int signal : {SIGTERM, SIGINT}) std::signal(signal, end);
  // SIGHUP means that the terminal was closed. If nohup has made the program ignore this signal, it stays
  // ignored.
  if (std::signal(SIGHUP, SIG_IGN) != SIG_IGN) std::signal(SIGHUP, end);
}

// Raises the limit of open files, since each player holds two connections.
static void allowManyConnections() {
  rlimit files{};
  getrlimit(RLIMIT_NOFILE, &files);
  files.rlim_cur = files.rlim_max;
  setrlimit(RLIMIT_NOFILE, &files);
}

// Uses any free port if the usual one is taken, by another program or by the game of another user on this
// machine. A fixed port can't be replaced, since the web server in front of this one wouldn't find the new
// one.
static std::unique_ptr<server::GameServer> start(const server::Rules& rules, const runtime::Clock& clock,
                                                 runtime::Log& log, server::GameServer::Options options,
                                                 bool isPortFixed) {
  try {
    return std::make_unique<server::GameServer>(rules, clock, log, options);
  } catch (const std::system_error& error) {
    if (isPortFixed || error.code() != std::errc::address_in_use) throw;
  }
  options.port = 0;
  return std::make_unique<server::GameServer>(rules, clock, log, options);
}

static int serve(const std::vector<std::string>& words) {
  runtime::Application application({});
  std::string playing, rulesFile;
  bool isPortNamed = false;
  server::GameServer::Options options{.database = application.userFile("server.db").string()};
  const std::map<std::string, std::function<void(const std::string&)>> settings = {
      {"--address", [&](const std::string& value) { options.address = value; }},
      {"--public",
       [&](const std::string& value) {
         options.publicAddress = value.substr(0, value.find_last_not_of('/') + 1);
       }},
      {"--port",
       [&](const std::string& value) {
         options.port = static_cast<std::uint16_t>(std::stoi(value));
         isPortNamed = true;
       }},
      {"--database", [&](const std::string& value) { options.database = value; }},
      {"--like", [&](const std::string& value) { options.like = value; }},
      {"--rules", [&](const std::string& value) { rulesFile = value; }},
      {"--store", [&](const std::string& value) { options.testStore = value == "test"; }},
      {"--while", [&](const std::string& value) { playing = value; }},
  };
  for (std::size_t i = 0; i < words.size(); i += 2) {
    const auto setting = settings.find(words[i]);
    if (setting == settings.end() || i + 1 == words.size()) {
      throw std::runtime_error("unknown option or missing value: " + words[i] + "; --help lists the options");
    }
    setting->second(words[i + 1]);
  }

  AddressFile sign(options.database);
  const bool isPublic = !options.publicAddress.empty();
  if (const std::string other = sign.lockOrReadOther(); !other.empty()) {
    if (isPublic) throw std::runtime_error(options.database + " is already in use by the server at " + other);
    std::printf("%s\n", other.c_str());
    return 0;
  }
  allowManyConnections();
  handleSignals();
  const server::Rules rules(application.file("assets"), rulesFile);
  const server::PatientClock clock(*application.clock, application.log);
  const auto server = start(rules, clock, application.log, options, isPortNamed || isPublic);
  sign.write(server->address());
  std::printf("%s\n", server->address().c_str());
  std::fflush(stdout);
  static constexpr double pause = 200;  // milliseconds between two checks of the lock
  double looked = application.clock->milliseconds();
  while (!isEnded) {
    server->turn(200);
    if (playing.empty() || application.clock->milliseconds() < looked + pause) continue;
    looked = application.clock->milliseconds();
    if (isOver(playing)) break;
  }
  sign.write("");  // so that new games don't connect to this server
  return 0;
}

int main(int count, char** words) {
  runtime::ignoreOutputSignals();
  if (count > 1 && std::string_view(words[1]) == "--help") return std::fputs(help, stdout), 0;
  try {
    return serve({words + 1, words + count});
  } catch (const std::exception& error) {
    std::fprintf(stderr, "game_server: %s\n", error.what());
    return 1;
  }
}
