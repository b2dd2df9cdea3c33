#include "battle/hud/ui_card_loged.h"

#include "battle/cards/card_look.h"
#include "battle/cards/card_object.h"
#include "battle/game.h"
#include "battle/hud/gui.h"
#include "battle/hud/text_bank.h"
#include "battle/hud/window_card_description.h"
#include "battle/hud/window_plask.h"

namespace battle {

LogEntry::LogEntry(Game& game, int team) : UIButton(game), team(team) {
  isMorvShape = true;   // only reacts within the card's diamond
  setUpdatable(false);  // it doesn't move, and has no long press
}

// Called when the entry has been added to the log. Subclasses add its picture.
void LogEntry::Added() {
  setScale(0.25);
  UIButton::Added();
}

// Played cards

UICardLoged::UICardLoged(Game& game, const CardObject& card)
    : LogEntry(game, card.team), cardInfo(card.cardInfo), isSkilled(card.isSkilled), values(card.params) {}

void UICardLoged::Added() {
  LogEntry::Added();
  addFace(game, *this, *cardInfo, team, isSkilled, values);
}

void UICardLoged::Pressed() {
  if (game.isTutorial()) return;
  auto* window = game.gui.GetWindow<WindowCardLogDescription>();  // exists once a card has been described
  if (!window) window = game.gui.OpenWindow<WindowCardLogDescription>();
  window->Set(*this);
}

// Passes and skipped turns

UITurnSymbol::UITurnSymbol(Game& game, int team, bool isSkipped)
    : LogEntry(game, team), isSkipped(isSkipped) {}

// Adds the symbol in the frame of a spell.
void UITurnSymbol::Added() {
  LogEntry::Added();
  bridge::CardLook look;
  look.kind = bridge::SPELLS;
  look.picture = isSkipped ? "log_skip_icon" : "log_pass_icon";
  const CardFace::FindPicture picturesOfSpells = picturesOf(game, CardInfo::ID_DEBUFF);
  auto& face = make<CardFace>(look, picturesOfSpells);
  face.portrait().setScale(2);
}

// Opens a message box that explains the symbol, unless another box is open.
void UITurnSymbol::Pressed() {
  if (game.isTutorial() || game.gui.HasWindow<WindowPlask>()) return;
  const std::string event = isSkipped ? "BATTLE_SKIP_" : "BATTLE_PASS_";
  const std::string textKey = event + std::to_string(team) + "_TEXT";  // such as "BATTLE_SKIP_0_TEXT"
  WindowPlask::Settings box;
  box.titleType = WindowPlask::TitleType::noHeader;
  box.descriptionText = game.Text(textKey);
  box.isInfoPlask = true;  // with a single button
  game.gui.OpenWindow<WindowPlask>(std::move(box));
}

}  // namespace battle
