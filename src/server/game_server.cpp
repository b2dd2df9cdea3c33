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
  if (!options_.publicAddress.empty() && !net::HTTP::isEncryptedOrLocal(options_.publicAddress)) {
    throw std::runtime_error(options_.publicAddress +
                             ": games only connect to a public address that begins with https://");
  }

  http_.onTooManyConnections = [this](const std::string& origin) {
    logLimiter_.serve(origin, [&] {
      limitedLog_.write("Rejected a connection from " + origin + ": too many connections");
    });
  };

  database.cacheSize = std::size_t{rules.number("rules.database.memory_mb")} << 20;
  game_.logAlways = [&fullLog](const std::string& line) { fullLog.write(line); };
  game_.pictures.server = address();
  game_.unsubscribe = std::bind_front(&Sessions::unsubscribe, &sessions);
  game_.online = std::bind_front(&Sessions::online, &sessions);
  game_.clientRunOf = std::bind_front(&Sessions::clientRunOf, &sessions);

  beginClans(rules, database, clock.unixTime());
  game_.wars.scheduleSavedWars();
  game_.duels.resume();
}

Sessions::Callbacks GameServer::sessionCallbacks() {
  return {.login = std::bind_front(&GameServer::login, this),
          .onRequest = std::bind_front(&GameServer::handleRequest, this),
          .onPublish = std::bind_front(&GameServer::handlePublished, this),
          .onLeave =
              [this](const std::string& player, bool hasLoggedOut) {
                game_.runTransaction([&] { game_.duels.suspendOrLeave(player, hasLoggedOut); });
              },
          .isInDuel = [this](const std::string& player,
                             const std::string& run) { return game_.duels.fightsIn(player, run); },
          .mayRead = std::bind_front(&GameServer::mayRead, this)};
}

std::string GameServer::address() const {
  if (!options_.publicAddress.empty()) return options_.publicAddress;
  const std::string host = options_.address == "0.0.0.0" ? "127.0.0.1" : options_.address;
  return "http://" + host + ":" + std::to_string(http_.port());
}

void GameServer::turn(int milliseconds) {
  http_.turn(waitingLine_.isEmpty() ? milliseconds : 0);  // doesn't wait while there are requests to handle
  waitingLine_.serve();
  timers_.turn();
  game_.wars.turn();
  sessions.flush(/*isBusy=*/!waitingLine_.isEmpty());
  logLimiter_.turn();
}

void GameServer::enqueue(const HttpServer::ExchangePtr& exchange) {
  static constexpr std::size_t longestLogin = 4 << 10;  // bytes
  const auto request = sessions.makeRequest(exchange);
  // An account and an address are charged for the time that the request takes; "" isn't charged. The more
  // both have used lately, the longer their requests wait while there are others.
  std::string account = request->player, address = request->origin;
  const bool isLoggedIn = !account.empty();
  // Long requests without a session get an account of their own, so that they can't delay logins.
  if (!isLoggedIn && exchange->body.size() > longestLogin) account = "strangers from " + address;
  // Regular players only pay for themselves, so they don't wait because of others at the same address.
  if (isLoggedIn && knownPlayers_[account].isRegular) address = "";

  waitingLine_.add({account, address}, [this, request] {
    bool isUnfinished = false;  // if true, this is called again. It stays false if `serve` throws.
    const std::string& nameInLog = request->asker;  // the player, or the address before a login
    logLimiter_.serve(nameInLog, [&] { errors_.guard([&] { isUnfinished = serve(*request); }); });
    return isUnfinished;
  });
}

// Handles a part of the request. Returns true if there is more to do.
bool GameServer::serve(Sessions::Request& request) {
  const HttpServer::ExchangePtr& exchange = request.exchange;
  if (exchange->isTooLong) {
    limitedLog_.write("Rejected a request from " + request.asker + ": it is too long");
    exchange->answer("", 413);
  } else if (exchange->path.ends_with("/selector/")) {
    // The answer is a script that calls a function of the client. Only numbers are accepted as its name.
    const std::string callback = exchange->parameter("callback");
    const bool isNumber =
        std::ranges::all_of(callback, [](char digit) { return digit >= '0' && digit <= '9'; });
    exchange->answer((isNumber ? callback : "") + "(" + Record({{"node_url", address()}}).dump() + ")");
  } else if (exchange->path.find("/bayeux") != std::string::npos) {
    return sessions.handleNextMessage(request);
  } else if (options_.testStore && exchange->path == "/store/prices") {
    exchange->answer(storePrices(rules_).dump());
  } else if (options_.testStore && exchange->path == "/store/payments") {
    serveStore(exchange, [this](const Record& payment) {
      bookPayment(game_, payment);
      return std::string("booked");
    });
  } else if (options_.testStore && exchange->path == "/store/subscriptions") {
    serveStore(exchange, [this](const Record& change) { return changeSubscription(game_, change); });
  } else if (!options_.testStore || !serveTestServices(*exchange)) {
    exchange->answer("", 404);
  }
  return false;
}

// Services that run elsewhere for real players: the payment gateway and the image server
bool GameServer::serveTestServices(HttpServer::Exchange& exchange) {
  static constexpr std::string_view images = "/images/", jpeg = ".jpg";
  const std::string& path = exchange.path;
  if (path == "/payments/gp.php") {
    const bool paid = isPaid(game_, exchange.parameter("transid"), exchange.parameter("orderid"));
    exchange.answer(paid ? "true" : "false");
  } else if (path == "/images/upload.php" && exchange.method == "POST") {
    const bool isAccepted = images_.upload(exchange.parameter("filename"), exchange.body);
    exchange.answer("", isAccepted ? 200 : 400);
  } else if (path.starts_with(images) && path.ends_with(jpeg)) {
    const std::string name = path.substr(images.size(), path.size() - images.size() - jpeg.size());
    const std::string* picture = images_.find(name);
    if (!picture) return false;
    exchange.headers["Content-Type"] = "image/jpeg";
    exchange.answer(*picture);
  } else {
    return false;
  }
  return true;
}

static Record jsonObjectOf(const HttpServer::Exchange& exchange) {
  Record json;
  try {
    json = exchange.json();
  } catch (const std::exception& error) {
    throw Refusal(messageForLog(error));
  }
  rejectUnless(json.is_object(), "a payment has to be a JSON object");
  return json;
}

// Saves a store's report of a payment or a subscription, and confirms it only then: the store repeats reports
// that aren't confirmed. `saveReport` returns the answer.
void GameServer::serveStore(const HttpServer::ExchangePtr& exchange,
                            const std::function<std::string(const Record& report)>& saveReport) {
  try {
    const Record report = jsonObjectOf(*exchange);
    std::string answer;
    database.durably([&] { game_.runTransaction([&] { answer = saveReport(report); }); });
    exchange->answer(std::move(answer));
  } catch (const Refusal& refusal) {
    limitedLog_.write(std::string("Rejected a payment: ") + refusal.what());
    exchange->answer(refusal.what(), 400);
  } catch (const std::exception& error) {
    limitedLog_.write(std::string("Can't credit a payment: ") + error.what());
    exchange->answer("", 500);
  }
}

// Logins

// Ids become part of lists and texts for other players, so they can't have special characters.
static bool isPlainId(const std::string& id) {
  static constexpr std::size_t longest = 64;
  const auto isPlain = [](unsigned char character) {
    return std::isalnum(character) || character == '_' || character == '-' || character == '.';
  };
  return !id.empty() && id.size() <= longest && std::ranges::all_of(id, isPlain);
}

// Versions are three numbers, joined by dots. Missing ones are 0.
static std::array<int, 3> versionNumbers(const std::string& version) {
  std::array<int, 3> numbers{};
  const std::vector<std::string> parts = runtime::split(version, ".");
  for (std::size_t i = 0; i < std::min(parts.size(), numbers.size()); ++i) {
    numbers[i] = runtime::toInteger(std::string_view(parts[i]));
  }
  return numbers;
}

Record GameServer::recordOfNewPlayer() const {
  const double now = clock_.unixTime();
  Record player = modelPlayer(*rules_.file, options_.newPlayersModel);
  player["user"][UserKey::REG_DATE] = now - toNumber(member(player, "age_days")) * core::MS_IN_DAY;
  player.erase("age_days");
  player["registered"] = now;       // the actual time, which may be later than the model's REG_DATE
  player["session"].erase("clan");  // clans have records of their own
  return player;
}

// Players of networks use several devices, so they can't be identified by a device's key.
static bool isOfNetwork(const std::string& platform) {
  using platform::LoginPlatform;
  const std::uint32_t number = LoginPlatform::valueOf(platform);
  return number != LoginPlatform::STANDALONE && number != LoginPlatform::ANDROIDDEVICE &&
         number != LoginPlatform::APPLEDEVICE;
}

// The network signs the player's id, with a secret that it shares with this server.
bool GameServer::isSigned(const std::string& player, const Record& proof) {
  const std::string secret = toText(member(member(*rules_.file, "rules"), "network_secret"));
  rejectUnless(!secret.empty(), "players of networks can't log in: rules.network_secret is missing");
  // Comparing digests prevents timing attacks.
  return runtime::sha256(toText(proof)) == runtime::sha256(runtime::signature(player, secret));
}

// Called before a player is created. Throws a Refusal if the origin has created too many in the last minute.
void GameServer::limitNewcomers(const std::string& origin) {
  if (origin.empty()) return;
  const double now = clock_.milliseconds();
  for (auto& [otherOrigin, times] : registrations_) {
    std::erase_if(times, [&](double time) { return time <= now - core::MS_IN_MINUTE; });
  }
  std::erase_if(registrations_, [](const auto& entry) { return entry.second.empty(); });

  std::vector<double>& times = registrations_[origin];
  if (times.size() >= rules_.number("rules.newcomers_a_minute")) {
    throw Refusal("too many new players from " + origin);
  }
  times.push_back(now);
}

// Moves a player's registration from a date in the future to the present. VIP and a subscription keep the
// dates of their ends, which are right if only the present clock is wrong. They are stored relative to the
// registration: if it moves from June 10 to June 1, VIP until June 15 ends 14 days after it instead of 5.
static void moveRegistrationToPresent(Record& player, double unixMs) {
  Record &user = player["user"], &session = player["session"], &subscription = player["subscription"];
  const double msMovedBack = toNumber(user[UserKey::REG_DATE]) - unixMs;  // 9 days in the example
  const double vipEnd = toNumber(member(session, UserKey::VIP_ENDS_MS));  // 0 without VIP
  // VIP that had ended before the last login mustn't begin again.
  const bool hadVipAtLastLogin = vipEnd > 0 && vipEnd > toNumber(member(user, UserKey::LAST_LOGIN_MS));
  if (hadVipAtLastLogin) session[UserKey::VIP_ENDS_MS] = vipEnd + msMovedBack;
  if (subscription.is_object()) subscription["ends_ms"] = toNumber(subscription["ends_ms"]) + msMovedBack;
  user[UserKey::REG_DATE] = unixMs;
}

// Corrects a registration in the future, because the player's game clock would stand still until that date.
// The system clock was ahead when the player registered, or is behind now.
void GameServer::correctRegistration(const std::string& player, Record record) {
  // If the system clock shows an earlier Unix time than this, it hasn't been set yet.
  static constexpr double earliest = 1.7e12;
  const double now = clock_.unixTime();
  const bool isRegisteredInFuture = toNumber(member(member(record, "user"), UserKey::REG_DATE)) > now;
  if (!isRegisteredInFuture || now < earliest) return;
  moveRegistrationToPresent(record, now);
  database.save(Database::Table::players, player, record);
}

// Any first key is accepted, and `login` saves it as the one that is required from then on. A superuser's
// first key must come from this machine, since otherwise anybody could claim the name.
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
  if (std::optional<Record> saved = database.find(Database::Table::players, player)) {
    correctRegistration(player, std::move(*saved));
  } else {
    limitNewcomers(origin);
    database.save(Database::Table::players, player, recordOfNewPlayer());
    joinInitialClan(game_, game_.player(player));
  }
  // Support may have reset or replaced the player's data since the last login.
  applyReplacement(game_, player, [this] { return recordOfNewPlayer(); });
}

Sessions::Login GameServer::login(const Record& authentication, const HttpServer::Exchange& asker) {
  const auto rejected = [](const char* reason) { return Sessions::Login{.player = "", .refusal = reason}; };
  const std::string platform = toText(member(authentication, "pid")),
                    uid = toText(member(authentication, "uid"));
  if (!isPlainId(platform) || !isPlainId(uid)) return rejected("invalid_player");
  const std::string version = toText(member(authentication, "app_version")),
                    oldestVersion = toText(rules_.value("rules.oldest_version"));
  const bool isOutdated = !version.empty() && versionNumbers(version) < versionNumbers(oldestVersion);
  if (isOutdated) return rejected("update_required");

  Sessions::Login login{.player = platform + "@" + uid, .refusal = ""};
  const Record& proof = member(authentication, "auth");
  const bool isIdentifiedByNetwork = isOfNetwork(platform);  // others are identified by their device
  if (isIdentifiedByNetwork && !isSigned(login.player, proof)) {
    limitedLog_.write(login.player + " can't log in: the id isn't signed by the player's network");
    return rejected("wrong_key");
  }

  // Devices identify their player by a key. Each later login requires the first one again, which a superuser
  // has to set on the server's machine. Players of networks have no key.
  const Record& key = member(proof, "key");
  const Record keyDigest = key.is_null() ? Record() : Record(runtime::sha256(key.dump()));
  game_.runTransaction([&] {
    prepareRecord(login.player, asker.origin());
    Player& player = game_.player(login.player);
    if (isIdentifiedByNetwork || isFirstOrRequiredKey(player, keyDigest, asker.isFromThisMachine())) {
      player.record["key"] = keyDigest;
      prepareSession(player, authentication);
    } else {
      login.refusal = "wrong_key";  // the prepared record is saved nevertheless
    }
  });
  if (!login.refusal.empty()) limitedLog_.write(login.player + " can't log in: " + login.refusal);
  return login;
}

// Updates the record that the player gets after the login.
void GameServer::prepareSession(Player& player, const Record& authentication) {
  static constexpr std::size_t longestLanguage = 10;
  player.record["logins"] = runtime::toUnsigned(player.record["logins"]) + 1;
  player.record["language"] = cleaned(toText(member(authentication, "lang")), longestLanguage);
  // Only records of new players contain mail, which is moved to the mailbox at their first login.
  if (const Record letters = member(player.record, "mail"); !letters.is_null()) {
    player.record.erase("mail");
    fillMailbox(game_, player.id, letters);
  }
  player.session()[LoginKey::HAS_MAIL_TO_FETCH] = hasNewMail(game_, player);
  player.session()[LoginKey::SEASONS] = game_.ranking.seasons();
  player.session()[LoginKey::BAN] = banOf(player);
  player.user()[UserKey::LAST_LOGIN_MS] = player.now;
  game_.calendar.updateEvents(player);
  game_.wars.notifyAfterLogin(player);
  // `player.now` is the time on the player's game clock.
  knownPlayers_[player.id] = {.gameClockStart = clock_.unixTime() - player.now,
                              .isRegular = isRegularPlayer(player)};
}

// Requests

// The name of "misc.commands" includes its command: "misc: practice_reward".
static std::string operationNameOf(const Record& request) {
  static constexpr std::string_view suffix = ".commands";
  std::string name = toText(member(request, "__cmd"));
  if (name.ends_with(suffix)) {
    name.replace(name.size() - suffix.size(), suffix.size(), ": " + toText(member(request, "command")));
  }
  return name;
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
  if (const Clan* clan = player.clan()) {
    answer["__ct"] = clan->treasury();
    answer["__ph"] = runtime::toUnsigned(member(player.user(), UserKey::PENDING_HONOR_X100));
  }
}

void GameServer::handleRequest(const std::string& player, const Record& data) {
  const std::string name = operationNameOf(data);
  const auto reply = [&](Record answer) {
    const Record& requestId = member(data, "__cbid");
    if (requestId.is_null()) return;
    answer["__cbid"] = requestId;
    answer["__g_time"] = clock_.unixTime() - knownPlayers_[player].gameClockStart;
    sessions.answer(player, std::move(answer));
  };
  const OperationRow* operation = findOperation(name);
  if (!operation) {
    limitedLog_.write(player + " sent an unknown request: " + quote(name));
    // For the client, "__error" means that the request has failed, and "__noncritical" keeps the session.
    return reply({{"__error", "unknown_request"}, {"__noncritical", true}});
  }

  Record answer;
  const auto runOperation = [&] {
    // Banned players can still fetch their data, which contains the ban.
    rejectUnless(name == "users.fetch_own_data" || banOf(game_.player(player)).is_null(), "banned");
    answer = answerOnce(*operation, {game_, player, data});
    const Player& asker = game_.player(player);
    knownPlayers_[player].isRegular = isRegularPlayer(asker);
    addStatus(game_, asker, answer);
  };
  try {
    game_.runTransaction(runOperation, [&] { reply(std::move(answer)); });
  } catch (const CodedRefusal& refusal) {
    reply({{"error", refusal.what()}});  // a normal answer, for which the client has a message
  } catch (const std::exception& error) {
    limitedLog_.write(player + ", " + quote(name) + ": " + messageForLog(error));
    reply({{"__error", errorForClients(error)}, {"__noncritical", true}});
  }
}

bool GameServer::mayRead(const std::string& player, const std::string& channel) {
  const bool isChat = channel.starts_with(Chat::channelPrefix);
  if (!isChat) return true;
  bool isAllowed = false;
  // Players can only be loaded in a transaction.
  game_.runTransaction([&] { isAllowed = game_.chat.mayRead(game_.player(player), channel); });
  return isAllowed;
}

// Messages on a channel of the game are answered on the same channel.
void GameServer::handlePublished(const std::string& player, const std::string& channel, const Record& data) {
  const bool isChat = channel.starts_with(Chat::channelPrefix);
  const OperationRow* operation = channel.starts_with("/") ? findOperation(channel) : nullptr;
  rejectUnless(isChat || operation, "unknown channel");
  Record answer;
  const auto handle = [&] {
    rejectUnless(banOf(game_.player(player)).is_null(), "banned");
    answer = isChat ? game_.chat.handleMessage(game_.player(player), channel, data)
                    : operation->run({game_, player, data});
  };
  game_.runTransaction(handle, [&] { sessions.deliver(player, channel.c_str(), std::move(answer)); });
}

}  // namespace server
