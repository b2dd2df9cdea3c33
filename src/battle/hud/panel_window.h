// The base of the message box, the emote window and the card descriptions: a panel in the middle of a
// darkened screen. It receives all touches.
#pragma once

#include "battle/board/ui_button.h"
#include "battle/hud/text_bank.h"

namespace battle {

class PanelWindow : public Window {
 public:
  void Added() override;
  void Removed() override;
  // Moves the panel, which shrinks into place or flies out to the corner.
  void Update(double seconds) override;
  void StageResized() override;
  // The layer between the dark background and the panel. Its origin is the centre of the screen, and it grows
  // with the screen.
  runtime::Container* backdrop = nullptr;

 protected:
  explicit PanelWindow(Game& game, double initialZoom = 1.5);

  // Parts of the panel. Their coordinates are relative to its centre.
  runtime::Image& AddImage(const char* picture, double x, double y, double scale = 1);
  void AddBody();                // a large frame with ornaments and a plate for the title
  void AddFrame(double height);  // only the frame with its ornaments
  struct TitleStyle {
    double y = -210, size = 40;
    runtime::Rgb color = 0xFFFFFF;
    double maximumWidth = 340;
  };
  void AddTitle(const std::string& title, const TitleStyle& style, runtime::Container& container);
  void AddTitle(const std::string& title, const TitleStyle& style) { AddTitle(title, style, *panel_); }
  template <class Button>
  Button* AddButton(Button* button) {
    panel_->Add(button);
    return button;
  }
  UIButton* AddCloseButton(std::function<void()> close, double y = 222, const char* word = TextBank::CLOSE);

  void FlyOut();  // makes the panel fly out, then closes the window
  bool isLeaving() const { return isLeaving_; }
  virtual void Settled() {}  // called when the panel has stopped moving

  UIComponent* panel_ = nullptr;

 private:
  enum class Side { left, right };
  void AddOrnament(double edgeY);
  void AddCorner(Side side, double edgeY);
  runtime::Point screenMiddle() const;
  void ShrinkIntoPlace(double seconds);
  void MoveToCorner(double seconds);

  double zoom_;  // the panel's scale, which approaches 1
  bool isLeaving_ = false;
};

}  // namespace battle
