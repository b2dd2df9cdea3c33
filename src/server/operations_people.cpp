// What players know about each other: profiles, rankings, friends who play the game, whose chat lines they
// hide, and who has invited whom.
#include <nlohmann/json.hpp>

#include "core/durations.h"
#include "lobby/rules/enums.h"
#include "lobby/rules/login_keys.h"
#include "lobby/rules/player_records.h"
#include "lobby/rules/user_keys.h"
#include "platform/static_config.h"
#include "runtime/lists.h"
#include "runtime/text.h"
#include "server/bots.h"
#include "server/clan_description.h"
#include "server/clan_membership.h"
#include "server/clean_text.h"
#include "server/operations.h"

using lobby::ItemKey, lobby::LoginKey, lobby::UserKey;
using runtime::member, runtime::Record, runtime::toNumber, runtime::toText, runtime::toUnsigned;

namespace server {

// The player's own profile

// Returns the address of a player's page, or a placeholder. Others choose to open it, so any host is allowed.
static std::string validPageUrl(const std::string& url) {
  static constexpr std::size_t longest = 300;
  const bool isFromWeb = url.starts_with("https://") || url.starts_with("http://");
  const bool isValid = isFromWeb && url.size() <= longest;
  if (!isValid) return lobby::UserPersonalData::EMPTY;
  return cleaned(url, longest);
}

// Saves the name that the request contains, if any. Clients send the name from the social network until the
// player chooses one. Only a chosen name, which is sent with "fixate", can replace another chosen one.
static void updateName(const Request& request, Record& data) {
  static constexpr std::size_t longest = 40;
  const Record& name = request["name"];
  if (!name.is_string()) return;
  const bool isPlayersChoice = request["fixate"] == true;
  const bool hasChosenBefore = request.player().session().contains(LoginKey::LAST_PDATA_SET_MS);
  if (hasChosenBefore && !isPlayersChoice) return;

  const std::string visibleName = cleaned(toText(name), longest);
  if (visibleName.empty()) {
    request.game.log.write(request.sender + " wants an invisible name: " + quote(name));
    if (!data.contains("name")) data["name"] = "";  // clients ignore the data of players without this field
  } else {
    data["name"] = visibleName;
  }
}

// Saves the personal data that the request contains. Other values stay as they are.
static Record updatePersonalData(const Request& request) {
  static constexpr std::size_t longestCode = 10, longestUrl = 1000;
  Player& player = request.player();
  Record& data = player.session()[UserKey::PERSONAL_DATA];
  updateName(request, data);
  const Record& age = request["age"];
  if (age.is_number()) data["age"] = toUnsigned(age);
  const Record& isWoman = request["gender_woman"];
  if (!isWoman.is_null()) data["gender_woman"] = runtime::toBoolean(isWoman);
  const Record& language = request["lang"];
  if (language.is_string()) data["lang"] = cleaned(toText(language), longestCode);
  const Record& page = request["profile_url"];
  if (page.is_string()) data["profile_url"] = validPageUrl(toText(page));
  const Record& picture = request["avatar_url"];
  if (picture.is_string()) {
    const std::string address = cleaned(toText(picture), longestUrl);
    data["avatar_url"] = request.game.pictures.allowedOrDefault(address);
  }

  const bool hasChosenName = request["fixate"] == true;  // otherwise the name is from the social network
  if (hasChosenName) player.session()[LoginKey::LAST_PDATA_SET_MS] = player.now;  // see `updateName`

  // The ranking by coins has its own copy of the name, which changes with the next score. So this adds a
  // score of 0. The names in other rankings are updated when the player is saved.
  request.game.database.addScore(lobby::ScoreTableType::COINS, {player.id, player.name(), /*value=*/0});
  return Record::object();
}

// Other players

// Returns a player's personal data, with the default picture if others may not load the player's own. If
// there is no such player, `data` and the result are null.
static Record shownData(const Game& game, Record data) {
  if (!data.is_object()) return data;
  const std::string picture = toText(member(data, "avatar_url"));
  data["avatar_url"] = game.pictures.allowedOrDefault(picture);
  return data;
}

// The part of a player's record that everybody may know
static Record publicPartOf(const Record& user) {
  static constexpr const char* publicKeys[] = {
      UserKey::REG_DATE, UserKey::LAST_LOGIN_MS, UserKey::RATING,   UserKey::RATING_ELO,
      UserKey::LEAGUE,   UserKey::ACHIEVEMENTS,  UserKey::BONUS_HP, UserKey::CLAN_TAG,
      UserKey::STATS,    UserKey::INV_ITEMS};
  Record publicPart = Record::object();
  for (const char* key : publicKeys) {
    const Record& value = member(user, key);
    if (!value.is_null()) publicPart[key] = value;
  }
  return publicPart;
}

// Whether the player leads a clan, but has been away for so long that another member can take the lead.
static bool isReplaceableLeader(Game& game, const Player& player) {
  const Clan* clan = player.clan();
  return clan && clan->leader() == player.id && isLongAbsent(game, player.id);
}

// Returns what everybody may know about a player.
static Record fetchPlayer(const Request& request) {
  const std::string id = toText(request["qvuid"]);
  const bool exists = request.game.database.find(Database::Table::players, id).has_value();
  if (!exists) return {{"error", "unknown_player"}};
  const Player& player = request.game.player(id);
  const Record personalData = shownData(request.game, member(player.session(), UserKey::PERSONAL_DATA));
  Record user = publicPartOf(player.user());
  // Bots never log in, but should look like players. Only leaders look absent, once others can take the lead.
  const bool seemsToPlay = isBot(id) && !isReplaceableLeader(request.game, player);
  if (seemsToPlay) user[UserKey::LAST_LOGIN_MS] = player.now - 2 * core::MS_IN_HOUR;
  Record answer = {{"user", user.dump()}, {"pdata", personalData.dump()}};

  if (player.vip()) {
    const double timeLeft = toNumber(member(player.session(), UserKey::VIP_ENDS_MS)) - player.now;
    answer["vip_ends_ms"] = request.player().now + timeLeft;  // on the game clock of the player who asks
  }
  const bool wantsClan = request["fetch_clan"] == true;
  const Clan* clan = wantsClan ? player.clan() : nullptr;
  if (clan) answer["clan"] = describeClan(request.game, *clan, ClanDetail::summary).dump();
  return answer;
}

// Returns a player's data under the short names that clients read; an empty record if the player is unknown.
static Record shortDescription(const Record& personalData) {
  if (personalData.is_null()) return Record::object();
  return {{"N", member(personalData, "name")},
          {"A", member(personalData, "avatar_url")},
          {"L", member(personalData, "lang")},
          {"G", member(personalData, "gender_woman")}};
}

// Returns what clients show of the players with the ids in "qvuids", in the same order: only their names, or
// also pictures, languages and genders. Unknown players have an empty name or record.
static Record fetchPersonalData(const Request& request) {
  static constexpr std::size_t most = 200;
  static constexpr const char* paths[] = {"session.personal_data"};
  const Record& ids = request["qvuids"];
  const bool isValid = ids.is_array() && ids.size() <= most;
  rejectUnless(isValid, "not a list of ids, or too long");
  const bool onlyNames = request["only_names"] == true;
  Record list = Record::array();
  for (const Record& id : ids) {
    const Record values = request.game.database.values(Database::Table::players, toText(id), paths);
    const Record& savedData = values[0];  // the value at the only path; null if the player is unknown
    const Record data = shownData(request.game, savedData);
    if (onlyNames) {
      list.push_back(toText(member(data, "name")));
    } else {
      list.push_back(shortDescription(data));
    }
  }
  const char* listName = onlyNames ? "names" : "list";
  return {{listName, list}};
}

// Returns the best players or clans of a season.
static Record fetchRanking(const Request& request) {
  const std::string table = toText(request["table_type"]);
  const std::int32_t season = runtime::toInteger(request["season_id"]);
  return request.game.ranking.fetch(table, season);
}

// Returns which of the friends in the list "uids" play the game, by their indexes in it: [0, 12].
static Record detectFriends(const Request& request) {
  std::vector<std::string> ids;
  for (const Record& uid : request["uids"]) ids.push_back(request.idOf(uid));
  Record indexes = Record::array();
  for (const std::string& index : request.game.database.indexesOfExisting(Database::Table::players, ids)) {
    indexes.push_back(toUnsigned(Record(index)));  // the database returns texts, such as "12"
  }
  return {{"result", std::move(indexes)}};
}

// Lists of players. Each is saved as clients read it: as one string, such as "fb@12345;se@anna".

static std::vector<std::string> listIn(const Record& user, const char* name) {
  const std::string joined = toText(member(user, name));
  if (joined.empty()) return {};
  return runtime::split(joined, ";");
}

// Adds a player to the list of those whose chat lines the client hides.
static Record banInChat(const Request& request) {
  static constexpr std::size_t most = 200;
  const std::string id = toText(request["qvuid"]);
  Record& user = request.player().user();
  std::vector<std::string> banned = listIn(user, UserKey::CHAT_BANLIST);
  const bool exists = request.game.database.find(Database::Table::players, id).has_value();
  rejectUnless(exists && id != request.sender, "no other player has this id");
  rejectUnless(banned.size() < most, "the list is full");
  runtime::addOnce(banned, id);
  user[UserKey::CHAT_BANLIST] = runtime::join(banned, ";");
  return Record::object();
}

// Lets the client show a player's chat lines again.
static Record unbanInChat(const Request& request) {
  Record& user = request.player().user();
  std::vector<std::string> banned = listIn(user, UserKey::CHAT_BANLIST);
  std::erase(banned, toText(request["qvuid"]));
  user[UserKey::CHAT_BANLIST] = runtime::join(banned, ";");
  return Record::object();
}

// The referral quest. Only players who registered earlier can be named, so no two can name each other.

// Saves who has invited the player to the game. This must be somebody who has registered earlier.
static Record nameReferrer(const Request& request) {
  Player& player = request.player();
  Player& referrer = request.game.player(request.idOf(request["uid"]));
  const bool hasReferrer = !member(player.user(), UserKey::REFERRER).is_null();
  rejectUnless(!hasReferrer, "the player has already named a referrer");
  const bool cameEarlier = referrer.registrationTime() < player.registrationTime();
  answerErrorUnless(cameEarlier, "came_later");

  player.user()[UserKey::REFERRER] = request["uid"];
  std::vector<std::string> referrals = listIn(referrer.user(), UserKey::REFERRALS);
  runtime::addOnce(referrals, player.id);
  referrer.user()[UserKey::REFERRALS] = runtime::join(referrals, ";");
  return Record::object();
}

// Gives the player the prize for being invited and having invited two others: a random loyalty card with its
// skill, unless the player owns them all.
static Record takeReferralPrize(const Request& request) {
  using platform::StaticConfig::REFPROG_PRIZE_ID;
  static constexpr std::size_t neededReferrals = 2;
  Player& player = request.player();
  const bool isCollected = player.amountOf(REFPROG_PRIZE_ID) > 0;
  rejectUnless(!isCollected, "already collected");
  const bool hasReferrer = !member(player.user(), UserKey::REFERRER).is_null();
  const std::vector<std::string> referrals = listIn(player.user(), UserKey::REFERRALS);
  rejectUnless(hasReferrer && referrals.size() >= neededReferrals, "not all conditions are met");
  player.addItem(REFPROG_PRIZE_ID);  // marks the prize as collected

  const std::vector<std::string> missing =
      player.missingTierlessUnits(lobby::CardSubtierType::SUBTIER_LOYALTY);
  if (missing.empty()) return Record::object();
  const std::string card = missing[request.game.randomBelow(missing.size())];
  player.user()[UserKey::INV_ITEMS]["items"][card] = {{ItemKey::AMOUNT, 1}, {ItemKey::SKILL, 1}};
  return {{"card_id", card}};
}

static constexpr OperationRow peopleRows[] = {
    {"users.fetch", fetchPlayer, OnRepeat::runAgain},
    {"users.fetch_personal_data", fetchPersonalData, OnRepeat::runAgain},
    {"personal_data.update", updatePersonalData, OnRepeat::runAgain},
    {"ranktable.fetch", fetchRanking, OnRepeat::runAgain},
    {"users: detect_appfriends", detectFriends, OnRepeat::runAgain},
    {"misc: chat_ban_user", banInChat},
    {"misc: chat_unban_user", unbanInChat},
    {"misc: commit_referrer", nameReferrer},
    {"misc: take_referral_program_prize", takeReferralPrize},
};
const std::span<const OperationRow> peopleOperations = peopleRows;

}  // namespace server
