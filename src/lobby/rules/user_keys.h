// The keys of a player's record, which the game server writes and the lobby reads. Those of resources are in
// resources.cpp. Keys that have been used can't change, since records are stored with them.
#pragma once

namespace lobby {

struct UserKey {
  // In "session"
  static constexpr char PERSONAL_DATA[] = "personal_data";  // the public profile
  static constexpr char VIP_ENDS_MS[] = "vip_ends_ms";

  // In "user": the player
  static constexpr char REG_DATE[] = "reg_date";  // Unix time, at which the player's game clock starts
  static constexpr char LAST_LOGIN_MS[] = "last_login_ms";
  static constexpr char FLAGS[] = "flags";
  static constexpr char RATING[] = "rating";
  static constexpr char RATING_ELO[] = "rating_elo";
  static constexpr char LEAGUE[] = "league";
  static constexpr char ACHIEVEMENTS[] = "achievements";  // a mask, see AchievementsSet
  static constexpr char STATS[] = "stats";                // by StatisticKey
  static constexpr char VIP_BONUS_DAYS[] = "vip_bonus_days";

  // What the player has
  static constexpr char INV_ITEMS[] = "inv_items";  // "items": an entry for each item id, see ItemKey
  static constexpr char CURR_DECK_PRESET[] = "curr_deck_preset";
  static constexpr char FUSE2_RECIPES[] = "fuse2_recipes";
  static constexpr char BONUS_HP[] = "bonus_hp";
  static constexpr char PENDING_HONOR_X100[] = "pending_honor_x100";
  static constexpr char LOTTERY_TICKETS[] = "lottery_tickets";
  static constexpr char RAID_TRIALS[] = "raid_trials";
  static constexpr char RAID_TRIALS_RESET_MS[] = "raid_trials_reset_ms";
  static constexpr char WEEKLYEVENT_CD_END_MS[] = "weeklyevent_cd_end_ms";
  static constexpr char EXPTS_EXTRA[] = "expts_extra";  // extra exploration points
  static constexpr char EXPTS_REGEN_START_MS[] = "expts_regen_start_ms";
  static constexpr char RESPTS_EXTRA[] = "respts_extra";  // extra revival points
  static constexpr char RESPTS_REGEN_START_MS[] = "respts_regen_start_ms";
  static constexpr char PORTAL_SHARD_REGEN_START_MS[] = "portal_shard_regen_start_ms";

  // Others; lists are joined by ";"
  static constexpr char CLAN_TAG[] = "clan_tag";
  static constexpr char CLANWAR_ID[] = "clanwar_id";    // the war in which the player fights
  static constexpr char CLANWAR_REG[] = "clanwar_reg";  // the clan with which the player waits for a war
  static constexpr char REFERRER[] = "referrer";
  static constexpr char REFERRALS[] = "referrals";
  static constexpr char CHAT_BANLIST[] = "chat_banlist";
};

// How often the player has done something
struct StatisticKey {
  static constexpr char DUELS_PLAYED[] = "duels_played";
  static constexpr char DUEL_VICTORIES[] = "duel_victories";
  static constexpr char RAIDS_MADE[] = "raids_made";
  static constexpr char BOSS_KILLS[] = "boss_kills";
  static constexpr char RESBOSS_KILLS[] = "resboss_kills";
  static constexpr char RESSURECTIONS[] = "ressurections";
  static constexpr char PORTALS_COMPLETED[] = "portals_completed";
  static constexpr char QUESTS_DONE[] = "quests_done";
  static constexpr char TROPHIES_GOT[] = "trophies_got";
  static constexpr char TROPHIES_OPENED[] = "trophies_opened";
  static constexpr char BOOSTERS_GOT[] = "boosters_got";
  static constexpr char CARDS_FUSED[] = "cards_fused";
  static constexpr char UNIT_SKILLS_UNLOCKED[] = "unit_skills_unlocked";
  static constexpr char CARD_UPGRADE_ATTEMPTS[] = "card_upgrade_attempts";
};

// The entry of an item. Times are seconds of the player's game clock; 0: nothing is pending.
struct ItemKey {
  static constexpr char AMOUNT[] = "N";
  static constexpr char LEVEL[] = "L";        // for special cards, above 0 marks a black card
  static constexpr char SKILL[] = "S";        // for units, above 0 means that the special skill is unlocked
  static constexpr char LIMIT_BONUS[] = "M";  // additional copies allowed in a deck
  static constexpr char UPGRADE_END[] = "U";  // when a building's upgrade will be complete
  static constexpr char TIMER_END[] = "T";    // when a mine has finished its load, or a chest can be opened

  // Only for trophy chests
  static constexpr char CHEST[] = "c";  // its size
  static constexpr char CONTENT[] = "ct";
  static constexpr char CONTENT_AMOUNT[] = "n";
};

}  // namespace lobby
