// A small panel that describes what it points at, and fades out when the touch ends.
#pragma once

#include <string>

#include "battle/board/ui_component.h"

namespace battle {

class UIHint : public UIComponent {
 public:
  void Hide() { isFadingOut_ = true; }

  void Added() override;
  void Update(double seconds) override;
  void StageResized() override;

 protected:
  explicit UIHint(Game& game) : UIComponent(game) {}

  // The content is built again for each target. It consists of lines from top to bottom, and each line of
  // texts and pictures side by side.
  static constexpr double titleSize = 24, ruleSize = 22, smallSize = 20;  // text sizes
  static constexpr double widestHint = 500;                               // largest width of a paragraph
  static constexpr double marginX = 15, marginY = 5;  // of the background, around the content
  void StartContent(double maximumWidth);  // removes the old content, and limits the width of new paragraphs
  runtime::Container& AddLine(double gap = 0);  // `gap`: the distance from the line above
  void AddWords(runtime::Container& line, const std::string& words, double size, runtime::Rgb color);
  // `name`: a part of unit cards, such as "element_fire", or a picture of the HUD, such as "icon_special"
  void AddPicture(runtime::Container& line, const std::string& name, double scale);
  void AddParagraph(const std::string& words, double size, runtime::Rgb color);
  void Show();  // arranges the content, and fades the hint in

  // Moves the hint to its target. Returns false if the target is no longer visible.
  virtual bool FollowTarget() = 0;
  virtual void OnFadedOut() = 0;  // called when the hint has disappeared

 private:
  void ArrangeLines();

  runtime::Container* lines_ = nullptr;
  runtime::Image* background_ = nullptr;
  double paragraphWidth_ = 0;
  bool isFadingOut_ = true;  // or has faded out
};

}  // namespace battle
