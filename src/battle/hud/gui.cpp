#include "battle/hud/gui.h"

#include "battle/cards/card_object.h"
#include "battle/hud/ui_cards_hub.h"

namespace battle {

GUI::GUI(Game& game) : game_(game) {}
void GUI::Create() {}
void GUI::Clear() {}
void GUI::StageResized() {}
runtime::Rectangle GUI::freeRectangle() const { return {}; }
void GUI::CloseAllWindows(bool) {}
bool GUI::HasAnyActiveWindow() const { return {}; }
void GUI::Log(CardObject*, int, bool) {}
void GUI::ClearPlayerLog() {}
void GUI::ClearEnemyLog() {}
void GUI::ReturnToLog(UICardLoged*) {}
void GUI::StartTurnTime() {}
void GUI::StopTurnTime() {}
void GUI::ShowTooltip(CardObject*) {}
void GUI::HideTooltip() {}
void GUI::HideGlobalEffectHint() {}
void GUI::CreateDebug() {}
void GUI::add(UIComponent*, runtime::Container*) {}
void GUI::open(Window*) {}

}  // namespace battle
