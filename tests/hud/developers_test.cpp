#include "battle/cards/card_object_unit.h"
#include "battle/hud/ui_cards_hub.h"
#include "battle/hud/ui_turn_time.h"
#include "battle/hud/window_debug_card_setter.h"
#include "hud_fixture.h"

namespace battle {
namespace {

struct DeveloperTest : HudTest {
  DeveloperTest() : HudTest(/*forDevelopers=*/true) {}
};

// The window shows all cards as tiles, with buttons to upgrade them. It covers the battle and stops the
// clock.
TEST_F(DeveloperTest, developersCanReplaceTheSelectedCardByAnUpgradedOne) {
  startBattle();
  CardObject* selected = hand().list[2];
  hand().SelectCard(selected);
  const int player = 0, enemy = 1;  // whose card is replaced
  gui().OpenWindow<WindowDebugCardSetter>(player);
  wait(0.1);
  EXPECT_FALSE(gui().turnTime->turnTimer.running());

  const runtime::Point firstTile{375, 200}, upgradeButton = firstTile + runtime::Point{65, -65};
  tap(upgradeButton);
  tap(upgradeButton);
  tap(firstTile);
  EXPECT_EQ(hand().list.size(), 6u) << "the new card should have replaced the selected one";
  EXPECT_EQ(selected->parentHub, nullptr) << "the selected card should have left the hand";
  const CardInfo& cardOfFirstTile = *game().cards.CARDS_UNITS[0];
  const auto& newCard = dynamic_cast<const CardObjectUnit&>(*hand().list.back());
  EXPECT_EQ(newCard.cardInfo, &cardOfFirstTile);
  const int upgrades = 2;
  EXPECT_EQ(newCard.level, 1 + upgrades);
  for (int corner = 0; corner < 4; ++corner) {
    const int usualValue = cardOfFirstTile.params[corner];
    const int upgradedValue = usualValue == 0 ? 0 : usualValue + upgrades;  // upgrades don't change a 0
    EXPECT_EQ(newCard.params[corner], upgradedValue);
  }

  const runtime::Point closeWindowButton{60, 700};
  tap(closeWindowButton);
  EXPECT_FALSE(gui().HasWindow<WindowDebugCardSetter>());
  EXPECT_TRUE(gui().turnTime->turnTimer.running());

  // No card is selected in the enemy's hand, so none is replaced.
  const auto enemysCards = enemyHand().list;
  gui().OpenWindow<WindowDebugCardSetter>(enemy);
  wait(0.1);
  tap(firstTile);
  EXPECT_EQ(enemyHand().list, enemysCards);
}

}  // namespace
}  // namespace battle
