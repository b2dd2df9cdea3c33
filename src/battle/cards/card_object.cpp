#include "battle/cards/card_object.h"

#include <algorithm>
#include <utility>

#include "battle/board/input.h"
#include "battle/board/scene.h"
#include "battle/cards/card_cell.h"
#include "battle/cards/card_object_spell.h"
#include "battle/cards/card_object_unit.h"
#include "battle/game.h"
#include "battle/hud.h"
#include "battle/mode.h"
#include "battle/mode_traits.h"
#include "battle/sound_manager.h"
#include "battle/user.h"
#include "runtime/lists.h"

namespace battle {

namespace {

constexpr double smoothing = 8;    // easing rate of smooth movements, per second
constexpr double longPress = 0.5;  // seconds
// By CardInfo::Kind
constexpr const char* usedEvents[] = {Game::EVENT_FIGHTER_USED, Game::EVENT_DEBUFF_USED,
                                      Game::EVENT_SPECIAL_USED, Game::EVENT_WEAPON_USED};
static_assert(std::size(usedEvents) == CardInfo::NUM_KINDS);

}  // namespace

CardObject::CardObject(Game& game, const CardInfo& cardInfo, double x, double y, int team)
    : UIButton(game, x, y), cardInfo(&cardInfo), team(team), rank(game.TakeRank(team)) {
  isCollidable = true;
  isMorvShape = true;
  name = cardInfo.name;
  setUpdatable(true);
}

CardObject::~CardObject() = default;

int CardObject::parentCellID() const { return parentCell ? parentCell->id : -1; }

void CardObject::TakeCell(CardCell& cell) {
  LeaveCell();
  parentCell = &cell;
  cell.childCard = this;
}

void CardObject::LeaveCell() {
  if (parentCell && parentCell->childCard == this) parentCell->childCard = nullptr;
  parentCell = nullptr;
}

// Life cycle

void CardObject::Added() {
  if (!parentHub) Register();
  if (isReplacing) {
    isReplacing = false;
    return;
  }
  UIButton::Added();
  isShowing = isShowing || parentCell || game.traits().has(REPLAYED);
  TakeUpgrades();

  face = &addBareFace(game, *this, *cardInfo, team);
  CreateSkilledImages();
  CreateParams();
  if (team != 0 && !isShowing) CreateCover();
  if (team == 0) {
    glow_ = &make<runtime::Image>(texture("glow_effect")).center();
    glow_->setScale(4);
    glow_->visible = false;
  }
}

void CardObject::Register() {
  Scene& scene = game.scene;
  runtime::addOnce(scene.cards, this);
  if (auto* unit = dynamic_cast<CardObjectUnit*>(this)) {
    runtime::addOnce(scene.units, unit);
    runtime::addOnce(team == 0 ? scene.myUnits : scene.enemyUnits, unit);
  } else if (auto* spell = dynamic_cast<CardObjectSpell*>(this)) {
    if (callSupportPhase) game.mode->isSupportUsed = true;
    runtime::addOnce(scene.spells, spell);
  }
}

void CardObject::TakeUpgrades() {
  const User& owner = game.side(team);
  params = cardInfo->params;
  grinds = {};
  if (const auto upgrade = owner.GRINDS[cardInfo->id].find(cardInfo->name);
      upgrade != owner.GRINDS[cardInfo->id].end()) {
    grinds = upgrade->second;
  }
  level = 1 + *std::max_element(grinds.begin(), grinds.end());
  if (cardInfo->id == CardInfo::ID_SPECIAL) {
    isSkilled = level > 1;
  } else if (!isClone) {
    isSkilled = runtime::holds(owner.skills, cardInfo->name);
  }
}

void CardObject::CreateParams() {
  for (int i = 0; i < 4; ++i) params[i] += grinds[i];
  face->showValues(params);
}

void CardObject::Removed() {
  if (isReplacing) return;
  Scene& scene = game.scene;
  std::erase(scene.cards, this);
  std::erase(scene.units, this);
  std::erase(scene.myUnits, this);
  std::erase(scene.enemyUnits, this);
  std::erase(scene.spells, this);
  LeaveCell();
  parentHub = nullptr;
  if (skill) game.mode->EndSkill(*this);
  moving_ = false;
  reached_ = nullptr;
  actions_.clear();
  face = nullptr;
  cover_ = nullptr;
  glow_ = nullptr;
  isDestroyed = true;
  UIButton::Removed();
}

// Playing

void CardObject::Use(CardCell*, const CardPlay&) {
  game.events.dispatch(usedEvents[cardInfo->id]);
  if (team != 0 && cover_) {
    HideCover();
    cover_->removeFromParent();
    cover_ = nullptr;
  }
}

void CardObject::MoveToLayer(runtime::Container& layer, const CardPlay& play) {
  const runtime::Point onScreen = localToGlobal({});
  isReplacing = true;
  moving_ = false;  // the card may still be moving to its place in the hand
  if (parentHub) parentHub->RemoveCard(this, play.canGetCardFromDeck, play.addedCardID);
  game.scene.Add(this, &layer);
  setPosition(layer.globalToLocal(onScreen));
}

// Moving

void CardObject::SetDestination(double dx, double dy, Movement movement, std::function<void()> reached) {
  if (moving_ && !game.traits().has(REDIRECTABLE_CARDS)) return;
  setUpdatable(true);
  moving_ = true;
  smooth_ = movement == Movement::smooth;
  Aim({dx, dy});
  reached_ = std::move(reached);

  if (!parentHub) game.sounds.PlaySound("card_fly");
  if (isPreparedToRemove) LeaveCell();
}

void CardObject::Aim(runtime::Point place) {
  destination_ = place;
  const runtime::Point way = destination_ - position();
  movementVector_ = way.length() > 0 ? way * (1 / way.length()) : runtime::Point{};
}

void CardObject::Redirect(runtime::Point place) {
  if (moving_) Aim(place);
}

void CardObject::StopMove() {
  if (!moving_) return;
  moving_ = false;
  setPosition(destination_);
  if (const auto reached = std::exchange(reached_, nullptr)) reached();
}

void CardObject::Move(double seconds) {
  const int distance = FMath::Dist(x, y, destination_.x, destination_.y);
  if (smooth_ && distance > 1) {
    setPosition(position() + (destination_ - position()) * std::min(1.0, seconds * smoothing));
  } else if (!smooth_ && distance >= movementSpeed * seconds) {
    setPosition(position() + movementVector_ * (movementSpeed * seconds));
  } else {
    StopMove();
  }
}

void CardObject::Update(double seconds) {
  if (moving_) Move(seconds);
  if (isDestroyed) return;
  UpdateLongPress(seconds);
  if (glow_ && glow_->visible) {
    glow_->alpha = std::max(0.0, glow_->alpha - 5 * seconds);
    glow_->visible = glow_->alpha > 0;
  }
}

// Pressing

void CardObject::Pressed() {
  isPressed = true;
  if (parentHub) parentHub->SelectCard(this);
}

void CardObject::UpdateLongPress(double seconds) {
  if (game.scene.lastClickedEntity != this || game.playerInput.isDrag) isPressed = false;
  if (!isPressed) {
    held_ = 0;
    return;
  }
  held_ += seconds;
  if (held_ < longPress) return;

  isPressed = game.playerInput.isTap = false;
  if (!isCovered()) game.hud.CardHeld(*this);
}

// Looks

runtime::TexturePtr CardObject::texture(const std::string& name) const {
  return game.cardTexture(cardInfo->id, name);
}

void CardObject::CreateSkilledImages() {
  if (isSkilled) face->showSkilled();
}

void CardObject::SkillContainerVisibility(bool visible) {
  if (face) face->skillMarks.visible = visible;
}

void CardObject::CreateCover() {
  const bool isSpecial = cardInfo->id == CardInfo::ID_SPECIAL;
  cover_ = &make<runtime::Container>();
  const auto picture = texture(isSpecial ? "card_symbol_R" : "corner_cover_default");
  if (isSpecial) {
    cover_->make<runtime::Image>(picture).center();
  } else {
    const char* element = team == 0 ? Element::WATER : Element::FIRE;
    addFourQuadrants(*cover_, picture,
                     game.colorOfElement(game.traits().has(FRAMES_BY_ELEMENT) ? cardInfo->element : element));
  }
  SkillContainerVisibility(false);
  // Otherwise feathers and horns that stick out from under the cover would reveal the card.
  face->visible = false;
}

void CardObject::HideCover() {
  if (!cover_) return;
  cover_->visible = false;
  face->visible = true;
}

bool CardObject::isCovered() const { return cover_ && cover_->visible; }

void CardObject::Glow() {
  if (!glow_) return;
  glow_->visible = true;
  glow_->alpha = 0.8;
}

void CardObject::Block() {
  color = {0.5, 0.5, 0.5};
  canBePlaced = false;
  if (game.isTutorial()) isCollidable = false;
}

void CardObject::Unblock() {
  color = {};
  canBePlaced = true;
  if (game.isTutorial()) isCollidable = true;
  Glow();
}

}  // namespace battle
