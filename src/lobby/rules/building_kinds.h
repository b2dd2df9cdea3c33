// Every building of the game, a player's or his clan's. Catalogue, prices, shop, game server, dialogs and
// boards walk these rows: a new building needs nothing else but its picture and its prices.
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
    CLAN = 1,        // a clan's, which its leader builds
    FOR_SALE = 2,    // any other is there from the start
    UPGRADABLE = 4,  // can be upgraded: BUILDINGS_UPGRADE_... has the prices, BUILDINGS_CONFIG_... the values
    HAS_SCREEN = 8,  // has a view of its own
    NEEDED_FOR_CITADEL = 16,  // holds back its clan's citadel until it stands as high
  };
  // What stands for %1 in `effect`
  enum Value {
    NUMBER,  // the first value of the level, as it is
    TIER,    // a league's cards
    POINTS,
    LEVEL,  // the level itself: such a building has no values
  };

  struct Mine {
    const char* resource = nullptr;  // a ResourceType
    const char* picture = nullptr;   // on its screen
    core::Text found{};              // said to who empties it
    std::optional<platform::Metric::Id> collect_metric{};
  };

  std::string_view id;
  core::Text name;
  core::Text tagline;  // for who doesn't own it yet
  core::Text effect;   // for who does; of a mine, what is dug there
  Value value = NUMBER;
  std::string_view place;   // on its board: "smith" stands at wg_smith and is built with btn_selector_smith
  std::string_view symbol;  // its picture: a layout
  std::uint32_t traits = 0;
  Mine mine{};                                           // what is dug there; none: it is no mine
  std::optional<platform::Metric::Id> upgrade_metric{};  // the analytics event

  bool is(Trait trait) const { return traits & trait; }
  bool isMine() const { return mine.resource; }
  std::string key() const;  // in the names of its prices: "GOLDMINE" of "bld_goldmine"

  static const std::span<const BuildingKind> all;
  static const BuildingKind& of(std::string_view id);

 private:
  static const BuildingKind rows_[];
};

}  // namespace lobby
