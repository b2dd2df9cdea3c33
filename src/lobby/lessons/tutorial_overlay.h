// What a lesson shows above everything else while one of its steps runs: a tip, an arrow that points at the
// next control, the reward so far, and buttons. The rest of the stage is dark.
#pragma once

#include <functional>

#include "core/ease_number.h"
#include "gui/button.h"
#include "gui/text_field.h"
#include "lobby/lessons/spotlight.h"
#include "lobby/lessons/tutorial.h"
#include "runtime/filter.h"

namespace lobby {

// The spotlight is in pixels of the stage. Texts and controls are scaled as if the stage were 1280 pixels
// wide.
class Tutorial::Overlay : public runtime::Container {
 public:
  Overlay(Client& client, std::function<void()> on_skip);
  void layout();  // called when the stage's size has changed

  // The step
  void show(const Step& step, double time);  // once a frame, with the time in seconds
  void stopGlow(runtime::DisplayObject& target);
  void allowShade(bool allowed) { is_shade_allowed_ = allowed; }

  // The tip
  void showTip(const Tip& tip, bool can_be_tapped);
  void hideTip() { wg_tip_.visible = false; }
  bool speaksAbove() const { return visible && wg_tip_.visible && stick_to_top_; }
  bool isTip(const runtime::DisplayObject& object) const { return wg_tip_.contains(object); }

  // The reward. That of the first step is shown from the beginning, and each finished step adds the same.
  void resetRewardCounter();
  void IncreaseReward(int steps = 1);  // negative if the lesson goes back

  // The buttons: skip, sound and full screen
  void updateSoundButton();
  bool isControl(const runtime::DisplayObject& object) const { return wg_control_.contains(object); }

 private:
  void switchSound(bool on);
  double tipScale(double bottom) const;
  void light(const std::optional<runtime::Rectangle>& spot);
  double darkness(bool has_spot) const;
  void placeArrow(const runtime::Rectangle& spot, double side, double time);
  void glow(runtime::DisplayObject& target, double time);
  void placeSkipButton(const std::optional<runtime::Rectangle>& spot);
  void updateReward();

  Client& client_;
  core::EaseNumber reward_counter_;
  std::uint32_t shown_coins_ = ~0u;
  bool is_shade_allowed_ = true;
  bool stick_to_top_ = false;  // the tip's place
  // Buttons blink; anything else has a halo.
  const std::shared_ptr<runtime::Filter> blink_;
  const std::shared_ptr<runtime::Glow> halo_;

  Spotlight& spotlight_;
  runtime::Container& scaled_ = make<runtime::Container>();
  gui::Symbol &wg_tip_, &wg_arrow_, &wg_control_notice_, &wg_control_;
  gui::TextField &lbl_text_ = wg_tip_.child("lbl_text"), &lbl_reward_ = wg_tip_.child("lbl_reward");
  const runtime::Rgb reward_color_ = lbl_reward_.style().color;
  runtime::DisplayObject& wg_tap_notification_ = wg_tip_.child("wg_tap_notification");
  gui::Button &btn_skip_ = wg_control_.child("btn_skip"),
              &btn_fullscreen_ = wg_control_.child("btn_fullscreen"),
              &btn_sound_turnon_ = wg_control_.child("btn_sound_turnon"),
              &btn_sound_turnoff_ = wg_control_.child("btn_sound_turnoff");
  // The two places of `btn_skip_`, below the round buttons and beside them
  const runtime::DisplayObject &wg_skip_below_ = wg_control_.child("wg_skip_below"),
                               &wg_skip_beside_ = wg_control_.child("wg_skip_beside");
};

}  // namespace lobby
