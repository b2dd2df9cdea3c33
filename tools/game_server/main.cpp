// Runs the game server, for lobbies on this machine or on others.
#include <fcntl.h>
#include <sys/file.h>
#include <sys/resource.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <cstdio>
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
      constexpr useconds_t pause = 20000;  // microseconds
      usleep(pause);                       // the other server is just starting or ending
    }
    write("");  // removes the address of an earlier server
    return "";
  }
  // The server can run without this file, so errors are ignored.
  void write(const std::string& address) {
    const bool isCleared = ftruncate(file_, 0) == 0;
    if (!isCleared) return;
    [[maybe_unused]] const ssize_t size = pwrite(file_, address.data(), address.size(), /*offset=*/0);
  }

 private:
  // Returns false if another server holds the lock. If the file can't be locked at all, the server runs
  // without.
  bool lock() {
    const bool isLocked = flock(file_, LOCK_EX | LOCK_NB) == 0;
    if (isLocked) return true;
    const bool isLockedByOther = errno == EWOULDBLOCK;
    return !isLockedByOther;
  }
  // Returns the address in the file, or "" if there is none.
  std::string read() {
    char text[256];
    const ssize_t size = pread(file_, text, sizeof text, /*offset=*/0);
    if (size <= 0) return "";
    return {text, static_cast<std::size_t>(size)};
  }

  const int file_;
};

// Each game holds a lock on this file. Returns true if no game is running any more. The file then stays
// locked, so that new games wait until this program has ended.
static bool haveGamesEnded(const std::string& lockFile) {
  const int file = open(lockFile.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
  if (file < 0) {
    // Games may still be running, unless the file's folder is gone.
    const bool isFolderGone = errno == ENOENT;
    return isFolderGone;
  }
  const bool isLockedByUs = flock(file, LOCK_EX | LOCK_NB) == 0;
  if (!isLockedByUs) close(file);
  return isLockedByUs;
}

// These signals end the program properly, so that the database is a single file afterwards.
static volatile std::sig_atomic_t isEnded = 0;  // becomes 1 when a signal arrives
static void handleSignals() {
  const auto end = [](int /*signal*/) { isEnded = 1; };
  std::signal(SIGTERM, end);
  std::signal(SIGINT, end);  // Ctrl+C

  // SIGHUP means that the terminal was closed. If nohup has made the program ignore this signal, it stays
  // ignored.
  const auto earlierHandler = std::signal(SIGHUP, SIG_IGN);
  const bool wasIgnored = earlierHandler == SIG_IGN;
  if (!wasIgnored) std::signal(SIGHUP, end);
}

// Raises the limit of open files as far as the system allows, since each player holds two connections.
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
    const bool isPortTaken = error.code() == std::errc::address_in_use;
    const bool canUseOtherPort = isPortTaken && !isPortFixed;
    if (!canUseOtherPort) throw;
  }
  const std::string usualPort = std::to_string(options.port);
  options.port = 0;  // any free one
  auto server = std::make_unique<server::GameServer>(rules, clock, log, options);
  log.write("Port " + usualPort + " is in use, maybe by another user's game. This server is at " +
            server->address());
  return server;
}

struct Settings {
  server::GameServer::Options server;
  std::string rulesFile;
  std::string lockFile;  // held by games; "" if the server doesn't end with them
  bool hasPort = false;

  bool isPublic() const { return !server.publicAddress.empty(); }
};

static std::runtime_error wrongOption(const std::string& name) {
  return std::runtime_error("unknown option or missing value: " + name + "; --help lists the options");
}
// Reads the options that `help` describes. `words` are names and values in turn.
static Settings parse(const std::vector<std::string>& words, const std::string& defaultDatabase) {
  Settings settings{.server = {.database = defaultDatabase}, .rulesFile = {}, .lockFile = {}};
  server::GameServer::Options& server = settings.server;
  for (std::size_t i = 0; i < words.size(); i += 2) {
    const std::string& name = words[i];
    const bool hasValue = i + 1 < words.size();
    if (!hasValue) throw wrongOption(name);
    const std::string& value = words[i + 1];
    if (name == "--address") {
      server.address = value;
    } else if (name == "--public") {
      const std::size_t lengthWithoutSlashes = value.find_last_not_of('/') + 1;
      server.publicAddress = value.substr(0, lengthWithoutSlashes);
    } else if (name == "--port") {
      server.port = static_cast<std::uint16_t>(std::stoi(value));
      settings.hasPort = true;
    } else if (name == "--database") {
      server.database = value;
    } else if (name == "--like") {
      server.newPlayersModel = value;
    } else if (name == "--rules") {
      settings.rulesFile = value;
    } else if (name == "--store") {
      server.testStore = value == "test";
    } else if (name == "--while") {
      settings.lockFile = value;
    } else {
      throw wrongOption(name);
    }
  }
  return settings;
}

// Returns when a signal has ended the program, or when all games have ended. `lockFile` is "" if the server
// doesn't end with the games.
static void runUntilEnd(server::GameServer& server, server::PatientClock& clock,
                        const std::string& lockFile) {
  constexpr double pause = 200;  // milliseconds between two checks of the lock
  double lastCheck = clock.milliseconds();
  while (!isEnded) {
    clock.followSystemClock();
    server.turn(/*milliseconds=*/200);
    if (lockFile.empty()) continue;
    const bool isCheckDue = clock.milliseconds() >= lastCheck + pause;
    if (!isCheckDue) continue;
    lastCheck = clock.milliseconds();
    if (haveGamesEnded(lockFile)) return;
  }
}

// Runs the server until it ends. Returns the program's exit code.
static int serve(const std::vector<std::string>& words) {
  runtime::Application application({});
  const std::string defaultDatabase = application.files.userPath("server.db").string();
  const Settings settings = parse(words, defaultDatabase);
  const std::string& database = settings.server.database;
  AddressFile addressFile(database);
  const std::string otherServer = addressFile.lockOrReadOther();
  if (!otherServer.empty()) {
    // ./run then uses the other server. But nobody could reach a new public server, so that is an error.
    if (settings.isPublic()) {
      throw std::runtime_error(database + " is already in use by the server at " + otherServer);
    }
    std::printf("%s\n", otherServer.c_str());
    return 0;
  }

  allowManyConnections();
  handleSignals();
  const server::Rules rules(application.files.path("assets"), settings.rulesFile);
  server::PatientClock clock(*application.clock, application.log);
  const bool isPortFixed = settings.hasPort || settings.isPublic();
  const auto server = start(rules, clock, application.log, settings.server, isPortFixed);
  const std::string address = server->address();
  addressFile.write(address);
  std::printf("%s\n", address.c_str());
  std::fflush(stdout);  // ./run waits for this line
  runUntilEnd(*server, clock, settings.lockFile);
  addressFile.write("");  // so that new games don't connect to this server
  return 0;
}

int main(int count, char** words) {
  runtime::ignoreOutputSignals();
  const std::vector<std::string> arguments(words + 1, words + count);
  const bool asksForHelp = !arguments.empty() && arguments[0] == "--help";
  if (asksForHelp) {
    std::fputs(help, stdout);
    return 0;
  }
  try {
    return serve(arguments);
  } catch (const std::exception& error) {
    std::fprintf(stderr, "game_server: %s\n", error.what());
    return 1;
  }
}
