// The portal's three trials, and the progress of their seals. Opened by `Navigator::showPortal`.
#pragma once

#include "lobby/screens/screen.h"

namespace lobby {

class User;

class Screen_Portal : public Screen {
 public:
  explicit Screen_Portal(Gui& gui) : Screen(gui, "asset_dlg_portalmode") {}
  void fillup(std::uint32_t speedup_price);
  void setSealProgress(std::uint32_t idx, std::uint32_t progress);  // the seal is complete with 4 pieces
  // Whether the trial's seal is complete, so that the player can begin it
  bool isOpen(std::uint32_t idx) const { return seals_[idx].is_complete; }
  void update(const User& user);  // once a frame, since the first seal regenerates
  std::optional<std::string_view> title() const override;

  Button& btn_back = child("btn_back");
  std::array<Button*, 3> btn_stages = children("btn_stage");
  std::array<Button*, 3> btn_infos{&button("btn_stage1_info"), &button("btn_stage2_info"),
                                   &button("btn_stage3_info")};
  Button& btn_overall_info = child("wg_white_regen.btn_overall_info");
  Button& btn_speedup = child("wg_white_regen.btn_speedup");

 private:
  struct Seal {
    Symbol& seal;
    DisplayObject& wg_complete_seal = seal.child("wg_complete_seal");
    DisplayObject& wg_fragments = seal.child("wg_fragments");
    std::array<DisplayObject*, 4> fragments{
        &seal.displayObject("wg_fragments.wg_fragment1"), &seal.displayObject("wg_fragments.wg_fragment2"),
        &seal.displayObject("wg_fragments.wg_fragment3"), &seal.displayObject("wg_fragments.wg_fragment4")};
    bool is_complete = false;
  };
  std::array<Seal, 3> seals_ = children("wg_seal");
  const double seal_x_ = seals_[0].seal.x;  // the first seal's place in the layout, without the timer
  std::array<DisplayObject*, 3> exclamation_marks_{
      &displayObject("wg_seal1_excl"), &displayObject("wg_seal2_excl"), &displayObject("wg_seal3_excl")};
  DisplayObject& wg_white_regen_ = child("wg_white_regen");
  TextField &lbl_timer_ = child("wg_white_regen.lbl_timer"),
            &lbl_price_value_ = child("wg_white_regen.btn_speedup.lbl_price_value");
};

}  // namespace lobby
