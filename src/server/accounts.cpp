#include "server/accounts.h"

#include <algorithm>
#include <array>
#include <cctype>
#include <nlohmann/json.hpp>

#include "core/durations.h"
#include "lobby/rules/login_keys.h"
#include "platform/login_platform.h"
#include "runtime/crypto.h"
#include "runtime/text.h"
#include "server/first_clans.h"
#include "server/game.h"
#include "server/model_players.h"
#include "server/restrictions.h"
#include "server/wrong_clock.h"

using lobby::LoginKey;
using runtime::member, runtime::Record, runtime::toText;

namespace server {

Accounts::Accounts(Game& game, const std::string& newPlayersModel)
    : game_(game), newPlayersModel_(newPlayersModel) {
  (void)game.rules.value("players." + newPlayersModel);  // throws if there is no such model player
}

// Ids and versions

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

// Identification by a network or a device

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
bool Accounts::isSignedByNetwork(const std::string& player, const Record& proof) const {
  const Record& rules = member(*game_.rules.file, "rules");
  const std::string secret = toText(member(rules, "network_secret"));
  rejectUnless(!secret.empty(), "players of networks can't log in: rules.network_secret is missing");
  const std::string signature = runtime::signature(player, secret);
  // Comparing digests prevents timing attacks.
  return runtime::sha256(toText(proof)) == runtime::sha256(signature);
}

// Returns the digest of the key that a device has sent; null if it has sent none, as for players of networks.
static Record digestOfKey(const Record& proof) {
  const Record& key = member(proof, "key");
  return key.is_null() ? Record() : Record(runtime::sha256(key.dump()));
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

// Logins

Sessions::Login Accounts::login(const Record& authentication, const HttpServer::Exchange& asker,
                                const std::function<void(Player& player)>& onIdentified) {
  const auto reject = [](const char* reason) { return Sessions::Login{.player = "", .refusal = reason}; };
  const std::string platform = toText(member(authentication, "pid"));  // such as "fb"
  const std::string uid = toText(member(authentication, "uid"));
  const std::string version = toText(member(authentication, "app_version"));
  if (!isPlainId(platform) || !isPlainId(uid)) return reject("invalid_player");
  if (isOutdated(version, game_.rules)) return reject("update_required");

  const std::string id = platform + "@" + uid;
  const Record& proof = member(authentication, "auth");  // a network's signature, or a device's key
  const bool belongsToNetwork = isOfNetwork(platform);
  if (belongsToNetwork && !isSignedByNetwork(id, proof)) {
    game_.log.write(id + " can't log in: the id isn't signed by the player's network");
    return reject("wrong_key");
  }

  bool isIdentified = false;
  game_.runTransaction([&] {
    // The required key is in the player's record, which is prepared and saved even if the key is wrong.
    prepareRecord(id, asker.origin());
    Player& player = game_.player(id);
    const Record keyDigest = digestOfKey(proof);
    isIdentified = belongsToNetwork || isFirstOrRequiredKey(player, keyDigest, asker.isFromThisMachine());
    if (!isIdentified) return;
    player.record["key"] = keyDigest;
    onIdentified(player);
  });
  if (!isIdentified) {
    game_.log.write(id + " can't log in: wrong_key");
    return reject("wrong_key");
  }
  return {.player = id, .refusal = ""};
}

// Players' records

// Creates the record of a new player, or brings the existing one up to date.
void Accounts::prepareRecord(const std::string& player, const std::string& origin) {
  constexpr auto players = Database::Table::players;
  std::optional<Record> saved = game_.database.find(players, player);
  if (!saved) {
    limitNewcomers(origin);
    game_.database.save(players, player, recordOfNewPlayer());
    joinInitialClan(game_, game_.player(player));
  } else if (correctRegistration(*saved, game_.clock.unixTime())) {
    game_.database.save(players, player, *saved);
  }
  // Support may have reset or replaced the player's data since the last login.
  applyReplacement(game_, player, [this] { return recordOfNewPlayer(); });
}

Record Accounts::recordOfNewPlayer() const {
  return newPlayerLike(*game_.rules.file, newPlayersModel_, game_.clock.unixTime());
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

}  // namespace server
