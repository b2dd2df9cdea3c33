// The tool bar: zoom, retreat, sound, emotes, pass, and the replay's buttons.
#pragma once

#include <memory>

#include "battle/hud/ui_component.h"

namespace battle {

class WindowTools : public Window {
 public:
  explicit WindowTools(Game& game);

  void BlockAll();
  void UnblockButtons();
  void BlockPass();
  void UnblockPass();  // tells the player, unless a pass isn't due
  void UnlockEmotions();
  void BlockPlay();
  void UnblockPlay();
  void UnblockZoom();
  void ResetZoomStep();
  bool canPass() const;

  void Surrender();  // asks first; also the back key

  bool staysUnderMessageBox() const override { return true; }
  bool countsAsActive() const override { return false; }
  void Added() override;
  void Removed() override;
  void Update(double seconds) override;
  void StageResized() override;

 private:
  struct Bar;
  std::shared_ptr<Bar> bar_;
};

}  // namespace battle
