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
    victorHasSkill_ = victor.skill != nullptr;  // its new card gets the skill again
    if (victor.skill) victor.skill->Clear();    // the victor's skill must not act any more
    RescueAtCostOfHealth(*owner());
    SendToOtherSide(*owner());
    SendToOtherSide(victor);
    MarkUsed();
    ScheduleCompletion();  // then both fly to their new hands
  }
  void Complete(PausedResolution resolution) override {
    if (!victor_) return resolution.continueWithNextSkill();
    owner()->RemoveWeapon();
    unitsInFlight_ = 2;
    const auto onArrival = [this, resolution] {
      --unitsInFlight_;
      if (unitsInFlight_ > 0) return;
      CreateCardInHand(*victor_, victorHasSkill_);
      CreateCardInHand(*owner(), /*withSkill=*/false);
      EndAndResolveFromStart(resolution);
    };
    for (CardObjectUnit* unit : {owner(), victor_}) FlyToHand(*unit, unit->team, game.callback(onArrival));
  }

 private:
  // Takes the unit off its cell. It stays visible until the end step, but no other rule can reach it.
  static void SendToOtherSide(CardObjectUnit& unit) {
    unit.LeaveCell();
    unit.ChangeTeam();
    EffectCardReturn(unit);
  }
  void CreateCardInHand(CardObjectUnit& unit, bool withSkill) {
    Corners corners = unit.cardInfo->params;
    for (int corner = 0; corner < 4; ++corner) corners[corner] += unit.grinds[corner];  // upgrades
    const auto& fixedCorners = unit.cachedParams();  // set if a skill has fixed the corners for the hand
    if (fixedCorners) corners = *fixedCorners;
    MakeRoomInHand(game, unit.team);
    PutIntoHand(unit, unit.team, {.withSkill = withSkill, .corners = &corners});
  }

  CardObjectUnit* victor_ = nullptr;
  bool victorHasSkill_ = false;
  int unitsInFlight_ = 0;
};

}  // namespace

std::unique_ptr<Skill> TradeWithVictor(CardObjectUnit& owner, const SkillRow& row) {
  return std::make_unique<FairTrade>(owner, row);
}

}  // namespace battle
