// What players of the shipped server start with, and damaged login records.
#include <map>
#include <sstream>

#include "lobby/data/fuse_recipe.h"
#include "lobby_fixture.h"
#include "report.h"

namespace lobby {
namespace {

std::string reportOf(GameSession& session) {
  std::ostringstream text;
  report(session, text);
  return text.str();
}

// The rich player's login record, with values for all that it lacks, such as a ban
Record loginWithAllValues(const Lobby& lobby) {
  static const std::map<std::string, Record> addedValues = {
      {"session",
       {{"superuser", "1"},
        {"last_duel_uuid", "a duel"},
        {"dungeon_is_paid", true},
        {"specialact", {{"type", "SALE"}, {"remains", 60}}},
        {"ban", {{"reason", "rudeness"}, {"endtime", 1.9e12}}},
        {"chestkey_senders", Record::array({"se@vera"})},
        {"personal_data", {{"avatar_url", "marta.png"}, {"profile_url", "marta.html"}}},
        {"clan", {{"snapshot", {{"faction", 2}}}, {"realtime", {{"active_wars", "a war"}}}}}}},
      {"user",
       {{"curr_deck_preset", 1},
        {"last_ticket_sent_ms", 34559000000},
        {"raid_trials_reset_ms", 34561000000},
        {"weeklyevent_cd_end_ms", 34561000000},
        {"portal_shard_regen_start_ms", 34559000000},
        {"clanwar_id", "a war"},
        {"clanwar_reg", "WOLVES"},
        {"referrer", "se@vera"}}}};
  Record login = lobby.loginRecord("rich");
  login["first_session"] = true;
  for (const auto& [part, values] : addedValues) changePart(login, part, values);
  return login;
}

// Returns true if both sessions have read the same values from their login records.
bool haveSameData(GameSession& one, GameSession& other) {
  const auto known = [](GameSession& session) {
    User& user = session.user;
    std::uint32_t limits = 0;
    for (const auto& [id, card] : user.cards()) limits += card->limit_bonus;
    std::string items;
    for (const auto& [id, item] : user.inventory()) items += id + std::to_string(item->amount);
    return reportOf(session) + items +
           testing::PrintToString(
               std::tuple(user.cohort(), user.isDonator(), user.registrationDate(), user.lastLoginTimeMS(),
                          user.activeClanWar, user.activeClanWarRegistration, user.referrer, user.referrals(),
                          user.chatBanlist(), user.knownFuse2Recipes(), user.achievementsMask(), limits)) +
           testing::PrintToString(std::tuple(
               user.pendingHonor(), user.hasBonusHP(), user.nextExplorationPointRegenTime(),
               user.ressurectionPoints(), user.nextRessurectionPointRegenTime(),
               user.whitePortalShardRegenTimer(), user.vipBonusDays(), user.raidRenewalEndTime(),
               user.nextWeeklyEventAttemptTime(), session.dailybonus_stage, session.notices.chestkey_senders,
               session.notices.ban
                   ? session.notices.ban->reason + std::to_string(session.notices.ban->endtime)
                   : ""));
  };
  LoginData now = *other.login;
  now.SESSION_CONFIG_RAW = one.login->SESSION_CONFIG_RAW;
  now.SESSION_DATA_RAW = one.login->SESSION_DATA_RAW;
  ServerVariables variables = other.server_vars;
  if (*variables.inapp_pricelist == *one.server_vars.inapp_pricelist)
    variables.inapp_pricelist = one.server_vars.inapp_pricelist;
  const ClanRecord *clan = one.user_clan(), *otherClan = other.user_clan();
  if (clan && otherClan ? *clan != *otherClan : clan != otherClan) return false;
  return *one.login == now && one.server_vars == variables && one.user.stats == other.user.stats &&
         one.user.personalData() == other.user.personalData() && known(one) == known(other);
}

// Misspells the names in a record, one at a time, including nested ones. Calls `test` after each change.
void misspellEachName(Record& record, const std::function<void(const std::string& name)>& test) {
  if (!record.is_object()) return;
  std::vector<std::string> names;
  for (const auto& [name, value] : record.items()) names.push_back(name);
  for (const std::string& name : names) {
    misspellEachName(record[name], test);
    record[name + "_"] = std::exchange(record[name], nullptr);
    record.erase(name);
    test(name);
    record[name] = std::exchange(record[name + "_"], nullptr);
    record.erase(name + "_");
  }
}

// In the tutorial, the player upgrades a card, gets the special card "sp_red_smash", builds a laboratory, and
// fuses the exorcist there.
TEST(NewPlayer, newPlayerCanFollowTheTutorial) {
  Lobby lobby;
  User& user = lobby.logInAs("new").user;
  EXPECT_TRUE(user.currentDeck().complete());
  EXPECT_GT(user.catalysts(), 0u);
  EXPECT_FALSE(user.hasAnyUpgradedUnits()) << "the player should upgrade the first card in the tutorial";
  EXPECT_FALSE(user.hasAnyFusedUnits()) << "the player should fuse the first card in the tutorial";
  EXPECT_FALSE(user.inventoryCard("sp_red_smash")) << "the player should get this card in the tutorial";

  user.putNewInventoryBuilding(*lobby.items.find<InventoryBuildingSKU>("bld_alchemylab"));
  EXPECT_FALSE(hasAnyFuseRecipesApplicable(user, lobby.session->server_vars, lobby.items))
      << "the special card is missing";
  user.putInventorySpecialCard(*lobby.items.find<InventorySpecialCardSKU>("sp_red_smash"));
  EXPECT_TRUE(fuseRecipeApplicable(user, lobby.session->server_vars,
                                   *lobby.items.find<InventoryUnitCardSKU>("c_red_exorcist")));
}

// Other tests and the pictures of all views use this sample player of server.json.
TEST(RichPlayer, richPlayerHasOneOfEverythingThatAViewCanShow) {
  Lobby lobby;
  GameSession& session = lobby.logInAs("rich");

  const struct {
    const char *neededForViews, *textInReport;
  } cases[] = {{"a name", "Marta, se@rich"},
               {"the highest league", "Diamond league"},
               {"an active VIP account", "VIP for 12d."},
               {"a building that is being upgraded", "Arsenal 4, the next level in 1min."},
               {"a mine at work", "miners, ready in"},
               {"a mine whose load is ready", "miners, ready\n"},
               {"a locked trophy chest", "opens in"},
               {"a black card", "clone (black)"},
               {"a clan with members", "WOLVES of Marta, 5 members of 20"},
               {"a daily quest whose reward was collected", "(collected)"},
               {"new mail", "unread"}};
  const std::string report = reportOf(session);  // lists the player's data
  for (const auto& [neededForViews, textInReport] : cases) {
    EXPECT_THAT(report, HasSubstr(textInReport)) << "the player should have " << neededForViews;
  }

  EXPECT_TRUE(session.user.currentDeck().complete());
  EXPECT_TRUE(session.user.hasUnreceivedAchievements());
  EXPECT_EQ(session.user.ressurectionPointsCap(), 3u) << "from the fountain of the player's clan";
  EXPECT_TRUE(session.login->lottery_end_time);
  EXPECT_TRUE(session.login->secret_chest_unlock_time);
  const InventoryItem* shards = session.user.inventoryGenericItem("shrd_gryphon");
  ASSERT_TRUE(shards);
  EXPECT_LT(shards->amount, session.server_vars.CONQUEST_CARD_SHARDS_REQUIRED)
      << "one card's shards should be incomplete";
}

// Checks each field of LoginData. The structured binding needs a name for each of them, so the test doesn't
// compile if a new field isn't listed here. Check the new field below, too, and add a value for it to
// `loginWithAllValues`.
TEST(RichPlayer, loginOfTheRichPlayerSetsAllFields) {
  Lobby lobby;
  const GameSession& session = lobby.logInWith(loginWithAllValues(lobby));
  const auto& [SESSION_CONFIG_RAW, SESSION_DATA_RAW, app_version_available, login_time, is_first,
               superuser_level, last_pdata_set_time, last_donation_time, last_support_ticket_sent,
               appfriends_used_in_mines, duel_hp_tab, turn_timeout, last_duel_uuid, dungeon_is_free,
               next_firstvictoryreward_time, toprank_tab_info, next_day_time, daily_quests_tracker,
               weeklyevent, specialact_type, specialact_end, dragonegg_regen_time, secret_chest_unlock_time,
               lottery_end_time] = *session.login;

  const auto isSet = []<class Value>(const Value& value) { return value != Value(); };
  EXPECT_TRUE(isSet(SESSION_CONFIG_RAW));
  EXPECT_TRUE(isSet(SESSION_DATA_RAW));
  EXPECT_TRUE(isSet(app_version_available));
  EXPECT_TRUE(isSet(login_time));
  EXPECT_TRUE(isSet(is_first));
  EXPECT_TRUE(isSet(superuser_level));
  EXPECT_TRUE(isSet(last_pdata_set_time));
  EXPECT_TRUE(isSet(last_donation_time));
  EXPECT_TRUE(isSet(last_support_ticket_sent));
  EXPECT_TRUE(isSet(appfriends_used_in_mines));
  EXPECT_TRUE(isSet(duel_hp_tab));
  EXPECT_TRUE(isSet(turn_timeout));
  EXPECT_TRUE(isSet(last_duel_uuid));
  EXPECT_TRUE(isSet(dungeon_is_free));
  EXPECT_TRUE(isSet(next_firstvictoryreward_time));
  EXPECT_TRUE(isSet(toprank_tab_info));
  EXPECT_TRUE(isSet(next_day_time));
  EXPECT_TRUE(isSet(daily_quests_tracker));
  EXPECT_TRUE(isSet(weeklyevent));
  EXPECT_TRUE(isSet(specialact_type));
  EXPECT_TRUE(isSet(specialact_end));
  EXPECT_TRUE(isSet(dragonegg_regen_time));
  EXPECT_TRUE(isSet(secret_chest_unlock_time));
  EXPECT_TRUE(isSet(lottery_end_time));
}

// Misspells each name in a part of the login record, and logs in with it. Returns for each name whether the
// lobby reads it, so that the misspelling made a difference.
std::map<std::string, bool> whichNamesAreRead(Lobby& lobby, const Record& login, const std::string& part) {
  lobby.logInWith(login);
  const std::shared_ptr<GameSession> correctSession = lobby.session;
  const auto isDifferentAfter = [&](const Record& misspelledLogin) {
    try {
      const bool isRejected = !lobby.errorOfLogin(misspelledLogin).empty();
      return isRejected || !haveSameData(*correctSession, *lobby.session);
    } catch (const std::exception&) {
      return true;  // the session can't be read, for example because a clan has no name
    }
  };

  std::map<std::string, bool> names;
  Record content = partOf(login, part);
  misspellEachName(content, [&](const std::string& name) {
    bool& isRead = names[name];
    // One occurrence is enough, since a value that is read as 0 may make no difference elsewhere.
    if (isRead) return;
    Record misspelledLogin = login;
    misspelledLogin[part] = content.dump();
    isRead = isDifferentAfter(misspelledLogin);
  });
  return names;
}

// A name that the lobby spells differently than the server would be read as 0. So the test misspells each
// name in the login record. If the session is the same as before, the lobby doesn't read that name.
TEST(RichPlayer, everyNameInTheLoginIsRead) {
  Lobby lobby;
  lobby.disableLog();  // items with a misspelled name are logged
  const Record login = loginWithAllValues(lobby);
  for (const char* part : {"user", "session"}) {
    for (const auto& [name, isRead] : whichNamesAreRead(lobby, login, part)) {
      EXPECT_TRUE(isRead) << part << ", " << name << ": the lobby doesn't read it";
    }
  }
}

// Damages each value of the login record in turn. The login must either fail with an error, or create a
// session that can be read without a crash.
TEST(DamagedRecord, damagedLoginRecordIsRejectedOrCanBeRead) {
  Lobby lobby;
  lobby.disableLog();
  int rejectedLogins = 0, acceptedLogins = 0;
  const auto logInAndReadSession = [&](const Record& login) {
    const bool isRejected = !lobby.errorOfLogin(login).empty();
    if (isRejected) {
      ++rejectedLogins;
      return;
    }
    ++acceptedLogins;
    try {
      reportOf(*lobby.session);
    } catch (const std::exception&) {
      // Errors are allowed here, because the damaged record may name an unknown card or clan.
    }
  };

  for (const char* part : {"user", "config", "session"}) {
    Record login = lobby.loginRecord("rich");
    Record content = partOf(login, part);
    damageEachValue(content, [&] {
      login[part] = content.dump();
      logInAndReadSession(login);
    });
  }

  constexpr int many = 100;
  EXPECT_GT(rejectedLogins, many) << "the lobby should notice most damage to important values";
  EXPECT_GT(acceptedLogins, many) << "most damage to other values should do no harm";
}

}  // namespace
}  // namespace lobby
