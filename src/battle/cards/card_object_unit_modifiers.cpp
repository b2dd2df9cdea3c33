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

void AddCorners(Corners& corners, const Corners& values) {
  for (int i = 0; i < 4; ++i) corners[i] += values[i];
}

void SubtractCorners(Corners& corners, const Corners& values) {
  for (int i = 0; i < 4; ++i) corners[i] -= values[i];
}

Corners inAllCorners(int value) { return {value, value, value, value}; }

std::vector<CardObjectUnit*>& unitsOfSide(Scene& scene, int team) {
  return team == 0 ? scene.myUnits : scene.enemyUnits;
}

}  // namespace

// Spells

void CardObjectUnit::Debuff(int value, const std::string& element, Done callback) {
  if (!isDestroyed) inflictedDebuffs[element] = true;
  game.after(debuffDelay, [this, value, callback] {
    if (!isDestroyed) ApplyDebuff(value);
    callback();
  });
}

// Raises the corners if the value is negative. RemoveAllDebuffs undoes the sum of all these changes.
void CardObjectUnit::LowerCornersBySpell(int value) {
  if (!lossBySpells_) lossBySpells_.emplace();  // the first spell; all losses begin with 0
  SubtractCorners(params, inAllCorners(value));
  AddCorners(*lossBySpells_, inAllCorners(value));
}

void CardObjectUnit::ApplyDebuff(int value) {
  LowerCornersBySpell(value);
  if (!parentCell) return;
  EffectCornerBuff(game, parentCell->position(), CornerChange::drop);
  EffectDebuff(game, parentCell->position());
  game.sounds.PlaySound("debuff_count_new");
  UpdateParamsTexts();
}

void CardObjectUnit::RemoveDebuff(int value, const std::string& element) {
  if (isDestroyed) return;
  inflictedDebuffs[element] = false;
  // If Debuff hasn't lowered the corners yet, because of its delay, they rise now and fall back then.
  LowerCornersBySpell(-value);
  const bool isEffectShown = parentCell && !game.isRestarted;  // restarted replays don't show it
  if (isEffectShown) EffectCornerBuff(game, parentCell->position(), CornerChange::rise);
  UpdateParamsTexts();
}

void CardObjectUnit::RemoveAllDebuffs() {
  for (CardObjectSpell* spell : game.scene.spells) std::erase(spell->debuffedUnits, this);
  for (auto& [element, isInflicted] : inflictedDebuffs) isInflicted = false;
  if (!lossBySpells_) return;
  AddCorners(params, *lossBySpells_);  // undoes the effect of all spells
  lossBySpells_->fill(0);
  UpdateParamsTexts();
}

// Links

void CardObjectUnit::Assist(Done callback) {
  onAllLinked_ = std::move(callback);
  toAssist_.clear();
  if (!HasAction(Action::FROZEN) && parentCell && canAssist) {
    for (CardCell* cell : parentCell->connections) {
      CardObjectUnit* neighbour = unitOn(cell);
      if (neighbour && canLinkTo(*neighbour)) toAssist_.push_back(neighbour);
    }
  }
  LinkNext();
}

bool CardObjectUnit::canLinkTo(const CardObjectUnit& neighbour) const {
  if (neighbour.team != team || runtime::holds(assisted, &neighbour)) return false;
  const bool isDefeated = !neighbour.visible || neighbour.isAttacked;
  return !isDefeated && !neighbour.isImmune && !neighbour.HasAction(Action::FROZEN) && neighbour.canAssist;
}

// Links the next neighbour that is still able to assist, and is called again when the chain has closed. Calls
// the callback of Assist when none is left.
void CardObjectUnit::LinkNext() {
  partnerBeingLinked_ = nullptr;
  while (!toAssist_.empty() && canAssist && !isDestroyed) {
    CardObjectUnit* neighbour = runtime::takeFirst(toAssist_);
    if (!neighbour->canAssist || neighbour->isDestroyed || runtime::holds(assisted, neighbour)) continue;
    partnerBeingLinked_ = neighbour;
    game.sounds.PlaySound("card_chaining");
    // Each of the two units gets a chain of its own. They close during the next frames.
    AddChainTo(*neighbour, /*onClosed=*/game.callback([this] { LinkNext(); }));
    neighbour->AddChainTo(*this);
    return;
  }
  toAssist_.clear();
  const Done callback = std::exchange(onAllLinked_, {});
  callback();
}

void CardObjectUnit::AddChainTo(CardObjectUnit& partner, Done onClosed) {
  assisted.push_back(&partner);
  assistChains_.push_back({EffectAssistChain(*this, partner, std::move(onClosed))});
}

// Returns the chain that links the unit to this partner, or null if there is none.
CardObjectUnit::Chain* CardObjectUnit::chainTo(const CardObjectUnit& partner) {
  const auto place = std::find(assisted.begin(), assisted.end(), &partner);
  return place == assisted.end() ? nullptr : &assistChains_[place - assisted.begin()];
}

void CardObjectUnit::RaiseOwnCornersByChainTo(const CardObjectUnit& partner, Done callback) {
  if (Chain* chain = chainTo(partner)) chain->isClosed = true;
  ChangeParams(1, std::move(callback));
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
  // Each of this unit's chains has raised all its corners by 1 when it closed.
  const auto closedChains = static_cast<int>(std::ranges::count(assistChains_, true, &Chain::isClosed));
  if (closedChains > 0) ChangeParams(-closedChains);
  game.sounds.PlaySound("card_chain_crush");
  while (!assisted.empty()) {
    CardObjectUnit& partner = *assisted.back();
    partner.RemoveAssisted(*this);  // removes the partner's chain, and lowers the partner's corners by 1
    RemoveChainTo(partner);         // removes the partner from `assisted`, too
  }
}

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

void CardObjectUnit::ShowArmed() {
  if (!armedPlate_) {
    armedPlate_ = &markersContainer->make<runtime::Image>(texture("card_armed")).center();
  }
  armedPlate_->visible = true;
}

void CardObjectUnit::EquipWeapon(const CardInfo& weapon, int power) {
  if (hasWeaponOrMarker()) {
    // The reference stays valid, because `weapon` is in the game's list of all cards.
    RemoveWeaponOrMarker(game.callback([this, &weapon, power] { EquipWeapon(weapon, power); }));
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
  if (weaponPower == 0) return callback.cancel();  // never called, since there is no weapon to remove
  ChangeParams(-weaponPower);
  weaponPower = 0;
  weaponName.clear();
  if (armedPlate_) armedPlate_->visible = false;
  game.sounds.PlaySound("card_weapon_remove");
  EffectWeaponRemove(game, position(), std::move(callback));
}

// Markers of special cards

void CardObjectUnit::SetMarker(Marker marker, Done callback) {
  if (hasWeaponOrMarker()) {
    RemoveWeaponOrMarker(game.callback([this, marker, callback] { SetMarker(marker, callback); }));
    return;
  }

  specialName = marker.action;
  SetAction(specialName);
  undoMarker_ = std::move(marker.undo);
  if (!marker.silent) game.sounds.PlaySound("card_weapon_set");
  if (marker.showAnim) {
    EffectWeaponEquip(game, position(), std::move(callback));
  } else {
    callback();
  }
}

void CardObjectUnit::CompleteMarkerEquiping() {
  if (isDestroyed || specialName.empty()) return;
  const auto addPicture = [&](const std::string& picture, double scale, double top) {
    auto& image = markersContainer->make<runtime::Image>(texture(picture));
    image.setScale(scale);
    image.x = -image.width() / 2;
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
  if (specialName.empty()) return callback.cancel();  // never called, since there is no marker to remove

  specialToggleHandler = nullptr;  // hits no longer make the unit explode
  const auto undoSpecialCard = std::exchange(undoMarker_, nullptr);
  if (undoSpecialCard) {  // such as a change of sides; the marker is removed when this is done
    undoSpecialCard(*this, game.callback([this, callback] { RemoveMarker(callback); }));
  } else {
    TakeOffMarker(std::move(callback));
  }
}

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
  if (areParamsShown()) EffectParamsChange(*this, wereLowered ? CornerChange::rise : CornerChange::drop);
}

void CardObjectUnit::SwapCorners(int one, int other, Done callback) {
  // The two values move towards each other until they have changed places.
  constexpr double interval = 15;  // milliseconds between two steps
  constexpr double stepLength = 10;
  constexpr int steps = static_cast<int>(distanceOfCorners / stepLength) + 1;
  for (int step = 1; step < steps; ++step) {
    game.after(step * interval, [this, one, other, step] {
      if (!isDestroyed) PlaceSwappedValues(one, other, step * stepLength);
    });
  }
  game.after(steps * interval, [this, one, other, callback] {
    if (!isDestroyed) {
      // Each value returns to its corner, but shows the other one's number.
      PlaceSwappedValues(one, other, 0);
      std::swap(params[one], params[other]);
      UpdateParamsTexts();
    }
    callback();
  });
}

// Moves the values of two opposite corners towards each other. `path` is the distance from their own corner.
void CardObjectUnit::PlaceSwappedValues(int one, int other, double path) {
  const bool isHorizontal = one == CardCell::right || one == CardCell::left;
  for (const int corner : {one, other}) {
    runtime::Container* value = face->corners[corner];
    if (!value) continue;
    const double side = corner == CardCell::up || corner == CardCell::left ? -1 : 1;
    double& coordinate = isHorizontal ? value->x : value->y;
    coordinate = side * (distanceOfCorners / 2 - path);
  }
}

// Turning over

void CardObjectUnit::Flip(FlipTo to, Done callback, std::function<void()> midflip) {
  const auto onMidway = [this, to, midflip = std::move(midflip)] {
    if (to == FlipTo::face) HideCover();
    if (midflip) midflip();
  };
  const auto onTurned = [this, to, callback = std::move(callback)] {
    if (to == FlipTo::otherTeam) ChangeTeam();
    callback();
  };
  Turn(onMidway, onTurned);
}

void CardObjectUnit::ChangeTeam() {
  RemoveAllAssists();
  Scene& scene = game.scene;
  std::erase(unitsOfSide(scene, team), this);
  team = 1 - team;
  if (runtime::holds(scene.units, this)) unitsOfSide(scene, team).push_back(this);

  if (face) face->look = lookOf(game, *cardInfo, team);
  if (isPlayers()) {
    RemoveEnemyGlow();
  } else {
    CreateEnemyGlow();
  }
  if (HasAction(Action::CLOACK)) ShowParams(isPlayers());  // a cloaked unit hides its values from opponents
  UpdateParamsTexts();
}

// Effects on the whole board

void CardObjectUnit::PlacedOnBoard() { SetGlobalEffect(game.scene.currentGlobalEffect); }

void CardObjectUnit::SetGlobalEffect(GlobalEffect* effect) {
  if (!effect || effect == globalEffect_ || isImmune || isAttacked || isDestroyed) return;
  // The effect changes either the units of its own element, or all others.
  const bool affectsOwnElement = effect->idSelfElementAffected;
  const bool hasElementOfEffect = cardInfo->element == effect->element;
  if (hasElementOfEffect != affectsOwnElement) return;
  if (HasAction(Action::FROZEN) || HasAction(Action::ANTIMAGIC) || HasAction(Action::GHOST)) return;
  RemoveGlobalEffect();
  globalEffect_ = effect;
  ChangeParams(effect->value);
}

void CardObjectUnit::RemoveGlobalEffect(GlobalEffect* effect) {
  const bool isAnother = effect && effect != globalEffect_;
  if (!globalEffect_ || isAnother) return;
  const int value = globalEffect_->value;
  globalEffect_ = nullptr;
  ChangeParams(-value);
}

}  // namespace battle
