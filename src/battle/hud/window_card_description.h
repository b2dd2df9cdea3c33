// Large descriptions of a card in the hand or in the log.
#pragma once

#include "battle/cards/card_look.h"
#include "battle/hud/panel_window.h"

namespace battle {

class CardObject;
class UICardLoged;

// The base of both description windows. It shows a picture on the left and texts on the right, and fades them
// in and out.
class CardPlaque : public PanelWindow {
 public:
  virtual void Close() = 0;

  bool staysUnderMessageBox() const override { return true; }
  void Added() override;
  void Removed() override;
  void Update(double seconds) override;
  void StageResized() override;

 protected:
  explicit CardPlaque(Game& game) : PanelWindow(game, 1) {}
  void Fill(const CardInfo& info, int team, bool isSkilled);
  void Show();  // fades the panel in
  void Hide();  // removes the picture and fades out the panel
  virtual void Shown() {}
  virtual void Hidden() = 0;

  static constexpr double pictureX = -205.2;
  CardFace* picture_ = nullptr;  // drawn over the panel

 private:
  void AddTexts(const CardInfo& info, bool isSkilled);

  runtime::Container* texts_ = nullptr;  // texts about the card that is shown
  runtime::Container* pictures_ = nullptr;
  double fading_ = 0;  // 1 while fading in, -1 while fading out
};

class WindowCardDescription : public CardPlaque {
 public:
  explicit WindowCardDescription(Game& game) : CardPlaque(game) {}

  void Set(const CardObject& card);  // shows this card; its picture flies in from the card's position
  void Close() override;

  bool openingComplete = false;
  void Added() override;
  void Update(double seconds) override;

 private:
  void Shown() override { openingComplete = true; }
  void Hidden() override;

  bool isFlying_ = false;
};

// Describes a card of the log. Close only hides this window, so that it can show the next card.
class WindowCardLogDescription : public CardPlaque {
 public:
  explicit WindowCardLogDescription(Game& game) : CardPlaque(game) {}

  void Set(UICardLoged& entry);
  void Close() override;
  UICardLoged* currentSelected = nullptr;

  bool countsAsActive() const override { return false; }
  void Added() override;
  void Removed() override;

 private:
  void Hidden() override;
  void TakeTouches(bool takes);

  UIButton* close_ = nullptr;
};

}  // namespace battle
