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

constexpr double rising = 0.5, standing = 2.4, falling = 1;  // seconds to fade in, stay and fade out
constexpr double scale = 0.5, middle = -13;  // `middle` is the y of the bubble's centre, without its tail
constexpr double emoteLeft = 165, emoteWidth = 275, emoteHeight = 122, emoteSize = 34;

}  // namespace

// Bubble

UIMessage::UIMessage(Game& game, double x, double y, int team) : UIComponent(game, x, y), team_(team) {
  notForDebugRender = true;
  visible = false;
}

void UIMessage::Added() {
  UIComponent::Added();
  setScale(scale);
  const double side = team_ == 0 ? 1 : -1;
  auto& bubble = make<runtime::Image>(game.texture("dialog_plask")).center();
  bubble.scaleX = -side;
  bubble.x = side * bubble.width() / 2;
  face_ = &make<runtime::Image>();
  face_->setScale(0.5);
  face_->setPosition({side * 95, middle});
  text_ = &AddText("", {.size = emoteSize,
                        .align = team_ == 0 ? runtime::Align::left : runtime::Align::right,
                        .verticalAlign = runtime::VerticalAlign::center,
                        .boxWidth = emoteWidth,
                        .boxHeight = emoteHeight});
  text_->setPosition({team_ == 0 ? emoteLeft : -emoteLeft - emoteWidth, middle - emoteHeight / 2});
}

void UIMessage::Removed() {
  face_ = nullptr;
  text_ = nullptr;
  UIComponent::Removed();
}

void UIMessage::Show(int emote) {
  if (emote < 0 || emote >= static_cast<int>(emotes.size())) {
    game.application.log.write("There is no emote " + std::to_string(emote));
    return;
  }
  if (!face_) return;
  face_->texture = game.texture(emotes[emote].picture);
  face_->center();
  SetText(*text_, game.Text(std::string(TextBank::EMOTION) + emotes[emote].name), emoteSize);
  life_ = 0;
  alpha = 0;
  visible = true;
  setUpdatable(true);
}

void UIMessage::Update(double seconds) {
  life_ += seconds;
  alpha = std::clamp(std::min(life_ / rising, (rising + standing + falling - life_) / falling), 0.0, 1.0);
  if (life_ < rising + standing + falling) return;
  visible = false;
  setUpdatable(false);
}

// Window

void WindowEmotes::Added() {
  PanelWindow::Added();
  AddBody();
  AddTitle(game.Text(TextBank::EMOTIONS), -210, 35);
  for (int i = 0; i < static_cast<int>(emotes.size()); ++i) {
    auto* face = game.make<UIButton>(220 * (i % 3 - 1), i < 3 ? -75 : 80, game.texture(emotes[i].picture));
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
