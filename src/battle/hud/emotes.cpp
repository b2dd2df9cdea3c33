#include "battle/hud/emotes.h"

#include <algorithm>
#include <array>

#include "battle/game.h"
#include "battle/hud/gui.h"
#include "battle/hud/text_bank.h"
#include "battle/hud/window_tools.h"
#include "battle/mode.h"

namespace battle {

namespace {

struct EmoteLook {
  const char* picture;
  const char* name;
};
constexpr std::array emotes{EmoteLook{"smile_hello", "HELLO"}, EmoteLook{"snile_rofl", "ROFL"},
                            EmoteLook{"smile_cool", "COOL"},   EmoteLook{"smile_sad", "SAD"},
                            EmoteLook{"smile_dis", "DIS"},     EmoteLook{"smile_angry", "ANGRY"}};
static_assert(emotes.size() == numEmotes);

constexpr double emoteFadeIn = 0.5, emoteStay = 2.4, emoteFadeOut = 1;  // seconds
constexpr double bubbleScale = 0.5;
constexpr double bubbleMiddleY = -13;  // the centre without the bubble's tail
constexpr double emoteTextX = 165, emoteTextWidth = 275, emoteTextHeight = 122, emoteTextSize = 34;

}  // namespace

// Bubble

UIMessage::UIMessage(Game& game, double x, double y, int team) : UIComponent(game, x, y), team_(team) {
  notForDebugRender = true;  // developers don't see its outline
  visible = false;
}

void UIMessage::Added() {
  UIComponent::Added();
  setScale(bubbleScale);
  // The player's bubble extends to the right of the avatar, the opponent's to the left.
  const bool isPlayer = team_ == 0;
  const double direction = isPlayer ? 1 : -1;
  auto& bubble = make<runtime::Image>(game.texture("dialog_plask")).center();
  bubble.scaleX = -direction;
  bubble.x = direction * bubble.width() / 2;
  face_ = &make<runtime::Image>();
  face_->setScale(0.5);
  face_->setPosition({direction * 95, bubbleMiddleY});
  text_ = &AddText("", {.size = emoteTextSize,
                        .align = isPlayer ? runtime::Align::left : runtime::Align::right,
                        .verticalAlign = runtime::VerticalAlign::center,
                        .boxWidth = emoteTextWidth,
                        .boxHeight = emoteTextHeight});
  text_->x = isPlayer ? emoteTextX : -emoteTextX - emoteTextWidth;
  text_->y = bubbleMiddleY - emoteTextHeight / 2;
}

void UIMessage::Removed() {
  face_ = nullptr;
  text_ = nullptr;
  UIComponent::Removed();
}

void UIMessage::Show(int emote) {
  const bool isKnown = emote >= 0 && emote < static_cast<int>(emotes.size());
  if (!isKnown) {
    game.application.log.write("There is no emote " + std::to_string(emote));
    return;
  }
  const bool isAdded = face_ != nullptr;
  if (!isAdded) return;
  face_->texture = game.texture(emotes[emote].picture);
  face_->center();
  SetText(*text_, game.Text(std::string(TextBank::EMOTION) + emotes[emote].name), emoteTextSize);
  secondsShown_ = 0;
  alpha = 0;
  visible = true;
  setUpdatable(true);
}

void UIMessage::Update(double seconds) {
  secondsShown_ += seconds;
  const double secondsLeft = emoteFadeIn + emoteStay + emoteFadeOut - secondsShown_;
  alpha = std::clamp(std::min(secondsShown_ / emoteFadeIn, secondsLeft / emoteFadeOut), 0.0, 1.0);
  if (secondsLeft > 0) return;
  visible = false;
  setUpdatable(false);
}

// Window

void WindowEmotes::Added() {
  PanelWindow::Added();
  AddBody();
  AddTitle(game.Text(TextBank::EMOTIONS), {.size = 35});
  for (int i = 0; i < static_cast<int>(emotes.size()); ++i) {  // two rows of three
    const double x = 220 * (i % 3 - 1), y = i < 3 ? -75 : 80;
    auto* face = game.make<UIButton>(x, y, game.texture(emotes[i].picture));
    face->setScale(0.75);
    face->callback = [this, i] { ShowDialog(i); };
    AddButton(face);
  }
  AddCloseButton([this] { FlyOut(); });
}

void WindowEmotes::ShowDialog(int emote) {
  if (isLeaving()) return;
  if (!game.lobby.Send(&Lobby::Commands::MultiplayerPvPSession_Chat, emote)) return;
  if (auto* tools = game.gui.GetWindow<WindowTools>()) tools->BlockEmotions();
  if (game.gui.messages[0]) game.gui.messages[0]->Show(emote);
  game.mode->EmoteSent(emote);
  FlyOut();
}

}  // namespace battle
