// Shows the player's own world and handles taps on it. Each visit creates a new widget.
#pragma once

#include <functional>
#include <optional>
#include <span>

#include "lobby/worldmap/hex_map_widget.h"
#include "lobby/worldmap/world_map_renderer.h"
#include "platform/options_manager.h"

namespace lobby {

class WorldMapWidget : public HexMapWidget {
 public:
  // `encounter_rng` determines what is discovered. `last_target` keeps the view's position for the next
  // visit.
  WorldMapWidget(gui::Gui& gui, platform::OptionsManager& options, runtime::PRNG& encounter_rng,
                 std::optional<runtime::Point>& last_target);

  // Creates the player's world. Call this before the widget gets onto the stage. `storage` contains the cells
  // that the server has stored. The returned map exists longer than the widget.
  std::shared_ptr<WorldMap> fillupBossWorldmap(std::uint32_t tile_seed,
                                               std::span<const std::uint32_t> storage,
                                               bool boss_ressurection_allowed,
                                               std::optional<CustomObject> object = {});
  void removeCustomObject() { object_.reset(); }

  // Callbacks for taps
  std::function<void(int x, int y, const core::Cell& cell)> discoverable_clicked;
  // A chest, a mine or a living boss. `cell_index` is its slot in the server's storage.
  std::function<void(const core::Cell& cell, int x, int y, std::uint32_t cell_index)> encounter_touched;
  std::function<void(const core::Cell& cell, int x, int y)> dead_boss_touched;  // only if it can be revived
  std::function<void(const CustomObject& object)> object_picked;
  std::function<void(const core::Cell& cell)> idle_clicked;  // for cells where nothing can be done now

 private:
  enum class Action { none, pick_object, discover, use_encounter, revive_boss, explain_idle_cell };
  struct TapTarget {
    Action action = Action::none;
    Picked picked = {};  // the cell, unless the action is `none` or `pick_object`
  };

  std::unique_ptr<HexMapRenderer> makeRenderer() override;
  void viewportMoved() override { last_target_ = viewport_.target; }
  void onLeftStage() override;
  bool clickable(runtime::Point stage_point) const override;
  void tap(runtime::Point stage_point) override;
  bool isOnCompass(runtime::Point stage_point) const;
  bool isOnObject(runtime::Point stage_point) const;
  TapTarget targetAt(runtime::Point stage_point) const;
  std::optional<Picked> pickCellOrBoss(runtime::Point stage_point) const;
  Action actionFor(const core::Cell& cell) const;
  void pickObject();
  void tapEncounter(const Picked& picked);
  void tapIdleCell(const core::Cell& cell);

  platform::OptionsManager& options_;
  runtime::PRNG& encounter_rng_;
  std::optional<runtime::Point>& last_target_;
  std::optional<CustomObject> object_;
  bool boss_ressurection_allowed_ = false;
};

}  // namespace lobby
