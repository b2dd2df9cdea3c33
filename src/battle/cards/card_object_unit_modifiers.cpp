// Lasting changes of a unit: spells, links, weapons, markers, flips.
#include <algorithm>
#include <utility>

#include "battle/board/scene.h"
#include "battle/cards/action.h"
#include "battle/cards/card_cell.h"
#include "battle/cards/card_object_spell.h"
#include "battle/cards/card_object_unit.h"
#include "battle/game.h"
#include "battle/mode.h"
#include "battle/sound_manager.h"
#include "runtime/lists.h"

namespace battle {

namespace {

constexpr double debuffDelay = 500;            // milliseconds
constexpr double distanceOfCorners = 2 * 142;  // between the values of opposite corners

Corners inAllCorners(int value) { return {value, value, value, value}; }

std::vector<CardObjectUnit*>& unitsOfSide(Scene& scene, int team) {
  return team == 0 ? scene.myUnits : scene.enemyUnits;
}

}  // namespace

// Spells

// Called when a spell reaches the unit. `value` is the power of the spell, and `element` its element.
void CardObjectUnit::Debuff(int value, const std::string& element, Done callback) {
  if (!isDestroyed) inflictedDebuffs[element] = true;
  const auto takeEffect = [this, value, callback] {
    if (!isDestroyed) ApplyDebuff(value);
    callback();
  };
  game.after(debuffDelay, takeEffect);
}

// Lowers all corners by this value, and shows that.
void CardObjectUnit::ApplyDebuff(int value) {
  LowerCornersBySpell(value);
  if (!parentCell) return;  // the unit is flying off the board
  EffectCornerBuff(game, parentCell->position(), CornerChange::drop);
  EffectDebuff(game, parentCell->position());
  game.sounds.PlaySound("debuff_count_new");
  UpdateParamsTexts();
}

// Subtracts the value from all corners, and adds it to the sum that RemoveAllDebuffs gives back.
void CardObjectUnit::LowerCornersBySpell(int value) {
  const bool isFirstSpell = !lossBySpells_.has_value();
  if (isFirstSpell) lossBySpells_ = Corners{};
  SubtractCorners(params, inAllCorners(value));
  AddCorners(*lossBySpells_, inAllCorners(value));
}

// Called when the spell has left the board. If Debuff is still waiting for its delay, the corners rise now
// and fall back afterwards, so the result is the same.
void CardObjectUnit::RemoveDebuff(int value, const std::string& element) {
  if (isDestroyed) return;
  inflictedDebuffs[element] = false;
  LowerCornersBySpell(-value);  // raises them

  const bool isEffectShown = parentCell && !game.isRestarted;  // restarted replays don't show it
  if (isEffectShown) EffectCornerBuff(game, parentCell->position(), CornerChange::rise);
  UpdateParamsTexts();
}

void CardObjectUnit::RemoveAllDebuffs() {
  for (CardObjectSpell* spell : game.scene.spells) std::erase(spell->debuffedUnits, this);
  for (auto& [element, isInflicted] : inflictedDebuffs) isInflicted = false;
  if (!lossBySpells_) return;          // no spell has ever weakened this unit
  AddCorners(params, *lossBySpells_);  // undoes the effect of all spells
  lossBySpells_->fill(0);
  UpdateParamsTexts();
}

// Links

void CardObjectUnit::Assist(Done callback) {
  onAllLinked_ = std::move(callback);
  toAssist_.clear();
  const bool canBeLinked = canAssist && parentCell && !HasAction(Action::FROZEN);
  if (canBeLinked) {
    for (CardCell* cell : parentCell->connections) {
      CardObjectUnit* neighbour = unitOn(cell);
      if (neighbour && canLinkTo(*neighbour)) toAssist_.push_back(neighbour);
    }
  }
  LinkNext();
}

bool CardObjectUnit::canLinkTo(const CardObjectUnit& neighbour) const {
  const bool isFriend = neighbour.team == team;
  const bool isLinkedAlready = runtime::holds(assisted, &neighbour);
  if (!isFriend || isLinkedAlready) return false;
  const bool isDefeated = !neighbour.visible || neighbour.isAttacked;
  return !isDefeated && !neighbour.isImmune && !neighbour.HasAction(Action::FROZEN) && neighbour.canAssist;
}

// Links the next of the neighbours in `toAssist_`, and is called again when their chain has closed. If none
// is left, calls the callback of Assist.
void CardObjectUnit::LinkNext() {
  partnerBeingLinked_ = nullptr;
  // While a chain was closing, this unit or its neighbours may have been destroyed, or linked in another way.
  const bool canStillAssist = canAssist && !isDestroyed;
  if (!canStillAssist) toAssist_.clear();
  while (!toAssist_.empty()) {
    CardObjectUnit* neighbour = runtime::takeFirst(toAssist_);
    const bool canNeighbourAssist = neighbour->canAssist && !neighbour->isDestroyed;
    const bool isLinkedAlready = runtime::holds(assisted, neighbour);
    if (canNeighbourAssist && !isLinkedAlready) return LinkTo(*neighbour);
  }

  const Done onAllLinked = std::exchange(onAllLinked_, {});
  onAllLinked();
}

// Starts to link this unit with its neighbour. Each of the two gets a chain of its own, which closes during
// the next frames.
void CardObjectUnit::LinkTo(CardObjectUnit& neighbour) {
  partnerBeingLinked_ = &neighbour;
  game.sounds.PlaySound("card_chaining");
  const auto onClosed = [this] { LinkNext(); };
  AddChainTo(neighbour, game.callback(onClosed));
  neighbour.AddChainTo(*this);
}

void CardObjectUnit::AddChainTo(CardObjectUnit& partner, Done onClosed) {
  assisted.push_back(&partner);
  const EffectHandle effect = EffectAssistChain(*this, partner, std::move(onClosed));
  assistChains_.push_back({effect});
}

// Returns the chain that links the unit to this partner, or null if there is none.
CardObjectUnit::Chain* CardObjectUnit::chainTo(const CardObjectUnit& partner) {
  const auto place = std::find(assisted.begin(), assisted.end(), &partner);
  if (place == assisted.end()) return nullptr;
  const auto index = place - assisted.begin();
  return &assistChains_[index];  // has the same index as the partner
}

void CardObjectUnit::RaiseOwnCornersByChainTo(const CardObjectUnit& partner, Done callback) {
  Chain* chain = chainTo(partner);
  if (chain) chain->isClosed = true;  // so the corners are lowered again when the chain is removed
  constexpr int raise = 1;            // for each corner
  ChangeParams(raise, std::move(callback));
}

// Removes this unit's chain, but not the partner's.
void CardObjectUnit::RemoveChainTo(CardObjectUnit& partner) {
  Chain* chain = chainTo(partner);
  if (!chain) return;
  chain->effect.end();  // removes the picture
  const auto index = chain - assistChains_.data();
  assistChains_.erase(assistChains_.begin() + index);
  assisted.erase(assisted.begin() + index);  // the partner has the same index as its chain

  // LinkNext waits until a new chain has closed. This one no longer can, so the next neighbour follows now.
  const bool wasLinkNextWaiting = partnerBeingLinked_ == &partner;
  if (wasLinkNextWaiting) {
    partnerBeingLinked_ = nullptr;
    game.inNextFrame([this] { LinkNext(); });
  }
}

void CardObjectUnit::RemoveAllAssists() {
  if (assisted.empty()) return;
  int closedChains = 0;
  for (const Chain& chain : assistChains_) {
    if (chain.isClosed) ++closedChains;
  }
  // Each of this unit's chains has raised all its corners by 1 when it closed.
  if (closedChains > 0) ChangeParams(-closedChains);

  game.sounds.PlaySound("card_chain_crush");
  while (!assisted.empty()) {
    CardObjectUnit& partner = *assisted.back();
    partner.RemoveAssisted(*this);  // removes the partner's chain, and lowers the partner's corners by 1
    RemoveChainTo(partner);         // removes the partner from `assisted`, too
  }
}

// Called when the partner ends the link. Removes only this unit's half of it.
void CardObjectUnit::RemoveAssisted(CardObjectUnit& partner) {
  const Chain* chain = chainTo(partner);
  if (isDestroyed || !chain) return;
  if (chain->isClosed) ChangeParams(-1);  // the chain has raised all corners by 1
  game.sounds.PlaySound("card_chain_crush");
  RemoveChainTo(partner);
}

// Weapons

// A unit can have either a weapon or a marker, so the old one is removed before a new one is added.
void CardObjectUnit::RemoveWeaponOrMarker(Done callback) {
  const bool hasMarker = !specialName.empty();
  if (hasMarker) {
    RemoveMarker(std::move(callback));
  } else {
    RemoveWeapon(std::move(callback));
  }
}

// Shows the plate of a weapon or marker.
void CardObjectUnit::ShowArmed() {
  if (!armedPlate_) {
    armedPlate_ = &markersContainer->make<runtime::Image>(texture("card_armed")).center();
  }
  armedPlate_->visible = true;
}

void CardObjectUnit::EquipWeapon(const CardInfo& weapon, int power) {
  if (hasWeaponOrMarker()) {
    // The reference stays valid, because `weapon` is in the game's list of all cards.
    const auto tryAgain = [this, &weapon, power] { EquipWeapon(weapon, power); };
    RemoveWeaponOrMarker(game.callback(tryAgain));
    return;
  }

  weaponName = weapon.name;
  weaponPower = power;
  game.sounds.PlaySound("card_weapon_set");
  const auto resolveBoard = [this] { game.mode->StartCalcs(); };
  const auto addPowerToCorners = [this, resolveBoard] {
    if (isDestroyed) return resolveBoard();
    ShowArmed();
    ChangeParams(weaponPower, game.callback(resolveBoard));  // raises all four corners by the power
  };
  EffectWeaponEquip(game, position(), game.callback(addPowerToCorners));
}

void CardObjectUnit::RemoveWeapon(Done callback) {
  if (weaponPower == 0) return callback.cancel();  // there is no weapon, so `callback` won't be called
  ChangeParams(-weaponPower);
  weaponPower = 0;
  weaponName.clear();
  if (armedPlate_) armedPlate_->visible = false;
  game.sounds.PlaySound("card_weapon_remove");
  EffectWeaponRemove(game, position(), std::move(callback));
}

// Markers of special cards

// Marks the unit for a special card, such as "mirror". `callback` is called after the animation.
void CardObjectUnit::SetMarker(Marker marker, Done callback) {
  if (hasWeaponOrMarker()) {
    const auto tryAgain = [this, marker, callback] { SetMarker(marker, callback); };
    RemoveWeaponOrMarker(game.callback(tryAgain));
    return;
  }

  specialName = marker.action;
  SetAction(specialName);
  undoMarker_ = std::move(marker.undo);  // called when the marker is removed
  if (!marker.silent) game.sounds.PlaySound("card_weapon_set");
  if (marker.showAnim) {
    EffectWeaponEquip(game, position(), std::move(callback));
  } else {
    callback();
  }
}

void CardObjectUnit::CompleteMarkerEquiping() {
  const bool hasMarker = !specialName.empty();
  if (isDestroyed || !hasMarker) return;
  const auto addPicture = [&](const std::string& picture, double scale, double top) {
    auto& image = markersContainer->make<runtime::Image>(texture(picture));
    image.setScale(scale);
    image.x = -image.width() / 2;  // centred
    image.y = top;
    return &image;
  };
  ShowArmed();
  marker_ = addPicture("card_marker_" + specialName, /*scale=*/1, /*top=*/18);
  markerGlow_ = addPicture("card_marker_glow", /*scale=*/2, /*top=*/8);
  markerGlow_->blendMode = runtime::BlendMode::add;
}

void CardObjectUnit::SetCoercionValues(const Corners& values) {
  addedByMarker_ = values;
  AddCorners(params, values);
}

// Ends the effect of the special card that has marked the unit.
void CardObjectUnit::RemoveMarker(Done callback) {
  const bool hasMarker = !specialName.empty();
  if (!hasMarker) return callback.cancel();  // `callback` won't be called

  specialToggleHandler = nullptr;  // hits no longer make the unit explode
  const auto undoSpecialCard = std::exchange(undoMarker_, nullptr);
  if (undoSpecialCard) {  // such as a change of sides
    const auto onUndone = [this, callback] { RemoveMarker(callback); };
    undoSpecialCard(*this, game.callback(onUndone));
  } else {
    TakeOffMarker(std::move(callback));
  }
}

// The last part of RemoveMarker: restores changed corners, and removes the marker's pictures.
void CardObjectUnit::TakeOffMarker(Done callback) {
  if (addedByMarker_) RestoreCorners();  // only set by berserk and toxin
  RemoveAction(specialName);
  specialName.clear();
  if (armedPlate_) armedPlate_->visible = false;
  if (marker_) marker_->removeFromParent();
  if (markerGlow_) markerGlow_->removeFromParent();
  marker_ = markerGlow_ = nullptr;
  game.sounds.PlaySound("card_weapon_remove");
  EffectWeaponRemove(game, position(), std::move(callback));
}

// Undoes berserk, which has raised all corners to the highest one, or toxin, which has lowered them.
void CardObjectUnit::RestoreCorners() {
  SubtractCorners(params, *addedByMarker_);
  addedByMarker_.reset();
  UpdateParamsTexts();
  const bool wereLowered = specialName == Action::TOXIN;
  const CornerChange change = wereLowered ? CornerChange::rise : CornerChange::drop;
  if (areParamsShown()) EffectParamsChange(*this, change);
}

void CardObjectUnit::SwapCorners(int one, int other, Done callback) {
  // The two values move towards each other until they have changed places.
  constexpr double interval = 15;  // milliseconds between two steps
  constexpr double stepLength = 10;
  constexpr int steps = static_cast<int>(distanceOfCorners / stepLength) + 1;
  for (int step = 1; step < steps; ++step) {
    const auto moveValues = [this, one, other, step] {
      if (!isDestroyed) PlaceSwappedValues(one, other, step * stepLength);
    };
    game.after(step * interval, moveValues);
  }

  const auto swapValues = [this, one, other, callback] {
    if (!isDestroyed) {
      // Each value returns to its corner, but shows the other one's number.
      PlaceSwappedValues(one, other, /*path=*/0);
      std::swap(params[one], params[other]);
      UpdateParamsTexts();
    }
    callback();
  };
  game.after(steps * interval, swapValues);
}

// Moves the values of two opposite corners towards each other. `path` is the distance from their own corner.
void CardObjectUnit::PlaceSwappedValues(int one, int other, double path) {
  const double distanceFromCentre = distanceOfCorners / 2 - path;  // negative beyond the centre
  const bool isHorizontal = one == CardCell::right || one == CardCell::left;
  for (const int corner : {one, other}) {
    runtime::Container* value = face->corners[corner];
    if (!value) continue;
    const bool isUpperOrLeft = corner == CardCell::up || corner == CardCell::left;
    const double coordinate = isUpperOrLeft ? -distanceFromCentre : distanceFromCentre;
    if (isHorizontal) {
      value->x = coordinate;
    } else {
      value->y = coordinate;
    }
  }
}

// Turning over

// Turns the card over. `midflip` is called when it is seen from the edge, and `callback` at the end.
void CardObjectUnit::Flip(FlipTo to, Done callback, std::function<void()> midflip) {
  const auto onMidway = [this, to, midflip = std::move(midflip)] {
    if (to == FlipTo::face) HideCover();
    if (midflip) midflip();
  };
  const auto onTurned = [this, to, callback = std::move(callback)] {
    if (to == FlipTo::otherTeam) ChangeTeam();
    callback();
  };
  Turn(onMidway, onTurned);  // shows the animation
}

// Makes the unit fight for the other side, without turning the card over.
void CardObjectUnit::ChangeTeam() {
  RemoveAllAssists();
  Scene& scene = game.scene;
  std::erase(unitsOfSide(scene, team), this);
  team = 1 - team;
  const bool isOnBoard = runtime::holds(scene.units, this);
  if (isOnBoard) unitsOfSide(scene, team).push_back(this);

  if (face) face->look = lookOf(game, *cardInfo, team);  // changes the colour of the values
  if (isPlayers()) {
    RemoveEnemyGlow();
  } else {
    CreateEnemyGlow();
  }
  if (HasAction(Action::CLOACK)) ShowParams(isPlayers());  // a cloaked unit hides its values from opponents
  UpdateParamsTexts();
}

// Effects on the whole board

// Called when the unit has been placed on the board.
void CardObjectUnit::PlacedOnBoard() { SetGlobalEffect(game.scene.currentGlobalEffect); }

// Puts the unit under an effect that changes the corners of many units, unless something protects it.
void CardObjectUnit::SetGlobalEffect(GlobalEffect* effect) {
  const bool isNew = effect && effect != globalEffect_;
  if (!isNew || isImmune || isAttacked || isDestroyed) return;
  // The effect changes either the units of its own element, or all others.
  const bool affectsOwnElement = effect->idSelfElementAffected;
  const bool hasElementOfEffect = cardInfo->element == effect->element;
  if (hasElementOfEffect != affectsOwnElement) return;
  const bool isProtected =
      HasAction(Action::FROZEN) || HasAction(Action::ANTIMAGIC) || HasAction(Action::GHOST);
  if (isProtected) return;

  RemoveGlobalEffect();  // the previous one, if any
  globalEffect_ = effect;
  ChangeParams(effect->value);
}

// Undoes the effect that the unit is under. If `effect` is set, others are kept.
void CardObjectUnit::RemoveGlobalEffect(GlobalEffect* effect) {
  const bool isAnother = effect && effect != globalEffect_;
  if (!globalEffect_ || isAnother) return;
  const int value = globalEffect_->value;
  globalEffect_ = nullptr;
  ChangeParams(-value);
}

}  // namespace battle
