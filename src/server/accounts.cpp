#include "server/accounts.h"

#include <algorithm>
#include <array>
#include <cctype>
#include <nlohmann/json.hpp>

#include "core/durations.h"
#include "lobby/rules/login_keys.h"
#include "lobby/rules/user_keys.h"
#include "platform/login_platform.h"
#include "runtime/crypto.h"
#include "runtime/text.h"
#include "server/first_clans.h"
#include "server/game.h"
#include "server/login_record.h"
#include "server/restrictions.h"

using lobby::LoginKey, lobby::UserKey;
using runtime::member, runtime::Record, runtime::toNumber, runtime::toText;

namespace server {

Accounts::Accounts(Game& game, const std::string& newPlayersModel)
    : game_(game), newPlayersModel_(newPlayersModel) {
  (void)game.rules.value("players." + newPlayersModel);  // throws if there is no such model player
}

// Players' records

// Returns a copy of the model player for newcomers. Some models simulate players who registered some days
// ago.
Record Accounts::recordOfNewPlayer() const {
  const double now = game_.clock.unixTime();
  Record player = modelPlayer(*game_.rules.file, newPlayersModel_);
  const double ageDays = toNumber(member(player, "age_days"));
  player["user"][UserKey::REG_DATE] = now - ageDays * core::MS_IN_DAY;
  player.erase("age_days");
  player["registered"] = now;       // the actual time, which may be later than the model's REG_DATE
  player["session"].erase("clan");  // clans have records of their own
  return player;
}

// Called before a player is created. Throws a Refusal if the origin has created too many in the last minute.
void Accounts::limitNewcomers(const std::string& origin) {
  const bool isThisMachine = origin.empty();
  if (isThisMachine) return;
  const double now = game_.clock.milliseconds();
  forgetOldRegistrations(now);

  std::vector<double>& times = registrations_[origin];
  const bool areTooMany = times.size() >= game_.rules.number("rules.newcomers_a_minute");
  if (areTooMany) throw Refusal("too many new players from " + origin);
  times.push_back(now);
}

// Only the registrations of the last minute are needed.
void Accounts::forgetOldRegistrations(double now) {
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
void Accounts::correctRegistration(const std::string& player, Record record) {
  const double now = game_.clock.unixTime();
  const double registration = toNumber(member(member(record, "user"), UserKey::REG_DATE));
  if (registration <= now) return;

  // If the system clock shows an earlier Unix time than this, it hasn't been set yet.
  static constexpr double earliest = 1.7e12;  // 14 November 2023
  if (now < earliest) return;
  moveRegistrationToPresent(record, now);
  game_.database.save(Database::Table::players, player, record);
}

// Creates the record of a new player, or corrects the existing one.
void Accounts::prepareRecord(const std::string& player, const std::string& origin) {
  std::optional<Record> saved = game_.database.find(Database::Table::players, player);
  if (saved) {
    correctRegistration(player, std::move(*saved));
  } else {
    limitNewcomers(origin);
    game_.database.save(Database::Table::players, player, recordOfNewPlayer());
    joinInitialClan(game_, game_.player(player));
  }
  // Support may have reset or replaced the player's data since the last login.
  applyReplacement(game_, player, [this] { return recordOfNewPlayer(); });
}

// Identification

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
bool Accounts::isSigned(const std::string& player, const Record& proof) {
  const Record& rules = member(*game_.rules.file, "rules");
  const std::string secret = toText(member(rules, "network_secret"));
  rejectUnless(!secret.empty(), "players of networks can't log in: rules.network_secret is missing");
  const std::string signature = runtime::signature(player, secret);
  // Comparing digests prevents timing attacks.
  return runtime::sha256(toText(proof)) == runtime::sha256(signature);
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

// Returns the result of a login that is rejected.
static Sessions::Login rejectedLogin(const char* reason) { return {.player = "", .refusal = reason}; }

Sessions::Login Accounts::login(const Record& authentication, const HttpServer::Exchange& asker,
                                const std::function<void(Player& player)>& onIdentified) {
  const std::string platform = toText(member(authentication, "pid"));  // such as "fb"
  const std::string uid = toText(member(authentication, "uid"));
  const std::string version = toText(member(authentication, "app_version"));
  if (!isPlainId(platform) || !isPlainId(uid)) return rejectedLogin("invalid_player");
  if (isOutdated(version, game_.rules)) return rejectedLogin("update_required");

  const std::string id = platform + "@" + uid;
  const Record& proof = member(authentication, "auth");
  const bool isIdentifiedByNetwork = isOfNetwork(platform);  // others are identified by their device
  if (isIdentifiedByNetwork && !isSigned(id, proof)) {
    game_.log.write(id + " can't log in: the id isn't signed by the player's network");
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
    onIdentified(player);
  });

  if (!isIdentified) {
    game_.log.write(id + " can't log in: wrong_key");
    return rejectedLogin("wrong_key");
  }
  return {.player = id, .refusal = ""};
}

}  // namespace server
