// Reads the player's record and public profile
#include "lobby/data/user.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "core/fields.h"
#include "lobby/data/game_session.h"
#include "lobby/data/records.h"
#include "lobby/rules/all_items_database.h"
#include "lobby/rules/enums.h"
#include "lobby/rules/resources.h"
#include "lobby/rules/server_variables.h"
#include "lobby/rules/user_keys.h"
#include "platform/login_platform.h"
#include "runtime/lists.h"
#include "runtime/text.h"

namespace lobby {

using runtime::member;
using runtime::Record;

static constexpr core::Field<PlayerStats> player_stats_fields[] = {
    {StatisticKey::DUELS_PLAYED, &PlayerStats::duels_played},
    {StatisticKey::DUEL_VICTORIES, &PlayerStats::duel_victories},
    {StatisticKey::RAIDS_MADE, &PlayerStats::raids_made},
    {StatisticKey::BOSS_KILLS, &PlayerStats::boss_kills},
    {StatisticKey::RESBOSS_KILLS, &PlayerStats::resboss_kills},
    {StatisticKey::RESSURECTIONS, &PlayerStats::ressurections},
    {StatisticKey::PORTALS_COMPLETED, &PlayerStats::portals_completed},
    {StatisticKey::QUESTS_DONE, &PlayerStats::quests_done},
    {StatisticKey::TROPHIES_GOT, &PlayerStats::trophies_got},
    {StatisticKey::BOOSTERS_GOT, &PlayerStats::boosters_got},
    {StatisticKey::CARDS_FUSED, &PlayerStats::cards_fused},
    {StatisticKey::UNIT_SKILLS_UNLOCKED, &PlayerStats::unit_skills_unlocked},
    {StatisticKey::CARD_UPGRADE_ATTEMPTS, &PlayerStats::card_upgrade_attempts},
};

bool User::ValidQVUID(std::string_view qvuid) { return qvuid.find('@') != qvuid.npos; }

std::uint32_t User::LoginPlatformFromQVUID(std::string_view qvuid) {
  const std::string_view platform_code = qvuid.substr(0, qvuid.find('@'));  // such as "gp" in "gp@12"
  return platform::LoginPlatform::valueOf(platform_code);
}

std::string User::UIDFromQVUID(std::string_view qvuid) {
  const std::vector<std::string> parts = runtime::split(qvuid, "@");  // such as "gp", "12"
  if (parts.size() < 2) return "";
  return parts[1];
}

User::User(const GameSession& session)
    : session_(&session),
      balances_(resources.size()),
      deck_presets_{DeckPreset(session.items), DeckPreset(session.items), DeckPreset(session.items)} {}

void User::extractFlags(const Record& data) { flags_ = unsignedIn(data, UserKey::FLAGS); }

void User::init(std::string qvuid, const Record& data, Faults& faults) {
  qvuid_ = std::move(qvuid);
  readNumbers(data, faults);
  readResources(data, faults);
  bonus_hp_ = unsignedIn(data, UserKey::BONUS_HP) != 0;
  readTimes(data);

  clanTag = textIn(data, UserKey::CLAN_TAG);
  activeClanWar = textIn(data, UserKey::CLANWAR_ID);
  activeClanWarRegistration = textIn(data, UserKey::CLANWAR_REG);
  referrer = textIn(data, UserKey::REFERRER);
  referrals_ = listIn(data, UserKey::REFERRALS);
  chat_banlist_ = listIn(data, UserKey::CHAT_BANLIST);
  fuse2_recipes_ = listIn(data, UserKey::FUSE2_RECIPES);

  const Record& statistics = member(data, UserKey::STATS);
  faults.addIfThrows("user, stats", [&] { core::readFields(stats, statistics, player_stats_fields); });
  if (league_ > LeagueType::TOP_LEAGUE) faults.add("user, league", "there is none of that number");
  loadInventory(member(data, UserKey::INV_ITEMS), faults);
  readDecks(data, faults);
}

void User::readNumbers(const Record& data, Faults& faults) {
  // Reads each number separately, so that all faults are reported.
  const auto read = [&](const char* key, std::uint32_t& number) {
    faults.addIfThrows("user", [&] { number = unsignedIn(data, key); });
  };
  read(UserKey::PENDING_HONOR_X100, pending_honor_x100_);
  read(UserKey::LOTTERY_TICKETS, lottery_tickets_);
  read(UserKey::RATING, rating_);
  read(UserKey::RATING_ELO, rating_elo_);
  read(UserKey::LEAGUE, league_);
  read(UserKey::ACHIEVEMENTS, achmask_);
  read(UserKey::EXPTS_EXTRA, exploration_.extra);
  read(UserKey::RESPTS_EXTRA, ressurection_.extra);
  read(UserKey::VIP_BONUS_DAYS, vip_bonus_days_);
  read(UserKey::RAID_TRIALS, raid_trials_);
}

// Reads how much the player has of each resource, and how much was ever earned.
void User::readResources(const Record& data, Faults& faults) {
  const Record& statistics = member(data, UserKey::STATS);
  for (const Resource& resource : resources) {
    faults.addIfThrows("user", [&] {
      Balance owned;
      owned.earned = unsignedIn(data, resource.free_key);  // "free" stands for: not bought with money
      if (resource.bought_key) owned.bought = unsignedIn(data, resource.bought_key);
      balance(resource.name) = owned;
    });

    std::uint32_t* ever_earned = resource.earnedIn(stats);
    if (!ever_earned) continue;  // isn't counted for this resource
    faults.addIfThrows("user, stats", [&] { *ever_earned = unsignedIn(statistics, resource.earned->name); });
  }
}

void User::readTimes(const Record& data) {
  reg_date_ms_ = numberIn(data, UserKey::REG_DATE);
  last_login_ms_ = reg_date_ms_;
  // The record contains the time from the registration to the last login.
  if (last_login_ms_) *last_login_ms_ += numberIn(data, UserKey::LAST_LOGIN_MS).value_or(0);

  exploration_.regen_start_time = secondsFromMs(data, UserKey::EXPTS_REGEN_START_MS);
  ressurection_.regen_start_time = secondsFromMs(data, UserKey::RESPTS_REGEN_START_MS);
  portal_shards_.regen_start_time = secondsFromMs(data, UserKey::PORTAL_SHARD_REGEN_START_MS);
  weeklyevent_cd_end_time_ = secondsFromMs(data, UserKey::WEEKLYEVENT_CD_END_MS);
  raid_trials_reset_time_ = secondsFromMs(data, UserKey::RAID_TRIALS_RESET_MS);
}

// Returns the deck without cards that aren't in the catalogue. Decks are texts such as
// "c_red_monk:2;d_red_arrow:1".
static std::string withoutUnknownCards(const std::string& deck, const GameSession& session) {
  std::vector<std::string> known_entries;
  for (const std::string& entry : runtime::split(deck, ";")) {
    const std::size_t colon = entry.find(':');
    const bool is_malformed = colon == std::string::npos;
    if (is_malformed) {
      known_entries.push_back(entry);  // stays, so that reading the deck reports it
      continue;
    }
    const std::string id = entry.substr(0, colon);
    const bool is_known = session.items.find<InventoryCardSKU>(id);
    if (is_known) {
      known_entries.push_back(entry);
    } else {
      session.log.once("a deck holds an unknown card: " + entry);
    }
  }
  return runtime::join(known_entries, ";");
}

// Reads the player's three decks, and which of them is selected.
void User::readDecks(const Record& data, Faults& faults) {
  for (std::uint32_t i = 0; i < num_decks; ++i) {
    const std::string key = "deck" + std::to_string(i + 1);
    const Record& deck = member(data, key);
    if (!deck.is_string()) continue;
    faults.addIfThrows("user, " + key, [&] {
      const std::string known_cards = withoutUnknownCards(runtime::toText(deck), *session_);
      deck_presets_[i].deserialize(known_cards);
    });
  }
  faults.addIfThrows("user, curr_deck_preset",
                     [&] { switchCurrentDeck(unsignedIn(data, UserKey::CURR_DECK_PRESET)); });
}

// Reads the player's items, which may be missing in the record, and adds those that everybody owns.
void User::loadInventory(const Record& inv_items, Faults& faults) {
  const auto is_object_or_missing = [](const Record& value) { return value.is_null() || value.is_object(); };
  const Record& items = member(inv_items, "items");
  const bool is_valid = is_object_or_missing(inv_items) && is_object_or_missing(items);
  if (!is_valid) {
    faults.add("user, inv_items", "of the wrong type");
  } else if (items.is_object()) {
    loadItems(items, faults);
  }
  addDefaultItems();
}

void User::loadItems(const Record& items, Faults& faults) {
  for (const auto& item : items.items()) {
    const std::string& id = item.key();
    const InventorySKU* kind = session_->items.find(id);
    if (kind) {
      faults.addIfThrows("user, inv_items, " + id, [&] { loadItem(*kind, item.value()); });
    } else {
      session_->log.once("loadInventory: unknown item '" + id + "' found");
    }
  }
}

// Adds what every player owns, unless the record contained it.
void User::addDefaultItems() {
  const Record new_entry = {{ItemKey::AMOUNT, 1}};
  for (const std::string& id : session_->items.default_cards) {
    const bool is_owned = inventoryCard(id);
    if (!is_owned) loadItem(*session_->items.find(id), new_entry);
  }
  const bool has_castle = inventory_.contains(BuildingType::CASTLE);
  if (!has_castle) loadItem(*session_->items.find(BuildingType::CASTLE), new_entry);
}

// Returns a time in an item's entry. Not set if nothing is pending, for which the entry contains 0.
static std::optional<double> pendingTimeIn(const Record& entry, const char* key) {
  const double seconds = numberIn(entry, key).value_or(0);
  const bool is_pending = seconds > 0;
  if (!is_pending) return {};
  return seconds;
}

static std::unique_ptr<InventoryBuilding> readBuilding(const InventoryBuildingSKU& kind, std::uint32_t level,
                                                       const Record& entry,
                                                       const ServerVariables& variables) {
  std::unique_ptr<InventoryBuilding> building;
  const bool is_mine = !member(entry, ItemKey::TIMER_END).is_null();  // other buildings have no such time
  if (is_mine) {
    const unsigned num_levels = variables.buildingRows(kind.id);  // determines the number of slots for miners
    auto mine = std::make_unique<InventoryBuildingMine>(kind, level, num_levels);
    mine->regen_end_time = pendingTimeIn(entry, ItemKey::TIMER_END);
    building = std::move(mine);
  } else {
    building = std::make_unique<InventoryBuilding>(kind, level);
  }
  building->upgrade_end_time = pendingTimeIn(entry, ItemKey::UPGRADE_END);
  return building;
}

static std::unique_ptr<InventoryTrophy> readTrophy(const InventoryTrophySKU& kind, const Record& entry) {
  auto chest = std::make_unique<InventoryTrophy>(kind);
  chest->chest_type = textIn(entry, ItemKey::CHEST).value_or("");
  chest->content_type = textIn(entry, ItemKey::CONTENT).value_or("");
  chest->content_amount = unsignedIn(entry, ItemKey::CONTENT_AMOUNT);
  chest->timer_end_time = numberIn(entry, ItemKey::TIMER_END);
  return chest;
}

// Adds a card, whose class depends on its kind.
InventoryCard& User::putNewCardOfAnyKind(const InventoryCardSKU& kind) {
  if (const auto* unit = dynamic_cast<const InventoryUnitCardSKU*>(&kind)) {
    return putNewCard<InventoryUnitCard>(*unit);
  }
  if (const auto* weapon = dynamic_cast<const InventoryWeaponCardSKU*>(&kind)) {
    return putNewCard<InventoryWeaponCard>(*weapon);
  }
  if (const auto* spell = dynamic_cast<const InventorySpellCardSKU*>(&kind)) {
    return putNewCard<InventorySpellCard>(*spell);
  }
  const auto& special = dynamic_cast<const InventorySpecialCardSKU&>(kind);
  return putNewCard<InventorySpecialCard>(special);
}

// Adds an item that the player owns. `entry` is its entry in the player's record.
void User::loadItem(const InventorySKU& kind, const Record& entry) {
  const std::uint32_t amount = unsignedIn(entry, ItemKey::AMOUNT);
  const std::uint32_t level = unsignedIn(entry, ItemKey::LEVEL);
  ASSERT(amount > 0, "the amount isn't above 0");

  if (const auto* card = dynamic_cast<const InventoryCardSKU*>(&kind)) {
    loadCard(*card, amount, level, entry);
    return;
  }

  std::unique_ptr<InventoryItem> item;
  if (const auto* building = dynamic_cast<const InventoryBuildingSKU*>(&kind)) {
    item = readBuilding(*building, level, entry, session_->server_vars);
  } else if (const auto* trophy = dynamic_cast<const InventoryTrophySKU*>(&kind)) {
    item = readTrophy(*trophy, entry);
  } else {
    item = std::make_unique<InventoryItem>(kind);
  }
  item->amount = amount;
  putGenericItem(std::move(item));
}

// Adds a card that the player owns. `entry` is its entry in the player's record.
void User::loadCard(const InventoryCardSKU& kind, std::uint32_t amount, std::uint32_t level,
                    const Record& entry) {
  InventoryCard& card = putNewCardOfAnyKind(kind);
  if (auto* unit = dynamic_cast<InventoryUnitCard*>(&card)) {
    unit->fused_skill_level = unsignedIn(entry, ItemKey::SKILL);
  }
  if (auto* special = dynamic_cast<InventorySpecialCard*>(&card)) {
    special->black = level > 0;  // special cards have no levels, so the field marks black ones
  } else {
    card.setLevel(level);
  }
  card.limit_bonus = unsignedIn(entry, ItemKey::LIMIT_BONUS);
  card.amount = amount;
}

void User::initPersonalData(const Record& personal_data) {
  const auto text_or_placeholder = [&](const char* key) {
    const std::string text = textIn(personal_data, key).value_or("");
    return text.empty() ? UserPersonalData::EMPTY : text;
  };
  UserPersonalData profile;
  profile.name = text_or_placeholder("name");
  profile.age = unsignedIn(personal_data, "age");
  profile.gender_woman = runtime::toBoolean(member(personal_data, "gender_woman"));
  profile.avatar_url = text_or_placeholder("avatar_url");
  profile.profile_url = text_or_placeholder("profile_url");
  profile.lang = text_or_placeholder("lang");
  personal_ = profile;
}

void User::updatePersonalDataNickname(const std::string& name) {
  personal_.name = name.empty() ? UserPersonalData::EMPTY : name;
}

void User::banChatUser(const std::string& qvuid) { chat_banlist_.push_back(qvuid); }
void User::unbanChatUser(const std::string& qvuid) { std::erase(chat_banlist_, qvuid); }

}  // namespace lobby
