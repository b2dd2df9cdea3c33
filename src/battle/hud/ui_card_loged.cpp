#include "battle/hud/ui_card_loged.h"

#include "battle/game.h"
#include "battle/hud/gui.h"
#include "battle/hud/text_bank.h"
#include "battle/hud/window_card_description.h"
#include "battle/hud/window_plask.h"
#include "battle/user.h"

namespace battle {

CardFace& addFace(Game& game, runtime::Container& parent, const CardInfo& info, int team, bool isSkilled) {
  auto& face = addBareFace(game, parent, info, team);
  if (isSkilled) face.showSkilled();

  Corners values = info.params;
  const auto& upgradesOfKind = game.side(team).GRINDS[info.kind()];
  const auto upgrade = upgradesOfKind.find(info.name);  // `name` is the card's id, such as "c_red_pirate"
  const bool isUpgraded = upgrade != upgradesOfKind.end();
  if (isUpgraded) {
    const Corners& increases = upgrade->second;
    for (std::size_t corner = 0; corner < values.size(); ++corner) values[corner] += increases[corner];
  }
  face.showValues(values);
  return face;
}

UICardLoged::UICardLoged(Game& game, const CardInfo* cardInfo, double x, double y, int team, bool isSkilled,
                         bool isSkipped)
    : UIButton(game, x, y), cardInfo(cardInfo), team(team), isSkilled(isSkilled), isSkipped(isSkipped) {
  isMorvShape = true;   // only reacts within the card's diamond
  setUpdatable(false);  // it doesn't move, and has no long press
}

// Called when the entry has been added to the log. Adds its picture.
void UICardLoged::Added() {
  setScale(0.25);
  UIButton::Added();
  if (cardInfo) {
    addFace(game, *this, *cardInfo, team, isSkilled);
  } else {
    AddSymbol();
  }
}

// Adds the symbol of a pass or a skipped turn. It has the frame of a spell.
void UICardLoged::AddSymbol() {
  bridge::CardLook look;
  look.kind = bridge::CardLook::spell;
  look.picture = isSkipped ? "log_skip_icon" : "log_pass_icon";
  const CardFace::FindPicture picturesOfSpells = picturesOf(game, CardInfo::ID_DEBUFF);
  auto& face = make<CardFace>(look, picturesOfSpells);
  face.portrait.setScale(2);
}

void UICardLoged::Pressed() {
  if (game.isTutorial()) return;
  if (cardInfo) {
    ShowDescription();
  } else {
    ExplainSymbol();
  }
}

// Opens the large description of the card.
void UICardLoged::ShowDescription() {
  auto* window = game.gui.GetWindow<WindowCardLogDescription>();  // exists once a card has been described
  if (!window) window = game.gui.OpenWindow<WindowCardLogDescription>();
  window->Set(*this);
}

// Opens a message box that explains the symbol, unless another box is open.
void UICardLoged::ExplainSymbol() {
  if (game.gui.HasWindow<WindowPlask>()) return;
  const std::string event = isSkipped ? "BATTLE_SKIP_" : "BATTLE_PASS_";
  const std::string textKey = event + std::to_string(team) + "_TEXT";  // such as "BATTLE_SKIP_0_TEXT"
  WindowPlask::Settings box;
  box.noHeader = true;
  box.titleText = game.Text(TextBank::BATTLE_RESULT_INFO);
  box.descriptionText = game.Text(textKey);
  box.isInfoPlask = true;  // with a single button
  game.gui.OpenWindow<WindowPlask>(std::move(box));
}

}  // namespace battle
