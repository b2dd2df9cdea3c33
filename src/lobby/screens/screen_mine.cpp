#include "lobby/screens/screen_mine.h"

#include <cmath>

#include "core/formats.h"
#include "gui/gui.h"
#include "lobby/dialogs/resource_icon.h"
#include "lobby/rules/building_kinds.h"
#include "platform/static_config.h"

namespace lobby {

static constexpr std::size_t perRow = platform::StaticConfig::MINERS_PER_TIER;

Screen_Mine::Screen_Mine(Gui& gui) : Screen(gui, "asset_dlg_mine") {
  wg_list_.setPosition(wg_mask_.position());
  wg_mask_.visible = false;
}

std::optional<std::string_view> Screen_Mine::title() const { return gui.language.tr("ШАХТА", "MINE"); }

// Extends the list to the bottom edge of the display.
void Screen_Mine::layoutControls(double height) {
  Screen::layoutControls(height);
  wg_list_.scrollRectangle = runtime::Rectangle{0, 0, wg_mask_.getBounds(this).width, height - wg_list_.y};
}

const InventoryBuildingMine& Screen_Mine::mine(const GameSession& session) const {
  const auto* mine = dynamic_cast<const InventoryBuildingMine*>(session.user.inventoryBuilding(sku_id_));
  ASSERT(mine, sku_id_.c_str());
  return *mine;
}

void Screen_Mine::fillup(const GameSession& session, const std::string& sku_id, AssignMiner on_click) {
  sku_id_ = sku_id;
  on_assign_miner_click_fn_ = std::move(on_click);
  wg_rows_.removeChildren();
  slots_.clear();
  first_miner_row_for_tutorial = nullptr;
  const BuildingKind::Mine& dug = BuildingKind::of(sku_id).mine;
  wg_image_.texture = gui.picture(dug.picture);
  showResource(*this, dug.resource);
  const ServerVariables& variables = session.server_vars;
  const std::size_t open =
      static_cast<std::size_t>(std::max(variables.buildingValue(sku_id, mine(session).level(), 2), 0)) /
      perRow;
  std::vector<double> pages;
  double y = 0;
  for (std::size_t row = 0; row < variables.buildingRows(sku_id); ++row) {
    Symbol& added = addRow(session, row, row < open);
    added.setPosition({4, y});
    if (row == 0) first_miner_row_for_tutorial = &added;
    pages.push_back(y);
    y += added.bounds().height + 4;
  }
  const auto former = std::exchange(
      wg_pages_,
      std::make_shared<PageNavigationWidget>(gui, wg_navigation_bar_, "asset_btn_navigation_mark",
                                             std::move(pages), PageNavigationWidget::Direction::vertical,
                                             [this](double top, int) { wg_rows_.y = -top; }));
  wg_pages_->showSamePageAs(former.get());
  if (former) removeChild(*former);
  addChild(wg_pages_);
  updateEstimatedMinings(session);
  shown_seconds_.reset();
  update(session);
}

Symbol& Screen_Mine::addRow(const GameSession& session, std::size_t row, bool isOpen) {
  Symbol& added = wg_rows_.make<Symbol>(gui, "asset_mc_miners_row");
  added.textField("lbl_level").setText(gui.language.tr("Ур. %1", "Lvl. %1", {row + 1}));
  added.textField("lbl_header")
      .setText(gui.language.tr("Каждый занятый слот дает +%1% к выработке",
                               "Each occupied slot adds %1% to the production",
                               {session.server_vars.BUILDING_MINE_MINER_EFFECT}));
  const std::vector<std::string>& workers = mine(session).slots;
  for (std::size_t i = 0; i < perRow; ++i) {
    const std::size_t index = row * perRow + i;
    Symbol& slot = added.symbol("wg_slot" + std::to_string(i + 1));
    slots_.push_back(&slot);
    const bool isTaken = !workers.at(index).empty();
    if (isTaken) showWorker(slot, session, workers[index]);
    slot.displayObject("wg_locked").visible = !isOpen;
    slot.displayObject("wg_friend").visible = isOpen && isTaken;
    Button& add = slot.button("btn_add_friend");
    add.visible = isOpen && !isTaken;
    add.onClick([this, index] { on_assign_miner_click_fn_(index); });
  }
  return added;
}

void Screen_Mine::assignMiner(const GameSession& session, std::size_t slot_idx) {
  showWorker(*slots_.at(slot_idx), session, mine(session).slots.at(slot_idx));
}

void Screen_Mine::showWorker(Symbol& slot, const GameSession& session, const std::string& content) {
  const bool isRobot = content == InventoryBuildingMine::MINER;
  slot.displayObject("wg_friend").visible = true;
  slot.displayObject("btn_add_friend").visible = false;
  slot.displayObject("wg_friend.wg_miner").visible = isRobot;
  Symbol& user = slot.symbol("wg_friend.wg_socialuser");
  user.visible = !isRobot;
  if (isRobot) return;
  const auto known = session.socialuser_map.find(content);
  const bool isKnown = known != session.socialuser_map.end();
  DisplayObject& missing = user.displayObject("wg_missing_user");
  missing.visible = !isKnown;
  user.textField("lbl_name")
      .setText(isKnown ? core::TruncateName(known->second.first_name, known->second.last_name, 12)
                       : gui.language.tr("Давний друг", "Old friend"));
  if (!isKnown) return;
  const runtime::Rectangle place = missing.getBounds(&user);
  const platform::SocialNetworkUser& who = known->second;
  user.replaceChild(
      gui.images.GetAvatarInstance({who.pic_small_url, who.pic_normal_url, who.pic_big_url}, place.width,
                                   place.height, 15, 5, gui::ImageLoaderCache::AVATAR_NORMAL_SIZE),
      "avatar", place.x, place.y);
}

void Screen_Mine::updateEstimatedMinings(const GameSession& session) {
  lbl_mined_value_.setText(core::FormatPrice(session.mineReward(mine(session))));
}

void Screen_Mine::update(const GameSession& session) {
  const InventoryBuildingMine& mine = this->mine(session);
  const bool isWorking = mine.regenerating();
  lbl_timer_.visible = wg_clock_icon_.visible = isWorking;
  wg_icon_.visible = lbl_mined_value_.visible = btn_collect.visible = !isWorking;
  if (!isWorking) return;
  const double left = *mine.regen_end_time - session.clock.now();
  const auto seconds = std::lround(std::floor(left));
  if (shown_seconds_ == seconds) return;
  shown_seconds_ = seconds;
  lbl_timer_.setText(core::FormatClockTimeInterval(left * 1000));
}

}  // namespace lobby
