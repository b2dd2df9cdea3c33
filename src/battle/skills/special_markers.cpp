// Special cards that leave a marker on their unit. Another marker or a weapon undoes them.
#include <algorithm>

#include "battle/cards/action.h"
#include "battle/cards/card_object_unit.h"
#include "battle/game.h"
#include "battle/skills/special.h"
#include "battle/sound_manager.h"

namespace battle {

namespace {

// Removes the unit's weapon or marker, shows the new marker, then calls `next`.
void mark(CardObject& target, CardObjectUnit::Marker marker, std::function<void(CardObjectUnit& unit)> next) {
  auto& unit = static_cast<CardObjectUnit&>(target);
  unit.SetMarker(std::move(marker), unit.game.callback([&unit, next = std::move(next)] {
    unit.CompleteMarkerEquiping();
    next(unit);
  }));
}

void level(CardObjectUnit& unit, int height, Done done) {
  Corners missing = unit.params;
  for (int& corner : missing) corner = height - corner;
  unit.SetCoercionValues(missing);
  unit.UpdateParamsTexts();
  const bool isRaised = unit.HasAction(Action::BERSERK);
  EffectParamsChange(unit, isRaised ? CornerChange::rise : CornerChange::drop, std::move(done));
}

void changeSide(CardObject& target, const char* word, Done done) {
  auto& unit = static_cast<CardObjectUnit&>(target);
  const auto goBack = [](CardObjectUnit& unit, const Done& undone) {
    unit.ChangeTeam();
    unit.Flip(CardObjectUnit::FlipTo::sameSide);
    undone();
  };
  unit.Flip(CardObjectUnit::FlipTo::otherSide, unit.game.callback([&unit, word, goBack, done] {
    mark(unit, {word, goBack}, [done](CardObjectUnit&) { done(); });
  }));
}

void swapCorners(CardObject& target, const char* word, int one, int other, Done done) {
  const auto swap = [one, other](CardObjectUnit& unit, Done swapped) {
    unit.SwapCorners(one, other, std::move(swapped));
  };
  mark(target, {word, swap}, [swap, done](CardObjectUnit& unit) { swap(unit, done); });
}

}  // namespace

void Special_berserk(CardObject&, CardObject& target, Done done) {
  mark(target, {Action::BERSERK},
       [done](CardObjectUnit& unit) { level(unit, *std::ranges::max_element(unit.params), done); });
}

void Special_toxin(CardObject&, CardObject& target, Done done) {
  mark(target, {Action::TOXIN},
       [done](CardObjectUnit& unit) { level(unit, *std::ranges::min_element(unit.params), done); });
}

void Special_mirror(CardObject&, CardObject& target, Done done) {
  swapCorners(target, Action::MIRROR, 1, 3, std::move(done));
}

void Special_horizon(CardObject&, CardObject& target, Done done) {
  swapCorners(target, Action::HORIZON, 0, 2, std::move(done));
}

void Special_voodoo(CardObject&, CardObject& target, Done done) {
  changeSide(target, Action::VOODOO, std::move(done));
}

void Special_banish(CardObject&, CardObject& target, Done done) {
  changeSide(target, Action::BANISH, std::move(done));
}

void Special_cloack(CardObject&, CardObject& target, Done done) {
  const auto show = [](CardObjectUnit& unit, const Done& undone) {
    unit.ShowParams(true);
    undone();
  };
  mark(target, {Action::CLOACK, show}, [done](CardObjectUnit& unit) {
    unit.ShowParams(unit.team == 0);
    EffectParamsChange(unit, CornerChange::rise, done);
  });
}

void Special_frozen(CardObject&, CardObject& target, Done done) {
  const auto thaw = [](CardObjectUnit& unit, const Done& undone) {
    unit.frozenFx.end();
    undone();
  };
  mark(target, {Action::FROZEN, thaw}, [done](CardObjectUnit& unit) {
    unit.game.sounds.PlaySound("card_spell_ice_fadeIn");
    unit.frozenFx = EffectFrozen(unit, done);
    unit.RemoveAllAssists();
    unit.RemoveAllDebuffs();
  });
}

void Special_antimagic(CardObject&, CardObject& target, Done done) {
  mark(target, {Action::ANTIMAGIC}, [done](CardObjectUnit& unit) {
    unit.RemoveAllDebuffs();
    done();
  });
}

void Special_suicide(CardObject&, CardObject& target, Done done) {
  mark(target, {Action::SUICIDE}, [done](CardObjectUnit& unit) {
    unit.specialToggleHandler = [](CardObject* instigator, CardObjectUnit&) {
      auto* enemy = dynamic_cast<CardObjectUnit*>(instigator);
      if (!enemy || !enemy->parentCell) return;  // the attacker has left the board in the meantime
      enemy->RemoveAllAssists();
      enemy->instigatorElement = Element::FIRE;
      enemy->Defeat();
    };
    done();
  });
}

}  // namespace battle
