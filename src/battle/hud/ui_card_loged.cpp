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
  const auto& upgradesOfKind = game.side(team).GRINDS[info.id];  // `id` is the kind: unit, spell, ...
  const auto upgrade = upgradesOfKind.find(info.name);           // `name` is the card, such as "c_red_pirate"
  if (upgrade != upgradesOfKind.end()) {
    const Corners& increases = upgrade->second;
    for (std::size_t i = 0; i < values.size(); ++i) values[i] += increases[i];
  }
  face.showValues(values);
  return face;
}

UICardLoged::UICardLoged(Game& game, const CardInfo* cardInfo, double x, double y, int team, bool isSkilled,
                         bool isSkipped)
    : UIButton(game, x, y), cardInfo(cardInfo), team(team), isSkilled(isSkilled), isSkipped(isSkipped) {
  isMorvShape = true;  // only reacts within the card's diamond
  setUpdatable(false);
}

void UICardLoged::Added() {
  setScale(0.25);
  UIButton::Added();
  if (cardInfo) {
    addFace(game, *this, *cardInfo, team, isSkilled);
  } else {
    // The symbol of a pass or a skipped turn has the frame of a spell (debuff).
    const bridge::CardLook look{.kind = bridge::CardLook::spell,
                                .picture = isSkipped ? "log_skip_icon" : "log_pass_icon"};
    make<CardFace>(look, picturesOf(game, CardInfo::ID_DEBUFF)).portrait.setScale(2);
  }
}

void UICardLoged::Pressed() {
  if (game.isTutorial()) return;
  if (cardInfo) {
    auto* description = game.gui.GetWindow<WindowCardLogDescription>();
    if (!description) description = game.gui.OpenWindow<WindowCardLogDescription>();
    description->Set(*this);
  } else if (!game.gui.HasWindow<WindowPlask>()) {
    ExplainSymbol();
  }
}

void UICardLoged::ExplainSymbol() {
  const std::string event = isSkipped ? "BATTLE_SKIP_" : "BATTLE_PASS_";
  WindowPlask::Settings box;
  box.noHeader = true;
  box.titleText = game.Text(TextBank::BATTLE_RESULT_INFO);
  box.descriptionText = game.Text(event + std::to_string(team) + "_TEXT");  // such as BATTLE_SKIP_0_TEXT
  box.isInfoPlask = true;
  game.gui.OpenWindow<WindowPlask>(std::move(box));
}

}  // namespace battle
