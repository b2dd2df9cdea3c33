#include "lobby/screens/screen_mine.h"

#include <cmath>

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

  replaceRows(session);
  updateEstimatedMinings(session);
  shown_seconds_.reset();
  update(session);
}

// Shows a row of slots for each level that the mine can reach. Rows of higher levels are locked.
void Screen_Mine::replaceRows(const GameSession& session) {
  wg_rows_.removeChildren();
  slots_.clear();
  first_miner_row_for_tutorial = nullptr;

  const ServerVariables& variables = session.server_vars;
  const std::int32_t open_slots =
      variables.buildingValue(sku_id_, mine(session).level(), ServerVariables::MINE_SLOTS);
  const std::size_t open_rows = static_cast<std::size_t>(std::max(open_slots, 0)) / slots_per_row;
  const std::size_t num_rows = variables.buildingRows(sku_id_);

  constexpr double margin = 4;
  std::vector<double> row_offsets;
  double y = 0;
  for (std::size_t i = 0; i < num_rows; ++i) {
    const bool is_open = i < open_rows;
    Symbol& row = addRow(session, i, is_open);
    row.setPosition({margin, y});
    if (i == 0) first_miner_row_for_tutorial = &row;
    row_offsets.push_back(y);
    y += row.bounds().height + margin;
  }
  replacePages(std::move(row_offsets));
}

// Creates the marks beside the list with which the player scrolls to a row. `row_offsets` are the rows'
// positions in the list.
void Screen_Mine::replacePages(std::vector<double> row_offsets) {
  const auto scroll_to_row = [this](double offset, int /*page*/) { wg_rows_.y = -offset; };
  const std::shared_ptr<PageNavigationWidget> former = wg_pages_;  // null at first
  wg_pages_ = std::make_shared<PageNavigationWidget>(
      gui, wg_navigation_bar_, "asset_btn_navigation_mark", std::move(row_offsets),
      PageNavigationWidget::Direction::vertical, scroll_to_row);
  wg_pages_->showSamePageAs(former.get());
  if (former) removeChild(*former);
  addChild(wg_pages_);
}

// Adds the row that the mine gets at level `index`, counted from 0.
Symbol& Screen_Mine::addRow(const GameSession& session, std::size_t index, bool is_open) {
  Symbol& row = wg_rows_.make<Symbol>(gui, "asset_mc_miners_row");
  row.textField("lbl_level").setText(gui.language.tr("Ур. %1", "Lvl. %1", {index + 1}));
  row.textField("lbl_header")
      .setText(gui.language.tr("Каждый занятый слот дает +%1% к выработке",
                               "Each occupied slot adds %1% to the production",
                               {session.server_vars.BUILDING_MINE_MINER_EFFECT}));

  for (std::size_t i = 0; i < slots_per_row; ++i) {
    Symbol& slot = row.symbol("wg_slot" + std::to_string(i + 1));
    slots_.push_back(&slot);
    const std::size_t slot_index = index * slots_per_row + i;
    fillSlot(slot, session, slot_index, is_open);
  }
  return row;
}

// Shows the slot's worker, or the button that assigns one. A slot that isn't open shows a lock.
void Screen_Mine::fillSlot(Symbol& slot, const GameSession& session, std::size_t slot_idx, bool is_open) {
  const std::string& worker = mine(session).slots.at(slot_idx);
  const bool is_taken = worker != InventoryBuildingMine::EMPTY;
  if (is_taken) showWorker(slot, session, worker);
  slot.displayObject("wg_locked").visible = !is_open;
  slot.displayObject("wg_friend").visible = is_open && is_taken;

  Button& btn_add_friend = slot.button("btn_add_friend");
  btn_add_friend.visible = is_open && !is_taken;
  btn_add_friend.onClick([this, slot_idx] { on_assign_miner_click_fn_(slot_idx); });
}

void Screen_Mine::assignMiner(const GameSession& session, std::size_t slot_idx) {
  const std::string& worker = mine(session).slots.at(slot_idx);
  showWorker(*slots_.at(slot_idx), session, worker);
}

// `worker` is the id of a friend, or InventoryBuildingMine::MINER.
void Screen_Mine::showWorker(Symbol& slot, const GameSession& session, const std::string& worker) {
  slot.displayObject("wg_friend").visible = true;
  slot.displayObject("btn_add_friend").visible = false;
  const bool is_robot = worker == InventoryBuildingMine::MINER;
  slot.displayObject("wg_friend.wg_miner").visible = is_robot;
  Symbol& wg_socialuser = slot.symbol("wg_friend.wg_socialuser");
  wg_socialuser.visible = !is_robot;
  if (!is_robot) showFriend(wg_socialuser, session, worker);
}

// Shows the name and picture of a friend, whose id is `id`.
void Screen_Mine::showFriend(Symbol& wg_socialuser, const GameSession& session, const std::string& id) {
  TextField& lbl_name = wg_socialuser.textField("lbl_name");
  DisplayObject& wg_missing_user = wg_socialuser.displayObject("wg_missing_user");
  const auto found = session.socialuser_map.find(id);
  const bool is_still_friend = found != session.socialuser_map.end();
  wg_missing_user.visible = !is_still_friend;
  if (!is_still_friend) {
    lbl_name.setText(gui.language.tr("Давний друг", "Old friend"));
    return;
  }

  const platform::SocialNetworkUser& user = found->second;
  lbl_name.setText(core::TruncateName(user.first_name, user.last_name, /*max_len=*/12));
  const runtime::Rectangle place = wg_missing_user.getBounds(&wg_socialuser);
  constexpr double loading_wheel_diameter = 15, loading_wheel_hole = 5;  // shown until the picture is loaded
  const auto avatar = gui.images.GetAvatarInstance(
      {user.pic_small_url, user.pic_normal_url, user.pic_big_url}, place.width, place.height,
      loading_wheel_diameter, loading_wheel_hole, gui::ImageLoaderCache::AVATAR_NORMAL_SIZE);
  wg_socialuser.replaceChild(avatar, "avatar", place.x, place.y);
}

void Screen_Mine::updateEstimatedMinings(const GameSession& session) {
  const std::uint32_t load = session.mineReward(mine(session));
  lbl_mined_value_.setText(core::FormatPrice(load));
}

// While the mine is working, shows the time until its load is ready. Then shows the load, and the button that
// collects it.
void Screen_Mine::update(const GameSession& session) {
  const InventoryBuildingMine& building = mine(session);
  const bool is_working = building.regenerating();
  lbl_timer_.visible = is_working;
  wg_clock_icon_.visible = is_working;
  wg_icon_.visible = !is_working;
  lbl_mined_value_.visible = !is_working;
  btn_collect.visible = !is_working;
  if (!is_working) return;

  const double seconds_left = *building.regen_end_time - session.clock.now();
  const auto whole_seconds = std::lround(std::floor(seconds_left));
  if (shown_seconds_ == whole_seconds) return;  // the text would be the same
  shown_seconds_ = whole_seconds;
  lbl_timer_.setText(core::FormatClockTimeInterval(seconds_left * 1000));
}

}  // namespace lobby
