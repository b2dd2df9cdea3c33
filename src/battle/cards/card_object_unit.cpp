#include "battle/cards/card_object_unit.h"

#include <algorithm>
#include <utility>

#include "battle/board/card_cell.h"
#include "battle/board/scene.h"
#include "battle/cards/card_object_spell.h"
#include "battle/game.h"
#include "battle/hud/gui.h"
#include "battle/hud/side_status.h"
#include "battle/modes/game_mode.h"
#include "battle/modes/mode_base.h"
#include "battle/skills/skill.h"
#include "battle/sound_manager.h"

namespace battle {

namespace {

constexpr double shaking = 5;  // pixels to each side

}  // namespace

CardObjectUnit::CardObjectUnit(Game& game, const CardInfo& cardInfo, double x, double y, int team)
    : CardObject(game, cardInfo, x, y, team) {}
CardObjectUnit::~CardObjectUnit() = default;

// Life

void CardObjectUnit::Added() {
  CardObject::Added();
  if (effectsContainer) return;
  markersContainer = &make<runtime::Container>();
  effectsContainer = &make<runtime::Container>();

  specialTarget_ = &effectsContainer->make<runtime::Image>(texture("curse_glow")).center();
  specialTarget_->setScale(2);
  specialTarget_->visible = false;
  weaponTarget_ = &addFourQuadrants(*effectsContainer, texture("weapon_glow"));
  weaponTarget_->setScale(2);
  weaponTarget_->visible = false;
}

void CardObjectUnit::Removed() {
  if (isReplacing) return;
  for (CardObjectSpell* spell : game.scene.spells) {
    std::erase(spell->immuneToDebuffUnits, this);
    std::erase(spell->debuffedUnits, this);
  }
  specialToggleHandler = nullptr;
  for (EffectUse& chain : assistChains_) chain.end();
  assistChains_.clear();
  assisted.clear();
  toAssist_.clear();
  if (assistCallback_) game.next([this] { LinkNext(); });  // its chains call nobody
  effectsContainer = markersContainer = enemyGlow_ = weaponTarget_ = nullptr;
  specialTarget_ = armed_ = marker_ = markerGlow_ = nullptr;
  CardObject::Removed();
  game.mode->UnitHasGone();
}

void CardObjectUnit::CreateSkilledImages() {
  if (!isSkilled) return;
  CardObject::CreateSkilledImages();
  if (!skill) SkillsData::Get(*this);
  if (isCovered()) SkillContainerVisibility(false);
}

void CardObjectUnit::CreateParams() {
  CardObject::CreateParams();
  if (!cachedParams_) return;
  params = *cachedParams_;
  face->showValues(params);
}

// Onto the board

void CardObjectUnit::Use(CardCell* targetCell, const Play& play) {
  if (!targetCell) return;
  CardObject::Use(targetCell, play);
  if (targetCell->type != 0 || targetCell->childCard || !game.scene.unitsContainer) return;

  MoveToLayer(*game.scene.unitsContainer, play);
  TakeCell(*targetCell);
  if (game.current == GameMode::RAID && !isShowing) CreateCover();
  SetDestination(targetCell->x, targetCell->y, false,
                 [this, play] { SetupInCell(false, play.calcImmidiatly, play.useCallback); });
}

void CardObjectUnit::SetupInCell(bool silent, bool calcImmediately, std::function<void()> setupCallback) {
  if (!silent) {
    EmitParticles(game, "pe_cardset", *game.scene.CONTAINER_EFFECTS, position());
    game.sounds.PlaySound("card_unit_setup");
  }
  if (!isClone) SkillContainerVisibility(!isCovered());
  if (team != 0) CreateEnemyGlow();
  SetGlobalEffect(game.scene.currentGlobalEffect);
  if (calcImmediately) game.mode->StartCalcs();
  if (setupCallback) setupCallback();
}

// Corners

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

void CardObjectUnit::ChangeParams(int value, Done callback, bool canBeNegative, const Corners* separated) {
  if (isDestroyed) {
    callback.drop();
    return;
  }
  for (int i = 0; i < 4; ++i) {
    params[i] += separated ? (*separated)[i] : value;
    if (!canBeNegative) params[i] = std::max(0, params[i]);
  }
  if (areParamsShown()) {
    UpdateParamsTexts();
    EffectParamsChange(*this, value > 0, callback);
  } else {
    callback();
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

void CardObjectUnit::TakeHit(CardObject* instigator, bool autoDefeat, bool alwaysCheckResults,
                             int subtractedIndex, int subtractableValue) {
  if (isAttacked) return;
  alwaysCheckResults_ = alwaysCheckResults;
  if (subtractedIndex >= 0) {
    params[subtractedIndex] -= subtractableValue;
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
  if (autoDefeat) {
    isAutodefeated_ = true;
    Defeat();
  }
}

void CardObjectUnit::Defeat(bool forced, bool restartCalcs) {
  isShaking = false;
  if (instigatorElement.empty()) instigatorElement = cardInfo->element;
  --hitPoints;
  restartCalcs_ = restartCalcs;
  if (isImmune || hitPoints > 0) {
    if (!forced) return;
    isAttacked = false;
    game.mode->CheckComparingResults(this);
    return;
  }

  game.events.dispatch(team == 0 ? Game::EVENT_CARD_TEAM_0_ATTACKED : Game::EVENT_CARD_TEAM_1_ATTACKED);
  visible = false;
  LeaveCell();
  EffectElementBall(instigatorElement, *this);
  EffectCardDestroy(game, instigatorElement, position(), game.done([this] { FlyOff(); }));
}

void CardObjectUnit::FlyOff() {
  StopMove();  // one that was on its way when it fell has arrived
  const runtime::Point corner = game.scene.cornerOf(team);
  SetDestination(corner.x, corner.y, false, [this] { Destroy(); });
}

void CardObjectUnit::Destroy() {
  if (isDestroyed) return;
  if (UIHealthBar* health = game.gui.health(team); health && canHitOwner) {
    isHealer ? health->Increase() : health->Decrease();
  }
  if (restartCalcs_) {
    game.mode->StartCalcs();
  } else if (!isAutodefeated_ || alwaysCheckResults_) {
    game.mode->CheckComparingResults(this);
  }
  game.scene.Remove(this);  // a pass waits for this too
}

// Looks

void CardObjectUnit::CreateEnemyGlow() {
  if (!effectsContainer) return;
  RemoveEnemyGlow();
  enemyGlow_ = &effectsContainer->make<runtime::Container>();
  enemyGlow_->setScale(2);
  enemyGlow_->alpha = 0.5;
  const auto half = texture("corner_compare_marker_1");
  const double width = half ? half->width() : 0, height = half ? half->height() : 0;
  for (const int right : {1, -1}) {
    auto& image = enemyGlow_->make<runtime::Image>(half);
    image.scaleX = right;
    image.x = right * (Game::MORV_SIZE / 2 - 1.8 * width);
    image.y = -height / 2;
  }
  setUpdatable(true);
}

void CardObjectUnit::RemoveEnemyGlow() {
  if (enemyGlow_) enemyGlow_->removeFromParent();
  enemyGlow_ = nullptr;
}

void CardObjectUnit::SpecialSelectorTarget(bool show, int allowedTeam) {
  if (specialTarget_) specialTarget_->visible = show && (allowedTeam < 0 || allowedTeam == team);
}

void CardObjectUnit::WeaponSelectorTarget(bool show) {
  if (weaponTarget_ && team == 0) weaponTarget_->visible = show;
}

void CardObjectUnit::Desaturate() {
  if (face) face->tintFrame(0xFFFFFF);
}

void CardObjectUnit::Update(double seconds) {
  CardObject::Update(seconds);
  if (parentHub || isDestroyed) return;
  const Scene& scene = game.scene;
  if (isShaking && parentCell) {
    x = parentCell->x + game.random.RandomNumber(shaking) * game.random.RandomSign();
    y = parentCell->y + game.random.RandomNumber(shaking) * game.random.RandomSign();
  }
  if (markerGlow_) {
    markerGlow_->alpha = std::max(0.0, scene.cardMarkerGlowAlpha);
    markerGlow_->visible = markerGlow_->alpha > 0;
  }
  if (enemyGlow_) enemyGlow_->alpha = scene.tick;
  if (weaponTarget_) weaponTarget_->alpha = scene.tick;
  if (specialTarget_ && specialTarget_->visible) specialTarget_->rotation += seconds;
  if (flip_ != Half::none) UpdateFlip(seconds);
}

}  // namespace battle
