// What ./run shows until there is a battle to play: pictures, texts in both languages and a button.
#include <algorithm>
#include <cmath>

#include "runtime/assets.h"
#include "runtime/program.h"
#include "runtime/text_field.h"

namespace {

using namespace runtime;

// Waits for its assets, then builds the scene once in show() and from there on only reacts to the
// stage's resizes, frames and touches. The pointers to images stay null until show() has run.
class Sample {
 public:
  explicit Sample(Application& application) : application_(application), assets_(application) {
    for (const char* folder : {"fonts", "cards", "enviroment", "ui", "effects/1x", "sounds"}) {
      assets_.enqueue(std::string("assets/") + folder);
    }
    assets_.load([this](double progress) {
      // Earlier calls report partial progress. The textures, the font and the sound are looked up
      // only after 1 is reached.
      if (progress == 1) show();
    });
  }
  ~Sample() { application_.stage.removeChildren(); }

 private:
  void show() {
    Stage& stage = application_.stage;
    background_ = &stage.make<Image>(assets_.texture("env_earth"));
    content_ = &stage.make<Container>();
    showCards();
    showTexts();
    showButton();
    place();
    // The listeners come last because their handlers use background_, content_ and button_ without
    // checking for null.
    listeners_.push_back(stage.resized.add([this] { place(); }));
    listeners_.push_back(stage.frame.add([this](double seconds) { move(seconds); }));
    listeners_.push_back(stage.touched.add([this](const TouchEvent& event) { touch(event); }));
  }

  void showCards() {
    const char* const names[] = {"c_red_musketer", "c_green_troll", "c_blue_valkyrie", "c_yellow_lich"};
    for (int i = 0; i < 4; ++i) {
      auto& glow = content_->make<Image>(assets_.texture("hp_glow_inc"));
      glow.center();
      // Centres lie at x = -420, -140, 140 and 420, so the row is symmetrical about the origin of
      // content_.
      glow.setPosition({-420. + i * 280, -120});
      glow.setScale(2.5);
      glow.blendMode = BlendMode::add;
      auto& card = content_->make<Image>(assets_.texture(names[i]));
      card.center();
      card.setPosition(glow.position());
      card.setScale(0.6);
      cards_.push_back(&card);
    }
    auto& flame = content_->make<Clip>(assets_.textures("flame_"), 25);
    flame.center();
    flame.setPosition({0, -120});
    flame.blendMode = BlendMode::screen;
    flame.play(application_.clips);
  }

  void showTexts() {
    const auto font = std::make_shared<Font>(assets_.texture("font_main"), *assets_.xml("font_main"));
    application_.fonts.add("font_main", font);
    double y = 60;
    for (const double size : {15, 20, 30, 50}) {
      auto& text =
          content_->make<TextField>(font, "The duel begins! Поединок начинается!",
                                    TextField::Style{.size = size, .align = Align::center, .boxWidth = 1200});
      // Half of boxWidth to the left of the origin, which puts the centred lines in the middle.
      text.setPosition({-600, y});
      y += text.height();
    }
  }

  void showButton() {
    button_ = &content_->make<Image>(assets_.texture("btn_play"));
    button_->center();
    button_->setPosition({0, 290});
  }

  // The content is laid out for 1280 x 720 around its origin and scaled to fit: a stage of 1920 x
  // 1200 gives min(1.5, 1.67) = 1.5. The background takes the larger ratio instead, so it covers
  // the stage and may stick out on one axis.
  void place() {
    const double width = application_.stage.stageWidth(), height = application_.stage.stageHeight();
    content_->setPosition({width / 2, height / 2});
    content_->setScale(std::min(width / 1280, height / 720));
    // Without this reset, the sizes read below could include the scale of the previous call.
    background_->setScale(1);
    background_->setScale(std::max(width / background_->width(), height / background_->height()));
  }

  void move(double seconds) {
    time_ += seconds;
    // The index shifts the phase by one radian per card, so they sway out of step.
    for (std::size_t i = 0; i < cards_.size(); ++i) cards_[i]->rotation = 0.05 * std::sin(time_ + i);
  }

  void touch(const TouchEvent& event) {
    const Touch* began = event.touch(TouchPhase::began);
    if (began && button_->getBounds(nullptr).contains(began->position)) {
      button_->setScale(0.9);
      application_.mixer.play(assets_.sound("tool_button_click"));
    }
    // Any touch that ends restores the size, even away from the button.
    if (event.touch(TouchPhase::ended)) button_->setScale(1);
  }

  Application& application_;
  Assets assets_;
  Image *background_ = nullptr, *button_ = nullptr;
  Container* content_ = nullptr;
  std::vector<Image*> cards_;
  double time_ = 0;
  // Declared last, so destroyed first, before the members that the callbacks use.
  std::vector<Listener> listeners_;
};

}  // namespace

int main(int argc, char** argv) {
  return runProgram(argc, argv, "Morvane", [](Application& application, const auto&) {
    return std::make_shared<Sample>(application);
  });
}
