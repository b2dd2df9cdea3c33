#include "battle/cards/card_object.h"

#include "battle/board/card_cell.h"
#include "battle/game.h"
#include "battle/skills/skill.h"

namespace battle {

CardObject::CardObject(Game& game, const CardInfo& cardInfo, double x, double y, int team)
    : UIButton(game, x, y), cardInfo(&cardInfo), team(team), rank(id) {}
CardObject::~CardObject() = default;
int CardObject::parentCellID() const { return parentCell ? parentCell->id : -1; }
void CardObject::Use(CardCell*, const Play&) {}
void CardObject::SetDestination(double x, double y, bool, std::function<void()> reached) {
  setPosition({x, y});
  if (reached) reached();
}
void CardObject::StopMove() {}
void CardObject::MoveToLayer(runtime::Container&, const Play&) {}
void CardObject::CreateSkilledImages() {}
void CardObject::SkillContainerVisibility(bool) {}
void CardObject::HideCover() {}
bool CardObject::isCovered() const { return false; }
void CardObject::Glow() {}
void CardObject::Block() { canBePlaced = false; }
void CardObject::Unblock() { canBePlaced = true; }
void CardObject::Added() { UIButton::Added(); }
void CardObject::Removed() { UIButton::Removed(); }
void CardObject::Update(double) {}
void CardObject::Pressed() {}
void CardObject::CreateFrame() {}
void CardObject::CreateCover() {}
const runtime::TextureAtlas& CardObject::textureAtlas() const { return *game.CACHE.atlasCardsUW; }

}  // namespace battle
