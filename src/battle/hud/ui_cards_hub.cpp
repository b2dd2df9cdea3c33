#include "battle/hud/ui_cards_hub.h"

namespace battle {

UICardsHub::UICardsHub(Game& game, double x, double y, int team) : UIComponent(game, x, y), team(team) {}
runtime::Point UICardsHub::slot(int) const { return {}; }
void UICardsHub::SelectCard(CardObject*) {}
CardObject* UICardsHub::AddCard(const CardInfo*) { return {}; }
CardObject* UICardsHub::AddCard(const CardInfo*, const Adding&) { return {}; }
void UICardsHub::RemoveCard(CardObject*, bool, const std::string&) {}
void UICardsHub::Block(bool) {}
void UICardsHub::Unlock(bool, int) {}
void UICardsHub::UpdateCardsPositions() {}
void UICardsHub::PullOutCards() {}
void UICardsHub::PullInCard(CardObject*) {}
void UICardsHub::SelectionFrameVisibility(bool) {}
void UICardsHub::Added() { UIComponent::Added(); }
void UICardsHub::Removed() { UIComponent::Removed(); }
void UICardsHub::Update(double) {}
void UICardsHub::StageResized() {}

}  // namespace battle
