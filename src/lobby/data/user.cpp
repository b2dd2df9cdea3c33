/*
 * Fills a player from the server's record and answers questions that need several parts of the
 * player at once, such as items together with the league or the clan. `init` reads the record in
 * sections and collects faults along the way, while `renew` later puts a newer player in this
 * one's place. Income, clan war powers and revival points aren't stored as results: they are
 * worked out on request from the session's variables, clock and clans. Changes of rating or league
 * and new extra points are also passed on to the session's news.
 */
#include "lobby/data/user.h"

#include <algorithm>
#include <limits>
#include <nlohmann/json.hpp>

#include "core/fields.h"
#include "lobby/data/game_session.h"
#include "lobby/data/login_data.h"
#include "lobby/data/records.h"
#include "lobby/rules/achievements_set.h"
#include "lobby/rules/all_items_database.h"
#include "lobby/rules/card_rules.h"
#include "lobby/rules/enums.h"
#include "lobby/rules/server_variables.h"
#include "lobby/rules/user_keys.h"
#include "platform/login_platform.h"
#include "platform/static_config.h"
#include "runtime/text.h"

namespace lobby {

using platform::StaticConfig::PORTAL_SEAL2_ID, platform::StaticConfig::PORTAL_SEAL3_ID;
using runtime::member;
using runtime::Record;

// Pairs each key of the statistics with the member it fills. A new counter needs a line here, or
// `init` won't read it.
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

// Only looks for the "@". The code before it and the id after it may still be empty or unknown.
bool User::ValidQVUID(std::string_view qvuid) { return qvuid.find('@') != qvuid.npos; }

std::uint32_t User::LoginPlatformFromQVUID(std::string_view qvuid) {
  // Without an "@", `find` returns npos and the whole text is taken as the code, so `ValidQVUID`
  // should be asked first.
  const std::string_view platform_code = qvuid.substr(0, qvuid.find('@'));  // such as "gp" in "gp@12"
  return platform::LoginPlatform::valueOf(platform_code);
}

std::string User::UIDFromQVUID(std::string_view qvuid) {
  const std::vector<std::string> parts = runtime::split(qvuid, "@");  // such as "gp", "12"
  if (parts.size() < 2) return "";
  return parts[1];
}

// The allowances keep a pointer to the session, which therefore has to outlive the player unless
// `moveTo` sets another one.
User::User(const GameSession& session)
    : NamedResources(session.news), ItemOwner(session), DeckOwner(session.items), UserAllowances(session) {}

void User::extractFlags(const Record& data) {
  // This is bit 2. Flags of 5, for example, mean a donator in cohort 1, since 5 is 4 + 1.
  constexpr std::uint32_t donator = 1 << 2;
  flags_ = unsignedIn(data, UserKey::FLAGS);
  setDonator(flags_ & donator);
}

// Doesn't read the flags. For the player who is logged in, `extractFlags` has to be called as
// well.
void User::init(std::string qvuid, const Record& data, Faults& faults) {
  qvuid_ = std::move(qvuid);
  readNumbers(data, faults);
  readResources(data, faults);
  bonus_hp_ = unsignedIn(data, UserKey::BONUS_HP) != 0;
  readTimes(data);
  readAllowances(data, faults);

  clanTag = textIn(data, UserKey::CLAN_TAG);
  activeClanWar = textIn(data, UserKey::CLANWAR_ID);
  activeClanWarRegistration = textIn(data, UserKey::CLANWAR_REG);
  referrer = textIn(data, UserKey::REFERRER);
  referrals_ = listIn(data, UserKey::REFERRALS);
  chat_banlist_ = listIn(data, UserKey::CHAT_BANLIST);
  fuse2_recipes_ = listIn(data, UserKey::FUSE2_RECIPES);

  const Record& statistics = member(data, UserKey::STATS);
  // A fault in here is noted under its own name and doesn't keep the items and decks below from
  // being read.
  faults.addIfThrows("user, stats", [&] { core::readFields(stats, statistics, player_stats_fields); });
  // A league that is too high is only reported: `league_` keeps the number from the record.
  if (league_ > LeagueType::TOP_LEAGUE) faults.add("user, league", "there is none of that number");
  loadInventory(member(data, UserKey::INV_ITEMS), faults);
  readDecks(data, faults, session().log);
}

void User::readNumbers(const Record& data, Faults& faults) {
  // Reads each number separately, so that all faults are reported.
  const auto read = [&](const char* key, std::uint32_t& number) {
    // If `unsignedIn` throws, the assignment doesn't take place and the number keeps its previous
    // value, which is 0 in a new player.
    faults.addIfThrows("user", [&] { number = unsignedIn(data, key); });
  };
  read(UserKey::PENDING_HONOR_X100, pending_honor_x100_);
  read(UserKey::LOTTERY_TICKETS, lottery_tickets_);
  read(UserKey::RATING, rating_);
  read(UserKey::RATING_ELO, rating_elo_);
  read(UserKey::LEAGUE, league_);
  read(UserKey::ACHIEVEMENTS, achmask_);
  read(UserKey::RESPTS_EXTRA, ressurection_.extra);
}

void User::readTimes(const Record& data) {
  reg_date_ms_ = numberIn(data, UserKey::REG_DATE);
  // The registration is the starting point to which the offset is added: 1000000 and an offset of
  // 5000 give 1005000. If the record has no registration date, both times stay unset.
  last_login_ms_ = reg_date_ms_;
  // The record contains the time from the registration to the last login.
  if (last_login_ms_) *last_login_ms_ += numberIn(data, UserKey::LAST_LOGIN_MS).value_or(0);

  // Converted to seconds because the pool is compared with the game clock. The two dates above
  // stay in milliseconds.
  ressurection_.regen_start_time = secondsFromMs(data, UserKey::RESPTS_REGEN_START_MS);
}

// Moves into `newer` what has to stay of this player, and then replaces this player by `newer`.
void User::renew(User&& newer) {
  // All that should survive has to be put into `newer` before the assignment at the end, which
  // overwrites this player's own values.
  newer.achmask_ = achmask_;
  newer.takeOverItems(*this);
  // The assignment also copies the pointer to the session, so `newer` must first point to the
  // session that this player uses.
  newer.moveTo(session());
  newer.keepUnsavedChanges(*this, newer);
  *this = std::move(newer);
}

void User::initPersonalData(const Record& personal_data) {
  const auto text_or_placeholder = [&](const char* key) {
    const std::string text = textIn(personal_data, key).value_or("");
    // A missing text and an empty one both become the placeholder.
    return text.empty() ? UserPersonalData::EMPTY : text;
  };
  UserPersonalData profile;
  profile.name = text_or_placeholder("name");
  profile.age = unsignedIn(personal_data, "age");
  profile.gender_woman = runtime::toBoolean(member(personal_data, "gender_woman"));
  profile.avatar_url = text_or_placeholder("avatar_url");
  profile.profile_url = text_or_placeholder("profile_url");
  profile.lang = text_or_placeholder("lang");
  // Assigned only when everything has been read. If a value throws, the old profile stays
  // complete.
  personal_ = profile;
}

void User::updatePersonalDataNickname(const std::string& name) {
  personal_.name = name.empty() ? UserPersonalData::EMPTY : name;
}

void User::banChatUser(const std::string& qvuid) { chat_banlist_.push_back(qvuid); }
// Erases every entry with this id, so one call is enough even if the player was banned twice and
// is listed twice.
void User::unbanChatUser(const std::string& qvuid) { std::erase(chat_banlist_, qvuid); }

// Income and rank

std::int32_t User::modifySoftCurrencyGain(std::int32_t gain) const {
  if (gain <= 0) return gain;  // a loss isn't changed
  const auto reward = static_cast<std::uint32_t>(gain);
  const ServerVariables& variables = session().server_vars;
  const std::uint32_t coins = variables.earnedCoins(reward, militaryRank(), vipAccountActive());
  // Larger results are cut to 2147483647, since the cast below would turn them into negative
  // numbers.
  constexpr std::uint32_t largest = std::numeric_limits<std::int32_t>::max();
  return static_cast<std::int32_t>(std::min(coins, largest));
}

std::uint32_t User::withBonuses(std::string_view resource, std::uint32_t amount) const {
  if (resource != ResourceType::COINS) return amount;
  // Amounts above 2147483647 become negative here. They are then treated like a loss, come back
  // without a bonus, and the second cast restores the original number.
  const auto coins = static_cast<std::int32_t>(amount);
  return static_cast<std::uint32_t>(modifySoftCurrencyGain(coins));
}

std::uint32_t User::militaryRank() const {
  constexpr std::uint32_t highest_rank = MilitaryRankType::NUM_RANKS - 1;
  // With each new rank, the player gets one more item of this kind.
  const std::uint32_t rank = amountOf(platform::StaticConfig::MILITARY_RANK_ID);
  // Surplus items don't raise the rank any further, so the result can be used as a
  // MilitaryRankType.
  return std::min(rank, highest_rank);
}

void User::adjustRating(std::uint32_t rating) {
  rating_ = rating;
  // Reports the league as it is now. If both change, `adjustLeague` has to come first for the two
  // numbers to match.
  session().news.onRatingChanged(rating_, league_);
}

void User::adjustLeague(std::uint32_t league) {
  // Here, a league that doesn't exist is the caller's mistake, while `init` treats it as a fault
  // in the data.
  ASSERT(league < LeagueType::NUM_LEAGUES, std::to_string(league).c_str());
  league_ = league;
  const bool is_first_league = league == LeagueType::NOVICES;
  if (!is_first_league) session().news.onLeagueEntered(league);  // all players start in the first league
}

std::array<std::uint32_t, 3> User::evalClanWarPowers() const {
  std::array<std::uint32_t, 3> powers{};  // units, spells, weapons
  for (const auto& [id, card] : cards()) {
    // The league is part of the calculation, so the powers have to be evaluated again after it
    // changes. Without cards, all three sums are 0.
    const auto powers_of_card = clanWarPowers(card->sku(), card->level(), card->limit_bonus, league_);
    for (std::size_t i = 0; i < powers.size(); ++i) powers[i] += powers_of_card[i];
  }
  return powers;
}

// Revival points

std::uint32_t User::ressurectionPointsCap() const {
  if (!clanTag) return 0;
  const Clan* clan = session().cachedClan(*clanTag);
  // The clan of a player who has one must already be in the session's cache. This also applies to
  // reading and consuming the points, since `ressurectionRate` gets its cap here.
  ASSERT(clan, clanTag->c_str());
  return clan->valueOf(ClanBuildingType::FOUNTAIN);
}

RegeneratingPool::Rate User::ressurectionRate() const {
  const double seconds_per_point = session().server_vars.RESSURECTION_POINTS_REGEN_SEC;
  return {.cap = ressurectionPointsCap(), .period = seconds_per_point};
}

std::uint32_t User::ressurectionPoints() const {
  return ressurection_.points(session().clock.now(), ressurectionRate());
}

std::optional<double> User::nextRessurectionPointRegenTime() const {
  return ressurection_.secondsToNext(session().clock.now(), ressurectionRate());
}

void User::consumeRessurectionPoints(std::uint32_t amount) {
  ASSERT(amount > 0);
  ressurection_.consume(amount, session().clock.now(), ressurectionRate());
}

void User::increaseExtraRessurectionPoints(std::uint32_t amount) {
  // Extra points are added without regard to the cap, so even a player without a clan can receive
  // them.
  ressurection_.extra += amount;
  session().news.onEarned(ResourceType::REVIVALPOINTS, amount);
}

// The portal and events

std::uint32_t User::getPortalSealProgress(std::uint32_t idx) const {
  switch (idx) {
    case 0:
      return regeneratedPortalShards();  // the white seal's shards regenerate with time
    case 1:
      return amountOf(PORTAL_SEAL2_ID);  // those of the other seals are items
    case 2:
      return amountOf(PORTAL_SEAL3_ID);
  }
  // A higher index isn't an error. It counts as a seal without shards.
  return 0;
}

void User::increasePortalSealProgress(const std::string& seal_sku_id) { addItem(seal_sku_id, 1); }

// Players can participate while they lack one of the cards that can be won.
bool User::canParticipateInEvent(std::string_view type) const {
  if (type == WeeklyEventType::GOBLINS) return !missingCards(session().items.goblin_cards).empty();
  if (type == WeeklyEventType::WARLOCK) return !missingCards(session().items.warlock_cards).empty();
  // Any other type of event is refused, so a new one needs its own line above.
  return false;
}

bool User::firstDuelVictoryRewardAvailable() const {
  // Without a time from the login data, 0 is used, which makes the reward available at once.
  const double next_reward_time = session().login->next_firstvictoryreward_time.value_or(0);
  return session().clock.now() >= next_reward_time;
}

// Cards and trophies

bool User::decreaseCardAmount(const std::string& id) {
  // The cast gives null for a card of another kind, and also if the lookup found nothing. The
  // decks are left alone then.
  const auto* special_card = dynamic_cast<const InventorySpecialCard*>(inventoryCard(id));
  // Has to be determined before the copy is removed: an amount of 1 now means 0 afterwards, while
  // with 3 copies the card can stay in the decks.
  const bool is_last_copy = special_card && special_card->amount == 1;
  if (is_last_copy) removeFromDecks(id);  // decks must not contain special cards that the player doesn't own
  return removeCopy(id);
}

void User::putTrophy(std::unique_ptr<InventoryTrophy> trophy) {
  const std::string& id = trophy->sku().id;  // the slot of the warehouse, such as "tr_1"
  // A slot holds one trophy at a time, so the previous one must be gone before a new one is put
  // there.
  ASSERT(!inventory().contains(id), id.c_str());
  putGenericItem(std::move(trophy));
  ++stats.trophies_got;
}

std::optional<std::uint32_t> User::firstUnreceivedAchievement() const {
  // Goes from the lowest bit up. With a mask of 6, bits 1 and 2 are earned; if the reward of 1 is
  // already collected, the result is 2.
  for (std::uint32_t bit = 0; bit < AchievementsSet::ACHIEVEMENTS_NUM; ++bit) {
    // The mask has 32 bits, so ACHIEVEMENTS_NUM must not exceed 32: shifting by more than 31 is
    // undefined.
    const std::uint32_t mask_of_achievement = 1u << bit;
    const bool is_earned = achmask_ & mask_of_achievement;
    if (!is_earned) continue;
    // Players own an item for each reward that they have collected.
    const bool is_collected = inventoryGenericItem(AchievementsSet::rewardOf(bit));
    if (!is_collected) return bit;
  }
  return std::nullopt;
}

}  // namespace lobby
