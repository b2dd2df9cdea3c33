// Requests of superusers, whose console prints the errors. All others are rejected.
#include <algorithm>
#include <nlohmann/json.hpp>

#include "core/durations.h"
#include "lobby/rules/enums.h"
#include "lobby/rules/login_keys.h"
#include "lobby/rules/resources.h"
#include "lobby/rules/user_keys.h"
#include "runtime/lists.h"
#include "runtime/text.h"
#include "server/clan_description.h"
#include "server/mail.h"
#include "server/operations.h"
#include "server/restrictions.h"

using lobby::ItemKey, lobby::LoginKey, lobby::UserKey;
using lobby::ResourceType, runtime::member, runtime::Record, runtime::toInteger, runtime::toNumber,
    runtime::toText, runtime::toUnsigned;

namespace server {

static Record errorMessage(const char* text) { return {{"error_msg", text}}; }

static void demandSuperuser(const Request& request) {
  const bool isSuperuser = !member(request.player().session(), LoginKey::SUPERUSER).is_null();
  rejectUnless(isSuperuser, "only for superusers");
}

// Makes an operation of a function that handles a superuser's request.
template <Record (*run)(const Request& request)>
static Record forSuperusers(const Request& request) {
  demandSuperuser(request);
  return run(request);
}

// Makes an operation of a function that handles a superuser's request about another player, whom the request
// names in "uid".
template <Record (*run)(const Request& request, Player& player)>
static Record onPlayer(const Request& request) {
  demandSuperuser(request);
  const std::string id = request.idOf(request["uid"]);
  const bool exists = request.game.database.find(Database::Table::players, id).has_value();
  if (!exists) return errorMessage("unknown player");
  return run(request, request.game.player(id));
}

// Shows a superuser what a player owns, and who the player is.
static Record showPlayer(const Request&, Player& player) {
  Record session = player.session();
  const Record personal = member(session, UserKey::PERSONAL_DATA);
  session.erase(UserKey::PERSONAL_DATA);  // it has a field of its own
  const std::uint32_t paidCents = toUnsigned(member(player.record, "donation_value"));  // of real money
  return {{"session", session.dump()},
          {"info", player.user().dump()},
          {"personal", personal.dump()},
          {"donation_value", paidCents}};
}

// Giving and taking

// Takes as much of the resource as the player has. Coins in a bet can't be taken.
static void takeResourceFrom(Player& player, const lobby::Resource& resource, std::uint32_t amount) {
  const std::uint32_t owned = player.total(resource.name);
  const std::uint32_t reserved = resource.name == ResourceType::COINS ? player.coinsInBet : 0;
  const std::uint32_t available = owned - std::min(owned, reserved);
  player.pay(resource.name, std::min(available, amount));
}

// Adds to a resource, or subtracts if the amount is negative. Returns the new total, such as "runes: 12".
static std::string changeResource(const Request& request, Player& player, const lobby::Resource& resource,
                                  std::int32_t amount) {
  if (amount >= 0) {
    player.gain(resource.name, static_cast<std::uint32_t>(amount));
  } else {
    takeResourceFrom(player, resource, static_cast<std::uint32_t>(-amount));
  }
  const std::uint32_t total = player.total(resource.name);
  if (resource.notifies_client) {  // clients show some resources without waiting for the next login
    request.game.push(player.id, {{"__cmd", "resource.add"}, {"resource", resource.name}, {"amount", total}});
  }
  return std::string(resource.name) + ": " + std::to_string(total);
}

// Gives the player the cards that the request lists with their levels. Cards that the player already has on a
// higher level keep it.
static void giveSupportCards(const Request& request, Player& player) {
  static constexpr std::uint32_t highestLevel = 5;
  for (const auto& [card, level] : request["support_cards"].items()) {
    const bool exists = request.game.rules.items.find<lobby::InventoryCardSKU>(card) != nullptr;
    if (!exists) continue;
    Record& item = player.user()[UserKey::INV_ITEMS]["items"][card];
    const std::uint32_t ownedAmount = toUnsigned(member(item, ItemKey::AMOUNT));
    const std::uint32_t ownedLevel = toUnsigned(member(item, ItemKey::LEVEL));
    const std::uint32_t givenLevel = std::min(toUnsigned(level), highestLevel);
    item[ItemKey::AMOUNT] = std::max(ownedAmount, 1u);
    item[ItemKey::LEVEL] = std::max(ownedLevel, givenLevel);
  }
}

// Moves the player up by so many leagues, or down if `change` is negative.
static void changeLeague(Player& player, std::int32_t change) {
  static constexpr std::int32_t topLeague = lobby::LeagueType::TOP_LEAGUE;
  const std::int32_t possibleChange = std::clamp(change, -topLeague, topLeague);  // prevents an overflow
  const std::int32_t league = static_cast<std::int32_t>(player.league()) + possibleChange;
  player.user()[UserKey::LEAGUE] = std::clamp(league, 0, topLeague);
}

// Changes what the superuser names: a resource, "rating", "league", "base" for the support cards, or "all"
// for these cards and all resources. Returns the new totals as a text.
static Record addResource(const Request& request, Player& player) {
  static constexpr std::int32_t most = 1000000000;
  const std::string name = toText(request["resource"]);
  const std::int32_t amount = std::clamp(toInteger(request["amount"]), -most, most);
  if (name == "rating") {
    player.changeRating(amount);
    return {{"result", "rating: " + player.user()[UserKey::RATING].dump()}};
  }
  if (name == "league") {
    changeLeague(player, amount);
    return {{"result", "league: " + player.user()[UserKey::LEAGUE].dump()}};
  }

  std::vector<std::string> results;
  for (const lobby::Resource& resource : lobby::resources) {
    const bool isMeant = name == "all" || name == resource.name;
    if (isMeant) results.push_back(changeResource(request, player, resource, amount));
  }
  const bool includesSupportCards = name == "all" || name == "base";
  if (includesSupportCards) {
    giveSupportCards(request, player);
    results.push_back("support cards");
  }
  if (results.empty()) return errorMessage("unknown resource");
  return {{"result", runtime::join(results, ", ")}};
}

// Gives the player a card, also with its skill if the request contains "skilled".
static Record addCard(const Request& request, Player& player) {
  const std::string card = toText(request["card_id"]);
  const bool exists = request.game.rules.items.find<lobby::InventoryCardSKU>(card) != nullptr;
  if (!exists) return errorMessage("unknown card");
  player.addItem(card);
  const bool unlocksSkill = request["skilled"] == true;
  if (unlocksSkill) player.user()[UserKey::INV_ITEMS]["items"][card][ItemKey::SKILL] = 1;
  return Record::object();
}

// Rankings, and replacing all that a player owns

// Removes the player from the rankings until the season ends.
static Record resetTops(const Request& request, Player& player) {
  request.game.ranking.leaveOut(player);
  return Record::object();
}

static Record resetUser(const Request&, Player& player) {
  replaceAtLogin(player, /*belongings=*/nullptr);  // null: those of a new player
  return Record::object();
}

// Lets a superuser try the game as another player: from the next login on, the superuser has a copy of what
// the player `model` owns.
static Record copyUser(const Request& request, Player& model) {
  Player& superuser = request.player();
  Record belongings = model.record;
  belongings.erase("next");  // the record that may replace the player's own at the next login
  belongings["registered"] = superuser.registrationTime();
  // Whether the player is a superuser doesn't change, whatever the copied record says.
  belongings["session"][LoginKey::SUPERUSER] = member(superuser.session(), LoginKey::SUPERUSER);
  replaceAtLogin(superuser, std::move(belongings));
  return Record::object();
}

// Bans

// Bans or mutes a player for some minutes. `kind` is "ban" or "mute".
static Record restrictFor(const Request& request, Player& player, const char* kind) {
  const std::int32_t minutes = toInteger(request["period"]);
  if (minutes <= 0) return errorMessage("for how many minutes?");
  restrict(player, kind, minutes, toText(request["reason"]));
  const bool isBan = kind == std::string("ban");
  if (isBan) request.game.push(player.id, {{"__cmd", "session.admin_closed"}});  // ends the client's session
  return Record::object();
}

// Bans or mutes a player, or lifts one of these restrictions.
static Record restrictUser(const Request& request, Player& player) {
  const std::string type = toText(request["type"]);
  if (type == "ban") return restrictFor(request, player, "ban");
  if (type == "mute") return restrictFor(request, player, "mute");
  if (type == "unban") {
    liftRestriction(player, "ban");
  } else if (type == "unmute") {
    liftRestriction(player, "mute");
  } else {
    return errorMessage("unknown restriction");
  }
  return Record::object();
}

// Mail

// Sends a mail to all players with this language. It may contain a resource as a gift.
static Record broadcastMail(const Request& request) {
  const std::string language = toText(request["locale"]);
  const std::string pincode = toText(request["pincode"]);  // shown at the end of the text
  const std::string rewardType = toText(request["reward_type"]);
  const std::uint32_t rewardAmount = toUnsigned(request["reward_amount"]);
  const bool hasReward = rewardAmount > 0;
  if (language != "ru" && language != "en") return errorMessage("the locale is ru or en");
  if (hasReward && !lobby::findResource(rewardType)) return errorMessage("unknown resource");

  Mail mail{.kind = "BROADCAST", .attachment = {{"text", toText(request["text"])}}};
  if (!pincode.empty()) mail.attachment["pincode"] = pincode;
  if (hasReward) mail.resource = {{"type", rewardType}, {"amount", rewardAmount}};
  const double duration = toUnsigned(request["expiration_days"]) * core::MS_IN_DAY;
  const double expiry = request.game.clock.unixTime() + duration;
  broadcast(request.game, language, mail, expiry);
  return Record::object();
}

// Clans and duels

static Record showClan(const Request& request) {
  const Clan* clan = request.game.clan(toText(request["tag"]));
  if (!clan) return errorMessage("unknown clan");
  return {{"clan", describeClan(request.game, *clan, ClanDetail::withMembers).dump()}};
}

// Adds coins to a clan's treasury.
static Record fillTreasury(const Request& request) {
  static constexpr std::uint32_t most = 1000000000;
  Clan* clan = request.game.clan(toText(request["tag"]));
  if (!clan) return errorMessage("unknown clan");
  const std::uint32_t coins = std::min(toUnsigned(request["amount"]), most);
  clan->gain(coins);
  return {{"clan", describeClan(request.game, *clan, ClanDetail::withMembers).dump()}};
}

// Ends a war without a winner, and deletes it.
static Record deleteClanWar(const Request& request) {
  const std::string id = toText(request["id"]);
  const bool exists = request.game.database.find(Database::Table::wars, id).has_value();
  if (!exists) return errorMessage("unknown war");
  request.game.wars.cancel(id);
  return Record::object();
}

// Returns a finished duel as it is saved.
static Record fetchAnyDuel(const Request& request) {
  const auto duel = request.game.database.find(Database::Table::duels, toText(request["uuid"]));
  if (!duel) return {{"error", "no such duel"}};
  return {{"duel", duel->dump()}};
}

static constexpr OperationRow adminRows[] = {
    {"admin: user_info", onPlayer<showPlayer>},
    {"admin: add_resource", onPlayer<addResource>},
    {"admin: add_card", onPlayer<addCard>},
    {"admin: reset_tops", onPlayer<resetTops>},
    {"admin: reset_user", onPlayer<resetUser>},
    {"admin: copy_user", onPlayer<copyUser>},
    {"admin: restrict_user", onPlayer<restrictUser>},
    {"admin: broadcast_email", forSuperusers<broadcastMail>},
    {"admin: clan_info", forSuperusers<showClan>},
    {"admin: clan_add_funds", forSuperusers<fillTreasury>},
    {"admin: delete_clan_war", forSuperusers<deleteClanWar>},
    {"admin: fetch_duel", forSuperusers<fetchAnyDuel>},
};
const std::span<const OperationRow> adminOperations = adminRows;

}  // namespace server
