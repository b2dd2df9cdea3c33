#include "lobby/data/game_session.h"

#include <cmath>
#include <limits>
#include <nlohmann/json.hpp>
#include <stdexcept>

#include "core/packed_records.h"
#include "lobby/data/item_texts.h"
#include "lobby/data/login_data.h"
#include "lobby/data/records.h"
#include "lobby/rules/building_kinds.h"
#include "lobby/rules/faults.h"
#include "lobby/rules/login_keys.h"
#include "lobby/rules/user_keys.h"
#include "runtime/lists.h"

namespace lobby {

using runtime::member;
using runtime::Record;

GameSession::GameSession(const core::GameClock& clock, const core::Language& language,
                         AllItemsDatabase& items, PlayerNews& news, runtime::Log& log,
                         const runtime::Clock& device)
    : clock(clock),
      language(language),
      items(items),
      news(news),
      log(log),
      device(device),
      login(std::make_unique<LoginData>()),
      user(*this),
      encounter_roll_rng(runtime::PRNG::seededBy(device)) {}

GameSession::~GameSession() = default;

bool GameSession::renew(const Record& bootstrap) {
  GameSession newer(clock, language, items, news, log, device);
  newer.init(bootstrap);  // throws if the record is broken; nothing has changed then

  // The clan comes first: if its record is broken, this throws before anything has changed.
  const Record& session = *newer.login->SESSION_DATA_RAW;
  const Record& clan = member(session, "clan");  // null if the player has none
  if (!clan.is_null()) precacheClan(clan);
  user.renew(std::move(newer.user));

  const double new_day_end = newer.login->next_day_time;
  const bool is_new_day = new_day_end > day_end_;
  day_end_ = new_day_end;
  const bool was_bonus_taken = !newer.dailybonus_stage;  // the record has none then
  if (is_new_day) {
    dailybonus_stage = newer.dailybonus_stage;
  } else if (was_bonus_taken) {
    dailybonus_stage.reset();
  }

  renewServerVariables(std::move(newer.server_vars));
  *login = std::move(*newer.login);
  return is_new_day;
}

// Replaces the server's variables if they have changed. The old tables are kept, because views may still
// point to their entries.
void GameSession::renewServerVariables(ServerVariables&& newer) {
  // `==` compares the bank's price lists by address, so equal lists are shared first.
  const bool has_same_prices = *newer.inapp_pricelist == *server_vars.inapp_pricelist;
  if (has_same_prices) newer.inapp_pricelist = server_vars.inapp_pricelist;
  if (newer == server_vars) return;

  former_vars_.push_back(std::move(server_vars));  // the tables' entries stay at their addresses
  server_vars = std::move(newer);
}

// Unpacks one of the three records that a login contains. Throws if it is missing or broken.
static Record unpackRecord(const Record& bootstrap, const char* key) {
  const Record& value = member(bootstrap, key);
  const std::string* packed = value.get_ptr<const std::string*>();  // null if it isn't a text
  if (!packed) throw std::runtime_error("missing");
  Record record = core::DecompressJSON(*packed);
  if (!record.is_object()) throw std::runtime_error("no record");
  return record;
}

void GameSession::init(const Record& bootstrap) {
  // The record contains three other records, which are compressed.
  Faults faults;
  Record user_record, config, session;
  faults.addIfThrows("user", [&] { user_record = unpackRecord(bootstrap, "user"); });
  faults.addIfThrows("config", [&] { config = unpackRecord(bootstrap, "config"); });
  faults.addIfThrows("session", [&] { session = unpackRecord(bootstrap, "session"); });
  if (!member(bootstrap, "qvuid").is_string()) faults.add("qvuid", "missing");
  faults.throwIfAny();

  const std::string qvuid = runtime::toText(member(bootstrap, "qvuid"));
  login->is_first = member(bootstrap, "first_session") == true;
  // readPlayer and `user.init` need `server_vars`; readMineWorkers needs the mines that `user.init` creates.
  server_vars = ServerVariables(config, faults);
  server_vars.readSession(session, faults);
  faults.addIfThrows("session", [&] { login->readSession(session, faults); });
  faults.addIfThrows("session", [&] { readPlayer(session, faults); });
  faults.addIfThrows("user", [&] {
    user.extractFlags(user_record);
    user.init(qvuid, user_record, faults);
    login->readUser(user_record);
  });
  faults.addIfThrows("session", [&] { readMineWorkers(session); });
  faults.throwIfAny();

  day_end_ = login->next_day_time;
  login->SESSION_CONFIG_RAW = runtime::share(config);
  login->SESSION_DATA_RAW = runtime::share(session);
  describeItems(items, language, server_vars);  // some descriptions contain prices
  if (!user_profile.uid.empty()) socialuser_map[user_profile.uid] = user_profile;
}

void GameSession::readPlayer(const Record& session, Faults& faults) {
  const Record& personal_data = member(session, UserKey::PERSONAL_DATA);
  if (!personal_data.is_object()) faults.add("session, personal_data", "no record");
  user.initPersonalData(personal_data);
  user.adjustVipStatus(secondsFromMs(session, UserKey::VIP_ENDS_MS));

  const Record& clan = member(session, "clan");  // null if the player has none
  if (!clan.is_null()) faults.addIfThrows("session", [&] { precacheClan(clan); });

  mailbox.has_unfetched_mail = runtime::toBoolean(member(session, LoginKey::HAS_MAIL_TO_FETCH));
  const Record& ban_record = member(session, LoginKey::BAN);
  if (ban_record.is_object()) {
    const std::string reason = runtime::toText(member(ban_record, "reason"));
    const double endtime = runtime::toNumber(member(ban_record, "endtime"));
    notices.ban = {reason, endtime};
  }
  const Record& senders = member(session, LoginKey::CHESTKEY_SENDERS);
  if (senders.is_array()) {
    for (const Record& sender : senders) notices.chestkey_senders.push_back(runtime::toText(sender));
  }
  readDailyBonus(session, faults);
}

// Reads which of the daily bonuses the player can take today. The record has none if it was taken already.
void GameSession::readDailyBonus(const Record& session, Faults& faults) {
  const std::optional<double> slot = numberIn(session, LoginKey::DAILYBONUS_SLOT);
  const bool is_offered = slot && *slot >= 0;
  if (!is_offered) return;

  const bool is_in_table = *slot < server_vars.dailybonus_tab.size();
  if (is_in_table) {
    dailybonus_stage = static_cast<std::uint32_t>(*slot);
  } else {
    faults.add("session, dailybonus_slot", "beyond the table");
  }
}

// Reads who works in the player's mines: miners, and friends by their uid.
void GameSession::readMineWorkers(const Record& session) {
  for (const std::string& id : items.mines) {
    // Doesn't call User::inventoryBuilding, which completes upgrades that are due: the clock isn't set yet.
    auto* mine = dynamic_cast<InventoryBuildingMine*>(user.inventoryGenericItem(id));
    if (!mine) continue;

    const std::optional<std::string> slots = textIn(session, id);  // such as "m;-;12345;"
    if (slots) mine->deserialize(*slots);
    for (const std::string& worker : mine->slots) {
      const bool is_friend = worker != InventoryBuildingMine::EMPTY && worker != InventoryBuildingMine::MINER;
      if (is_friend) login->appfriends_used_in_mines[worker] = id;
    }
  }
}

double GameSession::serverTime() const {
  const double registration_date = user.registrationDate().value_or(0);
  const double since_registration = clock.now() * 1000;  // the player's game clock starts at the registration
  return registration_date + since_registration;
}

std::uint32_t GameSession::currentHour() const {
  constexpr double milliseconds_per_hour = 3600e3;
  const double hours = serverTime() / milliseconds_per_hour;
  return static_cast<std::uint32_t>(std::floor(hours));
}

bool GameSession::updateQuest(const Record& quest_update) {
  if (!quest_update.is_array()) return false;
  constexpr std::size_t values_per_quest = 3;
  bool is_any_known = false;
  for (std::size_t i = 0; i + values_per_quest <= quest_update.size(); i += values_per_quest) {
    const std::string id = runtime::toText(quest_update[i]);
    const std::int32_t progress = runtime::toInteger(quest_update[i + 1]);
    const double next_day_ms = runtime::toNumber(quest_update[i + 2]);

    const auto quest = login->daily_quests_tracker.find(id);
    const bool is_known = quest != login->daily_quests_tracker.end();
    if (!is_known) continue;
    quest->second.progress = progress;
    login->next_day_time = next_day_ms * 0.001;
    is_any_known = true;
  }
  return is_any_known;
}

std::uint32_t GameSession::mineReward(const InventoryBuildingMine& mine) const {
  const std::string& id = mine.sku().id;
  const char* resource = BuildingKind::of(id).mine.resource;
  const std::uint32_t yield = server_vars.mineYield(id, mine.level(), mine.occupied_slots());
  return user.withBonuses(resource, yield);
}

void GameSession::beginNewDay() {
  login->next_day_time = std::numeric_limits<double>::infinity();  // until the server sends the next one
  for (auto& [id, quest] : login->daily_quests_tracker) quest.reset();
}

const WeeklyEvent* GameSession::active_weeklyevent() {
  std::optional<WeeklyEvent>& event = login->weeklyevent;
  const bool is_over = event && clock.now() >= event->finish_time;
  if (is_over) event.reset();
  return event ? &*event : nullptr;
}

Clan* GameSession::cachedClan(std::string_view tag) const {
  const auto clan = cached_clans_.find(tag);
  if (clan == cached_clans_.end()) return nullptr;
  return clan->second.get();
}

Clan& GameSession::precacheClan(const Record& raw) {
  const std::string tag = runtime::toText(member(raw, "tag"));
  Clan* known_clan = cachedClan(tag);
  if (known_clan) {
    known_clan->init(raw);
    return *known_clan;
  }

  auto new_clan = std::make_unique<Clan>(*this);
  new_clan->init(raw);  // may throw, so the clan is only added afterwards
  Clan& added = *new_clan;
  cached_clans_[tag] = std::move(new_clan);
  return added;
}

Clan& GameSession::parseAndCacheClan(std::string_view json) {
  const Record record = runtime::parse(json);
  return precacheClan(record);
}

void GameSession::setFriends(const std::vector<platform::SocialNetworkUser>& playing,
                             const std::vector<platform::SocialNetworkUser>& all) {
  appfriends.clear();
  appfoes.clear();  // despite the name, these are the friends who don't play
  for (const platform::SocialNetworkUser& profile : playing) {
    socialuser_map[profile.uid] = profile;
    appfriends.push_back(profile.uid);
  }
  for (const platform::SocialNetworkUser& profile : all) {
    socialuser_map[profile.uid] = profile;
    const bool is_playing = runtime::holds(appfriends, profile.uid);
    if (!is_playing) appfoes.push_back(profile.uid);
  }
}

// Returns the level of the building that upgrades the card. Not set if the player doesn't have it.
static std::optional<std::uint32_t> workshopLevel(const GameSession& session, const InventoryCardSKU& card) {
  const char* building_id = workshopOf(card);
  const InventoryBuilding* workshop = session.user.inventoryBuilding(building_id);
  if (!workshop) return {};
  return workshop->level();
}

bool upgradeAvailable(const GameSession& session, const InventoryCard& card) {
  const std::optional<std::uint32_t> workshop_level = workshopLevel(session, card.sku());
  return upgradeAvailable(session.server_vars, card.sku(), card.level(), workshop_level);
}

CardUpgrade cardUpgrade(GameSession& session, const InventoryCard& card) {
  const std::optional<std::uint32_t> workshop_level = workshopLevel(session, card.sku());
  CardUpgrade upgrade = cardUpgrade(session.server_vars, card.sku(), card.level(), workshop_level);
  const bool is_vip = session.user.vipAccountActive();
  if (is_vip) upgrade.downgrade_chance = 0;  // a failed attempt never lowers the card's level
  return upgrade;
}

}  // namespace lobby
