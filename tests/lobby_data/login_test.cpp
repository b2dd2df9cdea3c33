// What players of the shipped server begin with, and logins whose records are damaged.
#include <sstream>

#include "lobby_fixture.h"
#include "report.h"

namespace lobby {
namespace {

std::string told(GameSession& session) {
  std::ostringstream text;
  report(session, text);
  return text.str();
}

TEST(NewPlayer, canFollowTheTutorial) {
  Lobby lobby;
  User& user = lobby.login("new").user;
  EXPECT_TRUE(user.currentDeck().complete());
  EXPECT_GT(user.catalysts(), 0u);
  EXPECT_FALSE(user.hasAnyUpgradedUnits() || user.hasAnyFusedUnits() || user.inventoryCard("sp_red_smash"));

  user.putNewInventoryBuilding(*lobby.items.find<InventoryBuildingSKU>("bld_alchemylab"));
  EXPECT_FALSE(user.hasAnyFuseRecipesApplicable());
  user.putInventorySpecialCard(*lobby.items.find<InventorySpecialCardSKU>("sp_red_smash"));
  EXPECT_TRUE(user.fuseRecipeApplicable(*lobby.items.find<InventoryUnitCardSKU>("c_red_exorcist")));
}

TEST(RichPlayer, hasOneOfEverythingThatAViewCanShow) {
  Lobby lobby;
  GameSession& session = lobby.login("rich");
  const std::string text = told(session);
  for (const char* detail :
       {"Marta, se@rich", "Diamond league", "VIP for 12d.", "Arsenal 4, the next level in 1min.",
        "miners, ready in", "miners, ready\n", "opens in", "clone (black)",
        "WOLVES of Marta, 5 members of 20", "(collected)", "unread"}) {
    EXPECT_THAT(text, HasSubstr(detail));
  }
  EXPECT_TRUE(session.user.currentDeck().complete());
  EXPECT_TRUE(session.user.hasUnreceivedAchievements());
  EXPECT_EQ(session.user.ressurectionPointsCap(), 3u);
  EXPECT_TRUE(session.login->lottery_end_time && session.login->secret_chest_unlock_time);
  EXPECT_LT(session.user.inventoryGenericItem("shrd_gryphon")->amount,
            session.server_vars.CONQUEST_CARD_SHARDS_REQUIRED);
}

TEST(DamagedRecord, isRefusedOrCanBeRead) {
  Lobby lobby;
  lobby.log.sink = [](const std::string&) {};
  int refused = 0, taken = 0;
  for (const char* part : {"user", "config", "session"}) {
    Record login = lobby.record("rich");
    Record content = runtime::parse(login[part].get<std::string>());
    damage(content, [&] {
      login[part] = content.dump();
      if (!lobby.faultsOf(login).empty()) {
        ++refused;
        return;
      }
      ++taken;
      try {
        told(*lobby.session);
      } catch (const std::exception&) {
        // A deck may name a card, or the player a clan, that nobody knows.
      }
    });
  }
  EXPECT_GT(refused, 100);
  EXPECT_GT(taken, 100);
}

}  // namespace
}  // namespace lobby
