// Units that act once on the foes beside them.
#include <algorithm>

#include "battle/cards/card_object_unit.h"
#include "battle/skills/helpers.h"
#include "battle/skills/rules.h"

namespace battle {

namespace {

// Base class of skills that act on one foe beside the unit. If several are suitable, one is drawn.
class AnswerToOne : public Skill {
 public:
  using Skill::Skill;

  void Use(PausedResolution resolution) override {
    if (isUsed) return resolution.resume();
    std::vector<CardCell*> cells;
    for (int direction = 0; direction < 4; ++direction) {
      const CardObjectUnit* foe = Foe(direction);
      if (foe && !Ignores(*foe) && Fits(*foe, direction)) cells.push_back(foe->parentCell);
    }
    const CardCell* cell = PickRandom(game, std::move(cells), &CardCell::id);
    if (!cell) return resolution.resume();
    const auto& connections = owner()->parentCell->connections;
    Answer(static_cast<int>(std::ranges::find(connections, cell) - connections.begin()), resolution);
  }

 private:
  virtual bool Fits(const CardObjectUnit& foe, int direction) const = 0;
  // Acts on the foe in this direction. Must call one of the functions of `resolution` when it has finished.
  virtual void Answer(int direction, const PausedResolution& resolution) = 0;
};

class Impudence : public AnswerToOne {
 public:
  using AnswerToOne::AnswerToOne;

 private:
  bool Fits(const CardObjectUnit& foe, int direction) const override {
    const Corners& mine = owner()->params;
    const int theirs = foe.params[(direction + 2) % 4];
    return direction != row.amount && theirs > mine[direction] && theirs <= mine[row.amount];
  }
  void Answer(int direction, const PausedResolution& resolution) override {
    EffectSkillT1(*owner(), game.callback([this, direction, resolution] {
      std::swap(owner()->params[row.amount], owner()->params[direction]);
      owner()->UpdateParamsTexts();
      MarkUsed();
      resolution.resume();
    }));
  }
};

class Hypnosis : public AnswerToOne {
 public:
  using AnswerToOne::AnswerToOne;

 private:
  bool Fits(const CardObjectUnit& foe, int) const override {
    return foe.cardInfo->element == row.element && std::ranges::count(foe.params, 0) > 0;
  }
  void Answer(int direction, const PausedResolution& resolution) override {
    MarkUsed();
    Foe(direction)->Flip(CardObjectUnit::FlipTo::otherSide,
                         game.callback([this, resolution] { EndAndRestart(resolution); }));
  }
};

class Guard : public AnswerToOne {
 public:
  using AnswerToOne::AnswerToOne;

 private:
  bool Fits(const CardObjectUnit& foe, int) const override { return foe.cardInfo->element == row.element; }
  // The skill isn't used up if the drawn foe would lose anyway, or is an ogre that can still rage.
  void Answer(int direction, const PausedResolution& resolution) override {
    const CardObjectUnit& foe = *Foe(direction);
    const int mine = owner()->params[direction];
    if (mine <= foe.params[(direction + 2) % 4] && !(foe.name == "c_yellow_ogre" && foe.skill)) {
      Corners missing{};
      missing[direction] = row.amount - mine;
      owner()->Raise(missing, CardObjectUnit::Until::endStep);
      MarkUsed();
    }
    resolution.resume();
  }
};

class Brawl : public Skill {
 public:
  using Skill::Skill;

  void Use(PausedResolution resolution) override {
    int foes = 0;
    for (int direction = 0; direction < 4; ++direction) {
      const CardObjectUnit* foe = Foe(direction);
      if (foe && !Ignores(*foe)) ++foes;
    }
    if (!isUsed && foes >= 2) {
      const int more = row.amount;
      owner()->Raise({more, more, more, more}, CardObjectUnit::Until::endStep);
      owner()->UpdateParamsTexts();
      ShowChange(CornerChange::rise);
      MarkUsed();
    }
    resolution.resume();
  }
  void Complete(PausedResolution resolution) override {
    if (isUsed) ShowChange(CornerChange::drop);
    Skill::Complete(resolution);
  }

 private:
  void ShowChange(CornerChange change) {
    if (owner()->areParamsShown()) EffectParamsChange(*owner(), change);
  }
};

}  // namespace

std::unique_ptr<Skill> TurnCorner(CardObjectUnit& owner, const SkillRow& row) {
  return std::make_unique<Impudence>(owner, row);
}

std::unique_ptr<Skill> GrowAmongFoes(CardObjectUnit& owner, const SkillRow& row) {
  return std::make_unique<Brawl>(owner, row);
}

std::unique_ptr<Skill> TakeOverFoe(CardObjectUnit& owner, const SkillRow& row) {
  return std::make_unique<Hypnosis>(owner, row);
}

std::unique_ptr<Skill> GuardCorner(CardObjectUnit& owner, const SkillRow& row) {
  return std::make_unique<Guard>(owner, row);
}

}  // namespace battle
