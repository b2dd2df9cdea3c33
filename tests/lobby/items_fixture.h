// The catalogue of items, for tests that need no lobby.
#pragma once

#include <gmock/gmock.h>

#include <nlohmann/json.hpp>

#include "core/language.h"
#include "lobby/rules/all_items_database.h"
#include "tests/folders.h"

namespace lobby {

struct ItemsFixture : testing::Test {
  const core::Language language{core::Language::english};
  const AllItemsDatabase items{bridge::loadCardDatabase(applicationFolder() / "assets/data/cards.json")};
};

}  // namespace lobby
