#include "battle/cards/card_object_unit.h"
#include "battle/hud/ui_cards_hub.h"
#include "battle/hud/ui_turn_time.h"
#include "battle/hud/window_debug_card_setter.h"
#include "hud_fixture.h"

namespace battle {
namespace {

struct DeveloperTest : HudTest {
  DeveloperTest() : HudTest(true) {}
};

TEST_F(DeveloperTest, developersCanReplaceTheSelectedCardByAnUpgradedOne) {
  startBattle();
  CardObject* selected = hand().list[2];
  hand().SelectCard(selected);
  gui().OpenWindow<WindowDebugCardSetter>(0);
  wait(0.1);
  EXPECT_FALSE(gui().turnTime->turnTimer.running());

  const CardInfo& first = *game().cards.CARDS_UNITS[0];
  const runtime::Point tile{375, 200}, plus = tile + runtime::Point{65, -65};
  tap(plus);
  tap(plus);
  tap(tile);
  EXPECT_EQ(hand().list.size(), 6u);
  EXPECT_EQ(selected->parentHub, nullptr);
  const auto& card = dynamic_cast<const CardObjectUnit&>(*hand().list.back());
  EXPECT_EQ(card.cardInfo, &first);
  EXPECT_EQ(card.level, 3);
  for (int i = 0; i < 4; ++i) EXPECT_EQ(card.params[i], first.params[i] == 0 ? 0 : first.params[i] + 2);

  tap({60, 700});
  EXPECT_FALSE(gui().HasWindow<WindowDebugCardSetter>());
  EXPECT_TRUE(gui().turnTime->turnTimer.running());

  // No card is selected in the enemy's hand, so none is replaced.
  const auto enemys = enemyHand().list;
  gui().OpenWindow<WindowDebugCardSetter>(1);
  wait(0.1);
  tap(tile);
  EXPECT_EQ(enemyHand().list, enemys);
}

}  // namespace
}  // namespace battle
