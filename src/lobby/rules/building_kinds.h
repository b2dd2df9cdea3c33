// All buildings of players and clans. The catalogue, prices, shop, game server, dialogs and boards use these
// rows: a new building only needs a row, its picture and its prices.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "core/language.h"
#include "platform/metric.h"

namespace lobby {

struct BuildingKind {
  enum Trait : std::uint32_t {
    CLAN = 1,        // a clan's building, which only its leader can build
    FOR_SALE = 2,    // can be built; the other buildings exist from the start
    UPGRADABLE = 4,  // the server's BUILDINGS_UPGRADE_... lists the prices, BUILDINGS_CONFIG_... the effects
    HAS_SCREEN = 8,
    NEEDED_FOR_CITADEL = 16,  // must reach the citadel's level before the citadel can be upgraded
  };
  enum Value {
    NUMBER,  // the first value configured for the building's level
    TIER,    // the name of a card tier
    POINTS,
    LEVEL,  // the level itself, for buildings without configured values
  };

  struct Mine {
    const char* resource = nullptr;  // a ResourceType
    core::Text resource_name{};      // such as "coins"
    const char* picture = nullptr;   // shown on the mine's screen
    core::Text found{};              // the message when the player collects the resource
    std::optional<platform::Metric::Id> collect_metric{};
  };

  std::string_view id;
  core::Text name;
  core::Text tagline;       // shown to players who don't own it yet
  core::Text effect = {};   // shown to its owners; mines show their yield instead
  Value value = NUMBER;     // what replaces %1 in `effect`
  std::string_view place;   // name of its place on the board: "smith" for wg_smith and btn_selector_smith
  std::string_view symbol;  // the layout that shows it
  std::uint32_t traits = 0;
  Mine mine{};  // only set for mines
  std::optional<platform::Metric::Id> upgrade_metric{};

  bool is(Trait trait) const { return traits & trait; }
  bool isMine() const { return mine.resource; }
  std::string key() const;  // its name in the server's variables: "GOLDMINE" for "bld_goldmine"

  static const std::span<const BuildingKind> all;
  static const BuildingKind& of(std::string_view id);  // throws if the id is unknown

 private:
  static const BuildingKind rows_[];
};

}  // namespace lobby
