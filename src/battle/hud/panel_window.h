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
  void Update(double seconds) override;  // the panel shrinks into place, or flies out to the corner
  void StageResized() override;
  runtime::Container* backdrop = nullptr;  // between darkness and panel; its origin is the screen's centre

 protected:
  explicit PanelWindow(Game& game, double zoom = 1.5);  // `zoom` is the panel's initial scale

  // Parts of the panel, whose origin is its middle
  runtime::Image& AddImage(const char* picture, double x, double y, double scale = 1);
  void AddBody();  // a large frame with ornaments and a plate for the title
  void AddFrame(double height);
  void AddTitle(const std::string& title, double y = -210, double size = 40, runtime::Rgb color = 0xFFFFFF,
                runtime::Container* container = nullptr, double width = 340);
  template <class Button>
  Button* AddButton(Button* button) {
    panel_->Add(button);
    return button;
  }
  UIButton* AddCloseButton(std::function<void()> close, double y = 222, const char* word = TextBank::CLOSE);

  void FlyOut();  // the panel flies out, then the window closes
  bool isLeaving() const { return isLeaving_; }
  virtual void Settled() {}  // called when the panel has stopped moving

  UIComponent* panel_ = nullptr;
  runtime::Image* darkness_ = nullptr;

 private:
  runtime::Point middle() const;
  void Fly(double seconds);

  double zoom_;
  bool isLeaving_ = false;
};

}  // namespace battle
