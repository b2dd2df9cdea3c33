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
    while (!lock()) {
      const std::string otherServer = read();
      if (!otherServer.empty()) return otherServer;
      constexpr useconds_t pause = 20000;
      usleep(pause);  // the other server is just starting or ending
    }
    write("");
    return "";
  }
  void write(const std::string& address) {
    // The server can run without this file, so errors are ignored. The compiler demands that they are
    // checked.
    if (ftruncate(file_, 0) != 0 || pwrite(file_, address.data(), address.size(), 0) < 0) return;
  }

 private:
  // Returns false if another server holds the lock. If the file can't be locked at all, the server runs
  // without.
  bool lock() { return flock(file_, LOCK_EX | LOCK_NB) == 0 || errno != EWOULDBLOCK; }
  std::string read() {
    char text[256];
    const ssize_t size = pread(file_, text, sizeof text, 0);
    return size > 0 ? std::string(text, static_cast<std::size_t>(size)) : "";
  }

  const int file_;
};

// True if no game is running any more. The file then stays locked, so that new games wait until this program
// has ended. If the file can't be opened, games may still be running, unless its folder is gone.
static bool haveGamesEnded(const std::string& lockFile) {
  const int file = open(lockFile.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
  if (file < 0) return errno == ENOENT;
  const bool isLockedByUs = flock(file, LOCK_EX | LOCK_NB) == 0;
  if (!isLockedByUs) close(file);
  return isLockedByUs;
}

// These signals end the program properly, so that the database is a single file afterwards.
static volatile std::sig_atomic_t isEnded = 0;
static void handleSignals() {
  const auto end = [](int) { isEnded = 1; };
  for (const int signal : {SIGTERM, SIGINT}) std::signal(signal, end);
  // SIGHUP means that the terminal was closed. If nohup has made the program ignore this signal, it stays
  // ignored.
  const bool wasIgnored = std::signal(SIGHUP, SIG_IGN) == SIG_IGN;
  if (!wasIgnored) std::signal(SIGHUP, end);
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

struct Settings {
  server::GameServer::Options server;
  std::string rulesFile;
  std::string lockFile;  // held by games; "" if the server doesn't end with them
  bool hasPort = false;

  bool isPublic() const { return !server.publicAddress.empty(); }
};

static Settings parse(const std::vector<std::string>& words, const std::string& defaultDatabase) {
  Settings settings{.server = {.database = defaultDatabase}, .rulesFile = {}, .lockFile = {}};
  server::GameServer::Options& server = settings.server;
  const std::map<std::string, std::function<void(const std::string&)>> setters = {
      {"--address", [&](const std::string& value) { server.address = value; }},
      {"--public",
       [&](const std::string& value) {
         const std::size_t lengthWithoutSlashes = value.find_last_not_of('/') + 1;
         server.publicAddress = value.substr(0, lengthWithoutSlashes);
       }},
      {"--port",
       [&](const std::string& value) {
         server.port = static_cast<std::uint16_t>(std::stoi(value));
         settings.hasPort = true;
       }},
      {"--database", [&](const std::string& value) { server.database = value; }},
      {"--like", [&](const std::string& value) { server.newPlayersModel = value; }},
      {"--rules", [&](const std::string& value) { settings.rulesFile = value; }},
      {"--store", [&](const std::string& value) { server.testStore = value == "test"; }},
      {"--while", [&](const std::string& value) { settings.lockFile = value; }},
  };
  for (std::size_t i = 0; i < words.size(); i += 2) {
    const auto setter = setters.find(words[i]);
    const bool hasValue = i + 1 < words.size();
    if (setter == setters.end() || !hasValue)
      throw std::runtime_error("unknown option or missing value: " + words[i] + "; --help lists the options");
    const auto& set = setter->second;
    set(words[i + 1]);
  }
  return settings;
}

// Returns when a signal has ended the program, or when all games have ended.
static void runUntilEnd(server::GameServer& server, const runtime::Clock& clock,
                        const std::string& lockFile) {
  constexpr double pause = 200;  // milliseconds between two checks of the lock
  double lastCheck = clock.milliseconds();
  while (!isEnded) {
    server.turn(200);
    const bool isCheckDue = !lockFile.empty() && clock.milliseconds() >= lastCheck + pause;
    if (!isCheckDue) continue;
    lastCheck = clock.milliseconds();
    if (haveGamesEnded(lockFile)) return;
  }
}

static int serve(const std::vector<std::string>& words) {
  runtime::Application application({});
  const Settings settings = parse(words, application.userFile("server.db").string());
  AddressFile addressFile(settings.server.database);
  const std::string otherServer = addressFile.lockOrReadOther();
  if (!otherServer.empty()) {
    if (settings.isPublic()) {
      throw std::runtime_error(settings.server.database + " is already in use by the server at " +
                               otherServer);
    }
    std::printf("%s\n", otherServer.c_str());
    return 0;
  }

  allowManyConnections();
  handleSignals();
  const server::Rules rules(application.file("assets"), settings.rulesFile);
  const server::PatientClock clock(*application.clock, application.log);
  const bool isPortFixed = settings.hasPort || settings.isPublic();
  const auto server = start(rules, clock, application.log, settings.server, isPortFixed);
  addressFile.write(server->address());
  std::printf("%s\n", server->address().c_str());
  std::fflush(stdout);
  runUntilEnd(*server, *application.clock, settings.lockFile);
  addressFile.write("");  // so that new games don't connect to this server
  return 0;
}

int main(int count, char** words) {
  runtime::ignoreOutputSignals();
  if (count > 1 && std::string_view(words[1]) == "--help") {
    std::fputs(help, stdout);
    return 0;
  }
  try {
    return serve({words + 1, words + count});
  } catch (const std::exception& error) {
    std::fprintf(stderr, "game_server: %s\n", error.what());
    return 1;
  }
}
