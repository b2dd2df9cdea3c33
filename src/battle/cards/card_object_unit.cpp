#include "battle/cards/card_object_unit.h"

#include "battle/skills/skill.h"

namespace battle {

struct CardObjectUnit::Face {};
struct CardObjectUnit::Modifiers {};

CardObjectUnit::CardObjectUnit(Game& game, const CardInfo& cardInfo, double x, double y, int team)
    : CardObject(game, cardInfo, x, y, team) {}
CardObjectUnit::~CardObjectUnit() = default;
void CardObjectUnit::Use(CardCell*, const Play&) {}
void CardObjectUnit::SetupInCell(bool, bool, std::function<void()>) {}
void CardObjectUnit::ChangeParams(int, Done callback, bool, const Corners*) { callback(); }
void CardObjectUnit::CacheParams(const Corners& corners) { cachedParams_ = corners; }
void CardObjectUnit::UpdateParamsTexts() {}
int CardObjectUnit::GetPower(bool) const { return params[0] + params[1] + params[2] + params[3]; }
void CardObjectUnit::TakeHit(CardObject*, bool, bool, int, int) {}
void CardObjectUnit::Defeat(bool, bool) {}
void CardObjectUnit::Destroy() {}
void CardObjectUnit::Debuff(int, const std::string&, Done callback) { callback(); }
void CardObjectUnit::RemoveDebuff(int, const std::string&) {}
void CardObjectUnit::RemoveAllDebuffs() {}
void CardObjectUnit::Assist(Done callback) { callback(); }
void CardObjectUnit::RemoveAllAssists() {}
void CardObjectUnit::RemoveAssisted(CardObjectUnit&) {}
void CardObjectUnit::EquipWeapon(const CardInfo&, int) {}
void CardObjectUnit::RemoveWeapon(Done callback) { callback(); }
void CardObjectUnit::SetMarker(const std::string&, Done callback, bool, bool) { callback(); }
void CardObjectUnit::CompleteMarkerEquiping() {}
void CardObjectUnit::RemoveMarker(Done callback) { callback(); }
void CardObjectUnit::SetCoercionValues(const Corners&) {}
void CardObjectUnit::Flip(FlipTo, Done callback, std::function<void()>) { callback(); }
void CardObjectUnit::ChangeTeam() { team = 1 - team; }
void CardObjectUnit::SetGlobalEffect(GlobalEffect*) {}
void CardObjectUnit::RemoveGlobalEffect(GlobalEffect*) {}
void CardObjectUnit::CreateSkilledImages() {}
void CardObjectUnit::CreateEnemyGlow() {}
void CardObjectUnit::RemoveEnemyGlow() {}
void CardObjectUnit::SpecialSelectorTarget(bool, int) {}
void CardObjectUnit::WeaponSelectorTarget(bool) {}
void CardObjectUnit::Desaturate() {}
void CardObjectUnit::Added() { CardObject::Added(); }
void CardObjectUnit::Removed() { CardObject::Removed(); }
void CardObjectUnit::Update(double seconds) { CardObject::Update(seconds); }
void CardObjectUnit::CreateFrame() {}
void CardObjectUnit::CreateParams() {}

}  // namespace battle
