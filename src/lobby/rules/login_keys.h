// The names of what a login tells, as the game server writes them and the lobby reads them. Players' records
// are stored with them, too: a name that has been used stays. Times that end in _MS are milliseconds of the
// player's game clock.
#pragma once

namespace lobby {

// A new one belongs to a field of LoginData.
struct LoginKey {
  // In "session"
  static constexpr char G_TIME_MS[] = "g_time_ms";                          // when all this was told
  static constexpr char NEXT_DAY_TIME_MS[] = "next_day_time_ms";            // when quests are renewed
  static constexpr char DAILY_QUESTS[] = "daily_quests";                    // a DailyQuest for each
  static constexpr char DAILYBONUS_SLOT[] = "dailybonus_slot";              // none: he has taken it
  static constexpr char HP_TAB[] = "hp_tab";                                // health in duels, by league
  static constexpr char TURN_TIMEOUT[] = "turn_timeout";                    // of duels, in seconds
  static constexpr char LAST_DUEL_UUID[] = "last_duel_uuid";                // its results haven't been shown
  static constexpr char DUNGEON_IS_PAID[] = "dungeon_is_paid";              // for a run that never began
  static constexpr char SEASONS[] = "seasons";                              // by score table
  static constexpr char WEEKLYEVENT[] = "weeklyevent";                      // {type, finish_time_ms}
  static constexpr char SPECIALACT[] = "specialact";                        // {type, remains}
  static constexpr char APP_VERSION_AVAILABLE[] = "app_version_available";  // the newest one
  static constexpr char SUPERUSER[] = "superuser";                          // any: a developer
  static constexpr char LAST_PDATA_SET_MS[] = "last_pdata_set_ms";          // when he chose his name himself
  static constexpr char HAS_MAIL_TO_FETCH[] = "has_mail_to_fetch";
  static constexpr char BAN[] = "ban";                            // {reason, endtime}
  static constexpr char CHESTKEY_SENDERS[] = "chestkey_senders";  // friends who sent keys

  // In "user"
  static constexpr char LAST_DONATION_MS[] = "last_donation_ms";        // the last purchase
  static constexpr char LAST_TICKET_SENT_MS[] = "last_ticket_sent_ms";  // the last request for help
  static constexpr char LOTTERY_END_TIME_MS[] = "lottery_end_time_ms";
  static constexpr char DRAGONEGG_REGEN_TIME_MS[] = "dragonegg_regen_time_ms";
  static constexpr char SECRET_END_TIME_MS[] = "secret_end_time_ms";  // of the secret chest
  static constexpr char NEXT_FIRST_VICTORY_MS[] = "next_first_victory_ms";
};

}  // namespace lobby
