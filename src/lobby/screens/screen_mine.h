// One of the three mines: its load, the time until that is ready, and its workers. Levels add rows of slots.
// Opened by `Navigator::showMine`.
#pragma once

#include <functional>
#include <memory>

#include "gui/page_navigation_widget.h"
#include "lobby/data/game_session.h"
#include "lobby/screens/miner_slot.h"
#include "lobby/screens/screen.h"
#include "runtime/image.h"

namespace lobby {

class Screen_Mine : public Screen {
 public:
  // Called when the player wants to assign a worker to an empty slot: a friend, or a miner, which is a robot.
  // Slots are numbered from 0, across all rows.
  using AssignMiner = std::function<void(std::size_t slot_idx)>;

  explicit Screen_Mine(Gui& gui);
  std::optional<std::string_view> title() const override;
  void layoutControls(double height) override;
  // `sku_id` is the id of the mine, such as "bld_goldmine".
  void fillup(const GameSession& session, const std::string& sku_id, AssignMiner on_assign_miner_click_fn);
  void update(const GameSession& session);  // once a frame
  // Shows somebody who has begun to work in this slot, and the larger load.
  void assignMiner(const GameSession& session, std::size_t slot_idx);

  Button& btn_back = child("btn_back");
  Button& btn_collect = child("btn_collect");
  Symbol* first_miner_row_for_tutorial = nullptr;

 private:
  const InventoryBuildingMine& mine(const GameSession& session) const;
  void replaceRows(const ServerVariables& variables);
  Symbol& addRow(std::size_t level, std::uint32_t worker_effect);
  void replacePages(std::vector<double> row_offsets);
  void fillSlots(const GameSession& session);
  void updateEstimatedMinings(const GameSession& session);

  std::string sku_id_;
  AssignMiner on_assign_miner_click_fn_;

  runtime::Image& wg_image_ = child("wg_image");
  TextField& lbl_mined_value_ = child("lbl_mined_value");
  DisplayObject& wg_clock_icon_ = child("wg_clock_icon");
  TextField& lbl_timer_ = child("lbl_timer");
  std::optional<long> shown_seconds_;  // on `lbl_timer_`; not set if the label is outdated

  // The list of slots
  DisplayObject& wg_mask_ = child("wg_mask");  // its area
  DisplayObject& wg_navigation_bar_ = child("wg_navigation_bar");
  runtime::Container& wg_list_ = make<runtime::Container>();
  runtime::Container& wg_rows_ = wg_list_.make<runtime::Container>();
  std::vector<MinerSlot> slots_;  // of all rows
  std::shared_ptr<PageNavigationWidget> wg_pages_;
};

}  // namespace lobby
