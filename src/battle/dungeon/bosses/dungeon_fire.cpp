#include "battle/dungeon/bosses/dungeon_fire.h"

#include <memory>

#include "battle/board/scene.h"
#include "battle/cards/card_cell.h"
#include "battle/cards/card_object_spell.h"
#include "battle/dungeon/mode_dungeon.h"

namespace battle {

namespace {

class DungeonFire {
 public:
  DungeonFire(CardObjectSpell& card, DungeonHero& hero) : card_(card), hero_(hero) {}

  // Called when the fire is lit, and in each player phase. The hero may have moved.
  void CheckHero() {
    const bool isHeroBesideIt = isWithinCells(1, card_.position(), hero_.position());
    SetWeakensHero(isHeroBesideIt);
  }
  void ShowBurst() { EffectSpellSetup(card_, card_.position()); }
  void Remove() { hero_.room.RemoveAndFree(card_); }

  // Raises the damage that the hero takes, or undoes that.
  void SetWeakensHero(bool on) {
    const bool isHeroImmune = hero_.typeID == knight;
    if (on == weakensHero_ || isHeroImmune) return;
    weakensHero_ = on;
    constexpr double moreDamage = 0.25;  // those of several fires are added up
    if (on) {
      hero_.damageTakenMultiplier += moreDamage;
    } else {
      hero_.damageTakenMultiplier -= moreDamage;
    }
  }

 private:
  CardObjectSpell& card_;
  DungeonHero& hero_;
  bool weakensHero_ = false;
};

// Adds the card that shows a fire on this cell.
CardObjectSpell& AddFireCard(const DungeonEnemy& boss, CardCell& cell) {
  Game& game = boss.game;
  const CardInfo& card = *game.cards.find("d_red_fireball");
  auto* fire = game.make<CardObjectSpell>(card, cell.x, cell.y, boss.team);
  fire->isShowing = true;  // face up
  game.scene.Add(fire, game.scene.unitsContainer);
  game.scene.unitsContainer->setChildIndex(*fire, 0);  // behind the units, so that it covers no health bar
  fire->TakeCell(cell);
  fire->SetupInCell({.calcImmidiatly = false});  // in dungeons, neighbouring cards don't fight
  return *fire;
}

}  // namespace

void LightFire(DungeonEnemy& boss, DungeonHero& hero, CardCell& cell) {
  if (cell.childCard) return;  // another fire burns here
  CardObjectSpell& card = AddFireCard(boss, cell);
  const auto fire = std::make_shared<DungeonFire>(card, hero);
  fire->CheckHero();

  // The fire is a status effect of the boss, and is destroyed with it.
  StatusEffect& burning = boss.room.statuses.Begin(Status::aura, boss, /*life=*/2);
  burning.onStep = [fire] { fire->CheckHero(); };
  // Leaving the room also ends the fire, but without a burst, because it cancels the room's callbacks.
  const Done showBurst = boss.room.callback([fire] { fire->ShowBurst(); });
  burning.onEnd = [fire, showBurst] {
    fire->SetWeakensHero(false);
    showBurst();
    fire->Remove();
  };
}

}  // namespace battle
