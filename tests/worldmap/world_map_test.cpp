#include "lobby/worldmap/world_map.h"

#include <gmock/gmock.h>
#include <zlib.h>

#include <algorithm>
#include <cmath>
#include <nlohmann/json.hpp>
#include <set>

#include "lobby/rules/all_items_database.h"
#include "lobby/rules/enums.h"
#include "lobby/worldmap/places.h"
#include "lobby/worldmap/tiles.h"
#include "runtime/bytes.h"
#include "runtime/log.h"

namespace lobby {
namespace {

using core::Cell, core::CellWord, runtime::Record, testing::ElementsAre;

struct World : testing::Test {
  World() { clock.setGametime(100); }

  std::uint32_t stateAt(int x, int y) const { return Cell::DecodeState(map.storageCell(x, y)); }
  int count(std::uint32_t state) const {
    return static_cast<int>(std::ranges::count(map.full_storage(), state, Cell::DecodeState));
  }
  // Generates maps from different seeds until the first discovery finds `wanted`.
  void discoverUntil(Cell::Encounter wanted) {
    for (std::uint32_t seed = 1; seed < 200; ++seed) {
      rng = runtime::PRNG(seed);
      map.fillup(7, {}, {});
      map.discoverTile(32, 31);
      if (Cell::Decode(map.storageCell(32, 31)).encounter == wanted) return;
    }
    FAIL() << "no seed leads to this encounter";
  }

  core::GameClock clock;
  runtime::PRNG rng{1};
  WorldMap map{clock, rng, runtime::PRNG(5)};
};

TEST_F(World, sameSeedGeneratesTheSameMap) {
  map.fillup(7, {}, {});
  std::string bytes;
  for (const std::uint32_t cell : map.full_storage()) runtime::put(bytes, cell);
  EXPECT_EQ(crc32(0, reinterpret_cast<const Bytef*>(bytes.data()), bytes.size()), 0x7A2D6EC4);
  EXPECT_EQ(count(Cell::STATE_DISCOVERABLE), 6);
  EXPECT_EQ(count(Cell::STATE_MISTYFOG), 12);
  EXPECT_EQ(map.knownCellsNumber(), 0u);
  std::array<int, 4> lands{};
  for (const std::uint32_t cell : map.full_storage()) ++lands[Cell::Decode(cell).setting_id];
  EXPECT_THAT(lands, ElementsAre(1057, 1042, 992, 1005));
  EXPECT_EQ(map.storageCell(-1, 0), WorldMap::OUTSIDE);
  EXPECT_EQ(map.storageCell(0, 64), WorldMap::OUTSIDE);

  WorldMap other(clock, rng, runtime::PRNG(5));
  other.fillup(0, {}, {});
  std::vector<std::uint32_t> first(other.full_storage().begin(), other.full_storage().end());
  other.fillup(65536, {}, {});
  EXPECT_TRUE(std::ranges::equal(first, other.full_storage())) << "seed 0 generates its own map, too";
}

TEST_F(World, storedCellsReplaceGeneratedOnes) {
  const auto word = [](Cell cell, int x, int y) {
    return CellWord::PackCellWithCoords(cell.storageValue(), x, y);
  };
  const Cell chest{1, 2, Cell::STATE_DISCOVERED, Cell::CONTENT_ENCOUNTER, Cell::ENCOUNTER_CHEST, 2};
  const std::vector<std::uint32_t> words{
      word({0, 3, 4}, 5, 6), word(chest, 5, 6), word({0, 12, 4}, 7, 7),  // the last one has an unknown tile
      word({3, 0, 5}, 7, 7),                                             // an unknown state
      word({0, 0, 4, 1, 2, 3}, 7, 7)                                     // an unknown chest
  };
  EXPECT_EQ(CellWord::unpack(CellWord::pack(words)), words);
  map.fillup(7, {}, {});
  const std::uint32_t grown = map.storageCell(7, 7);
  map.fillup(7, {}, words);
  EXPECT_EQ(Cell::Decode(map.storageCell(5, 6)), chest);
  EXPECT_EQ(map.storageCell(7, 7), grown);
  EXPECT_EQ(map.findEncounterCellIndex(5, 6), 1u);
  EXPECT_EQ(map.findEncounterCellIndex(7, 7), WorldMap::NO_SLOT);
  EXPECT_EQ(map.knownCellsNumber(), 5u);
  std::vector<std::uint32_t> cells;
  EXPECT_EQ(WorldMap::CountKnownCells(words, &cells), 2u);
  EXPECT_THAT(cells, ElementsAre(words[0], words[2]));
}

TEST(StoredCells, brokenMapDataAreRejected) {
  const std::string good = CellWord::pack(std::vector<std::uint32_t>(500, 123456789));
  for (std::size_t length = 0; length < good.size() - 4; ++length) {
    EXPECT_THROW(CellWord::unpack(good.substr(0, length)), std::runtime_error) << length;
  }
  std::string altered = good;
  altered[good.size() / 2] = altered[good.size() / 2] == 'A' ? 'B' : 'A';
  EXPECT_THROW(CellWord::unpack(altered), std::runtime_error);
  EXPECT_THROW(CellWord::unpack(runtime::toBase64(runtime::deflate("1234567"))), std::runtime_error);
}

TEST_F(World, discoveryOpensItsNeighborsAndQueuesTheChanges) {
  discoverUntil(Cell::NO_ENCOUNTER);
  EXPECT_EQ(stateAt(32, 31), Cell::STATE_DISCOVERED);
  EXPECT_EQ(stateAt(32, 30), Cell::STATE_DISCOVERABLE);
  EXPECT_EQ(stateAt(32, 29), Cell::STATE_MISTYFOG);
  EXPECT_THAT(map.extraChances(), ElementsAre(0, 15, 15, 15));
  EXPECT_EQ(map.explorationPointsUsed(), 1u);
  const auto queue = map.storageQueue();
  EXPECT_EQ(queue[1] & CellWord::COORD_BITS_MASK, CellWord::PackCoords(32, 31))
      << "the discovery comes first";
  const std::string begin = "0;" + std::to_string(queue[1]) + ";1;" + std::to_string(queue[3]) + ";";
  EXPECT_THAT(map.storageQueueText(), testing::StartsWith(begin));

  const std::size_t length = queue.size();
  for (const auto& [x, y] : {std::pair{32, 31}, {32, 29}, {0, 0}, {-1, 70}}) {
    EXPECT_FALSE(map.discoverTile(x, y)) << x << ", " << y;
  }
  EXPECT_EQ(map.storageQueue().size(), length);

  EXPECT_EQ(map.tileDiscoveringProcess(), 0);
  clock.advance(0.4);
  EXPECT_NEAR(map.tileDiscoveringProcess(), 0.5, 1e-9);
  clock.advance(1);
  EXPECT_EQ(map.tileDiscoveringProcess(), 1);
  EXPECT_TRUE(std::isnan(map.tileDiscoveringProcess()));

  const std::uint32_t taken = map.knownCellsNumber(), cell = map.storageCell(32, 31);
  map.upsertStorageCell(32, 31, cell);
  EXPECT_EQ(map.knownCellsNumber(), taken) << "a changed cell keeps its slot";
  map.flushStorageQueue();
  EXPECT_EQ(map.explorationPointsUsed(), 0u);
  map.upsertStorageCell(32, 31, cell);
  EXPECT_EQ(map.storageQueue()[0], taken)
      << "once the server has stored a cell, its next change gets a new slot";
}

TEST_F(World, bossBlocksItsNeighborsUntilDefeated) {
  std::vector<Cell::Encounter> heard;
  map.on_encounter_found = [&](Cell::Encounter encounter) { heard.push_back(encounter); };
  discoverUntil(Cell::ENCOUNTER_BOSS);
  EXPECT_EQ(heard.back(), Cell::ENCOUNTER_BOSS);
  EXPECT_EQ(map.findEncounterCellIndex(32, 31), 0u);
  EXPECT_EQ(stateAt(32, 30), Cell::STATE_DISCOVERABLE_LOCKED);
  EXPECT_EQ(stateAt(33, 31), Cell::STATE_DISCOVERABLE_LOCKED)
      << "a boss also locks cells that were open before";
  EXPECT_EQ(stateAt(32, 32), Cell::STATE_DISCOVERED);
  EXPECT_TRUE(map.discoverTile(32, 33));
  EXPECT_EQ(stateAt(33, 31), Cell::STATE_DISCOVERABLE_LOCKED);
  map.unlockBossNeighbors(32, 31);
  EXPECT_EQ(stateAt(32, 30), Cell::STATE_DISCOVERABLE);

  Cell boss = Cell::Decode(map.storageCell(32, 31));
  boss.content = Cell::CONTENT_CONSUMED_ENCOUNTER;
  map.upsertStorageCell(32, 31, boss.storageValue());
  EXPECT_EQ(map.findEncounterCellIndex(32, 31), WorldMap::NO_SLOT);
  const std::uint32_t index = boss.bossIndex();
  map.ressurectBoss(boss, 32, 31);
  EXPECT_EQ(Cell::Decode(map.storageCell(32, 31)), boss);
  EXPECT_EQ(boss.bossIndex(), index);
  EXPECT_FALSE(boss.isDeadBoss());
  EXPECT_TRUE(map.ressurectionPointUsed());
  EXPECT_THROW(map.ressurectBoss(boss, 32, 31), runtime::AssertionError);
}

TEST(Tiles, mapTilesAreChosenWithTheRightFrequencies) {
  const std::vector<int> shares[] = {{0, 38, 38, 19, 19, 19, 19, 10, 10, 19, 5, 4},
                                     {42, 42, 21, 21, 21, 11, 5, 11, 11, 11, 4, 0, 0, 0, 0, 0},
                                     {43, 43, 22, 11, 5, 11, 22, 22, 11, 5, 5, 0, 0, 0, 0, 0},
                                     {40, 40, 20, 20, 10, 10, 20, 5, 5, 10, 20}};
  for (std::uint32_t setting = 0; setting < 4; ++setting) {
    std::vector<int> counted(tilesOf(setting).size());
    for (const std::uint8_t tile : rollTableOf(setting)) ++counted.at(tile);
    EXPECT_EQ(counted, shares[setting]) << setting;
    for (const Tile& tile : tilesOf(setting)) {
      EXPECT_EQ(tile.chances[0] + tile.chances[1] + tile.chances[2] + tile.chances[3], 100u) << tile.filename;
    }
  }
}

TEST(Places, pointsOnTheMapMatchTheirCells) {
  EXPECT_NEAR(centerOf({1, 0}).x, 108.81, 1e-9);
  EXPECT_NEAR(centerOf({1, 0}).y, 44.4732, 1e-3);
  for (const core::OffsetCoord cell : {core::OffsetCoord{0, 0}, {33, 12}, {-7, -3}, {63, 63}}) {
    const runtime::Point center = centerOf(cell);
    for (const runtime::Point aside : {runtime::Point{0, 0}, {33, 40}, {-70, 0}}) {
      EXPECT_EQ(cellAt(center + aside), cell) << cell.col << ", " << cell.row;
    }
  }
  EXPECT_EQ(distanceFromCenterWorldspace({32, 32}), 0);
  EXPECT_NEAR(distanceFromCenterWorldspace({32, 31}), 88.946, 1e-3);
}

TEST_F(World, everyBossCardIsGuardedByABoss) {
  const AllItemsDatabase items(std::make_shared<bridge::CardDatabase>());
  std::set<std::string_view> guarded;
  for (std::uint32_t land = 0; land < Cell::SETTING_NUM; ++land) {
    for (const std::string_view id : map.getPossibleBossCards(land)) guarded.insert(id);
  }
  for (const std::string& id : items.cards_by_tier[CardTierType::NO_TIER].units) {
    const bool isBoss = items.find<InventoryUnitCardSKU>(id)->subtier == CardSubtierType::SUBTIER_BOSS;
    EXPECT_EQ(guarded.contains(id), isBoss) << "does a boss guard " << id << "?";
  }
}

Record field(const char* land) {
  Record terrain = Record::array(), marks = Record::array();
  for (int i = 0; i < 16 * 16; ++i) {
    terrain.push_back(1 + i % 3);
    marks.push_back(i == 31 ? 22 : i % 20 == 0 ? 20 : 0);
  }
  return {{"width", 16},
          {"height", 16},
          {"tilesets",
           {{{"source", std::string("../tiles/") + land + ".tsx"}, {"firstgid", 1}}, {{"firstgid", 20}}}},
          {"layers", {{{"data", terrain}}, {{"data", marks}}}}};
}

TEST_F(World, mapFileBecomesTheFieldOfAClanWar) {
  map.fillupUsingMapFile(field("sand"));
  EXPECT_EQ(map.size(), 16);
  EXPECT_EQ(Cell::Decode(map.storageCell(0, 0)), (Cell{0, 1, Cell::STATE_CLANWAR_PASSABLE}));
  EXPECT_EQ(Cell::Decode(map.storageCell(2, 0)), (Cell{0, 3, Cell::STATE_CLANWAR_UNPASSABLE}));
  EXPECT_EQ(Cell::Decode(map.storageCell(15, 1)).encounter, Cell::ENCOUNTER_CHEST);
  EXPECT_EQ(map.storageCell(16, 0), WorldMap::OUTSIDE);
  EXPECT_EQ(WorldMap(clock).findEncounterCellIndex(1, 1), WorldMap::NO_SLOT);
  map.fillupUsingMapFile(field("snow"));
  EXPECT_EQ(Cell::Decode(map.storageCell(0, 0)), (Cell{3, 0, Cell::STATE_CLANWAR_PASSABLE}));
}

TEST_F(World, brokenMapFileIsRejected) {
  map.fillup(7, {}, {});
  const std::vector<std::uint32_t> before(map.full_storage().begin(), map.full_storage().end());
  const std::pair<const char*, Record> faults[] = {
      {"/width", 15},
      {"/height", "high"},
      {"/tilesets/0/source", "sand"},
      {"/tilesets/0/firstgid", nullptr},
      {"/tilesets/1", 7},
      {"/layers", Record::array()},
      {"/layers/0/data", {1, 2, 3}},
      {"/layers/0/data/255", 0},
      {"/layers/0/data/255", 40},
      {"/layers/0/data/255", 2147483649u},
      {"/layers/1/data/255", -1.5},
  };
  for (const auto& [place, value] : faults) {
    Record raw = field("grass");
    raw[Record::json_pointer(place)] = value;
    EXPECT_THROW(map.fillupUsingMapFile(raw), std::runtime_error) << place;
  }
  EXPECT_THROW(map.fillupUsingMapFile(nullptr), std::runtime_error);
  EXPECT_TRUE(std::ranges::equal(before, map.full_storage()));
}

}  // namespace
}  // namespace lobby
