#include "server/game_server.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "lobby/rules/login_keys.h"
#include "lobby/rules/user_keys.h"
#include "net/http.h"
#include "server/answers.h"
#include "server/clean_text.h"
#include "server/first_clans.h"
#include "server/mail.h"
#include "server/operations.h"
#include "server/restrictions.h"

using lobby::LoginKey, lobby::StatisticKey, lobby::UserKey;
using runtime::member, runtime::Record, runtime::toText;

namespace server {

// Lines that clients cause are written to `limitedLog_`: `logLimiter_` passes them on to `fullLog` until the
// client's limit is reached. These members are declared first, since all others may log.
GameServer::GameServer(const Rules& rules, const runtime::Clock& clock, runtime::Log& fullLog,
                       const Options& options)
    : logLimiter_(fullLog, clock),
      timers_(clock, errors_),
      sessions(timers_, limitedLog_, sessionCallbacks()),  // called only in `turn`, when all members exist
      database(options.database, [&fullLog](const std::string& line) { fullLog.write(line); }),
      options_(options),
      clock_(clock),
      game_(rules, database, clock, timers_, limitedLog_, std::bind_front(&Sessions::push, &sessions),
            std::bind_front(&Sessions::publish, &sessions)),
      accounts_(game_, options.newPlayersModel),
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
      limitedLog_.write("Rejected a connection from " + origin + ": too many connections");
    });
  };

  // What the game needs from the server
  const std::size_t cacheMegabytes = rules.number("rules.database.memory_mb");
  database.setCacheSize(cacheMegabytes << 20);
  game_.logAlways = [&fullLog](const std::string& line) { fullLog.write(line); };
  game_.pictures.server = address();
  game_.unsubscribe = std::bind_front(&Sessions::unsubscribe, &sessions);
  game_.online = std::bind_front(&Sessions::online, &sessions);
  game_.clientRunOf = std::bind_front(&Sessions::clientRunOf, &sessions);

  beginClans(rules, database, clock.unixTime());  // only if the database has none
  game_.wars.scheduleSavedWars();
  game_.runningDuels.resumeAfterRestart();
}

// Returns the functions that `sessions` calls when clients log in, send something or leave.
Sessions::Callbacks GameServer::sessionCallbacks() {
  const auto onLeave = [this](const std::string& player, bool hasLoggedOut) {
    game_.runTransaction([&] { game_.duels.suspendOrLeave(player, hasLoggedOut); });
  };
  const auto isInDuel = [this](const std::string& player, const std::string& clientRun) {
    return game_.runningDuels.fightsIn(player, clientRun);
  };
  return {.login = std::bind_front(&GameServer::login, this),
          .onRequest = std::bind_front(&GameServer::handleRequest, this),
          .onPublish = std::bind_front(&GameServer::handlePublished, this),
          .onLeave = onLeave,
          .isInDuel = isInDuel,
          .mayRead = std::bind_front(&GameServer::mayRead, this)};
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
  sessions.flush(/*isBusy=*/!waitingLine_.isEmpty());  // sends the messages that have accumulated
  logLimiter_.turn();
}

// Called when a request has arrived. Adds it to the waiting line, which calls the function below when it is
// the request's turn, and again while that returns true.
void GameServer::enqueue(const HttpServer::ExchangePtr& exchange) {
  const auto request = sessions.makeRequest(exchange);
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
WaitingLine::Asker GameServer::accountsToCharge(const Sessions::Request& request) {
  static constexpr std::size_t longestLogin = 4 << 10;  // bytes
  const bool isLoggedIn = !request.player.empty();
  if (isLoggedIn) {
    // Regular players only pay for themselves, so they don't wait because of others at the same address.
    const bool isRegular = knownPlayers_[request.player].isRegular;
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
    limitedLog_.write("Rejected a request from " + request.asker + ": it is too long");
    exchange.answer(/*body=*/"", /*status=*/413);
    return false;
  }
  if (exchange.path.ends_with("/selector/")) {
    sendAddress(exchange);
    return false;
  }
  const bool isForSession = exchange.path.find("/bayeux") != std::string::npos;
  if (isForSession) return sessions.handleNextMessage(request);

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

// Logins

// Distinguishes regular players from accounts that were just created.
static bool isRegularPlayer(const Player& player) {
  static constexpr std::uint32_t enoughDuels = 10;
  return player.countedForAchievements(StatisticKey::DUELS_PLAYED) >= enoughDuels;
}

// Called when a client logs in.
Sessions::Login GameServer::login(const Record& authentication, const HttpServer::Exchange& asker) {
  const auto onIdentified = [&](Player& player) { prepareSession(player, authentication); };
  return accounts_.login(authentication, asker, onIdentified);
}

// Updates the record that the player gets after the login.
void GameServer::prepareSession(Player& player, const Record& authentication) {
  static constexpr std::size_t longestLanguage = 10;
  player.record["logins"] = runtime::toUnsigned(player.record["logins"]) + 1;
  player.record["language"] = cleaned(toText(member(authentication, "lang")), longestLanguage);

  // Only records of new players contain mail, which is moved to the mailbox at their first login.
  const Record letters = member(player.record, "mail");
  if (!letters.is_null()) {
    player.record.erase("mail");
    fillMailbox(game_, player.id, letters);
  }

  player.session()[LoginKey::HAS_MAIL_TO_FETCH] = hasNewMail(game_, player);
  player.session()[LoginKey::SEASONS] = game_.ranking.seasons();
  player.session()[LoginKey::BAN] = banOf(player);
  player.user()[UserKey::LAST_LOGIN_MS] = player.now;
  game_.calendar.updateEvents(player);
  game_.wars.notifyAfterLogin(player);

  const double gameClockStart = clock_.unixTime() - player.now;
  knownPlayers_[player.id] = {.gameClockStart = gameClockStart, .isRegular = isRegularPlayer(player)};
}

// Requests

// The name of "misc.commands" includes its command: "misc: practice_reward".
static std::string operationNameOf(const Record& request) {
  static constexpr std::string_view suffix = ".commands";
  const std::string name = toText(member(request, "__cmd"));
  if (!name.ends_with(suffix)) return name;
  const std::string area = name.substr(0, name.size() - suffix.size());
  const std::string command = toText(member(request, "command"));
  return area + ": " + command;
}

// Clients only get the texts of refusals, since others may contain file names. After "busy", clients retry.
static std::string errorForClients(const std::exception& error) {
  if (dynamic_cast<const Refusal*>(&error)) return error.what();
  if (dynamic_cast<const Database::Busy*>(&error)) return "busy";
  return "failed";
}

// Adds what clients show all the time to each answer.
static void addStatus(Game& game, const Player& player, Record& answer) {
  answer["__a"] = runtime::toUnsigned(member(player.user(), UserKey::ACHIEVEMENTS));
  answer["__m"] = hasNewMail(game, player);
  const Clan* clan = player.clan();
  if (!clan) return;
  answer["__ct"] = clan->treasury();  // the clan's coins
  answer["__ph"] = runtime::toUnsigned(member(player.user(), UserKey::PENDING_HONOR_X100));
}

// Called for each request of a player's client, such as "misc.commands".
void GameServer::handleRequest(const std::string& player, const Record& data) {
  const std::string name = operationNameOf(data);
  const OperationRow* operation = findOperation(name);
  if (!operation) {
    limitedLog_.write(player + " sent an unknown request: " + quote(name));
    return answerWithFailure(player, data, "unknown_request");
  }

  Record answer;
  const auto runOperation = [&] {
    // Banned players can still fetch their data, which contains the ban.
    const bool isForbidden = name != "users.fetch_own_data" && !banOf(game_.player(player)).is_null();
    rejectUnless(!isForbidden, "banned");
    answer = answerOnce(*operation, {game_, player, data});
    const Player& asker = game_.player(player);
    knownPlayers_[player].isRegular = isRegularPlayer(asker);
    addStatus(game_, asker, answer);
  };
  try {
    game_.runTransaction(runOperation, [&] { answerRequest(player, data, std::move(answer)); });
  } catch (const CodedRefusal& refusal) {
    // A normal answer, for which the client has a message
    answerRequest(player, data, {{"error", refusal.what()}});
  } catch (const std::exception& error) {
    limitedLog_.write(player + ", " + quote(name) + ": " + messageForLog(error));
    answerWithFailure(player, data, errorForClients(error));
  }
}

// Sends the answer with the request's id, by which the client finds the function that waits for it.
void GameServer::answerRequest(const std::string& player, const Record& request, Record answer) {
  const Record& requestId = member(request, "__cbid");
  const bool expectsAnswer = !requestId.is_null();
  if (!expectsAnswer) return;
  answer["__cbid"] = requestId;
  answer["__g_time"] = clock_.unixTime() - knownPlayers_[player].gameClockStart;  // the player's game clock
  sessions.answer(player, std::move(answer));
}

// For the client, "__error" means that the request has failed, and "__noncritical" keeps the session.
void GameServer::answerWithFailure(const std::string& player, const Record& request,
                                   const std::string& error) {
  answerRequest(player, request, {{"__error", error}, {"__noncritical", true}});
}

// Called when a player subscribes to a channel.
bool GameServer::mayRead(const std::string& player, const std::string& channel) {
  const bool isChat = channel.starts_with(Chat::channelPrefix);
  if (!isChat) return true;  // such as "/arena/room"
  bool isAllowed = false;
  // Players can only be loaded in a transaction.
  game_.runTransaction([&] { isAllowed = game_.chat.mayRead(game_.player(player), channel); });
  return isAllowed;
}

// Called when a player publishes a message on a channel, such as "/chat/global_en/say". The answer is sent on
// the same channel.
void GameServer::handlePublished(const std::string& player, const std::string& channel, const Record& data) {
  const bool isChat = channel.starts_with(Chat::channelPrefix);
  // The names of such operations begin with a slash, as in "/arena/command". Others can't be called in this
  // way.
  const OperationRow* operation = channel.starts_with("/") ? findOperation(channel) : nullptr;
  rejectUnless(isChat || operation, "unknown channel");

  Record answer;
  const auto handle = [&] {
    Player& sender = game_.player(player);
    rejectUnless(banOf(sender).is_null(), "banned");
    if (isChat) {
      answer = game_.chat.handleMessage(sender, channel, data);
    } else {
      answer = operation->run({game_, player, data});
    }
  };
  game_.runTransaction(handle, [&] { sessions.deliver(player, channel.c_str(), std::move(answer)); });
}

}  // namespace server
