/*
 * Opens the card window in a running battle, taps it at fixed stage positions and checks the
 * effect on the hands and the turn clock. The positions fit the fixture's stage of 1280 x 720, so
 * a changed window layout needs new ones here.
 */
#include "battle/cards/card_object_unit.h"
#include "battle/hud/ui_cards_hub.h"
#include "battle/hud/ui_turn_time.h"
#include "battle/hud/window_debug_card_setter.h"
#include "hud_fixture.h"

namespace battle {
namespace {

// Developers can open a window that shows all cards as tiles, with buttons to upgrade them. It covers the
// battle.
struct DeveloperTest : HudTest {
  DeveloperTest() : HudTest(/*forDevelopers=*/true) {}
  static constexpr int player = 0, enemy = 1;
  // Opens the window that replaces the selected card of this side.
  void openCardWindow(int side) {
    gui().OpenWindow<WindowDebugCardSetter>(side);
    wait(0.1);
  }
  static constexpr runtime::Point firstTile{375, 200}, upgradeButtonOfFirstTile{440, 135};
  static constexpr runtime::Point closeWindowButton{60, 700};
};

TEST_F(DeveloperTest, developersCanReplaceTheSelectedCardByAnUpgradedOne) {
  startBattle();
  // Not the first card, which is selected when a battle starts, so the test notices if the window
  // ignores the selection.
  CardObject* selected = hand().list()[2];
  hand().SelectCard(selected);
  openCardWindow(player);
  tap(upgradeButtonOfFirstTile);
  tap(upgradeButtonOfFirstTile);
  tap(firstTile);

  EXPECT_EQ(hand().list().size(), 6u) << "the hand should still have six cards";
  EXPECT_EQ(selected->parentHub, nullptr) << "the selected card should have left the hand";
  const CardInfo& cardOfFirstTile = *game().cards.CARDS_UNITS[0];
  // The new card is expected at the end of the hand, not in the old slot. The cast throws if it
  // isn't a unit, which fails the test.
  const auto& newCard = dynamic_cast<const CardObjectUnit&>(*hand().list().back());
  EXPECT_EQ(newCard.cardInfo, &cardOfFirstTile);
  EXPECT_EQ(newCard.level, 3) << "the level is 1 without upgrades, and there were two";
  for (int corner = 0; corner < 4; ++corner) {
    const int usualValue = cardOfFirstTile.params[corner];
    // Each of the two taps adds 1, so a 5 becomes 7.
    const int upgradedValue = usualValue == 0 ? 0 : usualValue + 2;  // upgrades don't change a 0
    EXPECT_EQ(newCard.params[corner], upgradedValue);
  }
}

TEST_F(DeveloperTest, turnsClockStopsWhileTheCardWindowIsOpen) {
  startBattle();
  openCardWindow(player);
  EXPECT_FALSE(gui().turnTime()->turnTimer().running());
  tap(closeWindowButton);
  EXPECT_FALSE(gui().HasWindow<WindowDebugCardSetter>());
  EXPECT_TRUE(gui().turnTime()->turnTimer().running());
}

TEST_F(DeveloperTest, cardWindowReplacesNothingIfNoCardIsSelected) {
  startBattle();
  // Copies the pointers, so even a new card of the same kind would count as a change.
  const auto cardsBefore = enemyHand().list();
  // The opponent's cards can't be selected, so this side has no selected card.
  openCardWindow(enemy);
  tap(firstTile);
  EXPECT_EQ(enemyHand().list(), cardsBefore);
}

}  // namespace
}  // namespace battle
