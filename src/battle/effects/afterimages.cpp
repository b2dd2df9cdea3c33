// A trail of faint pictures behind a card that moves.
#include <array>
#include <utility>

#include "battle/cards/card_object.h"
#include "battle/colors.h"
#include "battle/effects/effect_base.h"

namespace battle {

namespace {

// The pictures appear one after another where the card is at that moment, and fade together.
class Afterimages : public EffectBase {
 public:
  using EffectBase::EffectBase;

  CardObject* card = nullptr;
  runtime::Rgb tint = white;

  // Called in each frame.
  void Update(double seconds) override {
    constexpr double pause = 0.02;  // between two pictures; ends with the next frame
    if (secondsOfPause_ < pause) {
      secondsOfPause_ += seconds;
    } else if (numShown_ < images_.size()) {
      secondsOfPause_ = 0;
      ShowImage(*images_[numShown_]);
      ++numShown_;
    }

    // Hidden pictures fade, too, so that each new one is as faint as the others have become.
    for (runtime::Image* image : images_) image->alpha -= 0.5 * seconds;
    if (images_[0]->alpha <= 0) Recycle();  // ends the effect
  }

 protected:
  // Called before the first use. Adds the pictures of the trail.
  void CreatePictures() override {
    for (runtime::Image*& image : images_) {
      image = &AddImage("clone_effect");
      image->setScale(4);
    }
  }
  // Called when the effect starts. All pictures are hidden until `Update` shows them one by one.
  void Start() override {
    secondsOfPause_ = 0;
    numShown_ = 0;
    for (runtime::Image* image : images_) {
      image->visible = false;
      image->alpha = 0.5;
      image->tint = tint;
    }
  }

 private:
  void ShowImage(runtime::Image& image) {
    image.setPosition(card->position());
    image.visible = true;
  }

  std::array<runtime::Image*, 5> images_{};
  std::size_t numShown_ = 0;
  double secondsOfPause_ = 0;  // since the last picture appeared
};

}  // namespace

EffectHandle EffectCloning(CardObject& card, Done done) {
  return EffectCloning(card, /*color=*/white, std::move(done));
}

EffectHandle EffectCloning(CardObject& card, runtime::Rgb color, Done done) {
  const auto prepare = [&](Afterimages& images) {
    images.card = &card;
    images.tint = color;
  };
  return Play<Afterimages>(card.game, /*at=*/{}, std::move(done), prepare);
}

}  // namespace battle
