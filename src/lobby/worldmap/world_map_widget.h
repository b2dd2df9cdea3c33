// One visit to the player's own world.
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
  // The generator draws what is discovered. The last target is where the view was, for the next visit.
  WorldMapWidget(gui::Gui& gui, platform::OptionsManager& options, runtime::PRNG& encounter_rng,
                 std::optional<runtime::Point>& last_target);

  // Before it reaches the stage. The words are the server's, see WorldMap; the map outlives the widget.
  std::shared_ptr<WorldMap> fillupBossWorldmap(std::uint32_t seed, std::span<const std::uint32_t> storage,
                                               bool boss_ressurection_allowed,
                                               std::optional<CustomObject> object = {});
  void removeCustomObject() { object_.reset(); }

  // What its owner hears
  std::function<void(int x, int y, const core::Cell& cell)> discoverable_clicked;  // one that can be
  // The index is its slot in the server's storage, 0 for a dead boss who is to rise again.
  std::function<void(core::Cell cell, int x, int y, std::uint32_t cell_index, bool ressurecting_boss)>
      encounter_touched;
  std::function<void(const CustomObject& object)> object_picked;
  std::function<void(const core::Cell& cell)> idle_clicked;  // there is nothing to do, or not yet

 private:
  std::unique_ptr<HexMapRenderer> makeRenderer() override;
  void viewportMoved() override { last_target_ = viewport_.target; }
  void onLeftStage() override;
  bool clickable(runtime::Point stage_point) const override;
  void tap(runtime::Point stage_point) override;
  bool meetsObject(runtime::Point stage_point) const;
  std::optional<Picked> meant(runtime::Point stage_point) const;  // none outside the map

  platform::OptionsManager& options_;
  runtime::PRNG& encounter_rng_;
  std::optional<runtime::Point>& last_target_;
  std::optional<CustomObject> object_;
  bool boss_ressurection_allowed_ = false;
};

}  // namespace lobby
