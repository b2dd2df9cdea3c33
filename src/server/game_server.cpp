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

GameServer::GameServer(const Rules& rules, const runtime::Clock& clock, runtime::Log& log, Options options)
    : clientLog_(log, clock),
      timers_(clock, errors_),
      sessions(timers_, log_,
               {.login = [this](const Record& authentication,
                                const HttpServer::Exchange& asker) { return login(authentication, asker); },
                .onRequest = [this](const std::string& player,
                                    const Record& data) { handleRequest(player, data); },
                .onPublish = [this](const std::string& player, const std::string& channel,
                                    const Record& data) { handlePublished(player, channel, data); },
                .onLeave =
                    [this](const std::string& player, bool isAnnounced) {
                      game_.change([&] { game_.duels.suspendOrLeave(player, isAnnounced); });
                    },
                .fightsIn = [this](const std::string& player,
                                   const std::string& run) { return game_.duels.fightsIn(player, run); },
                .mayRead = [this](const std::string& player,
                                  const std::string& channel) { return mayRead(player, channel); }}),
      database(options.database, [&log](const std::string& line) { log.write(line); }),
      options_(std::move(options)),
      rules_(rules),
      clock_(clock),
      game_(
          rules, database, clock, timers_, log_,
          [this](const std::string& player, Record data) { sessions.push(player, std::move(data)); },
          [this](const std::string& channel, const Record& data) { sessions.publish(channel, data); }),
      line_(clock),
      http_(options_.address, options_.port, [this](const auto& exchange) { enqueue(exchange); }) {
  (void)rules.value("players." + options_.like);  // throws if there is no such model player
  if (!options_.publicAddress.empty() && !net::HTTP::isEncryptedOrLocal(options_.publicAddress)) {
    throw std::runtime_error(options_.publicAddress +
                             ": games only connect to a public address that begins with https://");
  }
  http_.onTooManyConnections = [this](const std::string& origin) {
    clientLog_.serve(origin,
                     [&] { log_.write("Rejected a connection from " + origin + ": too many connections"); });
  };
  database.cacheSize = std::size_t{rules.number("rules.database.memory_mb")} << 20;
  game_.logAlways = [&log](const std::string& line) { log.write(line); };
  game_.pictures.server = address();
  game_.unsubscribe = [this](const std::string& player, const std::string& channel) {
    sessions.unsubscribe(player, channel);
  };
  beginClans(rules, database, clock.unixTime());
  game_.online = [this](const std::string& player) { return sessions.online(player); };
  game_.runOf = [this](const std::string& player) { return sessions.runOf(player); };
  game_.wars.resume();
  game_.duels.resume();
}

std::string GameServer::address() const {
  if (!options_.publicAddress.empty()) return options_.publicAddress;
  const std::string host = options_.address == "0.0.0.0" ? "127.0.0.1" : options_.address;
  return "http://" + host + ":" + std::to_string(http_.port());
}

void GameServer::turn(int milliseconds) {
  http_.turn(line_.isEmpty() ? milliseconds : 0);
  line_.serve();
  timers_.turn();
  game_.wars.turn();
  sessions.flush(!line_.isEmpty());
  clientLog_.turn();
}

void GameServer::enqueue(const HttpServer::ExchangePtr& exchange) {
  const auto request = sessions.makeRequest(exchange);
  static constexpr std::size_t longestLogin = 4 << 10;  // bytes
  const std::string &player = request->player, &origin = request->origin;
  const bool isKnown = !player.empty() && known_[player].hasFought,
             isLogin = exchange->body.size() <= longestLogin;
  // Long requests without a session have a queue of their own, so that they can't delay logins.
  const std::string account = player.empty() && !isLogin ? "strangers from " + origin : player;
  line_.add({account, isKnown ? "" : origin}, [this, request] {
    bool goesOn = false;
    clientLog_.serve(request->asker, [&] { errors_.guard([&] { goesOn = serve(*request); }); });
    return goesOn;
  });
}

// Handles a part of the request. Returns true if there is more to do.
bool GameServer::serve(Sessions::Request& request) {
  const HttpServer::ExchangePtr& exchange = request.exchange;
  if (exchange->isTooLong) {
    log_.write("Rejected a request from " + request.asker + ": it is too long");
    exchange->answer("", 413);
  } else if (exchange->path.ends_with("/selector/")) {
    const std::string call = exchange->parameter("callback");
    const bool isNumber = std::ranges::all_of(call, [](char digit) { return digit >= '0' && digit <= '9'; });
    exchange->answer((isNumber ? call : "") + "(" + Record({{"node_url", address()}}).dump() + ")");
  } else if (exchange->path.find("/bayeux") != std::string::npos) {
    return sessions.handleNext(request);
  } else if (options_.testStore && exchange->path == "/store/prices") {
    exchange->answer(storePrices(rules_).dump());
  } else if (options_.testStore && exchange->path == "/store/payments") {
    book(exchange, [this](const Record& payment) {
      bookPayment(game_, payment);
      return std::string("booked");
    });
  } else if (options_.testStore && exchange->path == "/store/subscriptions") {
    book(exchange, [this](const Record& change) { return changeSubscription(game_, change); });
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
    exchange.answer("", images_.upload(exchange.parameter("filename"), exchange.body) ? 200 : 400);
  } else if (path.starts_with(images) && path.ends_with(jpeg)) {
    const std::string* picture =
        images_.find(path.substr(images.size(), path.size() - images.size() - jpeg.size()));
    if (!picture) return false;
    exchange.headers["Content-Type"] = "image/jpeg";
    exchange.answer(*picture);
  } else {
    return false;
  }
  return true;
}

// Saves a payment, and confirms it only then: the store repeats payments that aren't confirmed.
void GameServer::book(const HttpServer::ExchangePtr& exchange,
                      const std::function<std::string(const Record& told)>& change) {
  const auto read = [&] {
    try {
      return exchange->json();
    } catch (const std::exception& error) {
      throw Refusal(faultOf(error));
    }
  };
  try {
    const Record told = read();
    demand(told.is_object(), "a payment has to be a JSON object");
    std::string answer;
    database.durably([&] { game_.change([&] { answer = change(told); }); });
    exchange->answer(std::move(answer));
  } catch (const Refusal& refusal) {
    log_.write(std::string("Rejected a payment: ") + refusal.what());
    exchange->answer(refusal.what(), 400);
  } catch (const std::exception& error) {
    log_.write(std::string("Can't credit a payment: ") + error.what());
    exchange->answer("", 500);
  }
}

// Logins

// Ids become part of lists and texts for other players, so they can't have special characters.
static bool isPlain(const std::string& id) {
  static constexpr std::size_t longest = 64;
  return !id.empty() && id.size() <= longest && std::ranges::all_of(id, [](unsigned char character) {
    return std::isalnum(character) || character == '_' || character == '-' || character == '.';
  });
}

// Versions are three numbers, joined by dots.
static bool isOlder(const std::string& version, const std::string& other) {
  const auto numbers = [](const std::string& text) {
    std::array<int, 3> numbers{};
    const auto pieces = runtime::split(text, ".");
    for (std::size_t i = 0; i < std::min(pieces.size(), numbers.size()); ++i) {
      numbers[i] = runtime::toInteger(std::string_view(pieces[i]));
    }
    return numbers;
  };
  return !version.empty() && numbers(version) < numbers(other);
}

static Record newPlayer(const Record& model, double unixTime) {
  Record player = model;
  player["user"][UserKey::REG_DATE] = unixTime - toNumber(member(model, "age_days")) * core::MS_IN_DAY;
  player.erase("age_days");
  player["registered"] = unixTime;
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
  demand(!secret.empty(), "players of networks can't log in: rules.network_secret is missing");
  // Comparing digests prevents timing attacks.
  return runtime::sha256(toText(proof)) == runtime::sha256(runtime::signature(player, secret));
}

// Limits how many players can be created from the same origin in a minute. Called in the transaction that
// creates a player.
void GameServer::admitNewcomer(const std::string& origin) {
  if (origin.empty()) return;
  const double now = clock_.milliseconds();
  for (auto& [place, times] : newcomers_)
    std::erase_if(times, [&](double time) { return time <= now - core::MS_IN_MINUTE; });
  std::erase_if(newcomers_, [](const auto& entry) { return entry.second.empty(); });
  std::vector<double>& times = newcomers_[origin];
  if (times.size() >= rules_.number("rules.newcomers_a_minute")) {
    throw Refusal("too many new players from " + origin);
  }
  times.push_back(now);
}

// Distinguishes regular players from accounts that were just created.
static bool hasFought(const Player& player) {
  static constexpr std::uint32_t enough = 10;
  return player.counted(StatisticKey::DUELS_PLAYED) >= enough;
}

Sessions::Login GameServer::login(const Record& authentication, const HttpServer::Exchange& asker) {
  static constexpr std::size_t longestLanguage = 10;
  const std::string platform = toText(member(authentication, "pid")),
                    uid = toText(member(authentication, "uid"));
  if (!isPlain(platform) || !isPlain(uid)) return {.player = "", .refusal = "invalid_player"};
  if (isOlder(toText(member(authentication, "app_version")), toText(rules_.value("rules.oldest_version")))) {
    return {.player = "", .refusal = "update_required"};
  }
  Sessions::Login login{.player = platform + "@" + uid, .refusal = ""};
  const Record& proof = member(authentication, "auth");
  const bool isNetwork = isOfNetwork(platform);
  if (isNetwork && !isSigned(login.player, proof)) {
    log_.write(login.player + " can't log in: the id isn't signed by the player's network");
    return {.player = "", .refusal = "wrong_key"};
  }
  // If the system clock shows an earlier Unix time than this, it hasn't been set yet.
  static constexpr double earliest = 1.7e12;
  game_.change([&] {
    const auto beginner = [&] {
      return newPlayer(modelPlayer(*rules_.file, options_.like), clock_.unixTime());
    };
    std::optional<Record> saved = database.find(Database::Table::players, login.player);
    if (!saved) {
      admitNewcomer(asker.origin());
      database.save(Database::Table::players, login.player, beginner());
      joinClanOfModel(game_, game_.player(login.player));
    } else if (Record& registered = (*saved)["user"][UserKey::REG_DATE];
               toNumber(registered) > clock_.unixTime() && clock_.unixTime() >= earliest) {
      // A registration in the future means that the system clock was ahead when the player registered, or is
      // behind now. The registration is moved to the present, because the player's game clock would stand
      // still until that date.
      // The ends of VIP and of a subscription are stored relative to the registration. They are adjusted to
      // stay the same in Unix time. If the clock is behind now, they would otherwise be wrong once it is
      // right again.
      const double moved = toNumber(registered) - clock_.unixTime(),
                   vipEnds = toNumber(member((*saved)["session"], UserKey::VIP_ENDS_MS));
      // Only adjusts the end of VIP if VIP hadn't expired at the last login. The time of that login is
      // negative if a running client has fetched its data since the clock was set back.
      if (vipEnds > std::max(0.0, toNumber(member((*saved)["user"], UserKey::LAST_LOGIN_MS)))) {
        (*saved)["session"][UserKey::VIP_ENDS_MS] = vipEnds + moved;
      }
      if (Record& subscription = (*saved)["subscription"]; subscription.is_object()) {
        subscription["ends_ms"] = toNumber(subscription["ends_ms"]) + moved;
      }
      registered = clock_.unixTime();
      database.save(Database::Table::players, login.player, *saved);
    }
    applyReplacement(game_, login.player, beginner);
    Player& player = game_.player(login.player);
    // The first key that a client sends for a player is required from then on. A superuser's first key must
    // come from this machine, since otherwise anybody could claim the name.
    const Record& key = member(proof, "key");
    const Record digest = key.is_null() ? Record() : Record(runtime::sha256(key.dump()));
    Record& known = player.record["key"];
    const bool fits = known.is_null()
                          ? asker.isOfThisMachine() || member(player.session(), LoginKey::SUPERUSER).is_null()
                          : known == digest;
    if (!isNetwork && !fits) {
      login.refusal = "wrong_key";
      return;
    }
    known = digest;
    player.record["logins"] = runtime::toUnsigned(player.record["logins"]) + 1;
    player.record["language"] = cleaned(toText(member(authentication, "lang")), longestLanguage);
    // Only records of new players contain mail, which is moved to the mailbox at their first login.
    if (const Record letters = member(player.record, "mail"); !letters.is_null()) {
      player.record.erase("mail");
      fillMailbox(game_, login.player, letters);
    }
    player.session()[LoginKey::HAS_MAIL_TO_FETCH] = hasNewMail(game_, player);
    player.session()[LoginKey::SEASONS] = game_.ranking.seasons();
    player.session()[LoginKey::BAN] = banOf(player);
    player.user()[UserKey::LAST_LOGIN_MS] = player.now;
    game_.calendar.updateEvents(player);
    game_.wars.notifyAfterLogin(player);
    known_[login.player] = {clock_.unixTime() - player.now, hasFought(player)};
  });
  if (!login.refusal.empty()) log_.write(login.player + " can't log in: " + login.refusal);
  return login;
}

// Requests

void GameServer::handleRequest(const std::string& player, const Record& data) {
  static constexpr std::string_view family = ".commands";
  std::string name = toText(member(data, "__cmd"));
  if (name.ends_with(family)) {
    name.replace(name.size() - family.size(), family.size(), ": " + toText(member(data, "command")));
  }
  const auto reply = [&](Record answer) {
    const Record& id = member(data, "__cbid");
    if (id.is_null()) return;
    answer["__cbid"] = id;
    answer["__g_time"] = clock_.unixTime() - known_[player].registered;
    sessions.answer(player, std::move(answer));
  };
  const OperationRow* operation = findOperation(name);
  if (!operation) {
    log_.write(player + " sent an unknown request: " + quote(name));
    return reply({{"__error", "unknown_request"}, {"__noncritical", true}});
  }
  try {
    Record answer;
    game_.change(
        [&] {
          demand(name == "users.fetch_own_data" || banOf(game_.player(player)).is_null(), "banned");
          answer = answerOnce(*operation, {game_, player, data});
          const Player& asker = game_.player(player);
          known_[player].hasFought = hasFought(asker);
          answer["__a"] = runtime::toUnsigned(member(asker.user(), UserKey::ACHIEVEMENTS));
          answer["__m"] = hasNewMail(game_, asker);
          if (const Clan* clan = asker.clan()) {
            answer["__ct"] = clan->treasury();
            answer["__ph"] = runtime::toUnsigned(member(asker.user(), UserKey::PENDING_HONOR_X100));
          }
        },
        [&] { reply(std::move(answer)); });
  } catch (const CodedRefusal& refusal) {
    reply({{"error", refusal.what()}});
  } catch (const std::exception& error) {
    log_.write(player + ", " + quote(name) + ": " + faultOf(error));
    // Clients only get the texts of refusals, since those of other errors may contain file names. After
    // "busy", clients retry.
    const char* const told = dynamic_cast<const Refusal*>(&error)          ? error.what()
                             : dynamic_cast<const Database::Busy*>(&error) ? "busy"
                                                                           : "failed";
    reply({{"__error", told}, {"__noncritical", true}});
  }
}

bool GameServer::mayRead(const std::string& player, const std::string& channel) {
  if (!channel.starts_with(Chat::channels)) return true;
  bool may = false;
  game_.change([&] { may = game_.chat.mayRead(game_.player(player), channel); });
  return may;
}

// Messages on a channel of the game are answered on the same channel.
void GameServer::handlePublished(const std::string& player, const std::string& channel, const Record& data) {
  const bool talks = channel.starts_with(Chat::channels);
  const OperationRow* operation = channel.starts_with("/") ? findOperation(channel) : nullptr;
  demand(talks || operation, "unknown channel");
  Record answer;
  game_.change(
      [&] {
        demand(banOf(game_.player(player)).is_null(), "banned");
        answer = talks ? game_.chat.handleMessage(game_.player(player), channel, data)
                       : operation->run({game_, player, data});
      },
      [&] { sessions.deliver(player, channel.c_str(), std::move(answer)); });
}

}  // namespace server
