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
  const std::vector<std::string> parts = runtime::split(qvuid, "@");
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
    const std::size_t end = entry.find(':');
    if (end == std::string::npos || session.items.find<InventoryCardSKU>(entry.substr(0, end))) {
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
    faults.guard("user", [&] { number.value = countIn(data, number.key); });
  }
  const Record& counted = member(data, UserKey::STATS);
  for (const Resource& resource : resources) {
    faults.guard("user", [&] {
      balance(resource.name) = {countIn(data, resource.free_key),
                                resource.paid_key ? countIn(data, resource.paid_key) : 0};
    });
    if (!resource.earned) continue;
    faults.guard("user, stats",
                 [&] { stats.*resource.earned->value = countIn(counted, resource.earned->name); });
  }
  bonus_hp_ = countIn(data, UserKey::BONUS_HP) != 0;

  reg_date_ms_ = numberIn(data, UserKey::REG_DATE);
  last_login_ms_ = reg_date_ms_;
  if (last_login_ms_) *last_login_ms_ += numberIn(data, UserKey::LAST_LOGIN_MS).value_or(0);
  exploration_.regen_start_time = secondsIn(data, UserKey::EXPTS_REGEN_START_MS);
  ressurection_.regen_start_time = secondsIn(data, UserKey::RESPTS_REGEN_START_MS);
  portal_shards_.regen_start_time = secondsIn(data, UserKey::PORTAL_SHARD_REGEN_START_MS);
  weeklyevent_cd_end_time_ = secondsIn(data, UserKey::WEEKLYEVENT_CD_END_MS);
  raid_trials_reset_time_ = secondsIn(data, UserKey::RAID_TRIALS_RESET_MS);

  clanTag = textIn(data, UserKey::CLAN_TAG);
  activeClanWar = textIn(data, UserKey::CLANWAR_ID);
  activeClanWarRegistration = textIn(data, UserKey::CLANWAR_REG);
  referrer = textIn(data, UserKey::REFERRER);
  referrals_ = listIn(data, UserKey::REFERRALS);
  chat_banlist_ = listIn(data, UserKey::CHAT_BANLIST);
  fuse2_recipes_ = listIn(data, UserKey::FUSE2_RECIPES);

  faults.guard("user, stats", [&] { core::inject(stats, counted, playerStatsFields); });
  if (league_ > LeagueType::TOP_LEAGUE) faults.add("user, league", "there is none of that number");
  loadInventory(member(data, UserKey::INV_ITEMS), faults);
  for (std::uint32_t i = 0; i < numDecks; ++i) {
    const std::string key = "deck" + std::to_string(i + 1);
    const Record& deck = member(data, key);
    if (!deck.is_string()) continue;
    faults.guard("user, " + key,
                 [&] { deck_presets_[i].deserialize(knownCards(*session_, runtime::toText(deck))); });
  }
  faults.guard("user, curr_deck_preset",
               [&] { switchCurrentDeck(countIn(data, UserKey::CURR_DECK_PRESET)); });
}

void User::loadInventory(const Record& inv_items, Faults& faults) {
  const Record& items = member(inv_items, "items");
  if ((!inv_items.is_null() && !inv_items.is_object()) || (!items.is_null() && !items.is_object())) {
    faults.add("user, inv_items", "of the wrong type");
  } else if (!items.is_null()) {
    for (const auto& [id, entry] : items.items()) {
      if (const InventorySKU* kind = session_->items.find(id)) {
        faults.guard("user, inv_items, " + id, [&] { loadItem(*kind, entry); });
      } else {
        session_->log.once("loadInventory: unknown item '" + id + "' found");
      }
    }
  }
  for (const std::string& id : session_->items.default_cards) {
    if (inventoryCard(id)) continue;
    loadItem(*session_->items.find(id), {{ItemKey::AMOUNT, 1}});
  }
  if (!inventory_.contains(BuildingType::CASTLE)) {
    loadItem(*session_->items.find(BuildingType::CASTLE), {{ItemKey::AMOUNT, 1}});
  }
}

void User::loadItem(const InventorySKU& kind, const Record& entry) {
  const auto number = [&](const char* key) { return countIn(entry, key); };
  const auto time = [&](const char* key) {
    const auto seconds = numberIn(entry, key);
    return seconds > 0 ? seconds : std::nullopt;
  };
  const std::uint32_t amount = number(ItemKey::AMOUNT), level = number(ItemKey::LEVEL);
  ASSERT(amount > 0, "N isn't above 0");

  if (dynamic_cast<const InventoryCardSKU*>(&kind)) {
    InventoryCard* card = nullptr;
    if (const auto* unit = dynamic_cast<const InventoryUnitCardSKU*>(&kind)) {
      auto& added = putNewCard<InventoryUnitCard>(*unit);
      added.fused_skill_level = number(ItemKey::SKILL);
      card = &added;
    } else if (const auto* weapon = dynamic_cast<const InventoryWeaponCardSKU*>(&kind)) {
      card = &putNewCard<InventoryWeaponCard>(*weapon);
    } else if (const auto* spell = dynamic_cast<const InventorySpellCardSKU*>(&kind)) {
      card = &putNewCard<InventorySpellCard>(*spell);
    } else {
      auto& added = putNewCard<InventorySpecialCard>(dynamic_cast<const InventorySpecialCardSKU&>(kind));
      added.black = level > 0;
      card = &added;
    }
    if (!dynamic_cast<InventorySpecialCard*>(card)) card->setLevel(level);
    card->limit_bonus = number(ItemKey::LIMIT_BONUS);
    card->amount = amount;
    return;
  }

  std::unique_ptr<InventoryItem> item;
  if (const auto* building = dynamic_cast<const InventoryBuildingSKU*>(&kind)) {
    std::unique_ptr<InventoryBuilding> added;
    if (member(entry, ItemKey::TIMER_END).is_null()) {
      added = std::make_unique<InventoryBuilding>(*building, level);
    } else {
      auto mine = std::make_unique<InventoryBuildingMine>(*building, level,
                                                          session_->server_vars.buildingRows(kind.id));
      mine->regen_end_time = time(ItemKey::TIMER_END);
      added = std::move(mine);
    }
    added->upgrade_end_time = time(ItemKey::UPGRADE_END);
    item = std::move(added);
  } else if (const auto* trophy = dynamic_cast<const InventoryTrophySKU*>(&kind)) {
    auto chest = std::make_unique<InventoryTrophy>(*trophy);
    chest->chest_type = textIn(entry, ItemKey::CHEST).value_or("");
    chest->content_type = textIn(entry, ItemKey::CONTENT).value_or("");
    chest->content_amount = number(ItemKey::CONTENT_AMOUNT);
    chest->timer_end_time = numberIn(entry, ItemKey::TIMER_END);
    item = std::move(chest);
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
  personal_ = {text("name"),
               countIn(personal_data, "age"),
               runtime::toBoolean(member(personal_data, "gender_woman")),
               text("avatar_url"),
               text("profile_url"),
               text("lang")};
}

void User::updatePersonalDataNickname(const std::string& name) {
  personal_.name = name.empty() ? UserPersonalData::EMPTY : name;
}

void User::banChatUser(const std::string& qvuid) { chat_banlist_.push_back(qvuid); }
void User::unbanChatUser(const std::string& qvuid) { std::erase(chat_banlist_, qvuid); }

}  // namespace lobby
