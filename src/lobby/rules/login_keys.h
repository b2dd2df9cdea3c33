// The keys of a login's records, which the game server writes and the lobby reads. Players' records are
// stored with them, too, so keys that have been used can't change. Those that end in _MS are milliseconds of
// the player's game clock.
#pragma once

namespace lobby {

// Each new key needs a field in LoginData.
struct LoginKey {
  // In "session"
  static constexpr char G_TIME_MS[] = "g_time_ms";                // when the server sent the login's records
  static constexpr char NEXT_DAY_TIME_MS[] = "next_day_time_ms";  // when the daily quests are renewed
  static constexpr char DAILY_QUESTS[] = "daily_quests";          // a DailyQuest for each quest id
  static constexpr char DAILYBONUS_SLOT[] = "dailybonus_slot";    // today's bonus; missing after it was taken
  static constexpr char HP_TAB[] = "hp_tab";                      // health in duels, by league
  static constexpr char TURN_TIMEOUT[] = "turn_timeout";          // seconds for a turn in duels
  static constexpr char LAST_DUEL_UUID[] = "last_duel_uuid";    // a duel whose results haven't been shown yet
  static constexpr char DUNGEON_IS_PAID[] = "dungeon_is_paid";  // the last run was cut off; the next is free
  static constexpr char SEASONS[] = "seasons";                  // by score table
  static constexpr char WEEKLYEVENT[] = "weeklyevent";          // {type, finish_time_ms}
  static constexpr char SPECIALACT[] = "specialact";            // {type, remains}
  static constexpr char APP_VERSION_AVAILABLE[] = "app_version_available";  // the newest version of the game
  static constexpr char SUPERUSER[] = "superuser";                          // only set for developers
  static constexpr char LAST_PDATA_SET_MS[] = "last_pdata_set_ms";          // when the player chose a name
  static constexpr char HAS_MAIL_TO_FETCH[] = "has_mail_to_fetch";
  static constexpr char BAN[] = "ban";                            // {reason, endtime}
  static constexpr char CHESTKEY_SENDERS[] = "chestkey_senders";  // friends who sent keys

  // In "user"
  static constexpr char LAST_DONATION_MS[] = "last_donation_ms";        // the last purchase
  static constexpr char LAST_TICKET_SENT_MS[] = "last_ticket_sent_ms";  // the last support request
  static constexpr char LOTTERY_END_TIME_MS[] = "lottery_end_time_ms";
  static constexpr char DRAGONEGG_REGEN_TIME_MS[] = "dragonegg_regen_time_ms";
  static constexpr char SECRET_END_TIME_MS[] = "secret_end_time_ms";  // when the secret chest can be opened
  static constexpr char NEXT_FIRST_VICTORY_MS[] = "next_first_victory_ms";
};

}  // namespace lobby
