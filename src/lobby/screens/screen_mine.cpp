#include "lobby/screens/screen_mine.h"

#include <cmath>

#include "core/durations.h"
#include "core/formats.h"
#include "gui/gui.h"
#include "lobby/dialogs/resource_icon.h"
#include "lobby/rules/building_kinds.h"
#include "platform/static_config.h"

namespace lobby {

static constexpr std::size_t slots_per_row = platform::StaticConfig::MINERS_PER_TIER;

Screen_Mine::Screen_Mine(Gui& gui) : Screen(gui, "asset_dlg_mine") {
  wg_list_.setPosition(wg_mask_.position());
  wg_mask_.visible = false;  // it only marks the area of the list
}

std::optional<std::string_view> Screen_Mine::title() const { return gui.language.tr("ШАХТА", "MINE"); }

// Called when the screen opens, and when the display's size has changed. Extends the list to the bottom
// edge.
void Screen_Mine::layoutControls(double height) {
  Screen::layoutControls(height);
  wg_list_.scrollRectangle = runtime::Rectangle{0, 0, wg_mask_.getBounds(this).width, height - wg_list_.y};
}

const InventoryBuildingMine& Screen_Mine::mine(const GameSession& session) const {
  const auto* mine = dynamic_cast<const InventoryBuildingMine*>(session.user.inventoryBuilding(sku_id_));
  ASSERT(mine, sku_id_.c_str());
  return *mine;
}

void Screen_Mine::fillup(const GameSession& session, const std::string& sku_id,
                         AssignMiner on_assign_miner_click_fn) {
  sku_id_ = sku_id;
  on_assign_miner_click_fn_ = std::move(on_assign_miner_click_fn);
  const BuildingKind::Mine& kind = BuildingKind::of(sku_id).mine;
  wg_image_.texture = gui.picture(kind.picture);
  showResource(*this, kind.resource);

  replaceRows(session.server_vars);
  fillSlots(session);
  updateEstimatedMinings(session);
  shown_seconds_.reset();
  update(session);
}

// Adds a row of slots for each level that the mine can reach.
void Screen_Mine::replaceRows(const ServerVariables& variables) {
  wg_rows_.removeChildren();
  slots_.clear();
  first_miner_row_for_tutorial = nullptr;

  constexpr double margin = 4;
  std::vector<double> row_offsets;
  double y = 0;
  const std::size_t num_levels = variables.buildingRows(sku_id_);
  for (std::size_t level = 1; level <= num_levels; ++level) {
    Symbol& row = addRow(level, variables.BUILDING_MINE_MINER_EFFECT);
    row.setPosition({margin, y});
    if (level == 1) first_miner_row_for_tutorial = &row;
    row_offsets.push_back(y);
    y += row.bounds().height + margin;
  }
  replacePages(std::move(row_offsets));
}

// Adds the slots that the mine gets at this level. Each worker increases the production by `worker_effect`
// percent.
Symbol& Screen_Mine::addRow(std::size_t level, std::uint32_t worker_effect) {
  Symbol& row = wg_rows_.make<Symbol>(gui, "asset_mc_miners_row");
  row.textField("lbl_level").setText(gui.language.tr("Ур. %1", "Lvl. %1", {level}));
  row.textField("lbl_header")
      .setText(gui.language.tr("Каждый занятый слот дает +%1%, сумма округляется вниз",
                               "Each occupied slot adds %1%; the total is rounded down", {worker_effect}));

  const std::array<MinerSlot, slots_per_row> slots = row.children("wg_slot");
  for (const MinerSlot& slot : slots) {
    const std::size_t slot_idx = slots_.size();  // counted across all rows
    slot.btn_add_friend.onClick([this, slot_idx] { on_assign_miner_click_fn_(slot_idx); });
    slots_.push_back(slot);
  }
  return row;
}

// Shows the worker of each slot, or the button that assigns one.
void Screen_Mine::fillSlots(const GameSession& session) {
  const InventoryBuildingMine& building = mine(session);
  const std::int32_t num_configured =
      session.server_vars.buildingValue(sku_id_, building.level(), ServerVariables::MINE_SLOTS);
  const std::size_t open_rows = static_cast<std::size_t>(std::max(num_configured, 0)) / slots_per_row;
  const std::size_t num_open = open_rows * slots_per_row;  // only whole rows open
  for (std::size_t i = 0; i < slots_.size(); ++i) {
    const std::string& worker = building.slots.at(i);
    if (i >= num_open) {
      slots_[i].showLock();
    } else if (worker == InventoryBuildingMine::EMPTY) {
      slots_[i].showAssignButton();
    } else {
      slots_[i].showWorker(session, worker);
    }
  }
}

// Creates the marks beside the list with which the player scrolls to a row. `row_offsets` are the rows'
// positions in the list.
void Screen_Mine::replacePages(std::vector<double> row_offsets) {
  const auto scroll_to_row = [this](double offset, int /*page*/) { wg_rows_.y = -offset; };
  const std::shared_ptr<PageNavigationWidget> former = wg_pages_;  // null at first
  wg_pages_ = std::make_shared<PageNavigationWidget>(
      gui, wg_navigation_bar_, "asset_btn_navigation_mark", std::move(row_offsets),
      PageNavigationWidget::Direction::vertical, scroll_to_row);
  wg_pages_->open(former ? former->pageOnStage() : 0);
  if (former) removeChild(*former);
  addChild(wg_pages_);
}

void Screen_Mine::assignMiner(const GameSession& session, std::size_t slot_idx) {
  const std::string& worker = mine(session).slots.at(slot_idx);
  slots_.at(slot_idx).showWorker(session, worker);
  updateEstimatedMinings(session);
}

// Shows the mine's load, which depends on its workers. While the mine is working, this is the load to come.
void Screen_Mine::updateEstimatedMinings(const GameSession& session) {
  const std::uint32_t load = session.mineReward(mine(session));
  lbl_mined_value_.setText(core::FormatPrice(load));
}

// While the mine is working, shows the time until its load is ready. Then shows the button that collects it.
void Screen_Mine::update(const GameSession& session) {
  const InventoryBuildingMine& building = mine(session);
  const bool is_working = building.regenerating();
  lbl_timer_.visible = is_working;
  wg_clock_icon_.visible = is_working;
  btn_collect.visible = !is_working;
  if (!is_working) return;

  const double seconds_left = *building.regen_end_time - session.clock.now();
  const auto whole_seconds = std::lround(std::floor(seconds_left));
  if (shown_seconds_ == whole_seconds) return;  // the text would be the same
  shown_seconds_ = whole_seconds;
  lbl_timer_.setText(core::FormatClockTimeInterval(seconds_left * 1000));
}

}  // namespace lobby
