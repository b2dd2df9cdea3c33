// The message box.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "battle/hud/panel_window.h"
#include "runtime/timer.h"

namespace battle {

class WindowPlask : public PanelWindow {
 public:
  // What is drawn behind the title. Boxes with `noHeader` don't show the title either.
  enum class TitleType { plain, victory, defeat, noHeader };
  static TitleType titleTypeOf(const std::string& battleResult);

  // The settings of a message box, which can't be changed later. Texts are shown as they are, without being
  // translated.
  struct Settings {
    std::string titleText = {}, descriptionText = {};
    TitleType titleType = TitleType::plain;
    bool isInfoPlask = false;     // one button instead of yes and no
    bool isExitButton = false;    // the only button leaves a battle whose opponent isn't ready yet
    bool useAutoclosing = false;  // closes 5 s after the panel has settled; the buttons appear after 600 ms
    int buttonsBlockDelay = 0;    // milliseconds before the buttons appear
    std::function<void()> confirmCallback = {};  // called after cancelCallback if the player confirms
    std::function<void()> cancelCallback = {};   // called when the player or the timeout closes the box
  };
  WindowPlask(Game& game, Settings settings);

  const Settings settings;
  void Close();  // lets the box fly out; does nothing while the buttons are hidden

  bool staysUnderMessageBox() const override { return true; }
  void Added() override;
  void Removed() override;

 private:
  void AddHeader();
  void AddVictoryHeader();
  void AddDefeatHeader();
  void AddButtons();
  void AddAnswer(double x, runtime::Rgb color, const char* word, std::function<void()> choose);
  void DelayButtons();
  void ShowButtons(bool visible);
  void Confirm();
  void Settled() override;
  void ShowNewestOnly();  // hides all boxes except the newest, and blocks their buttons

  std::vector<UIButton*> buttons_;
  runtime::DelayedCall buttonsDelay_, autoclosing_;
};

}  // namespace battle
