#include "battle/cards/card_object_unit.h"

#include <algorithm>
#include <utility>

#include "battle/board/scene.h"
#include "battle/cards/card_cell.h"
#include "battle/cards/card_object_spell.h"
#include "battle/game.h"
#include "battle/mode.h"
#include "battle/user.h"

namespace battle {

CardObjectUnit::CardObjectUnit(Game& game, const CardInfo& cardInfo, double x, double y, int team)
    : UnitFigure(game, cardInfo, x, y, team) {}
CardObjectUnit::~CardObjectUnit() = default;

// Life cycle

void CardObjectUnit::Removed() {
  if (isReplacing) return;
  for (CardObjectSpell* spell : game.scene.spells) {
    std::erase(spell->immuneToDebuffUnits, this);
    std::erase(spell->debuffedUnits, this);
  }
  specialToggleHandler = nullptr;
  undoMarker_ = nullptr;
  for (Chain& chain : assistChains_) chain.effect.end();
  assistChains_.clear();
  assisted.clear();
  toAssist_.clear();
  // Completes a pending Assist, because the removed chains no longer call back.
  if (assistCallback_) game.inNextFrame([this] { LinkNext(); });
  armed_ = marker_ = markerGlow_ = nullptr;
  UnitFigure::Removed();
  game.mode->UnitRemoved();
}

void CardObjectUnit::CreateSkilledImages() {
  if (!isSkilled) return;
  CardObject::CreateSkilledImages();
  if (!skill) game.mode->GiveSkill(*this);
  if (isCovered()) SkillContainerVisibility(false);
}

void CardObjectUnit::CreateParams() {
  CardObject::CreateParams();
  if (!cachedParams_) return;
  params = *cachedParams_;
  face->showValues(params);
}

// The values in the card's corners

void CardObjectUnit::CacheParams(const Corners& corners) { cachedParams_ = corners; }

int CardObjectUnit::GetPower(bool onlybase) const {
  const Corners& corners = onlybase ? cardInfo->params : params;
  return corners[0] + corners[1] + corners[2] + corners[3];
}

void CardObjectUnit::ShowParams(bool visible) {
  if (!face) return;
  face->values.visible = visible;
  UpdateParamsTexts();
}

void CardObjectUnit::UpdateParamsTexts() {
  if (areParamsShown()) face->showValues(params);
}

void CardObjectUnit::ChangeParams(int value, const ParamsChange& change) {
  if (isDestroyed) {
    change.callback.drop();
    return;
  }
  for (int i = 0; i < 4; ++i) {
    params[i] += change.separated ? (*change.separated)[i] : value;
    if (!change.canBeNegative) params[i] = std::max(0, params[i]);
  }
  if (areParamsShown()) {
    UpdateParamsTexts();
    EffectParamsChange(*this, value > 0 ? CornerChange::rise : CornerChange::drop, change.callback);
  } else {
    change.callback();
  }
}

void CardObjectUnit::Raise(const Corners& values, Until until) {
  Corners& raised = raises_[static_cast<std::size_t>(until)];
  for (int i = 0; i < 4; ++i) {
    params[i] += values[i];
    raised[i] += values[i];
  }
}

void CardObjectUnit::EndRaises(Until until) {
  for (std::size_t end = 0; end <= static_cast<std::size_t>(until); ++end) {
    const Corners raised = std::exchange(raises_[end], {});
    if (raised == Corners{}) continue;
    for (int i = 0; i < 4; ++i) params[i] -= raised[i];
    UpdateParamsTexts();
  }
}

// Hits, defeat, destruction

void CardObjectUnit::TakeHit(CardObject* instigator, const HitOptions& options) {
  if (isAttacked) return;
  alwaysCheckResults_ = options.alwaysCheckResults;
  if (options.subtractedIndex >= 0) {
    params[options.subtractedIndex] -= options.subtractableValue;
    UpdateParamsTexts();
    return;
  }
  if (hitPoints != 1) {
    Defeat();
    return;
  }
  if (specialToggleHandler) specialToggleHandler(instigator, *this);
  if (canLooseAssistsOnTakingHit) RemoveAllAssists();
  instigatorElement = instigator && instigator->cardInfo ? instigator->cardInfo->element : Element::FIRE;
  game.mode->CARDS_TO_DESTROY.push_back(this);
  isShaking = true;
  isAttacked = true;
  setUpdatable(true);
  if (options.autoDefeat) {
    isAutodefeated_ = true;
    Defeat();
  }
}

void CardObjectUnit::Defeat(const DefeatOptions& options) {
  isShaking = false;
  if (instigatorElement.empty()) instigatorElement = cardInfo->element;
  --hitPoints;
  restartCalcs_ = options.restartCalcs;
  if (isImmune || hitPoints > 0) {
    if (!options.forced) return;
    isAttacked = false;
    game.mode->CheckComparingResults(this);
    return;
  }

  game.events.dispatch(team == 0 ? Game::EVENT_CARD_TEAM_0_ATTACKED : Game::EVENT_CARD_TEAM_1_ATTACKED);
  Fall(instigatorElement);
}

void CardObjectUnit::Destroy() {
  if (isDestroyed) return;
  if (canHitOwner) game.side(team).ChangeHealth(isHealer ? 1 : -1);
  if (restartCalcs_) {
    game.mode->StartCalcs();
  } else if (!isAutodefeated_ || alwaysCheckResults_) {
    game.mode->CheckComparingResults(this);
  }
  game.scene.Remove(this);  // this also lets a waiting resolution finish
}

void CardObjectUnit::Update(double seconds) {
  UnitFigure::Update(seconds);
  if (!markerGlow_) return;
  markerGlow_->alpha = std::max(0.0, game.scene.cardMarkerGlowAlpha);
  markerGlow_->visible = markerGlow_->alpha > 0;
}

}  // namespace battle
