#include "battle/skills/helpers.h"

#include <utility>

#include "battle/board/scene.h"
#include "battle/cards/card_object_spell.h"
#include "battle/cards/card_object_unit.h"
#include "battle/effects.h"
#include "battle/hud/gui.h"
#include "battle/hud/ui_cards_hub.h"
#include "battle/mode.h"
#include "battle/sound_manager.h"
#include "battle/user.h"

namespace battle {

std::vector<CardCell*> FreeCells(const std::vector<CardCell*>& among, const CardCell& near,
                                 const std::string& element) {
  std::vector<CardCell*> cells;
  for (CardCell* cell : among) {
    if (cell != &near && !cell->childCard && (element.empty() || cell->Admits(element)) &&
        withinReach(*cell, near)) {
      cells.push_back(cell);
    }
  }
  return cells;
}

// Moving units, and cards that don't come from a hand

void Glide(CardObjectUnit& unit, CardCell& cell, Done arrived) {
  unit.StopMove();
  unit.TakeCell(cell);
  unit.blendMode = runtime::BlendMode::screen;
  EffectCloning(unit);
  unit.SetDestination(cell.x, cell.y, Movement::smooth, [&unit, arrived] {
    unit.blendMode = runtime::BlendMode::inherit;
    arrived();
  });
}

CardObjectUnit& SendCopy(const CardObjectUnit& original, runtime::Point from, CardCell& cell, Done arrived) {
  Game& game = original.game;
  auto& copy = *game.make<CardObjectUnit>(*original.cardInfo, from.x, from.y, original.team);
  copy.isClone = true;
  copy.TakeCell(cell);
  game.scene.Add(&copy, game.scene.unitsContainer);
  if (copy.team != 0) copy.CreateEnemyGlow();
  Glide(copy, cell, std::move(arrived));
  return copy;
}

CardObjectSpell& MakeSpell(Game& game, const char* card, CardCell& cell, int team, int power) {
  auto& spell = *game.make<CardObjectSpell>(*game.cards.find(card), cell.x, cell.y, team);
  spell.customParameter = power;
  spell.callSupportPhase = false;
  spell.TakeCell(cell);
  game.scene.Add(&spell, game.scene.unitsContainer);
  spell.SetupInCell({.calcImmidiatly = false});
  return spell;
}

CardObjectUnit& TakeShape(CardObjectUnit& unit, const CardObjectUnit& other) {
  Game& game = unit.game;
  CardCell& cell = *std::exchange(unit.parentCell, nullptr);
  auto& copy = *game.make<CardObjectUnit>(*other.cardInfo, cell.x, cell.y, unit.team);
  copy.TakeCell(cell);
  game.scene.Add(&copy, game.scene.unitsContainer);
  if (copy.team != 0) copy.CreateEnemyGlow();
  for (int i = 0; i < 4; ++i) copy.params[i] += other.grinds[i];
  copy.UpdateParamsTexts();
  if (other.skill && !copy.skill) {
    copy.isSkilled = true;
    copy.CreateSkilledImages();
  }
  return copy;
}

// Lasting effects on a unit

void Freeze(CardObjectUnit& unit) {
  constexpr int passes = 4;  // the freeze ends when the last of these passes starts
  unit.damage = 0;
  EffectHandle ice = EffectTemporaryFreezing(unit, passes);
  unit.game.mode->EFFECTS_COUNTERS.push_back({passes, [&unit, ice](int left) mutable {
                                                DecreaseCount(ice);
                                                if (left > 0 && !unit.isDestroyed) return true;
                                                unit.damage = 1;
                                                ice.end();
                                                return false;
                                              }});
}

void Shield(CardObjectUnit& unit) {
  ++unit.hitPoints;
  EffectEnergyShield(unit);
}

void KeepOnBoard(CardObjectUnit& unit) {
  std::erase(unit.game.mode->CARDS_TO_DESTROY, &unit);
  unit.isAttacked = unit.isShaking = false;
  unit.setPosition(unit.parentCell->position());
  unit.game.side(unit.team).ChangeHealth(-1);
}

// Returning cards to a hand

void FlyToHand(CardObject& card, int team, Done arrived) {
  Game& game = card.game;
  if (auto* unit = dynamic_cast<CardObjectUnit*>(&card)) {
    unit->isShaking = false;
    unit->EndRaises();
    unit->RemoveAllAssists();
  }
  runtime::Point place{team == 0 ? 0.0 : game.screenWidth, 0};
  if (const UICardsHub* hand = game.gui.hub(team)) {
    const CardObject* newest = hand->lastAddedCard;  // may still be flying in
    const int slot = newest && newest->parentHub == hand ? newest->inHubID : Game::MAX_CARDS_IN_HAND - 1;
    place = hand->localToGlobal(hand->slot(slot));
  }
  place = game.scene.toWorld(place);
  card.StopMove();
  card.isPreparedToRemove = true;
  card.SetDestination(place.x, place.y, Movement::steady, [arrived] { arrived(); });
}

void MakeRoomInHand(Game& game, int team) {
  if (UICardsHub* hand = game.gui.hub(team)) hand->ReturnCardToDeck(hand->lastAddedCard);
}

void PutIntoHand(CardObject& card, int team, const Remake& remake) {
  const auto* unit = dynamic_cast<const CardObjectUnit*>(&card);
  if (UICardsHub* hand = card.game.gui.hub(team)) {
    const Corners* cached = unit && unit->cachedParams() ? &*unit->cachedParams() : nullptr;
    CardObject& made =
        *hand->AddCard(card.cardInfo, {.instantlyPosition = true, .isClone = true, .customParams = cached});
    if (remake.corners) {
      made.params = *remake.corners;
      made.grinds = card.grinds;
      if (made.face) made.face->showValues(made.params);
    }
    if (remake.withSkill) {
      made.isClone = false;
      made.isSkilled = true;
      made.CreateSkilledImages();
    }
  }
  card.game.scene.Remove(&card);
}

}  // namespace battle
