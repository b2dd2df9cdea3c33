// Units that are traded for the unit that beats them: each goes to the other side's hand.
#include "battle/cards/card_object_unit.h"
#include "battle/mode.h"
#include "battle/skills/helpers.h"
#include "battle/skills/rules.h"

namespace battle {

namespace {

class FairTrade : public Skill {
 public:
  using Skill::Skill;

  void OwnerTakeDamage(CardObjectUnit& victor, CardCell*) override {
    if (!victor.parentCell || Ignores(victor)) return;
    victor_ = &victor;
    victorHasSkill_ = victor.skill != nullptr;
    if (victor.skill) victor.skill->Clear();  // the victor's skill must not act any more
    KeepOnBoard(*owner());
    Leave(*owner());
    Leave(victor);
    MarkUsed();
    mode().AddSavedSkill(*this);
  }
  void Complete(PausedResolution resolution) override {
    if (!victor_) return resolution.resume();
    owner()->RemoveWeapon();
    flying_ = 2;
    for (CardObjectUnit* unit : {owner(), victor_}) {
      FlyToHand(*unit, unit->team, game.callback([this, resolution] {
        if (--flying_ > 0) return;
        Arrive(*victor_, victorHasSkill_);
        Arrive(*owner(), false);
        EndAndRestart(resolution);
      }));
    }
  }

 private:
  // Takes the unit off its cell. It stays visible until the end step, but no other rule can reach it.
  static void Leave(CardObjectUnit& unit) {
    unit.LeaveCell();
    unit.ChangeTeam();
    EffectCardReturn(unit);
  }
  void Arrive(CardObjectUnit& unit, bool withSkill) {
    Corners corners = unit.cardInfo->params;
    for (int i = 0; i < 4; ++i) corners[i] += unit.grinds[i];
    if (unit.cachedParams()) corners = *unit.cachedParams();
    MakeRoomInHand(game, unit.team);
    PutIntoHand(unit, unit.team, {.withSkill = withSkill, .corners = &corners});
  }

  CardObjectUnit* victor_ = nullptr;
  bool victorHasSkill_ = false;
  int flying_ = 0;
};

}  // namespace

std::unique_ptr<Skill> TradeWithVictor(CardObjectUnit& owner, const SkillRow& row) {
  return std::make_unique<FairTrade>(owner, row);
}

}  // namespace battle
