// Units that are traded for the unit that beats them: each goes to the other side's hand.
#include "battle/cards/card_object_unit.h"
#include "battle/game.h"
#include "battle/mode.h"
#include "battle/skills/return_to_hand.h"
#include "battle/skills/rules.h"

namespace battle {

namespace {

class TradeWithVictorSkill : public Skill {
 public:
  using Skill::Skill;

  // Called when the owner has lost a fight. The owner and the victor change sides. In the end step, each
  // returns to the hand of its new side. Only the victor keeps its skill.
  void OwnerTakeDamage(CardObjectUnit& victor, CardCell*) override {
    const bool isVictorOnBoard = victor.parentCell != nullptr;
    if (!isVictorOnBoard || Ignores(victor)) return;
    victor_ = &victor;
    victorHasSkill_ = victor.skill != nullptr;  // its new card gets the skill again
    if (victor.skill) victor.skill->Clear();    // the victor's skill must not act any more
    SaveOwnerForOneHealth();
    SendToOtherSide(*owner());
    SendToOtherSide(victor);
    MarkUsed();
    CompleteInEndStep();
  }

  // Called in the end step. Returns the owner and the unit that has beaten it to the hands of their new
  // sides. By the rules, only the victor's new card has a skill.
  void Complete(PausedResolution resolution) override {
    if (!victor_) return resolution.continueWithNextSkill();  // the owner hasn't been beaten
    owner()->equipment.RemoveWeapon();
    const auto createCards = [this, resolution] {
      CreateCardInHand(*victor_, victorHasSkill_);
      CreateCardInHand(*owner(), /*withSkill=*/false);
      EndSkillAndResolveBoardAgain(resolution);
    };
    const auto onArrival = afterAll(/*animations=*/2, createCards);
    FlyToHand(*owner(), owner()->team, game.callback(onArrival));
    FlyToHand(*victor_, victor_->team, game.callback(onArrival));
  }

 private:
  // Takes the unit off its cell. It stays visible until the end step, but no other rule can reach it.
  static void SendToOtherSide(CardObjectUnit& unit) {
    unit.LeaveCell();
    unit.ChangeTeam();
    EffectCardReturn(unit);
  }

  // Replaces the unit by a new card in the hand of its side.
  void CreateCardInHand(CardObjectUnit& unit, bool withSkill) {
    Corners corners = unit.cardInfo->params;
    const Corners& upgrades = unit.grinds;
    AddCorners(corners, upgrades);
    const auto& fixedCorners = unit.cachedParams();  // set if a skill has fixed the corners for the hand
    if (fixedCorners) corners = *fixedCorners;
    MakeRoomInHand(game, unit.team);
    PutIntoHand(unit, unit.team, {.withSkill = withSkill, .corners = &corners});
  }

  CardObjectUnit* victor_ = nullptr;
  bool victorHasSkill_ = false;
};

}  // namespace

SkillPtr TradeWithVictor(CardObjectUnit& owner, const SkillRow& row) {
  return create<TradeWithVictorSkill>(owner, row);
}

}  // namespace battle
