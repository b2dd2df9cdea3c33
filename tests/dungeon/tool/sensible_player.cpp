#include "sensible_player.h"

#include <algorithm>
#include <cmath>

#include "battle/board/scene.h"
#include "battle/cards/card_cell.h"
#include "battle/dungeon/rooms/dungeon_trap.h"
#include "battle/dungeon/rooms/room_exit.h"
#include "battle/dungeon/rooms/treasure.h"

namespace crawl {

using namespace battle;

namespace {

constexpr int far = 1000;
constexpr double potion = 0.2, trapHarm = 0.05;  // shares of the hero's health

const std::vector<CardCell*>& cellsOf(const Player& player) { return player.hero().game.scene.unitCells; }

}  // namespace

// The room

void SensiblePlayer::survey() {
  if (std::exchange(room_, player_.mode().roomIndex) == room_) return;
  turns_ = 0;
  const auto& cells = cellsOf(player_);
  steps_.assign(cells.size(), std::vector<int>(cells.size(), far));
  for (CardCell* start : cells) {
    std::vector<const CardCell*> reached{start};
    steps_[start->id][start->id] = 0;
    for (std::size_t i = 0; i < reached.size(); ++i) {
      for (const CardCell* next : reached[i]->connections) {
        if (!next || steps_[start->id][next->id] < far) continue;
        steps_[start->id][next->id] = steps_[start->id][reached[i]->id] + 1;
        reached.push_back(next);
      }
    }
  }
}

bool SensiblePlayer::reaches(int range, int from, int to) const {
  const auto& cells = cellsOf(player_);
  return isWithinCells(range, cells[from]->position(), cells[to]->position());
}

bool SensiblePlayer::isTrapped(int cell) const {
  const CardCell* place = cellsOf(player_)[cell];
  return std::ranges::any_of(player_.room().traps, [&](const DungeonTrap* trap) {
    return trap->isMelee && player_.room().cellAt(trap->position()) == place;
  });
}

// Looking ahead

const SensiblePlayer::Enemy* SensiblePlayer::Fight::at(int cell) const {
  const auto enemy = std::ranges::find(enemies, cell, &Enemy::cell);
  return enemy == enemies.end() ? nullptr : &*enemy;
}

SensiblePlayer::Fight SensiblePlayer::look() const {
  const Room& room = player_.room();
  const CardObjectUnitDungeon& hero = player_.hero();
  StatusEffects& statuses = player_.mode().room->statuses;
  Fight fight{hero.parentCellID(), room.phases.nextEnemyIndex(), {}};
  for (const CardObjectUnitDungeon* enemy : room.enemyUnitsList) {
    int disabled = hero.isHidden;
    for (const Status status : {Status::freeze, Status::stun, Status::roots}) {
      if (const StatusEffect* effect = statuses.find(status, *enemy))
        disabled = std::max(disabled, effect->life);
    }
    const double saved = 0.01 * (enemy->isMelee ? hero.block : hero.evasion);
    fight.enemies.push_back({enemy->parentCellID(), enemy->range, std::max(1, enemy->speed),
                             double(enemy->health), enemy->power * (1 + 0.01 * enemy->crit) * (1 - saved),
                             enemy->typeID == mage || enemy->typeID == ranger, disabled});
  }
  return fight;
}

std::vector<int> SensiblePlayer::cellsFrom(const Fight& fight) const {
  std::vector<int> found{fight.hero};
  for (std::size_t i = 0; i < found.size(); ++i) {
    if (steps(fight.hero, found[i]) >= player_.hero().stat.speed) continue;
    for (const CardCell* next : cellsOf(player_)[found[i]]->connections) {
      if (next && !fight.at(next->id) && !std::ranges::count(found, next->id)) found.push_back(next->id);
    }
  }
  return found;
}

double SensiblePlayer::strike(Fight& fight, std::size_t target) const {
  const CardObjectUnitDungeon& hero = player_.hero();
  Enemy& enemy = fight.enemies[target];
  const double damage = std::min(enemy.health, hero.power * (1 + 0.01 * hero.crit));
  double gain = eagerness_ * damage;
  enemy.health -= damage;
  if (enemy.health < 1) {
    gain += enemy.harm / 2;
    fight.enemies.erase(fight.enemies.begin() + std::ptrdiff_t(target));
    if (target < fight.next) --fight.next;
  }
  return gain;
}

double SensiblePlayer::answer(Fight& fight) const {
  if (fight.enemies.empty()) return 0;
  if (fight.next >= fight.enemies.size()) fight.next = 0;
  Enemy& enemy = fight.enemies[fight.next];
  if (enemy.disabled > 0) {
    for (Enemy& other : fight.enemies) --other.disabled;
    return 0;
  }
  ++fight.next;
  for (int step = 0; step < enemy.speed && !reaches(enemy.range, enemy.cell, fight.hero); ++step) {
    int nearest = enemy.cell;
    for (const CardCell* next : cellsOf(player_)[enemy.cell]->connections) {
      if (next && next->id != fight.hero && !fight.at(next->id) &&
          steps(next->id, fight.hero) < steps(nearest, fight.hero))
        nearest = next->id;
    }
    enemy.cell = nearest;
  }
  return reaches(enemy.range, enemy.cell, fight.hero) ? enemy.harm : 0;
}

double SensiblePlayer::value(const Fight& fight, int turns) const {
  if (fight.enemies.empty()) return 0;
  if (turns == 0) {
    int nearest = far;
    for (const Enemy& enemy : fight.enemies) nearest = std::min(nearest, steps(fight.hero, enemy.cell));
    return -0.2 * eagerness_ * player_.hero().power * nearest;
  }
  double best = -1e9;
  for (const int cell : cellsFrom(fight)) {
    const auto consider = [&](int target) {
      Fight after = fight;
      after.hero = cell;
      const double gain = target < 0 ? 0 : strike(after, std::size_t(target));
      const double harm = answer(after);
      best = std::max(best, gain - harm + value(after, turns - 1));
    };
    bool strikes = false;
    for (std::size_t i = 0; i < fight.enemies.size(); ++i) {
      if (!reaches(player_.hero().stat.range, cell, fight.enemies[i].cell)) continue;
      consider(int(i));
      strikes = true;
    }
    if (!strikes) consider(-1);
  }
  return best;
}

// Skills

bool SensiblePlayer::pays(int skill, const Fight& fight) const {
  const CardObjectUnitDungeon& hero = player_.hero();
  const Room& room = player_.room();
  const double hurt = 1 - double(hero.health) / hero.maxHealth;
  const bool isBoss = room.kind == Room::bossRoom, isNeeded = isBoss || hurt > 0.6;
  constexpr int kept = 6;  // charges that are saved for the boss
  const bool isSpare = isNeeded || player_.mode().skills.skillsCharges[skill] > kept;

  if (hero.typeID == knight && skill == 2) return hurt > 0.25;
  if (fight.enemies.empty()) return false;
  const Enemy& next = fight.enemies[fight.next < fight.enemies.size() ? fight.next : 0];
  int near = 0, inReach = 0;
  for (const Enemy& enemy : fight.enemies) {
    near += reaches(1, fight.hero, enemy.cell);
    inReach += reaches(hero.range, fight.hero, enemy.cell);
  }
  const bool isNextNear = steps(fight.hero, next.cell) <= 1 + next.speed;
  const bool isFree = next.disabled == 0;

  switch (4 * hero.typeID + skill) {
    case 4 * knight + 0:
      return isFree && !next.shoots && isNextNear && isSpare;
    case 4 * knight + 1:
      return near > 1;
    case 4 * knight + 3:
      return isNeeded && near == 0;
    case 4 * mage + 0:
      return inReach > 0 && (isSpare || inReach > 1);
    case 4 * mage + 1:
      return isFree && isNeeded && near > 0;
    case 4 * mage + 2:
      return isNeeded && player_.room().phases.canWalk();
    case 4 * mage + 3:
      return inReach > 0 && (isNeeded || fight.enemies.size() > 2);
    case 4 * ranger + 0:
      return inReach > 0 && (isSpare || inReach > 1);
    case 4 * ranger + 1:
      return (isFree || hero.isHidden) && near == 0 && isNeeded;
    case 4 * ranger + 2:
      return isFree && inReach > 0 && isNeeded;
    case 4 * ranger + 3:
      return inReach > 0 && isNeeded;
    case 4 * assassin + 0:
      return inReach > 0 && isSpare;
    case 4 * assassin + 1:
      return isFree && next.shoots && isNeeded;
    case 4 * assassin + 2:
      return inReach > 0 && hurt > 0.3;
    case 4 * assassin + 3:
      return inReach > 0 && isBoss;
    default:
      return false;
  }
}

// Choosing

Offer SensiblePlayer::choose(const std::vector<Offer>& offers) {
  survey();
  ++turns_;
  const Fight seen = look();
  constexpr int whims = 50;  // one move in 50 is random, so that the hero doesn't walk back and forth forever
  if (random_() % whims == 0) return offers[random_() % offers.size()];
  // Arms the best skill that is worth its charge, even if a different one is armed.
  for (int skill = 3; skill >= 0; --skill) {
    if (!pays(skill, seen)) continue;
    if (skill == player_.mode().skills.armedSlot()) break;
    for (const Offer& offer : offers) {
      if (offer.kind == Offer::skill && offer.number == skill) return offer;
    }
  }
  if (seen.enemies.empty()) return explore(offers);

  // A hit is worth the damage that it saves the hero, because killed enemies stop attacking. The longer a
  // fight takes, the more a hit is worth.
  double harm = 0, health = 0;
  for (const Enemy& enemy : seen.enemies) harm += enemy.harm, health += enemy.health;
  eagerness_ = harm / double(seen.enemies.size()) / player_.hero().power * (1 + turns_ / 100.0);
  return fight(offers, seen);
}

Offer SensiblePlayer::fight(const std::vector<Offer>& offers, const Fight& fight) const {
  const Room& room = player_.room();
  const CardObjectUnitDungeon& hero = player_.hero();

  const int ahead = fight.enemies.size() == 1 ? 3 : fight.enemies.size() == 2 ? 2 : 1;
  const Offer* best = nullptr;
  double most = -1e9;
  for (const Offer& offer : offers) {
    double worth = 0;
    Fight after = fight;
    if (offer.kind == Offer::enemy) {
      worth = strike(after, std::size_t(offer.number));
    } else if (offer.kind == Offer::cell) {
      after.hero = offer.number;
      for (const auto* find : room.consumables) {
        if (room.cellAt(find->position())->id != offer.number) continue;
        worth += find->isHeal ? std::min<double>(hero.maxHealth - hero.health, potion * hero.maxHealth)
                              : potion * hero.maxHealth;
      }
      if (isTrapped(offer.number)) worth -= trapHarm * hero.maxHealth;
      double blow = 0;
      const Fight there = after;
      for (std::size_t i = 0; i < there.enemies.size(); ++i) {
        if (!reaches(hero.range, there.hero, there.enemies[i].cell)) continue;
        Fight struck = there;
        if (const double gain = strike(struck, i); gain > blow) blow = gain, after = struck;
      }
      worth += blow;
    } else {
      continue;
    }
    worth -= answer(after);
    worth += value(after, ahead);
    if (worth > most) most = worth, best = &offer;
  }
  return best ? *best : offers.front();
}

// Moves towards the nearest goal: an item if there is one, else a chest, the prize or an exit, in this order.
Offer SensiblePlayer::explore(const std::vector<Offer>& offers) const {
  const Room& room = player_.room();
  std::vector<const CardCell*> goals;
  for (const auto* find : room.consumables) goals.push_back(room.cellAt(find->position()));
  if (goals.empty() && room.notes.empty()) {  // rooms with riddles are skipped
    for (const DungeonTreasure* chest : room.treasures) {
      if (chest->isOpen()) continue;
      for (const CardCell* cell : room.cellsWithin(1, chest->position())) goals.push_back(cell);
    }
  }
  if (goals.empty() && room.prizeCell) goals.push_back(room.prizeCell);
  if (goals.empty()) {
    for (const Offer& offer : offers) {
      if (offer.kind == Offer::exit) return offer;
    }
    for (const auto* exit : room.exits) {
      for (const CardCell* cell : room.cellsWithin(1, exit->position())) goals.push_back(cell);
    }
  }
  // Each step on the way costs 1, and one onto a trap costs `detour` more.
  constexpr int detour = 4;
  std::vector<int> costs(steps_.size(), far);
  std::vector<const CardCell*> reached = goals;
  for (const CardCell* goal : goals) costs[goal->id] = 0;
  for (std::size_t i = 0; i < reached.size(); ++i) {
    const int cost = costs[reached[i]->id] + 1 + detour * isTrapped(reached[i]->id);
    for (const CardCell* next : reached[i]->connections) {
      if (next && cost < costs[next->id]) costs[next->id] = cost, reached.push_back(next);
    }
  }
  const Offer* best = nullptr;
  int least = far;
  for (const Offer& offer : offers) {
    if (offer.kind != Offer::cell) continue;
    const int cost = costs[offer.number] + detour * isTrapped(offer.number);
    if (cost < least) least = cost, best = &offer;
  }
  return best ? *best : offers.front();
}

}  // namespace crawl
