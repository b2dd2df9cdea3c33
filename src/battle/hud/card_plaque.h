// The base of the windows that describe a card, with its picture on the left and texts on the right.
#pragma once

#include "battle/cards/card_look.h"
#include "battle/hud/panel_window.h"

namespace battle {

class CardPlaque : public PanelWindow {
 public:
  bool staysUnderMessageBox() const override { return true; }
  void Added() override;
  void Removed() override;
  void Update(double seconds) override;
  void StageResized() override;

 protected:
  explicit CardPlaque(Game& game) : PanelWindow(game, 1) {}
  void Fill(const CardInfo& info, int team, bool isSkilled, const Corners& values);
  void FlyOut() = delete;                               // these panels fade instead
  void Show();                                          // fades the panel in
  void Hide();                                          // removes the card's picture, and fades out the panel
  bool hasCard() const { return picture_ != nullptr; }  // from `Fill` to `Hide`
  virtual void Shown() {}                               // called when the panel has faded in
  virtual void Hidden() = 0;                            // called when it has faded out

  static constexpr double pictureX = -205.2;
  CardFace* picture_ = nullptr;  // of the card, drawn over the panel; null while there is none

 private:
  void AddHeading(const CardInfo& info, bool isSkilled);
  void AddElementSign(const CardInfo& info);
  void AddRuleAndJoke(const CardInfo& info, bool isSkilled);
  runtime::TextField& AddJoke(const std::string& joke);
  void AddSkillPicture(const CardInfo& info);

  runtime::Container* texts_ = nullptr;         // texts about the card that is shown
  runtime::Container* pictureLayer_ = nullptr;  // contains `picture_`
  bool isFadingIn_ = false;                     // false while fading out
};

}  // namespace battle
