#include "server/game_server.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "net/http.h"
#include "server/first_clans.h"
#include "server/secret.h"

using runtime::Record;

namespace server {

// Returns the id by which clients can tell this server from others, which may have had the same address. It
// is created at the first start and saved in the database.
static std::string idOfServer(Database& database) {
  static constexpr char key[] = "server_id";
  const std::optional<Record> saved = database.find(Database::Table::state, key);
  if (saved) return runtime::toText(*saved);
  const std::string id = randomSecret();
  database.runTransaction([&] { database.save(Database::Table::state, key, id); });
  return id;
}

GameServer::GameServer(const Rules& rules, const runtime::Clock& clock, runtime::Log& fullLog,
                       const Options& options)
    : options_(options),
      logLimiter_(fullLog, clock),
      timers_(clock, errors_),
      sessions_(timers_, logLimiter_.log, sessionCallbacks()),
      database_(options.database, [&fullLog](const std::string& line) { fullLog.write(line); }),
      game_(rules, database_, clock, timers_, {.limited = logLimiter_.log, .full = fullLog}, clientsOfGame()),
      clientEvents_(game_, sessions_, options.newPlayersModel),
      testServices_(game_),
      waitingLine_(clock),
      http_(options_.address, options_.port, [this](const auto& exchange) { enqueue(exchange); }) {
  const std::string& publicAddress = options_.publicAddress;
  const bool canGamesConnect = publicAddress.empty() || net::HTTP::isEncryptedOrLocal(publicAddress);
  if (!canGamesConnect) {
    throw std::runtime_error(publicAddress +
                             ": games only connect to a public address that begins with https://");
  }

  http_.onTooManyConnections = [this](const std::string& origin) {
    logLimiter_.handleFor(origin, [&] {
      logLimiter_.log.write("Rejected a connection from " + origin + ": too many connections");
    });
  };
  const std::size_t cacheMegabytes = rules.number("rules.database.memory_mb");
  database_.setCacheSize(cacheMegabytes << 20);
  game_.pictures.server = address();
  sessions_.serverId = idOfServer(database_);

  beginClans(rules, database_, clock.unixTime());  // only if the database has none
  game_.wars.scheduleSavedWars();
  game_.runningDuels.resumeAfterRestart();
  diskTimer_.start();
}

// Returns the functions that `sessions_` calls when clients log in, send something or leave. This only
// happens in `turn`, when all members exist.
Sessions::Callbacks GameServer::sessionCallbacks() {
  const auto isInDuel = [this](const std::string& player, const std::string& clientRun) {
    return game_.runningDuels.fightsIn(player, clientRun);
  };
  return {.login = std::bind_front(&ClientEvents::onLogin, &clientEvents_),
          .onRequest = std::bind_front(&ClientEvents::onRequest, &clientEvents_),
          .onPublish = std::bind_front(&ClientEvents::onPublish, &clientEvents_),
          .onLeave = std::bind_front(&ClientEvents::onLeave, &clientEvents_),
          .isInDuel = isInDuel,
          .mayRead = std::bind_front(&ClientEvents::mayRead, &clientEvents_)};
}

// Returns the functions by which the game reaches players' clients.
Game::Clients GameServer::clientsOfGame() {
  return {.push = std::bind_front(&Sessions::push, &sessions_),
          .publish = std::bind_front(&Sessions::publish, &sessions_),
          .unsubscribe = std::bind_front(&Sessions::unsubscribe, &sessions_),
          .online = std::bind_front(&Sessions::online, &sessions_),
          .isSilent = std::bind_front(&Sessions::isSilent, &sessions_),
          .clientRunOf = std::bind_front(&Sessions::clientRunOf, &sessions_)};
}

std::string GameServer::address() const {
  if (!options_.publicAddress.empty()) return options_.publicAddress;
  const bool listensEverywhere = options_.address == "0.0.0.0";  // to which clients can't connect
  const std::string host = listensEverywhere ? "127.0.0.1" : options_.address;
  return "http://" + host + ":" + std::to_string(http_.port());
}

void GameServer::turn(int milliseconds) {
  const bool areRequestsWaiting = !waitingLine_.isEmpty();
  http_.turn(areRequestsWaiting ? 0 : milliseconds);  // receives requests, and adds them to `waitingLine_`
  waitingLine_.serve();
  timers_.turn();
  game_.wars.continueDueWars();
  sessions_.flush(/*isBusy=*/!waitingLine_.isEmpty());  // sends the messages that have accumulated
  logLimiter_.turn();
}

// Called when a request has arrived. Adds it to the waiting line, which calls the function below when it is
// the request's turn, and again while that returns true.
void GameServer::enqueue(const HttpServer::ExchangePtr& exchange) {
  const auto request = sessions_.makeRequest(exchange);
  waitingLine_.add(accountsToCharge(*request), [this, request] {
    bool isUnfinished = false;  // stays false if `serve` throws
    const auto serveNextPart = [&] { isUnfinished = serve(*request); };
    const auto serveSafely = [&] { errors_.guard(serveNextPart); };  // logs exceptions
    const std::string& nameInLog = request->asker;  // the player, or the address before a login
    logLimiter_.handleFor(nameInLog, serveSafely);
    return isUnfinished;
  });
}

// An account and an address are charged for the time that a request takes; "" isn't charged. The more both
// have used lately, the longer their requests wait while there are others.
WaitingLine::Asker GameServer::accountsToCharge(const Sessions::Request& request) const {
  static constexpr std::size_t longestLogin = 4 << 10;  // bytes
  const bool isLoggedIn = !request.player.empty();
  if (isLoggedIn) {
    // Regular players only pay for themselves, so they don't wait because of others at the same address.
    const bool isRegular = clientEvents_.isRegular(request.player);
    return {.account = request.player, .address = isRegular ? "" : request.origin};
  }

  // Long requests without a session get an account of their own, so that they can't delay logins.
  const bool isTooLongForLogin = request.exchange->body.size() > longestLogin;
  const std::string account = isTooLongForLogin ? "strangers from " + request.origin : "";
  return {.account = account, .address = request.origin};
}

// Handles a part of the request. Returns true if there is more to do.
bool GameServer::serve(Sessions::Request& request) {
  HttpServer::Exchange& exchange = *request.exchange;
  if (exchange.isTooLong) {
    logLimiter_.log.write("Rejected a request from " + request.asker + ": it is too long");
    exchange.answer(/*body=*/"", /*status=*/413);
    return false;
  }
  if (exchange.path.ends_with("/selector/")) {
    sendAddress(exchange);
    return false;
  }
  const bool isForSession = exchange.path.find("/bayeux") != std::string::npos;
  if (isForSession) return sessions_.handleNextMessage(request);

  const bool isServed = options_.testStore && testServices_.serve(exchange);
  if (!isServed) exchange.answer(/*body=*/"", /*status=*/404);
  return false;
}

// Clients first ask for the server's address. The answer is a script that calls a function of the client,
// such as `123({"node_url": "http://127.0.0.1:7780"})`. Only numbers are accepted as the function's name.
void GameServer::sendAddress(HttpServer::Exchange& exchange) const {
  const std::string callback = exchange.parameter("callback");
  const bool isNumber =
      std::ranges::all_of(callback, [](char digit) { return digit >= '0' && digit <= '9'; });
  const std::string function = isNumber ? callback : "";
  const Record argument = {{"node_url", address()}};
  exchange.answer(function + "(" + argument.dump() + ")");
}

}  // namespace server
