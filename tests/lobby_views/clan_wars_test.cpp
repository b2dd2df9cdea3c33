// The views of clan wars: the slots of the list, what a player can still do, and the result of a war.
#include <gtest/gtest.h>

#include <nlohmann/json.hpp>

#include "lobby/screens/screen_clanwarinfo.h"
#include "lobby/screens/screen_clanwarlist.h"
#include "lobby/screens/screen_worldmap_clanwar.h"
#include "sample_lobby.h"
#include "tests/folders.h"

namespace lobby {
namespace {

using runtime::Record;

struct ClanWarViews : testing::Test {
  // A war between wolves (blue) and bears (red), with two players each. `more` adds values to its record.
  static ClanWar war(const Record& more = Record::object()) {
    Record snapshot = {{"team_size", 2},
                       {"clan1_tag", "WOLVES"},
                       {"clan2_tag", "BEARS"},
                       {"turn", 2},
                       {"total_turns", 12},
                       {"turn_duration_ms", 5400000},
                       {"players_info", {{{"team", 0}}, {{"team", 0}}, {{"team", 1}}, {{"team", 1}}}},
                       {"players_state", {{{"dmg", 5}}, {{"dmg", 7}}, {{"dmg", 40}}, {{"dmg", 2}}}}};
    snapshot.update(more);
    return ClanWar({{"id", warId("WOLVES", "lava", 8)}, {"snapshot", snapshot}});
  }

  // The id of a war against the bears. It also contains each clan's power and insignia, and the war's start.
  static std::string warId(const std::string& clan, const std::string& land, int mapSize) {
    return clan + "@1@2@BEARS@3@4@" + land + "@" + std::to_string(mapSize) + "@1700000000";
  }

  runtime::Application application{{.folder = applicationFolder()}};
  SampleLobby lobby{application, core::Language::english};
};

// The list contains the player's next war, and the wars that have begun.
TEST_F(ClanWarViews, ClanWarListShowsEachKindOfSlot) {
  Screen_ClanWarList& screen = lobby.screens.get<Screen_ClanWarList>();
  lobby.session.server_vars.CLANWAR_TEAM_SIZE = 5;
  const double leftmostPlace = screen.symbol("wg_slot1").x;  // of the first slot if there are several
  const Screen_ClanWarList::OpenRegistration notRegistered;
  const Screen_ClanWarList::OngoingRegistration registered{.members = 0};  // their number isn't known yet
  const Screen_ClanWarList::OngoingRegistration threeRegistered{.members = 3};
  const Screen_ClanWarList::ActiveWar otherWar{warId("WOLVES", "lava", 8)};
  const Screen_ClanWarList::ActiveWar ownWar{warId("WOLVES", "snow", 6)};
  lobby.session.user.activeClanWar = ownWar.id;

  const struct {
    Screen_ClanWarList::Slot slot;
    std::string name, action;
  } cases[] = {{notRegistered, "WAR 5x5", "REQUEST"},
               {registered, "WAITING...", "REFRESH..."},
               {threeRegistered, "REQUESTS 3/5", "REFRESH..."},
               {otherWar, "LAVALAND 8x8", "WATCH..."},
               {ownWar, "SNOWFIELDS 6x6", "PLAY..."}};
  for (const auto& [slot, name, action] : cases) {
    screen.fillup(lobby.session, {slot}, /*on_action_fn=*/{}, /*on_info_fn=*/{});
    const gui::Symbol& shown = screen.symbol("wg_slot1");
    EXPECT_EQ(shown.textField("lbl_name").text(), name);
    EXPECT_EQ(shown.button("btn_action").text(), action);
    const bool canRegister = Screen_ClanWarList::isWarRegistrationSlot(slot);
    EXPECT_EQ(shown.displayObject("wg_register_exclamation").visible, canRegister) << name;
    EXPECT_GT(shown.x, leftmostPlace) << "a single slot is centered";
  }
}

TEST_F(ClanWarViews, ClanWarsWithUnreadableIdsAreHidden) {
  Screen_ClanWarList& screen = lobby.screens.get<Screen_ClanWarList>();
  const Screen_ClanWarList::OpenRegistration notRegistered;
  const struct {
    std::string id;
    const char* fault;
  } cases[] = {{"7", "only a number"},
               {"a@b", "only two of the nine parts of an id"},
               {warId("WOLVES", "moon", 8), "there is no such land"}};
  for (const auto& [id, fault] : cases) {
    const Screen_ClanWarList::ActiveWar war{id};
    screen.fillup(lobby.session, {notRegistered, war}, /*on_action_fn=*/{}, /*on_info_fn=*/{});
    EXPECT_FALSE(screen.symbol("wg_slot2").visible) << fault;
  }
}

// In each turn, a player can move, weaken an enemy, and strengthen a friend.
TEST_F(ClanWarViews, ChosenClanWarActionGlowsAndOthersCannotBeChosen) {
  Screen_WorldMap_ClanWar& screen = lobby.screens.get<Screen_WorldMap_ClanWar>();
  const auto map = std::make_shared<runtime::Container>();
  const auto& [move, weaken, strengthen] = screen.action_buttons;
  const Screen_WorldMap_ClanWar::Actions allButMove{false, true, true};
  screen.fillup(*map, war(), /*action_reward=*/5, allButMove);

  screen.toggleAction(ClanWar::CLANWAR_ACTION_DEBUFF);  // the player chooses to weaken an enemy
  EXPECT_FALSE(move->enabled()) << "the player has moved already";
  EXPECT_EQ(move->alpha, 1) << "its disabled button isn't faded in addition";
  EXPECT_EQ(weaken->filters.size(), 1u) << "the chosen action should glow";
  EXPECT_TRUE(weaken->touchable) << "a second click should be possible";
  EXPECT_FALSE(strengthen->touchable) << "another action is chosen";
  EXPECT_LT(strengthen->alpha, 0.5) << "it should be faded";

  screen.toggleAction(ClanWar::CLANWAR_ACTION_DEBUFF);
  EXPECT_EQ(screen.state(), Screen_WorldMap_ClanWar::CLANWAR_STATE_NONE)
      << "a second click deselects the action";
  EXPECT_TRUE(weaken->filters.empty()) << "the action shouldn't glow any more";
}

TEST_F(ClanWarViews, EachClanWarActionBringsHonorOnce) {
  Screen_WorldMap_ClanWar& screen = lobby.screens.get<Screen_WorldMap_ClanWar>();
  const auto map = std::make_shared<runtime::Container>();
  const Screen_WorldMap_ClanWar::Actions allActions{true, true, true};
  screen.fillup(*map, war(), /*action_reward=*/5, allActions);
  const gui::Button& weaken = *screen.action_buttons[ClanWar::CLANWAR_ACTION_DEBUFF];
  const gui::TextField& reward = weaken.textField("lbl_reward");
  EXPECT_EQ(reward.text(), "+5");

  screen.markDone(ClanWar::CLANWAR_ACTION_DEBUFF);  // the player has weakened an enemy
  EXPECT_EQ(reward.text(), "0");
  EXPECT_FALSE(weaken.enabled());
}

// Players of the war see their actions (CLANWAR_STATE_NONE) until they open the history. Spectators have no
// actions, so they see the history in both states.
TEST_F(ClanWarViews, SpectatorsOfAClanWarSeeItsHistoryAndDamage) {
  Screen_WorldMap_ClanWar& screen = lobby.screens.get<Screen_WorldMap_ClanWar>();
  const auto map = std::make_shared<runtime::Container>();
  const Screen_WorldMap_ClanWar::Actions allActions{true, true, true};
  screen.fillup(*map, war(), /*action_reward=*/5, allActions);
  EXPECT_TRUE(screen.displayObject("wg_actions").visible) << "the player takes part in this war";

  constexpr std::nullopt_t noActions = std::nullopt;  // this marks a spectator
  screen.fillup(*map, war(), /*action_reward=*/5, noActions);
  for (const auto state :
       {Screen_WorldMap_ClanWar::CLANWAR_STATE_NONE, Screen_WorldMap_ClanWar::CLANWAR_STATE_HISTORY}) {
    screen.setState(state);
    EXPECT_TRUE(screen.displayObject("wg_history").visible);
    EXPECT_FALSE(screen.displayObject("wg_actions").visible) << "spectators have no actions";
  }

  screen.update(/*team1_damage=*/7, /*team2_damage=*/7, /*next_turn_ms=*/{});
  EXPECT_TRUE(screen.displayObject("wg_clan1.wg_damage").visible);
  EXPECT_FALSE(screen.displayObject("wg_clan1.wg_mark").visible)
      << "this mark is for the leading clan, but both have done the same damage";
}

TEST_F(ClanWarViews, ResultOfAClanWarIsShown) {
  Screen_ClanWarInfo& screen = lobby.screens.get<Screen_ClanWarInfo>();
  constexpr int red = 1;          // the second clan
  constexpr int minute = 60'000;  // milliseconds
  const Record results = {{"winner", red}, {"turns", 3}, {"team_damage", {12, 42}}};
  const ClanWar finished =
      war({{"clan2_tag", "BEARS"}, {"turn_duration_ms", 90 * minute}, {"results", results.dump()}});
  screen.fillup(finished, /*takes_part=*/true, /*enable_enter=*/true);
  EXPECT_EQ(screen.textField("lbl_status").text(), "BEARS VICTORY!");
  EXPECT_EQ(screen.textField("lbl_notice").text(),
            "THE WAR TOOK 3 TURNS AND LASTED 4H. 30MIN. BLUE DAMAGE: 12, RED DAMAGE: 42.");
  EXPECT_EQ(screen.textField("wg_clan2_list.wg_row3.lbl_damage").text(), "42")
      << "the row below the two players should still show their total";
  EXPECT_FALSE(screen.displayObject("wg_timer_block").visible) << "the war is over";

  const ClanWar lasting = war();
  screen.fillup(lasting, /*takes_part=*/true, /*enable_enter=*/false);
  EXPECT_TRUE(screen.displayObject("wg_timer_block").visible) << "the player takes part in this war";
  EXPECT_FALSE(screen.textField("lbl_status").visible) << "nobody has won yet";
}

TEST_F(ClanWarViews, TotalDamageIsShownBelowThePlayersOfAClan) {
  Screen_ClanWarInfo& screen = lobby.screens.get<Screen_ClanWarInfo>();
  const Record players = {{{"dmg", 5}}, {{"dmg", 7}}, {{"dmg", 40}}, {{"dmg", 2}}};  // two of each clan
  screen.fillup(war({{"players_state", players}}), /*takes_part=*/true, /*enable_enter=*/true);
  EXPECT_EQ(screen.textField("wg_clan2_list.wg_row3.lbl_damage").text(), std::to_string(40 + 2));
  EXPECT_FALSE(screen.displayObject("wg_clan2_list.wg_row4").visible);
}

}  // namespace
}  // namespace lobby
