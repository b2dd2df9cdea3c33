#include "lobby/data/game_session.h"

#include <limits>
#include <nlohmann/json.hpp>
#include <stdexcept>

#include "core/formats.h"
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
using runtime::Record, runtime::RecordPtr;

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
  newer.init(bootstrap);

  // The clan comes first: if its record is broken, this throws before anything has changed.
  const Record& clan = member(*newer.login->SESSION_DATA_RAW, "clan");
  if (!clan.is_null()) precacheClan(clan);
  user.renew(std::move(newer.user));

  const bool is_new_day = newer.login->next_day_time > day_end_;
  day_end_ = newer.login->next_day_time;
  // Only a login and a new day offer a bonus. Once it has been taken, the server's record has none.
  if (is_new_day) dailybonus_stage = newer.dailybonus_stage;
  if (!newer.dailybonus_stage) dailybonus_stage.reset();

  renewServerVariables(std::move(newer.server_vars));
  *login = std::move(*newer.login);
  return is_new_day;
}

// Dialogs point to entries of the tables, such as Dialog_BuildingInfo::upgrade, so the old tables are kept.
void GameSession::renewServerVariables(ServerVariables&& newer) {
  // `==` compares the bank's price lists by address, so equal lists are shared first.
  RecordPtr& new_prices = newer.inapp_pricelist;
  if (*new_prices == *server_vars.inapp_pricelist) new_prices = server_vars.inapp_pricelist;
  if (newer == server_vars) return;
  former_vars_.push_back(std::move(server_vars));  // the tables' entries stay at their addresses
  server_vars = std::move(newer);
}

void GameSession::init(const Record& bootstrap) {
  Faults faults;
  const auto unpack = [&](const char* key) {
    Record record;
    faults.addIfThrows(key, [&] {
      const Record& packed = member(bootstrap, key);
      if (!packed.is_string()) throw std::runtime_error("missing");
      record = core::DecompressJSON(packed.get_ref<const std::string&>());
      if (!record.is_object()) throw std::runtime_error("no record");
    });
    return record;
  };
  const Record userRecord = unpack("user"), config = unpack("config"), session = unpack("session");
  if (!member(bootstrap, "qvuid").is_string()) faults.add("qvuid", "missing");
  faults.throwIfAny();

  login->is_first = member(bootstrap, "first_session") == true;
  // readPlayer and `user.init` need `server_vars`; readMineWorkers needs the mines that `user.init` creates.
  server_vars = ServerVariables(config, faults);
  server_vars.readSession(session, faults);
  faults.addIfThrows("session", [&] { login->readSession(session, faults); });
  faults.addIfThrows("session", [&] { readPlayer(session, faults); });
  faults.addIfThrows("user", [&] {
    user.extractFlags(userRecord);
    user.init(runtime::toText(member(bootstrap, "qvuid")), userRecord, faults);
    login->readUser(userRecord);
  });
  faults.addIfThrows("session", [&] { readMineWorkers(session); });
  faults.throwIfAny();

  day_end_ = login->next_day_time;
  login->SESSION_CONFIG_RAW = runtime::share(Record(config));
  login->SESSION_DATA_RAW = runtime::share(Record(session));
  describeItems(items, language, server_vars);  // some descriptions contain prices
  if (!user_profile.uid.empty()) socialuser_map[user_profile.uid] = user_profile;
}

void GameSession::readPlayer(const Record& session, Faults& faults) {
  const Record& personal = member(session, UserKey::PERSONAL_DATA);
  if (!personal.is_object()) faults.add("session, personal_data", "no record");  // then read as empty
  user.initPersonalData(personal);
  user.adjustVipStatus(secondsFromMs(session, UserKey::VIP_ENDS_MS));
  if (const Record& clan = member(session, "clan"); !clan.is_null()) {
    faults.addIfThrows("session", [&] { precacheClan(clan); });
  }
  mailbox.has_unfetched_mail = runtime::toBoolean(member(session, LoginKey::HAS_MAIL_TO_FETCH));
  if (const Record& value = member(session, LoginKey::BAN); value.is_object()) {
    ban = {runtime::toText(member(value, "reason")), runtime::toNumber(member(value, "endtime"))};
  }
  if (const Record& senders = member(session, LoginKey::CHESTKEY_SENDERS); senders.is_array()) {
    for (const Record& sender : senders) chestkey_senders.push_back(runtime::toText(sender));
  }
  if (const auto slot = numberIn(session, LoginKey::DAILYBONUS_SLOT); slot && *slot >= 0) {
    if (*slot < server_vars.dailybonus_tab.size()) {
      dailybonus_stage = static_cast<std::uint32_t>(*slot);
    } else {
      faults.add("session, dailybonus_slot", "beyond the table");
    }
  }
}

// Doesn't call User::inventoryBuilding, which completes upgrades that are due: the clock isn't set yet.
void GameSession::readMineWorkers(const Record& session) {
  for (const std::string& id : items.mines) {
    const auto owned = user.inventory().find(id);
    if (owned == user.inventory().end()) continue;
    auto* mine = dynamic_cast<InventoryBuildingMine*>(owned->second.get());
    if (!mine) continue;
    if (const auto slots = textIn(session, id.c_str())) mine->deserialize(*slots);
    for (const std::string& worker : mine->slots) {
      const bool is_friend = worker != InventoryBuildingMine::EMPTY && worker != InventoryBuildingMine::MINER;
      if (is_friend) login->appfriends_used_in_mines[worker] = id;
    }
  }
}

double GameSession::serverTime() const { return user.registrationDate().value_or(0) + clock.now() * 1000; }

bool GameSession::updateQuest(const Record& quest_update) {
  if (!quest_update.is_array()) return false;
  constexpr std::size_t values_per_quest = 3;
  bool is_any_known = false;
  for (std::size_t i = 0; i + values_per_quest <= quest_update.size(); i += values_per_quest) {
    const Record &id = quest_update[i], &progress = quest_update[i + 1], &next_day_ms = quest_update[i + 2];
    const auto quest = login->daily_quests_tracker.find(runtime::toText(id));
    if (quest == login->daily_quests_tracker.end()) continue;
    quest->second.progress = runtime::toInteger(progress);
    login->next_day_time = runtime::toNumber(next_day_ms) * 0.001;
    is_any_known = true;
  }
  return is_any_known;
}

std::uint32_t GameSession::mineReward(const InventoryBuildingMine& mine) const {
  const std::string& id = mine.sku().id;
  const std::uint32_t yield = server_vars.mineYield(id, mine.level(), mine.occupied_slots());
  return user.withBonuses(BuildingKind::of(id).mine.resource, yield);
}

void GameSession::beginNewDay() {
  login->next_day_time = std::numeric_limits<double>::infinity();  // until the server sends the next one
  for (auto& [id, quest] : login->daily_quests_tracker) quest.reset();
}

const WeeklyEvent* GameSession::active_weeklyevent() {
  std::optional<WeeklyEvent>& event = login->weeklyevent;
  if (event && clock.now() >= event->finish_time) event.reset();
  return event ? &*event : nullptr;
}

Clan* GameSession::cachedClan(std::string_view tag) const {
  const auto clan = cached_clans_.find(tag);
  return clan == cached_clans_.end() ? nullptr : clan->second.get();
}

Clan& GameSession::precacheClan(const Record& raw) {
  const std::string tag = runtime::toText(member(raw, "tag"));
  if (Clan* known = cachedClan(tag)) {
    known->init(raw);
    return *known;
  }
  auto clan = std::make_unique<Clan>(*this);
  clan->init(raw);
  Clan& added = *clan;
  cached_clans_[tag] = std::move(clan);
  return added;
}

Clan& GameSession::parseAndCacheClan(std::string_view json) { return precacheClan(runtime::parse(json)); }

void GameSession::setFriends(const std::vector<platform::SocialNetworkUser>& playing,
                             const std::vector<platform::SocialNetworkUser>& all) {
  appfriends.clear();
  appfoes.clear();  // despite the name, these are the friends who don't play
  for (const auto& profile : playing) {
    socialuser_map[profile.uid] = profile;
    appfriends.push_back(profile.uid);
  }
  for (const auto& profile : all) {
    socialuser_map[profile.uid] = profile;
    const bool is_playing = runtime::holds(appfriends, profile.uid);
    if (!is_playing) appfoes.push_back(profile.uid);
  }
}

static std::optional<std::uint32_t> workshopLevel(const GameSession& session, const InventoryCardSKU& kind) {
  const InventoryBuilding* building = session.user.inventoryBuilding(workshopOf(kind));
  return building ? std::optional(building->level()) : std::nullopt;
}

bool upgradeAvailable(const GameSession& session, const InventoryCard& card) {
  return upgradeAvailable(session.server_vars, card.sku(), card.level, workshopLevel(session, card.sku()));
}

CardUpgrade cardUpgrade(GameSession& session, const InventoryCard& card) {
  CardUpgrade upgrade =
      cardUpgrade(session.server_vars, card.sku(), card.level, workshopLevel(session, card.sku()));
  if (session.user.vipAccountActive()) upgrade.downgrade_chance = 0;
  return upgrade;
}

}  // namespace lobby
