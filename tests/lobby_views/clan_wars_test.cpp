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
    return ClanWar({{"id", "WOLVES@1@2@BEARS@3@4@lava@8@1700000000"}, {"snapshot", snapshot}});
  }

  runtime::Application application{{.folder = applicationFolder()}};
  SampleLobby lobby{application, core::Language::english};
};

TEST_F(ClanWarViews, ClanWarListShowsEachKindOfSlot) {
  Screen_ClanWarList& screen = lobby.screens.get<Screen_ClanWarList>();
  const double first = screen.symbol("wg_slot1").x;
  const struct {
    Screen_ClanWarList::Slot id;
    std::string name, action;
  } cases[] = {{{}, "WAR 5x5", "REQUEST"},
               {"0", "WAITING...", "REFRESH..."},
               {"3", "REQUESTS 3/5", "REFRESH..."},
               {"WOLVES@1@2@BEARS@3@4@lava@8@1", "LAVALAND 8x8", "WATCH..."},
               {"own@1@2@BEARS@3@4@snow@6@1", "SNOWFIELDS 6x6", "PLAY..."}};
  lobby.session.user.activeClanWar = cases[4].id;
  for (const auto& [id, name, action] : cases) {
    Screen_ClanWarList::Slot pressed = "nothing";
    screen.fillup(lobby.session, {id}, [&](const auto& slot) { pressed = slot; }, {});
    const gui::Symbol& slot = screen.symbol("wg_slot1");
    EXPECT_EQ(slot.textField("lbl_name").text(), name);
    EXPECT_EQ(slot.button("btn_action").text(), action);
    EXPECT_EQ(slot.displayObject("wg_register_exclamation").visible, !id.has_value());
    EXPECT_GT(slot.x, first) << "a single slot is centered";
  }
  for (const char* unreadable : {"007", "+3", "a@b", "WOLVES@1@2@BEARS@3@4@moon@8@1"}) {
    EXPECT_TRUE(Screen_ClanWarList::isActiveWarSlot(unreadable));
    screen.fillup(lobby.session, {{}, unreadable}, {}, {});
    EXPECT_FALSE(screen.symbol("wg_slot2").visible) << unreadable;
  }
}

TEST_F(ClanWarViews, OnlyRemainingClanWarActionsAreEnabled) {
  Screen_WorldMap_ClanWar& screen = lobby.screens.get<Screen_WorldMap_ClanWar>();
  const auto map = std::make_shared<runtime::Container>();
  const auto& [move, weaken, strengthen] = screen.action_buttons;
  const auto rewardOf = [](const gui::Button& button) { return button.textField("lbl_reward").text(); };
  screen.fillup(*map, war(), 5, {{false, true, true}});
  screen.toggleAction(ClanWar::CLANWAR_STATE_DEBUFF);
  EXPECT_FALSE(move->enabled());
  EXPECT_EQ(move->alpha, 1);
  EXPECT_EQ(weaken->filters.size(), 1u);
  EXPECT_TRUE(weaken->touchable);
  EXPECT_FALSE(strengthen->touchable);
  EXPECT_LT(strengthen->alpha, 0.5);
  screen.toggleAction(ClanWar::CLANWAR_STATE_DEBUFF);
  EXPECT_EQ(screen.state(), ClanWar::CLANWAR_STATE_NONE) << "a second click deselects the action";
  EXPECT_TRUE(weaken->filters.empty());
  EXPECT_EQ(rewardOf(*weaken), "+5");
  screen.markDone(ClanWar::CLANWAR_ACTION_DEBUFF);
  EXPECT_EQ(rewardOf(*weaken), "0");
  EXPECT_FALSE(weaken->enabled());

  screen.fillup(*map, war(), 5, {});
  for (const auto state : {ClanWar::CLANWAR_STATE_NONE, ClanWar::CLANWAR_STATE_HISTORY}) {
    screen.setState(state);
    EXPECT_TRUE(screen.displayObject("wg_history").visible);
    EXPECT_FALSE(screen.displayObject("wg_actions").visible) << "spectators have no actions";
  }
  screen.update(7, 7, {});
  EXPECT_TRUE(screen.displayObject("wg_clan1.wg_damage").visible);
  EXPECT_FALSE(screen.displayObject("wg_clan1.wg_mark").visible) << "nobody leads";
  map->removeFromParent();
}

TEST_F(ClanWarViews, ResultOfAClanWarIsShown) {
  Screen_ClanWarInfo& screen = lobby.screens.get<Screen_ClanWarInfo>();
  screen.fillup(war({{"results", R"({"winner": 1, "turns": 3, "team_damage": [12, 42]})"}}), true, true);
  EXPECT_EQ(screen.textField("lbl_status").text(), "BEARS VICTORY!");
  EXPECT_EQ(screen.textField("lbl_notice").text(),
            "THE WAR TOOK 3 TURNS AND LASTED 4H. 30MIN. BLUE DAMAGE: 12, RED DAMAGE: 42.");
  EXPECT_EQ(screen.textField("wg_clan2_list.wg_row3.lbl_damage").text(), "42");
  EXPECT_FALSE(screen.displayObject("wg_clan2_list.wg_row4").visible);
  EXPECT_FALSE(screen.displayObject("wg_timer_block").visible);
  screen.fillup(war(), true, false);
  EXPECT_TRUE(screen.displayObject("wg_timer_block").visible);
  EXPECT_FALSE(screen.textField("lbl_status").visible);
}

}  // namespace
}  // namespace lobby
