#include "server/game_server.h"

#include <algorithm>
#include <array>
#include <nlohmann/json.hpp>

#include "core/formats.h"
#include "lobby/rules/login_keys.h"
#include "lobby/rules/user_keys.h"
#include "net/http.h"
#include "platform/login_platform.h"
#include "runtime/bytes.h"
#include "runtime/text.h"
#include "server/answers.h"
#include "server/clean_text.h"
#include "server/first_clans.h"
#include "server/login_record.h"
#include "server/mail.h"
#include "server/operations.h"
#include "server/restrictions.h"
#include "server/store.h"

using lobby::LoginKey, lobby::StatisticKey, lobby::UserKey;
using runtime::member, runtime::Record, runtime::toNumber, runtime::toText;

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
      rules_(rules),
      clock_(clock),
      game_(rules, database, clock, timers_, limitedLog_, std::bind_front(&Sessions::push, &sessions),
            std::bind_front(&Sessions::publish, &sessions)),
      waitingLine_(clock),
      http_(options_.address, options_.port, [this](const auto& exchange) { enqueue(exchange); }) {
  (void)rules.value("players." + options_.newPlayersModel);  // throws if there is no such model player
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
  game_.runningDuels.resume();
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
  game_.wars.turn();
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

  const bool isServed = options_.testStore && serveTestServices(exchange);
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

// Services that run elsewhere for real players: the store, the payment gateway and the image server. Returns
// false if the path belongs to none of them.
bool GameServer::serveTestServices(HttpServer::Exchange& exchange) {
  const std::string& path = exchange.path;
  if (path == "/store/prices") {
    exchange.answer(storePrices(rules_).dump());
  } else if (path == "/store/payments") {
    const auto savePayment = [this](const Record& payment) {
      bookPayment(game_, payment);
      return std::string("booked");
    };
    serveStore(exchange, savePayment);
  } else if (path == "/store/subscriptions") {
    serveStore(exchange, [this](const Record& change) { return changeSubscription(game_, change); });
  } else if (path == "/payments/gp.php") {
    const bool paid = isPaid(game_, exchange.parameter("transid"), exchange.parameter("orderid"));
    exchange.answer(paid ? "true" : "false");
  } else {
    return serveImages(exchange);
  }
  return true;
}

// Keeps the pictures that clients upload, and sends them to others. Returns false for other requests, and if
// there is no such picture.
bool GameServer::serveImages(HttpServer::Exchange& exchange) {
  const std::string& path = exchange.path;
  const bool isUpload = path == "/images/upload.php" && exchange.method == "POST";
  if (isUpload) {
    const bool isAccepted = images_.upload(exchange.parameter("filename"), exchange.body);
    exchange.answer(/*body=*/"", /*status=*/isAccepted ? 200 : 400);
    return true;
  }

  static constexpr std::string_view folder = "/images/", ending = ".jpg";
  const bool isPicture = path.starts_with(folder) && path.ends_with(ending);
  if (!isPicture) return false;
  const std::size_t nameLength = path.size() - folder.size() - ending.size();
  const std::string name = path.substr(folder.size(), nameLength);
  const std::string* picture = images_.find(name);
  if (!picture) return false;
  exchange.headers["Content-Type"] = "image/jpeg";
  exchange.answer(*picture);
  return true;
}

// Parses a store's report. Throws a Refusal if that isn't possible.
static Record parseReport(const HttpServer::Exchange& exchange) {
  Record report;
  try {
    report = exchange.json();
  } catch (const std::exception& error) {
    throw Refusal(messageForLog(error));
  }
  rejectUnless(report.is_object(), "a payment has to be a JSON object");
  return report;
}

// Saves a store's report of a payment or a subscription, and confirms it only then: the store repeats reports
// that aren't confirmed. `saveReport` returns the answer.
void GameServer::serveStore(HttpServer::Exchange& exchange,
                            const std::function<std::string(const Record& report)>& saveReport) {
  try {
    const Record report = parseReport(exchange);
    std::string answer;
    const auto save = [&] { answer = saveReport(report); };
    database.durably([&] { game_.runTransaction(save); });
    exchange.answer(answer);
  } catch (const Refusal& refusal) {
    limitedLog_.write(std::string("Rejected a payment: ") + refusal.what());
    exchange.answer(refusal.what(), /*status=*/400);
  } catch (const std::exception& error) {
    limitedLog_.write(std::string("Can't credit a payment: ") + error.what());
    exchange.answer(/*body=*/"", /*status=*/500);
  }
}

// Logins

// Ids become part of lists and texts for other players, so they can't have special characters.
static bool isPlainId(const std::string& id) {
  static constexpr std::size_t longestId = 64;
  if (id.empty() || id.size() > longestId) return false;
  for (const unsigned char character : id) {
    const bool isAllowed =
        std::isalnum(character) || character == '_' || character == '-' || character == '.';
    if (!isAllowed) return false;
  }
  return true;
}

// Versions are three numbers, joined by dots. Missing ones are 0.
static std::array<int, 3> versionNumbers(const std::string& version) {
  std::array<int, 3> numbers{};
  const std::vector<std::string> parts = runtime::split(version, ".");
  const std::size_t count = std::min(parts.size(), numbers.size());
  for (std::size_t i = 0; i < count; ++i) {
    numbers[i] = runtime::toInteger(std::string_view(parts[i]));
  }
  return numbers;
}

// Whether the game has to be updated before the player can log in
static bool isOutdated(const std::string& version, const Rules& rules) {
  const std::string oldestVersion = toText(rules.value("rules.oldest_version"));
  if (version.empty()) return false;  // not sent by the client
  return versionNumbers(version) < versionNumbers(oldestVersion);
}

// Returns a copy of the model player for newcomers. Some models simulate players who registered some days
// ago.
Record GameServer::recordOfNewPlayer() const {
  const double now = clock_.unixTime();
  Record player = modelPlayer(*rules_.file, options_.newPlayersModel);
  const double ageDays = toNumber(member(player, "age_days"));
  player["user"][UserKey::REG_DATE] = now - ageDays * core::MS_IN_DAY;
  player.erase("age_days");
  player["registered"] = now;       // the actual time, which may be later than the model's REG_DATE
  player["session"].erase("clan");  // clans have records of their own
  return player;
}

// Whether the platform is a social network, such as "fb", and not a device. Players of networks use several
// devices, so they can't be identified by a device's key.
static bool isOfNetwork(const std::string& platform) {
  using platform::LoginPlatform;
  const std::uint32_t number = LoginPlatform::valueOf(platform);
  return number != LoginPlatform::STANDALONE && number != LoginPlatform::ANDROIDDEVICE &&
         number != LoginPlatform::APPLEDEVICE;
}

// The network signs the player's id, with a secret that it shares with this server. `proof` is the signature
// that the client has sent.
bool GameServer::isSigned(const std::string& player, const Record& proof) {
  const Record& rules = member(*rules_.file, "rules");
  const std::string secret = toText(member(rules, "network_secret"));
  rejectUnless(!secret.empty(), "players of networks can't log in: rules.network_secret is missing");
  const std::string signature = runtime::signature(player, secret);
  // Comparing digests prevents timing attacks.
  return runtime::sha256(toText(proof)) == runtime::sha256(signature);
}

// Called before a player is created. Throws a Refusal if the origin has created too many in the last minute.
void GameServer::limitNewcomers(const std::string& origin) {
  const bool isThisMachine = origin.empty();
  if (isThisMachine) return;
  const double now = clock_.milliseconds();
  forgetOldRegistrations(now);

  std::vector<double>& times = registrations_[origin];
  const bool areTooMany = times.size() >= rules_.number("rules.newcomers_a_minute");
  if (areTooMany) throw Refusal("too many new players from " + origin);
  times.push_back(now);
}

// Only the registrations of the last minute are needed.
void GameServer::forgetOldRegistrations(double now) {
  for (auto& [origin, times] : registrations_) {
    std::erase_if(times, [&](double time) { return time <= now - core::MS_IN_MINUTE; });
  }
  std::erase_if(registrations_, [](const auto& entry) { return entry.second.empty(); });
}

// Moves a player's registration from a date in the future to the present. VIP and a subscription keep the
// dates of their ends, which are right if only the present clock is wrong. They are stored relative to the
// registration: if it moves from June 10 to June 1, VIP until June 15 ends 14 days after it instead of 5.
static void moveRegistrationToPresent(Record& player, double unixMs) {
  Record& user = player["user"];
  Record& session = player["session"];
  Record& subscription = player["subscription"];
  const double msMovedBack = toNumber(user[UserKey::REG_DATE]) - unixMs;  // 9 days in the example
  user[UserKey::REG_DATE] = unixMs;

  // VIP that had ended before the last login mustn't begin again.
  const double vipEnd = toNumber(member(session, UserKey::VIP_ENDS_MS));  // 0 without VIP
  const double lastLogin = toNumber(member(user, UserKey::LAST_LOGIN_MS));
  const bool hadVipAtLastLogin = vipEnd > 0 && vipEnd > lastLogin;
  if (hadVipAtLastLogin) session[UserKey::VIP_ENDS_MS] = vipEnd + msMovedBack;

  if (subscription.is_object()) {
    Record& end = subscription["ends_ms"];
    end = toNumber(end) + msMovedBack;
  }
}

// Corrects a registration in the future, because the player's game clock would stand still until that date.
// The system clock was ahead when the player registered, or is behind now.
void GameServer::correctRegistration(const std::string& player, Record record) {
  const double now = clock_.unixTime();
  const double registration = toNumber(member(member(record, "user"), UserKey::REG_DATE));
  if (registration <= now) return;

  // If the system clock shows an earlier Unix time than this, it hasn't been set yet.
  static constexpr double earliest = 1.7e12;  // 14 November 2023
  if (now < earliest) return;
  moveRegistrationToPresent(record, now);
  database.save(Database::Table::players, player, record);
}

// Whether a device may log in with this key. The player's first key is accepted, and `login` saves it as the
// one that is required from then on. A superuser's first key must come from this machine, since otherwise
// anybody could claim the name.
static bool isFirstOrRequiredKey(Player& player, const Record& keyDigest, bool isFromThisMachine) {
  const Record& requiredDigest = player.record["key"];  // null until a client has sent a key
  if (!requiredDigest.is_null()) return keyDigest == requiredDigest;
  const bool isSuperuser = !member(player.session(), LoginKey::SUPERUSER).is_null();
  return isFromThisMachine || !isSuperuser;
}

// Distinguishes regular players from accounts that were just created.
static bool isRegularPlayer(const Player& player) {
  static constexpr std::uint32_t enoughDuels = 10;
  return player.countedForAchievements(StatisticKey::DUELS_PLAYED) >= enoughDuels;
}

// Creates the record of a new player, or corrects the existing one.
void GameServer::prepareRecord(const std::string& player, const std::string& origin) {
  std::optional<Record> saved = database.find(Database::Table::players, player);
  if (saved) {
    correctRegistration(player, std::move(*saved));
  } else {
    limitNewcomers(origin);
    database.save(Database::Table::players, player, recordOfNewPlayer());
    joinInitialClan(game_, game_.player(player));
  }
  // Support may have reset or replaced the player's data since the last login.
  applyReplacement(game_, player, [this] { return recordOfNewPlayer(); });
}

// Returns the result of a login that is rejected.
static Sessions::Login rejectedLogin(const char* reason) { return {.player = "", .refusal = reason}; }

// Called when a client logs in. Identifies the player, who is created if the id is new.
Sessions::Login GameServer::login(const Record& authentication, const HttpServer::Exchange& asker) {
  const std::string platform = toText(member(authentication, "pid"));  // such as "fb"
  const std::string uid = toText(member(authentication, "uid"));
  const std::string version = toText(member(authentication, "app_version"));
  if (!isPlainId(platform) || !isPlainId(uid)) return rejectedLogin("invalid_player");
  if (isOutdated(version, rules_)) return rejectedLogin("update_required");

  const std::string id = platform + "@" + uid;
  const Record& proof = member(authentication, "auth");
  const bool isIdentifiedByNetwork = isOfNetwork(platform);  // others are identified by their device
  if (isIdentifiedByNetwork && !isSigned(id, proof)) {
    limitedLog_.write(id + " can't log in: the id isn't signed by the player's network");
    return rejectedLogin("wrong_key");
  }

  // Devices identify their player by a key. Each later login requires the first one again, which a superuser
  // has to set on the server's machine. Players of networks have no key.
  const Record& key = member(proof, "key");
  const Record keyDigest = key.is_null() ? Record() : Record(runtime::sha256(key.dump()));  // null: no key
  bool isIdentified = false;
  game_.runTransaction([&] {
    prepareRecord(id, asker.origin());
    Player& player = game_.player(id);
    isIdentified =
        isIdentifiedByNetwork || isFirstOrRequiredKey(player, keyDigest, asker.isFromThisMachine());
    if (!isIdentified) return;  // the prepared record is saved nevertheless
    player.record["key"] = keyDigest;
    prepareSession(player, authentication);
  });

  if (!isIdentified) {
    limitedLog_.write(id + " can't log in: wrong_key");
    return rejectedLogin("wrong_key");
  }
  return {.player = id, .refusal = ""};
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
