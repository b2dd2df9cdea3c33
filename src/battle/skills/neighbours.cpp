// Units that act once on the foes beside them.
#include <algorithm>

#include "battle/cards/card_object_unit.h"
#include "battle/skills/helpers.h"
#include "battle/skills/rules.h"

namespace battle {

namespace {

// Base class of skills that act on one suitable foe beside the unit, chosen at random.
class SkillOnOneFoe : public Skill {
 public:
  using Skill::Skill;

  void Use(PausedResolution resolution) override {
    if (isUsed) return resolution.continueWithNextSkill();
    std::vector<CardCell*> cells;
    for (int direction = 0; direction < 4; ++direction) {
      const CardObjectUnit* foe = Foe(direction);
      if (foe && !Ignores(*foe) && isSuitable(*foe, direction)) cells.push_back(foe->parentCell);
    }
    const CardCell* chosenCell = PickRandomCell(game, std::move(cells));
    if (!chosenCell) return resolution.continueWithNextSkill();
    const auto& neighbours = owner()->parentCell->connections;  // by direction
    const auto direction = std::ranges::find(neighbours, chosenCell) - neighbours.begin();
    ActOnFoe(static_cast<int>(direction), resolution);
  }

 private:
  virtual bool isSuitable(const CardObjectUnit& foe, int direction) const = 0;
  // Acts on the foe in this direction. Must call one of the functions of `resolution` when it has finished.
  virtual void ActOnFoe(int direction, const PausedResolution& resolution) = 0;
};

class CornerSwap : public SkillOnOneFoe {
 public:
  using SkillOnOneFoe::SkillOnOneFoe;

 private:
  bool isSuitable(const CardObjectUnit& foe, int direction) const override {
    const Corners& corners = owner()->params;
    const int strongest = indexOfStrongest();
    const int foesCorner = foe.params[facingCorner(direction)];
    return direction != strongest && foesCorner > corners[direction] && foesCorner <= corners[strongest];
  }
  void ActOnFoe(int direction, const PausedResolution& resolution) override {
    const auto swapWithStrongest = [this, direction, resolution] {
      std::swap(owner()->params[indexOfStrongest()], owner()->params[direction]);
      owner()->UpdateParamsTexts();
      MarkUsed();
      resolution.continueWithNextSkill();
    };
    EffectSkillT1(*owner(), game.callback(swapWithStrongest));  // shows sparks first
  }
  int indexOfStrongest() const { return settings.amount; }  // of the owner's corners
};

class Hypnosis : public SkillOnOneFoe {
 public:
  using SkillOnOneFoe::SkillOnOneFoe;

 private:
  bool isSuitable(const CardObjectUnit& foe, int) const override {
    const bool hasEmptyCorner = std::ranges::count(foe.params, 0) > 0;
    return hasEmptyCorner && foe.cardInfo->element == settings.element;
  }
  void ActOnFoe(int direction, const PausedResolution& resolution) override {
    MarkUsed();
    Foe(direction)->Flip(CardObjectUnit::FlipTo::otherTeam,
                         game.callback([this, resolution] { EndSkillAndResolveBoardAgain(resolution); }));
  }
};

class Guard : public SkillOnOneFoe {
 public:
  using SkillOnOneFoe::SkillOnOneFoe;

 private:
  bool isSuitable(const CardObjectUnit& foe, int) const override {
    return foe.cardInfo->element == settings.element;
  }
  // The skill is kept if the foe would lose anyway, or is an ogre that can raise its own corner as high.
  void ActOnFoe(int direction, const PausedResolution& resolution) override {
    const CardObjectUnit& foe = *Foe(direction);
    const int ownCorner = owner()->params[direction];
    const bool winsAnyway = ownCorner > foe.params[facingCorner(direction)];
    const bool canFoeRage = foe.name == "c_yellow_ogre" && foe.skill;
    if (!winsAnyway && !canFoeRage) {
      Corners raises{};
      raises[direction] = settings.amount - ownCorner;  // sets the corner to the skill's amount
      owner()->Raise(raises, CardObjectUnit::Until::endStep);
      MarkUsed();
    }
    resolution.continueWithNextSkill();
  }
};

class GrowthAmongFoes : public Skill {
 public:
  using Skill::Skill;

  void Use(PausedResolution resolution) override {
    int foes = 0;
    for (int direction = 0; direction < 4; ++direction) {
      const CardObjectUnit* foe = Foe(direction);
      if (foe && !Ignores(*foe)) ++foes;
    }
    if (!isUsed && foes >= 2) {
      const int raise = settings.amount;
      owner()->Raise({raise, raise, raise, raise}, CardObjectUnit::Until::endStep);
      owner()->UpdateParamsTexts();
      ShowChange(CornerChange::rise);
      MarkUsed();
    }
    resolution.continueWithNextSkill();
  }
  void Complete(PausedResolution resolution) override {
    if (isUsed) ShowChange(CornerChange::drop);  // the raise ends with this step
    Skill::Complete(resolution);
  }

 private:
  void ShowChange(CornerChange change) {
    if (owner()->areParamsShown()) EffectParamsChange(*owner(), change);
  }
};

}  // namespace

SkillPtr TurnCorner(CardObjectUnit& owner, const SkillRow& row) { return create<CornerSwap>(owner, row); }

SkillPtr GrowAmongFoes(CardObjectUnit& owner, const SkillRow& row) {
  return create<GrowthAmongFoes>(owner, row);
}

SkillPtr TakeOverFoe(CardObjectUnit& owner, const SkillRow& row) { return create<Hypnosis>(owner, row); }
SkillPtr GuardCorner(CardObjectUnit& owner, const SkillRow& row) { return create<Guard>(owner, row); }

}  // namespace battle
