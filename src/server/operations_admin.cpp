#include "server/operations.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "core/formats.h"
#include "lobby/rules/enums.h"
#include "lobby/rules/login_keys.h"
#include "lobby/rules/resources.h"
#include "lobby/rules/user_keys.h"
#include "runtime/lists.h"
#include "runtime/text.h"
#include "server/mail.h"
#include "server/restrictions.h"

using lobby::ItemKey, lobby::LoginKey, lobby::UserKey;
using lobby::ResourceType, runtime::member, runtime::Record, runtime::toInteger, runtime::toNumber,
    runtime::toText, runtime::toUnsigned;

namespace server {

// These operations are only for players whose record says that they are superusers. The superuser's console
// prints the errors.

static Record errorMessage(const char* text) { return {{"error_msg", text}}; }

// Wraps an operation on the player whom the request names.
template <Record (*run)(const Request& request, Player& player)>
static Record onPlayer(const Request& request) {
  rejectUnless(!member(request.player().session(), LoginKey::SUPERUSER).is_null(), "only for superusers");
  const std::string id = request.idOf(request["uid"]);
  if (!request.game.database.find(Database::Table::players, id)) return errorMessage("unknown player");
  return run(request, request.game.player(id));
}

template <Record (*run)(const Request& request)>
static Record forSuperusers(const Request& request) {
  rejectUnless(!member(request.player().session(), LoginKey::SUPERUSER).is_null(), "only for superusers");
  return run(request);
}

static Record showPlayer(const Request&, Player& player) {
  Record session = player.session(), personal = member(session, UserKey::PERSONAL_DATA);
  session.erase(UserKey::PERSONAL_DATA);
  return {{"session", session.dump()},
          {"info", player.user().dump()},
          {"personal", personal.dump()},
          {"donation_value", toUnsigned(member(player.record, "donation_value"))}};  // cents
}

// Giving and taking

// Adds to a resource, or subtracts if the amount is negative. Returns the new total.
static std::uint32_t add(const Request& request, Player& player, const lobby::Resource& resource,
                         std::int32_t amount) {
  if (amount >= 0) {
    player.gain(resource.name, static_cast<std::uint32_t>(amount));
  } else {
    const std::uint32_t owned = player.total(resource.name),
                        reserved = resource.name == ResourceType::COINS ? player.coinsInBet : 0,
                        available = owned - std::min(owned, reserved);
    const auto wanted = static_cast<std::uint32_t>(-static_cast<std::int64_t>(amount));
    player.pay(resource.name, std::min(available, wanted));
  }
  const std::uint32_t total = player.total(resource.name);
  if (resource.notifies_client) {
    request.game.push(player.id, {{"__cmd", "resource.add"}, {"resource", resource.name}, {"amount", total}});
  }
  return total;
}

// Gives the player the cards that the request lists with their levels. Cards that the player already has on a
// higher level keep it.
static void giveSupportCards(const Request& request, Player& player) {
  static constexpr std::uint32_t highestLevel = 5;
  for (const auto& [card, level] : request["support_cards"].items()) {
    if (!request.game.rules.items.find<lobby::InventoryCardSKU>(card)) continue;
    Record& item = player.user()[UserKey::INV_ITEMS]["items"][card];
    const std::uint32_t ownedAmount = toUnsigned(member(item, ItemKey::AMOUNT)),
                        ownedLevel = toUnsigned(member(item, ItemKey::LEVEL));
    item[ItemKey::AMOUNT] = std::max(ownedAmount, 1u);
    item[ItemKey::LEVEL] = std::max(ownedLevel, std::min(toUnsigned(level), highestLevel));
  }
}

// "all" stands for all resources and the support cards, "base" only for these cards.
static Record addResource(const Request& request, Player& player) {
  static constexpr std::int32_t most = 1000000000, topLeague = lobby::LeagueType::TOP_LEAGUE;
  const std::string name = toText(request["resource"]);
  const std::int32_t amount = std::clamp(toInteger(request["amount"]), -most, most);
  const bool addsAll = name == "all";
  std::vector<std::string> results;
  for (const lobby::Resource& resource : lobby::resources) {
    if (!addsAll && resource.name != name) continue;
    const std::uint32_t total = add(request, player, resource, amount);
    results.push_back(std::string(resource.name) + ": " + std::to_string(total));
  }
  if (addsAll || name == "base") {
    giveSupportCards(request, player);
    results.push_back("support cards");
  } else if (name == "rating") {
    player.changeRating(amount);
    results = {"rating: " + player.user()[UserKey::RATING].dump()};
  } else if (name == "league") {
    const std::int32_t league =
        static_cast<std::int32_t>(player.league()) + std::clamp(amount, -topLeague, topLeague);
    player.user()[UserKey::LEAGUE] = std::clamp(league, 0, topLeague);
    results = {"league: " + player.user()[UserKey::LEAGUE].dump()};
  }
  return results.empty() ? errorMessage("unknown resource")
                         : Record{{"result", runtime::join(results, ", ")}};
}

static Record addCard(const Request& request, Player& player) {
  const std::string card = toText(request["card_id"]);
  if (!request.game.rules.items.find<lobby::InventoryCardSKU>(card)) return errorMessage("unknown card");
  player.addItem(card);
  if (request["skilled"] == true) player.user()[UserKey::INV_ITEMS]["items"][card][ItemKey::SKILL] = 1;
  return Record::object();
}

static Record resetTops(const Request& request, Player& player) {
  request.game.ranking.leaveOut(player);
  return Record::object();
}

static Record resetUser(const Request&, Player& player) {
  replaceAtLogin(player, nullptr);  // by a beginner's record
  return Record::object();
}

// Gives the superuser a copy of the player's record at the next login.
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

static Record restrictUser(const Request& request, Player& player) {
  const std::string type = toText(request["type"]);  // "ban", "mute", "unban" or "unmute"
  for (const char* kind : {"ban", "mute"}) {
    if (type == std::string("un") + kind) {
      liftRestriction(player, kind);
      return Record::object();
    }
    if (type != kind) continue;
    const std::int32_t minutes = toInteger(request["period"]);
    if (minutes <= 0) return errorMessage("for how many minutes?");
    restrict(player, kind, minutes, toText(request["reason"]));
    if (type == "ban") request.game.push(player.id, {{"__cmd", "session.admin_closed"}});
    return Record::object();
  }
  return errorMessage("unknown restriction");
}

// Mail to all players

static Record broadcastMail(const Request& request) {
  const std::string language = toText(request["locale"]), rewardType = toText(request["reward_type"]),
                    pincode = toText(request["pincode"]);
  const std::uint32_t rewardAmount = toUnsigned(request["reward_amount"]);
  if (language != "ru" && language != "en") return errorMessage("the locale is ru or en");
  if (rewardAmount > 0 && !lobby::findResource(rewardType)) return errorMessage("unknown resource");

  Mail mail{.kind = "BROADCAST", .attachment = {{"text", toText(request["text"])}}};
  if (!pincode.empty()) mail.attachment["pincode"] = pincode;
  if (rewardAmount > 0) mail.resource = {{"type", rewardType}, {"amount", rewardAmount}};
  const double expiry =
      request.game.clock.unixTime() + toUnsigned(request["expiration_days"]) * core::MS_IN_DAY;
  broadcast(request.game, language, mail, expiry);
  return Record::object();
}

// Clans

static Record showClan(const Request& request) {
  const Clan* clan = request.game.clan(toText(request["tag"]));
  return clan ? Record{{"clan", clan->describe(request.game, ClanDetail::withMembers).dump()}}
              : errorMessage("unknown clan");
}

static Record fillTreasury(const Request& request) {
  static constexpr std::uint32_t most = 1000000000;
  Clan* clan = request.game.clan(toText(request["tag"]));
  if (!clan) return errorMessage("unknown clan");
  clan->gain(std::min(toUnsigned(request["amount"]), most));
  return {{"clan", clan->describe(request.game, ClanDetail::withMembers).dump()}};
}

static Record deleteClanWar(const Request& request) {
  const std::string id = toText(request["id"]);
  if (!request.game.database.find(Database::Table::wars, id)) return errorMessage("unknown war");
  request.game.wars.cancel(id);
  return Record::object();
}

static Record fetchAnyDuel(const Request& request) {
  const auto duel = request.game.database.find(Database::Table::duels, toText(request["uuid"]));
  return duel ? Record{{"duel", duel->dump()}} : Record{{"error", "no such duel"}};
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
