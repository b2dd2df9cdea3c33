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

constexpr double debuffDelay = 500;  // milliseconds

void AddCorners(Corners& corners, const Corners& values, int sign = 1) {
  for (int i = 0; i < 4; ++i) corners[i] += sign * values[i];
}

Corners evenly(int value) { return {value, value, value, value}; }

}  // namespace

// Spells

void CardObjectUnit::Debuff(int value, const std::string& element, Done callback) {
  if (!isDestroyed) inflictedDebuffs[element] = true;
  game.after(debuffDelay, [this, value, callback] {
    if (!isDestroyed) {
      if (!debuffValues_) debuffValues_.emplace();
      AddCorners(params, evenly(value), -1);
      AddCorners(*debuffValues_, evenly(value));
      if (parentCell) {
        EffectCornerBuff(game, parentCell->position(), CornerChange::drop);
        EffectDebuff(game, parentCell->position());
        game.sounds.PlaySound("debuff_count_new");
        UpdateParamsTexts();
      }
    }
    callback();
  });
}

void CardObjectUnit::RemoveDebuff(int value, const std::string& element) {
  if (isDestroyed) return;
  inflictedDebuffs[element] = false;
  if (!debuffValues_) debuffValues_.emplace();
  AddCorners(params, evenly(value));
  AddCorners(*debuffValues_, evenly(value), -1);
  if (parentCell && !game.isRestarted) EffectCornerBuff(game, parentCell->position(), CornerChange::rise);
  UpdateParamsTexts();
}

void CardObjectUnit::RemoveAllDebuffs() {
  for (CardObjectSpell* spell : game.scene.spells) std::erase(spell->debuffedUnits, this);
  for (auto& [element, inflicted] : inflictedDebuffs) inflicted = false;
  if (!debuffValues_) return;
  AddCorners(params, *debuffValues_);
  debuffValues_->fill(0);
  UpdateParamsTexts();
}

// Links

void CardObjectUnit::Assist(Done callback) {
  assistCallback_ = std::move(callback);
  toAssist_.clear();
  if (!HasAction(Action::FROZEN) && parentCell && canAssist) {
    for (CardCell* cell : parentCell->connections) {
      CardObjectUnit* neighbour = unitOn(cell);
      if (neighbour && neighbour->visible && neighbour->team == team &&
          !neighbour->HasAction(Action::FROZEN) && !neighbour->isAttacked && !neighbour->isImmune &&
          neighbour->canAssist && !runtime::holds(assisted, neighbour)) {
        toAssist_.push_back(neighbour);
      }
    }
  }
  LinkNext();
}

void CardObjectUnit::LinkNext() {
  linking_ = nullptr;
  while (!toAssist_.empty() && canAssist && !isDestroyed) {
    CardObjectUnit* neighbour = runtime::takeFirst(toAssist_);
    if (!neighbour->canAssist || neighbour->isDestroyed || runtime::holds(assisted, neighbour)) continue;
    linking_ = neighbour;
    game.sounds.PlaySound("card_chaining");
    Link(*neighbour, game.callback([this] { LinkNext(); }));
    neighbour->Link(*this, {});
    return;
  }
  toAssist_.clear();
  std::exchange(assistCallback_, {})();
}

void CardObjectUnit::Link(CardObjectUnit& partner, Done shown) {
  assisted.push_back(&partner);
  assistChains_.push_back({EffectAssistChain(*this, partner, std::move(shown))});
}

void CardObjectUnit::CompleteLink(const CardObjectUnit& partner, Done counted) {
  const auto place = std::find(assisted.begin(), assisted.end(), &partner);
  if (place != assisted.end()) assistChains_[place - assisted.begin()].hasRaisedCorners = true;
  ChangeParams(1, std::move(counted));
}

// A chain that is removed while it is still closing doesn't call back, so the unit itself continues with the
// next link.
void CardObjectUnit::Unlink(CardObjectUnit& partner) {
  const auto place = std::find(assisted.begin(), assisted.end(), &partner);
  if (place == assisted.end()) return;
  const auto chain = assistChains_.begin() + (place - assisted.begin());
  const bool swings = linking_ == &partner;
  EffectHandle use = chain->effect;
  assistChains_.erase(chain);
  assisted.erase(place);
  use.end();
  if (swings) {
    linking_ = nullptr;
    game.inNextFrame([this] { LinkNext(); });
  }
}

void CardObjectUnit::RemoveAllAssists() {
  if (assisted.empty()) return;
  const auto counted = std::ranges::count(assistChains_, true, &Chain::hasRaisedCorners);
  if (counted > 0) ChangeParams(-static_cast<int>(counted));
  game.sounds.PlaySound("card_chain_crush");
  while (!assisted.empty()) {
    CardObjectUnit& partner = *assisted.back();
    partner.RemoveAssisted(*this);
    Unlink(partner);
  }
}

void CardObjectUnit::RemoveAssisted(CardObjectUnit& partner) {
  const auto place = std::find(assisted.begin(), assisted.end(), &partner);
  if (isDestroyed || place == assisted.end()) return;
  if (assistChains_[place - assisted.begin()].hasRaisedCorners) ChangeParams(-1);
  game.sounds.PlaySound("card_chain_crush");
  Unlink(partner);
}

// Weapons

void CardObjectUnit::ShowArmed() {
  if (!armed_) {
    armed_ = &markersContainer->make<runtime::Image>(texture("card_armed")).center();
  }
  armed_->visible = true;
}

void CardObjectUnit::EquipWeapon(const CardInfo& weapon, int power) {
  const auto again = game.callback([this, &weapon, power] { EquipWeapon(weapon, power); });
  if (!specialName.empty()) return RemoveMarker(again);
  if (weaponPower != 0) return RemoveWeapon(again);
  again.drop();

  weaponName = weapon.name;
  weaponPower = power;
  game.sounds.PlaySound("card_weapon_set");
  EffectWeaponEquip(game, position(), game.callback([this] {
    if (isDestroyed) return game.mode->StartCalcs();
    ShowArmed();
    ChangeParams(weaponPower, game.callback([this] { game.mode->StartCalcs(); }));
  }));
}

void CardObjectUnit::RemoveWeapon(Done callback) {
  if (weaponPower == 0) return callback.drop();
  ChangeParams(-weaponPower);
  weaponPower = 0;
  weaponName.clear();
  if (armed_) armed_->visible = false;
  game.sounds.PlaySound("card_weapon_remove");
  EffectWeaponRemove(game, position(), std::move(callback));
}

// Markers of special cards

void CardObjectUnit::SetMarker(Marker marker, Done callback) {
  const auto again = game.callback([this, marker, callback] { SetMarker(marker, callback); });
  if (!specialName.empty()) return RemoveMarker(again);
  if (weaponPower != 0) return RemoveWeapon(again);
  again.drop();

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
  const auto addPicture = [&](const std::string& picture, double scale, double y) {
    auto& image = markersContainer->make<runtime::Image>(texture(picture));
    image.setScale(scale);
    image.x = -image.width() / 2;
    image.y = y;
    return &image;
  };
  ShowArmed();
  marker_ = addPicture("card_marker_" + specialName, 1, 18);
  markerGlow_ = addPicture("card_marker_glow", 2, 8);
  markerGlow_->blendMode = runtime::BlendMode::add;
}

void CardObjectUnit::SetCoercionValues(const Corners& values) {
  coercionValues_ = values;
  AddCorners(params, values);
}

void CardObjectUnit::RemoveMarker(Done callback) {
  if (specialName.empty()) return callback.drop();
  specialToggleHandler = nullptr;
  if (const auto undo = std::exchange(undoMarker_, nullptr)) {
    return undo(*this, game.callback([this, callback] { RemoveMarker(callback); }));
  }
  if (coercionValues_) {
    // Removing toxin raises the corners, and removing berserk lowers them. The values don't show this if all
    // corners were equal, because they are all 0 then.
    const CornerChange change = specialName == Action::TOXIN ? CornerChange::rise : CornerChange::drop;
    AddCorners(params, *coercionValues_, -1);
    coercionValues_.reset();
    UpdateParamsTexts();
    if (areParamsShown()) EffectParamsChange(*this, change);
  }
  RemoveAction(specialName);
  specialName.clear();
  if (armed_) armed_->visible = false;
  for (runtime::Image** image : {&marker_, &markerGlow_}) {
    if (*image) (*image)->removeFromParent();
    *image = nullptr;
  }
  game.sounds.PlaySound("card_weapon_remove");
  EffectWeaponRemove(game, position(), std::move(callback));
}

void CardObjectUnit::SwapCorners(int one, int other, Done callback) {
  // The two values move towards each other until they have changed places.
  constexpr double interval = 15, step = 10, distance = 2 * 142;
  const int steps = static_cast<int>(distance / step) + 1;
  for (int i = 1; i <= steps; ++i) {
    game.after(i * interval, [this, one, other, i, callback] {
      if (isDestroyed) {
        if (i == steps) callback();
        return;
      }
      const double way = i < steps ? i * step : 0;
      const bool horizontal = one % 2 == 1;
      for (const int corner : {one, other}) {
        runtime::Container* value = face->corners[corner];
        const double from = corner == 0 || corner == 3 ? -1 : 1;
        if (value) (horizontal ? value->x : value->y) = from * (distance / 2 - way);
      }
      if (i < steps) return;
      std::swap(params[one], params[other]);
      UpdateParamsTexts();
      callback();
    });
  }
}

// Turning over

void CardObjectUnit::Flip(FlipTo to, Done callback, std::function<void()> midflip) {
  Turn(
      [this, to, midflip = std::move(midflip)] {
        if (to == FlipTo::face) HideCover();
        if (midflip) midflip();
      },
      [this, to, callback = std::move(callback)] {
        if (to == FlipTo::otherSide) ChangeTeam();
        callback();
      });
}

void CardObjectUnit::ChangeTeam() {
  RemoveAllAssists();
  Scene& scene = game.scene;
  std::erase(team == 0 ? scene.myUnits : scene.enemyUnits, this);
  team = 1 - team;
  if (runtime::holds(scene.units, this)) (team == 0 ? scene.myUnits : scene.enemyUnits).push_back(this);
  if (face) face->look = lookOf(game, *cardInfo, team);
  if (team == 0) {
    RemoveEnemyGlow();
  } else {
    CreateEnemyGlow();
  }
  if (HasAction(Action::CLOACK)) ShowParams(team == 0);
  UpdateParamsTexts();
}

// Effects on the whole board

void CardObjectUnit::PlacedOnBoard() { SetGlobalEffect(game.scene.currentGlobalEffect); }

void CardObjectUnit::SetGlobalEffect(GlobalEffect* effect) {
  if (!effect || effect == globalEffect_ || isImmune || isAttacked || isDestroyed) return;
  if (effect->idSelfElementAffected != (cardInfo->element == effect->element)) return;
  if (HasAction(Action::FROZEN) || HasAction(Action::ANTIMAGIC) || HasAction(Action::GHOST)) return;
  RemoveGlobalEffect();
  globalEffect_ = effect;
  ChangeParams(effect->value);
}

void CardObjectUnit::RemoveGlobalEffect(GlobalEffect* effect) {
  if (!globalEffect_ || (effect && effect != globalEffect_)) return;
  const int value = std::exchange(globalEffect_, nullptr)->value;
  ChangeParams(-value);
}

}  // namespace battle
