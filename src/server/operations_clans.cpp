// Requests of clan members. Clients have a message for each rejected request, and for some error codes.
#include "server/operations.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "core/formats.h"
#include "lobby/rules/card_rules.h"
#include "lobby/rules/clan_record.h"
#include "lobby/rules/enums.h"
#include "lobby/rules/user_keys.h"
#include "platform/static_config.h"
#include "runtime/lists.h"
#include "runtime/text.h"
#include "server/mail.h"

using lobby::CardElementType, lobby::ClanBuildingType, lobby::ItemKey, lobby::UserKey;
using platform::StaticConfig::MILITARY_RANK_ID;
using runtime::member, runtime::Record, runtime::toText, runtime::toUnsigned;

namespace server {

static Record answerWith(const Request& request, const Clan& clan) {
  return {{"clan", clan.describe(request.game, ClanDetail::withMembers).dump()}};
}

static Clan& clanOf(const Player& player) {
  Clan* clan = player.clan();
  answerErrorUnless(clan, "no_clan");
  return *clan;
}

// The clan that the player leads and may manage
static Clan& clanLedBy(const Player& player) {
  Clan& clan = clanOf(player);
  answerErrorUnless(clan.leader() == player.id, "not_leader");
  answerErrorUnless(player.vip(), "no_vip");
  return clan;
}

// Finding and joining

// Finds the clan with the given tag or, without a tag, some clans that still have room.
static Record search(const Request& request) {
  static constexpr std::size_t most = 3;
  Player& player = request.player();
  Game& game = request.game;
  std::vector<std::string> tags;
  if (const Record& tag = request["tag"]; tag.is_null()) {
    tags = game.database.clansWithRoom(most);
  } else if (const Clan* clan = game.clan(toText(tag))) {
    // The player has asked this clan lately, and can't ask again yet.
    const double wait = clan->requestExpires(player.id) - game.clock.unixTime();
    if (wait > 0) return {{"error", "antispam_triggered"}, {"again_in_ms", wait}};
    tags = {clan->tag()};
  }
  if (tags.empty()) return Record::object();

  Record clans = Record::array();
  for (const std::string& tag : tags) clans.push_back(game.clan(tag)->describe(game, ClanDetail::summary));
  const std::uint32_t price = static_cast<std::uint32_t>(game.rules.variables.CLAN_SEARCH_PRICE);
  return {{"softcurrency", player.pay("softcurrency", price)}, {"clans", clans.dump()}};
}

static Record join(const Request& request) {
  Player& player = request.player();
  Game& game = request.game;
  Clan* clan = game.clan(toText(request["tag"]));
  answerErrorUnless(clan, "no_clan");
  if (clan->inviteOnly()) {
    askToJoin(game, player, *clan);
    return Record::object();
  }
  joinClan(game, player, *clan);
  return answerWith(request, *clan);
}

static Record create(const Request& request) {
  Player& player = request.player();
  Game& game = request.game;
  const std::string tag = toText(request["tag"]);
  const std::uint32_t faction = toUnsigned(request["faction"]);
  const char* tagFault = Clan::faultOf(tag);
  if (*tagFault) throw CodedRefusal(tagFault);
  answerErrorUnless(!game.clan(tag), "tag_exists");
  const bool mayCreate = player.vip() && !player.clan() && player.amountOf(lobby::BuildingType::CLANHALL) > 0;
  answerErrorUnless(mayCreate && faction < lobby::ClanFactionType::FACTIONS_NUM, "unknown");

  Clan& clan = game.addClan(Clan::newRecord(tag, player.id, game.clock.unixTime()));
  Record& snapshot = clan.mutableRecord()["snapshot"];
  snapshot["faction"] = faction;
  snapshot["insignia"] = toUnsigned(request["insignia"]);
  snapshot["flags"] = request["invite_only"] == true ? lobby::ClanRecord::FLAG_INVITEONLY : 0u;
  joinClan(game, player, clan);
  return answerWith(request, clan);
}

static Record fetchClan(const Request& request) {
  const Clan* clan = request.game.clan(toText(request["tag"]));
  answerErrorUnless(clan, "no_clan");
  const ClanDetail detail = request["full"] == true ? ClanDetail::withMembers : ClanDetail::summary;
  return {{"clan", clan->describe(request.game, detail).dump()}};
}

static Record fetchLog(const Request& request) {
  return {{"log", member(clanOf(request.player()).record(), "log").dump()}};
}

// Members

static Record leave(const Request& request) {
  Player& player = request.player();
  answerErrorUnless(clanOf(player).leader() != player.id, "leader");
  leaveClan(request.game, player, "MEMBER_LEFT");
  return Record::object();
}

// Makes the player the clan's leader if the former one has been absent for long.
static Record takeLead(const Request& request) {
  Player& player = request.player();
  Game& game = request.game;
  Clan& clan = clanOf(player);
  const double absence = game.clock.unixTime() - profileOf(game, clan.leader()).lastVisit;
  answerErrorUnless(player.vip(), "no_vip");
  answerErrorUnless(clan.leader() != player.id, "leader");
  answerErrorUnless(absence >= game.rules.variables.CLAN_LEADER_MAX_ABSENSE_DAYS * core::MS_IN_DAY,
                    "leader_present");
  clan.mutableRecord()["snapshot"]["leader_qvuid"] = player.id;
  return answerWith(request, clan);
}

static Record kick(const Request& request) {
  Clan& clan = clanLedBy(request.player());
  const std::string id = toText(request["qvuid"]);
  answerErrorUnless(clan.has(id) && id != clan.leader(), "no_member");
  answerErrorUnless(!request.game.online(id), "user_online");
  leaveClan(request.game, request.game.player(id), "MEMBER_KICK");
  writeMail(request.game, id, {.kind = "CLAN_EXPELLED", .sender = senderOf(clan), .clan = clan.tag()});
  return answerWith(request, clan);
}

// Buildings, which are paid from the treasury

// Also adds the payment to `spent`, which `rejectOtherPrice` compares with the price that the client showed.
static void payFromTreasury(Player& player, Clan& clan, std::uint32_t coins) {
  clan.pay(coins);
  player.spent[ClanBuildingType::TREASURY] += coins;
}

static Record purchaseBuilding(const Request& request) {
  Player& player = request.player();
  const Game& game = request.game;
  Clan& clan = clanLedBy(player);
  const std::string id = toText(request["sku_id"]);
  const auto& prices = game.rules.variables.shop_pricelist;
  answerErrorUnless(runtime::holds(game.rules.items.allowed_clan_buildings, id) && prices.contains(id),
                    "no_building");
  answerErrorUnless(!clan.building(id), "built_already");
  const std::uint32_t price = prices.find(id)->second.price;
  payFromTreasury(player, clan, price);
  clan.build(id, /*level=*/0);
  clan.addToLog("BUILD_COMPLETE", player, game.clock.unixTime(), {{"building", id}, {"price", price}});
  return {{"treasury", clan.treasury()}};
}

// The citadel has the highest level, and can only be upgraded when the others have reached it.
static bool canBeUpgraded(const Rules& rules, const Clan& clan, const std::string& id, std::uint32_t level) {
  if (id != ClanBuildingType::CITADEL) return clan.building(ClanBuildingType::CITADEL) > level;
  const auto hasReachedCitadel = [&](const std::string& other) {
    const std::optional<std::uint32_t> otherLevel = clan.building(other);  // not set if it isn't built
    return otherLevel.has_value() && *otherLevel >= level;
  };
  return std::ranges::all_of(rules.items.required_clan_buildings_for_citadel_upgrade, hasReachedCitadel);
}

static Record upgradeClanBuilding(const Request& request) {
  Player& player = request.player();
  const Game& game = request.game;
  Clan& clan = clanLedBy(player);
  const std::string id = toText(request["sku_id"]);
  const std::optional<std::uint32_t> level = clan.building(id);
  answerErrorUnless(level.has_value(), "no_building");
  const lobby::BuildingUpgradeInfo* upgrade = game.rules.variables.buildingUpgrade(id, *level);
  answerErrorUnless(upgrade && canBeUpgraded(game.rules, clan, id, *level), "no_upgrade");
  payFromTreasury(player, clan, upgrade->price);
  clan.build(id, *level + 1);
  clan.addToLog("UPGRADE_COMPLETE", player, game.clock.unixTime(),
                {{"building", id}, {"level", *level + 1}, {"price", upgrade->price}});
  return {{"treasury", clan.treasury()}};
}

// The treasury

static constexpr std::uint32_t coinsPerHonor = 100;

// Moves coins to the clan's treasury, which adds a bonus for its level. The player gets honour for them.
static Record deposit(const Request& request) {
  Player& player = request.player();
  const Game& game = request.game;
  Clan& clan = clanOf(player);
  const auto& amounts = game.rules.variables.honor_pricelist;
  const Record& index = request["idx"];
  answerErrorUnless(index.is_number() && toUnsigned(index) < amounts.size(), "no_pack");
  const std::uint32_t amount = amounts[toUnsigned(index)], honor = amount / coinsPerHonor;
  const std::uint32_t bonus = amount * clan.valueOf(ClanBuildingType::TREASURY) / 100;  // a percentage
  const std::uint32_t coinsLeft = player.pay("softcurrency", amount);
  clan.gain(amount + bonus);
  increase(clan.mutableRecord()["members"][player.id]["deposit"], amount);
  clan.addToLog("DEPOSIT", player, game.clock.unixTime(), {{"amount", amount}});
  return {{"honor", player.gain("honor", honor)},
          {"honor_gain", honor},
          {"softcurrency", coinsLeft},
          {"bonus_softcurrency", bonus}};
}

// Gives the player the whole points of honour that are pending. A remaining fraction stays pending.
static Record collectHonor(const Request& request) {
  Player& player = request.player();
  Record& pendingX100 = player.user()[UserKey::PENDING_HONOR_X100];  // in hundredths of a point
  const std::uint32_t honor = toUnsigned(pendingX100) / 100;
  pendingX100 = toUnsigned(pendingX100) % 100;
  return {{"honor", player.gain("honor", honor)}, {"honor_gain", honor}};
}

// Shop and altar, which are paid with honour

// Ranks can only be bought one after the other.
static void giveRank(Player& player, const std::string& id) {
  answerErrorUnless(id == "mrank_" + std::to_string(player.amountOf(MILITARY_RANK_ID) + 1), "no_such_rank");
  player.addItem(MILITARY_RANK_ID);
}

static void giveShard(Game& game, Player& player, const Clan& clan, const std::string& id) {
  const auto* card = player.rules.items.find<lobby::InventoryFactionCardShardSKU>(id)->unit_sku;
  answerErrorUnless(card->element_type != CardElementType::CounterElement(clan.faction()), "excluded");
  answerErrorUnless(!player.ownsCard(card->id), "owned_already");
  giveShards(game, player, card->id, 1);
}

// Members already have the hero of their clan's faction.
static void giveHero(Player& player, const Clan& clan, const std::string& id) {
  answerErrorUnless(id != "dhero_" + std::string(CardElementType::names[clan.faction()].en), "excluded");
  answerErrorUnless(player.amountOf(id) == 0, "owned_already");
  player.addItem(id);
}

// Gives the player revival points, and returns their number.
static std::uint32_t givePotion(Player& player, const std::string& id) {
  const auto& amounts = player.rules.variables.pack_amounts;
  const auto potion = amounts.find(id);
  answerErrorUnless(runtime::holds(player.rules.items.respotions, id) && potion != amounts.end(),
                    "no_such_goods");
  increase(player.user()[UserKey::RESPTS_EXTRA], potion->second);
  return potion->second;
}

// If the honour isn't enough, `pay` throws at the end, and the goods that were given aren't saved either.
static Record payWithHonor(const Request& request) {
  Player& player = request.player();
  const Game& game = request.game;
  Clan& clan = clanOf(player);
  const std::string id = toText(request["sku_id"]);
  const auto& prices = game.rules.variables.clanshop_pricelist;
  const auto goods = prices.find(id);
  answerErrorUnless(goods != prices.end(), "no_such_goods");
  Record answer;
  if (id.starts_with("mrank_")) {  // a military rank, such as "mrank_3"
    giveRank(player, id);
    clan.addToLog("RANK_PURCHASED", player, game.clock.unixTime(),
                  {{"rank", player.amountOf(MILITARY_RANK_ID)}});
  } else if (id.starts_with("dhero_")) {  // a hero for the dungeon, such as "dhero_fire"
    giveHero(player, clan, id);
  } else if (runtime::holds(game.rules.items.factioncardshards, id)) {
    giveShard(request.game, player, clan, id);
  } else {
    answer["ressurection_points_gain"] = givePotion(player, id);
  }
  answer["honor"] = player.pay("honor", clan.discounted(goods->second.price, ClanBuildingType::SHOP));
  return answer;
}

// Raises a card by one level, and resets the level of another one of the same tier.
static Record sacrifice(const Request& request) {
  Player& player = request.player();
  const Rules& rules = player.rules;
  const Clan& clan = clanOf(player);
  const std::string id = toText(request["id"]), victimId = toText(request["victim_id"]);
  const auto *card = rules.items.find<lobby::InventoryUnitCardSKU>(id),
             *victim = rules.items.find<lobby::InventoryUnitCardSKU>(victimId);
  answerErrorUnless(clan.building(ClanBuildingType::ALTAR).has_value(), "no_altar");
  answerErrorUnless(card && victim && card != victim, "no_such_cards");
  answerErrorUnless(!card->tierless() && card->tier == victim->tier && card->subtier == victim->subtier,
                    "no_such_cards");

  const std::uint32_t level = player.itemValue(id, ItemKey::LEVEL),
                      victimLevel = player.itemValue(victimId, ItemKey::LEVEL),
                      highest = lobby::altarMaxLevel(rules.variables);
  answerErrorUnless(level > 0 && level < highest && victimLevel == level, "wrong_level");
  const bool isOpposedToFaction = card->element_type == CardElementType::CounterElement(clan.faction());
  answerErrorUnless(!isOpposedToFaction, "excluded");  // such as a water card in a clan of fire

  const std::uint32_t price = lobby::ServerVariables::itemOrZero(rules.variables.ALTAR_PRICELIST,
                                                                 static_cast<std::size_t>(level - 1));
  const std::uint32_t honor = player.pay("honor", clan.discounted(price, ClanBuildingType::ALTAR));
  Record& items = player.user()[UserKey::INV_ITEMS]["items"];
  items[id][ItemKey::LEVEL] = level + 1;
  items[victimId][ItemKey::LEVEL] = 0;
  return {{"new_level", level + 1}, {"honor", honor}};
}

// Wars

static Record enlist(const Request& request) {
  Player& player = request.player();
  ClanWars& wars = request.game.wars;
  Clan& clan = clanOf(player);
  wars.enlist(player, clan);
  return {{"regqueue_size", wars.volunteerCount(clan)},
          {"reg", toText(member(player.user(), UserKey::CLANWAR_REG))},
          {"started_war_id", toText(member(player.user(), UserKey::CLANWAR_ID))}};
}

static Record countVolunteers(const Request& request) {
  return {{"queue_size", request.game.wars.volunteerCount(clanOf(request.player()))}};
}

// All players can watch a war, even if they aren't members of its clans.
static Record fetchWar(const Request& request) {
  const ClanWar war = request.game.wars.loadAndSettle(toText(request["id"]));
  const std::optional<std::size_t> fighter = war.find(request.sender);
  const auto team = fighter ? std::optional(war.fighters()[*fighter].team) : std::nullopt;
  Record description = war.describe(team);
  for (Record& player : description["snapshot"]["players_info"]) {
    player["avatar"] = request.game.pictures.allowedOrDefault(toText(player["avatar"]));
  }
  return {{"clanwar", description.dump()}};
}

static Record actInWar(const Request& request) {
  Player& player = request.player();
  ClanWar war = request.game.wars.loadAndSettle(toText(request["war_id"]));
  const std::optional<std::size_t> fighter = war.find(player.id);
  const std::string action = toText(request["action"]);
  answerErrorUnless(fighter.has_value(), "no_fighter");
  answerErrorUnless(!war.over(), "war_is_over");
  answerErrorUnless(request["turn"] == war.turn(), "invalid_turn");
  if (action == "move") {
    war.move(*fighter, {runtime::toInteger(request["x"]), runtime::toInteger(request["y"])});
  } else if (action == "debuff") {
    war.weaken(*fighter, toUnsigned(request["target"]));
  } else {
    answerErrorUnless(action == "buff", "no_action");
    war.strengthen(*fighter, toUnsigned(request["target"]));
  }
  request.game.wars.save(war);
  const auto honor = static_cast<std::uint32_t>(request.game.rules.variables.CLANWAR_ACTION_REWARD);
  return {{"honor_reward", honor}, {"honor", player.gain("honor", honor)}};
}

static constexpr OperationRow clanRows[] = {
    {"clan: search", search},
    {"clan: join", join},
    {"clan: create", create},
    {"clan: fetch", fetchClan, OnRepeat::runAgain},
    {"clan: fetch_log", fetchLog, OnRepeat::runAgain},
    {"clan: leave_clan", leave},
    {"clan: switch_leader", takeLead},
    {"clan: kick_member", kick},
    {"clan: purchase_building", purchaseBuilding},
    {"clan: upgrade_building", upgradeClanBuilding},
    {"clan: deposit", deposit},
    {"clan: collect_pending_honor", collectHonor},
    {"clan: shop_purchase", payWithHonor},
    {"card: sacrifice", sacrifice},
    {"clanwar: register", enlist},
    {"clanwar: query_queue_size", countVolunteers, OnRepeat::runAgain},
    {"clanwar: fetch", fetchWar, OnRepeat::runAgain},
    {"clanwar: player_action", actInWar},
};
const std::span<const OperationRow> clanOperations = clanRows;

}  // namespace server
