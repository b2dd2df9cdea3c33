#include "battle/dungeon/units/dungeon_enemy.h"

#include <algorithm>
#include <utility>

#include "battle/cards/card_cell.h"
#include "battle/dungeon/mode_dungeon.h"
#include "battle/sound_manager.h"

namespace battle {

DungeonEnemy* dungeonEnemyOn(const CardCell& cell) { return dynamic_cast<DungeonEnemy*>(cell.childCard); }

DungeonEnemy::DungeonEnemy(Game& game, Room& room, const CardInfo& card, const DungeonStat& stat,
                           int enemyClass, CardCell& cell)
    : CardObjectUnitDungeon(game, room, card, stat, enemyClass, /*team=*/1, cell),
      isBoss(card.name == room.mode.dungeon.bossName) {
  isClone = !isBoss;  // only bosses show the mark of their skill
  SetStrength();
}

// Enemies get stronger from room to room.
void DungeonEnemy::SetStrength() {
  const Dungeon& dungeon = room.mode.dungeon;
  const int roomIndex = room.mode.roomIndex();
  const int scaledPower = static_cast<int>(stat.damage * dungeon.powerScale(roomIndex));
  power = std::max(1, scaledPower);  // otherwise the first enemies of easy runs would hit for 0

  const double basicHealth = stat.hp * stat.hp_mult;  // stat.health() is already truncated
  const int scaledHealth = static_cast<int>(basicHealth * dungeon.healthScale(roomIndex));
  maxHealth = dungeon.isTest ? 1 : std::max(1, scaledHealth);
  health = maxHealth;
}

bool DungeonEnemy::isDisabled() const {
  const bool isHeroHidden = room.playerUnit() && room.playerUnit()->isHidden();
  return isHeroHidden || CardObjectUnitDungeon::isDisabled();
}

void DungeonEnemy::Entered() {
  CardObjectUnitDungeon::Entered();
  if (isBoss) face->tintFrame(0xFF00FF);
}

// Turns

// Rangers rest in the third of four phases: then they don't step back from the hero.
void DungeonEnemy::Phase() {
  if (typeID != ranger) return;
  rangerPhases_ = (rangerPhases_ + 1) % 4;
  isResting_ = rangerPhases_ == 3;
}

void DungeonEnemy::Moved() { StopGuarding(); }

// Hits

void DungeonEnemy::EnemyAttack(const Done& done) {
  CountHitForBleeding();
  room.playerUnit()->Damage(/*attacker=*/*this, done);
}

void DungeonEnemy::CountHitForBleeding() {
  if (typeID != assassin) return;
  constexpr int hitsUntilBleeding = 3;
  const bool isHeroBleeding = hitsDealt_ == hitsUntilBleeding;  // from an earlier hit of this enemy
  if (isHeroBleeding) return;
  ++hitsDealt_;
  if (hitsDealt_ == hitsUntilBleeding) CauseBleeding();
}

// Makes the hero bleed. The assassin flees until the bleeding ends.
void DungeonEnemy::CauseBleeding() {
  escaping = true;
  StatusEffect& bleeding = room.statuses.Begin(Status::bleeding, *room.playerUnit());
  bleeding.damage = power / 5;
  bleeding.onEnd = [this] {
    hitsDealt_ = 0;
    escaping = false;
  };
}

void DungeonEnemy::Damage(CardObjectUnitDungeon& attacker, const Done& done) {
  if (isAlive() && typeID == knight) CountHitForGuard();
  CardObjectUnitDungeon::Damage(attacker, done);
}

// Knights block the third and fourth of five hits.
void DungeonEnemy::CountHitForGuard() {
  constexpr int firstBlocked = 3, firstUnblocked = 5;
  ++hitsTaken_;
  if (hitsTaken_ == firstBlocked) SetGuard(true);
  if (hitsTaken_ == firstUnblocked) StopGuarding();
}

// Lowers the knight's guard, and counts the hits from 0 again.
void DungeonEnemy::StopGuarding() {
  hitsTaken_ = 0;
  if (isGuarding_) SetGuard(false);
}

// While the guard is raised, the knight blocks all hits with blades.
void DungeonEnemy::SetGuard(bool on) {
  isGuarding_ = on;
  HighlightBorder(on);
  if (on) game.sounds.PlaySound("card_chaining");
}

void DungeonEnemy::Die() {
  // Called even if the enemy can't be killed: the phoenix then begins to rise, with its last point of health.
  const std::function<void()> onHealthLost = std::exchange(deathCallback, nullptr);  // is called only once
  if (onHealthLost) onHealthLost();
  if (cantBeKilled) {
    health = 1;
    return;
  }
  CardObjectUnitDungeon::Die();
  room.enemyPhase.KillEnemy(*this);
}

// Appearance

void DungeonEnemy::SetIndex(int index) {
  index_ = index;
  if (look_) look_->ShowIndex(index);
}

void DungeonEnemy::SwitchEnemyGlow(bool on) {
  if (enemyGlow_) enemyGlow_->visible = on;
}

void DungeonEnemy::ShowPassText() {
  if (isAlive()) EffectHitResultDungeon(*this, HitResult::pass);
}

}  // namespace battle
