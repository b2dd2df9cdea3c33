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

  // Callbacks
  std::function<void(int x, int y, const core::Cell& cell)> discoverable_clicked;
  // `cell_index` is the encounter's slot in the server's storage, or 0 for a dead boss that is to be revived.
  std::function<void(core::Cell cell, int x, int y, std::uint32_t cell_index, bool ressurecting_boss)>
      encounter_touched;
  std::function<void(const CustomObject& object)> object_picked;
  std::function<void(const core::Cell& cell)> idle_clicked;  // for cells where nothing can be done now

 private:
  std::unique_ptr<HexMapRenderer> makeRenderer() override;
  void viewportMoved() override { last_target_ = viewport_.target; }
  void onLeftStage() override;
  bool clickable(runtime::Point stage_point) const override;
  void tap(runtime::Point stage_point) override;
  bool isOnCompass(runtime::Point stage_point) const;
  bool isOnObject(runtime::Point stage_point) const;
  std::optional<Picked> pickCellOrBoss(runtime::Point stage_point) const;
  void tapCell(const Picked& picked);
  void tapEncounter(const core::Cell& cell, int x, int y);
  void tapIdleCell(const core::Cell& cell);

  platform::OptionsManager& options_;
  runtime::PRNG& encounter_rng_;
  std::optional<runtime::Point>& last_target_;
  std::optional<CustomObject> object_;
  bool boss_ressurection_allowed_ = false;
};

}  // namespace lobby
