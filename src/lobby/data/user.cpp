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

static constexpr core::Field<PlayerStats> playerStatsFields[] = {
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
  return platform::LoginPlatform::valueOf(qvuid.substr(0, qvuid.find('@')));
}

std::string User::UIDFromQVUID(std::string_view qvuid) {
  const std::vector<std::string> parts = runtime::split(qvuid, "@");  // such as "gp", "12"
  return parts.size() > 1 ? parts[1] : "";
}

User::User(const GameSession& session)
    : session_(&session),
      balances_(resources.size()),
      deck_presets_{DeckPreset(session.items), DeckPreset(session.items), DeckPreset(session.items)} {}

void User::extractFlags(const Record& data) { flags_ = countIn(data, UserKey::FLAGS); }

// The deck without cards that aren't in the catalogue
static std::string knownCards(const GameSession& session, std::string_view deck) {
  std::vector<std::string> known;
  for (const std::string& entry : runtime::split(deck, ";")) {
    const std::size_t colon = entry.find(':');
    // Malformed entries stay, so that reading the deck reports them.
    const bool isMalformed = colon == std::string::npos;
    if (isMalformed || session.items.find<InventoryCardSKU>(entry.substr(0, colon))) {
      known.push_back(entry);
    } else {
      session.log.once("a deck holds an unknown card: " + entry);
    }
  }
  return runtime::join(known, ";");
}

void User::init(std::string qvuid, const Record& data, Faults& faults) {
  qvuid_ = std::move(qvuid);

  const struct {
    const char* key;
    std::uint32_t& value;
  } numbers[] = {
      {UserKey::PENDING_HONOR_X100, pending_honor_x100_},
      {UserKey::LOTTERY_TICKETS, lottery_tickets_},
      {UserKey::RATING, rating_},
      {UserKey::RATING_ELO, rating_elo_},
      {UserKey::LEAGUE, league_},
      {UserKey::ACHIEVEMENTS, achmask_},
      {UserKey::EXPTS_EXTRA, exploration_.extra},
      {UserKey::RESPTS_EXTRA, ressurection_.extra},
      {UserKey::VIP_BONUS_DAYS, vip_bonus_days_},
      {UserKey::RAID_TRIALS, raid_trials_},
  };
  for (const auto& number : numbers) {
    faults.addIfThrows("user", [&] { number.value = countIn(data, number.key); });
  }

  const Record& statistics = member(data, UserKey::STATS);
  for (const Resource& resource : resources) {
    faults.addIfThrows("user", [&] {
      balance(resource.name) = {.earned = countIn(data, resource.free_key),
                                .bought = resource.bought_key ? countIn(data, resource.bought_key) : 0};
    });
    if (!resource.earned) continue;
    faults.addIfThrows("user, stats",
                       [&] { stats.*resource.earned->value = countIn(statistics, resource.earned->name); });
  }
  bonus_hp_ = countIn(data, UserKey::BONUS_HP) != 0;

  reg_date_ms_ = numberIn(data, UserKey::REG_DATE);
  last_login_ms_ = reg_date_ms_;
  // The record contains the time from the registration to the last login.
  if (last_login_ms_) *last_login_ms_ += numberIn(data, UserKey::LAST_LOGIN_MS).value_or(0);
  exploration_.regen_start_time = secondsFromMs(data, UserKey::EXPTS_REGEN_START_MS);
  ressurection_.regen_start_time = secondsFromMs(data, UserKey::RESPTS_REGEN_START_MS);
  portal_shards_.regen_start_time = secondsFromMs(data, UserKey::PORTAL_SHARD_REGEN_START_MS);
  weeklyevent_cd_end_time_ = secondsFromMs(data, UserKey::WEEKLYEVENT_CD_END_MS);
  raid_trials_reset_time_ = secondsFromMs(data, UserKey::RAID_TRIALS_RESET_MS);

  clanTag = textIn(data, UserKey::CLAN_TAG);
  activeClanWar = textIn(data, UserKey::CLANWAR_ID);
  activeClanWarRegistration = textIn(data, UserKey::CLANWAR_REG);
  referrer = textIn(data, UserKey::REFERRER);
  referrals_ = listIn(data, UserKey::REFERRALS);
  chat_banlist_ = listIn(data, UserKey::CHAT_BANLIST);
  fuse2_recipes_ = listIn(data, UserKey::FUSE2_RECIPES);

  faults.addIfThrows("user, stats", [&] { core::readFields(stats, statistics, playerStatsFields); });
  if (league_ > LeagueType::TOP_LEAGUE) faults.add("user, league", "there is none of that number");
  loadInventory(member(data, UserKey::INV_ITEMS), faults);

  for (std::uint32_t i = 0; i < numDecks; ++i) {
    const std::string key = "deck" + std::to_string(i + 1);
    const Record& deck = member(data, key);
    if (!deck.is_string()) continue;
    faults.addIfThrows("user, " + key,
                       [&] { deck_presets_[i].deserialize(knownCards(*session_, runtime::toText(deck))); });
  }
  faults.addIfThrows("user, curr_deck_preset",
                     [&] { switchCurrentDeck(countIn(data, UserKey::CURR_DECK_PRESET)); });
}

void User::loadInventory(const Record& inv_items, Faults& faults) {
  const auto isObjectOrMissing = [](const Record& value) { return value.is_null() || value.is_object(); };
  const Record& items = member(inv_items, "items");
  if (!isObjectOrMissing(inv_items) || !isObjectOrMissing(items)) {
    faults.add("user, inv_items", "of the wrong type");
  } else if (!items.is_null()) {
    for (const auto& [id, entry] : items.items()) {
      if (const InventorySKU* kind = session_->items.find(id)) {
        faults.addIfThrows("user, inv_items, " + id, [&] { loadItem(*kind, entry); });
      } else {
        session_->log.once("loadInventory: unknown item '" + id + "' found");
      }
    }
  }

  // What every player owns
  for (const std::string& id : session_->items.default_cards) {
    if (inventoryCard(id)) continue;
    loadItem(*session_->items.find(id), {{ItemKey::AMOUNT, 1}});
  }
  if (!inventory_.contains(BuildingType::CASTLE)) {
    loadItem(*session_->items.find(BuildingType::CASTLE), {{ItemKey::AMOUNT, 1}});
  }
}

// The time in an item's entry; not set if nothing is pending.
static std::optional<double> pendingTimeIn(const Record& entry, const char* key) {
  const std::optional<double> seconds = numberIn(entry, key);
  return seconds > 0 ? seconds : std::nullopt;
}

static std::unique_ptr<InventoryBuilding> readBuilding(const InventoryBuildingSKU& kind, std::uint32_t level,
                                                       const Record& entry,
                                                       const ServerVariables& variables) {
  std::unique_ptr<InventoryBuilding> building;
  const bool isMine = !member(entry, ItemKey::TIMER_END).is_null();  // other buildings have no such time
  if (isMine) {
    auto mine = std::make_unique<InventoryBuildingMine>(kind, level, variables.buildingRows(kind.id));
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
  chest->content_amount = countIn(entry, ItemKey::CONTENT_AMOUNT);
  chest->timer_end_time = numberIn(entry, ItemKey::TIMER_END);
  return chest;
}

InventoryCard& User::putNewCardOfAnyKind(const InventoryCardSKU& kind) {
  if (const auto* unit = dynamic_cast<const InventoryUnitCardSKU*>(&kind))
    return putNewCard<InventoryUnitCard>(*unit);
  if (const auto* weapon = dynamic_cast<const InventoryWeaponCardSKU*>(&kind))
    return putNewCard<InventoryWeaponCard>(*weapon);
  if (const auto* spell = dynamic_cast<const InventorySpellCardSKU*>(&kind))
    return putNewCard<InventorySpellCard>(*spell);
  return putNewCard<InventorySpecialCard>(dynamic_cast<const InventorySpecialCardSKU&>(kind));
}

void User::loadItem(const InventorySKU& kind, const Record& entry) {
  const std::uint32_t amount = countIn(entry, ItemKey::AMOUNT), level = countIn(entry, ItemKey::LEVEL);
  ASSERT(amount > 0, "the amount isn't above 0");

  if (const auto* card_kind = dynamic_cast<const InventoryCardSKU*>(&kind)) {
    InventoryCard& card = putNewCardOfAnyKind(*card_kind);
    if (auto* unit = dynamic_cast<InventoryUnitCard*>(&card))
      unit->fused_skill_level = countIn(entry, ItemKey::SKILL);
    if (auto* special = dynamic_cast<InventorySpecialCard*>(&card)) {
      special->black = level > 0;  // special cards have no levels, so the field marks black ones
    } else {
      card.setLevel(level);
    }
    card.limit_bonus = countIn(entry, ItemKey::LIMIT_BONUS);
    card.amount = amount;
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

void User::initPersonalData(const Record& personal_data) {
  const auto text = [&](const char* key) {
    const std::string value = textIn(personal_data, key).value_or("");
    return value.empty() ? UserPersonalData::EMPTY : value;
  };
  personal_ = {.name = text("name"),
               .age = countIn(personal_data, "age"),
               .gender_woman = runtime::toBoolean(member(personal_data, "gender_woman")),
               .avatar_url = text("avatar_url"),
               .profile_url = text("profile_url"),
               .lang = text("lang")};
}

void User::updatePersonalDataNickname(const std::string& name) {
  personal_.name = name.empty() ? UserPersonalData::EMPTY : name;
}

void User::banChatUser(const std::string& qvuid) { chat_banlist_.push_back(qvuid); }
void User::unbanChatUser(const std::string& qvuid) { std::erase(chat_banlist_, qvuid); }

}  // namespace lobby
