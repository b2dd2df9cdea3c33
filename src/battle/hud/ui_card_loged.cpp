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
  const auto& grinds = game.side(team).GRINDS[info.id];
  if (const auto upgrade = grinds.find(info.name); upgrade != grinds.end()) {
    for (std::size_t i = 0; i < values.size(); ++i) values[i] += upgrade->second[i];
  }
  face.showValues(values);
  return face;
}

UICardLoged::UICardLoged(Game& game, const CardInfo* cardInfo, double x, double y, int team, bool isSkilled,
                         bool isSkipped)
    : UIButton(game, x, y), cardInfo(cardInfo), team(team), isSkilled(isSkilled), isSkipped(isSkipped) {
  isMorvShape = true;
  setUpdatable(false);
}

void UICardLoged::Added() {
  setScale(0.25);
  UIButton::Added();
  if (cardInfo) {
    addFace(game, *this, *cardInfo, team, isSkilled);
  } else {
    make<CardFace>(bridge::CardLook{.kind = bridge::CardLook::spell,
                                    .picture = isSkipped ? "log_skip_icon" : "log_pass_icon"},
                   picturesOf(game, CardInfo::ID_DEBUFF))
        .portrait.setScale(2);
  }
}

void UICardLoged::Pressed() {
  if (game.isTutorial()) return;
  if (cardInfo) {
    auto* plaque = game.gui.GetWindow<WindowCardLogDescription>();
    (plaque ? plaque : game.gui.OpenWindow<WindowCardLogDescription>())->Set(*this);
  } else if (!game.gui.HasWindow<WindowPlask>()) {
    WindowPlask::Settings box;
    box.noHeader = true;
    box.titleText = game.Text(TextBank::BATTLE_RESULT_INFO);
    box.descriptionText =
        game.Text((isSkipped ? "BATTLE_SKIP_" : "BATTLE_PASS_") + std::to_string(team) + "_TEXT");
    box.isInfoPlask = true;
    game.gui.OpenWindow<WindowPlask>(std::move(box));
  }
}

}  // namespace battle
