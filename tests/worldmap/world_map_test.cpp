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

// The player's world has 64 by 64 cells. The castle is at (32, 32), and tests explore the cell above it.
struct World : testing::Test {
  World() { clock.setGametime(100); }

  std::uint32_t stateAt(int x, int y) const { return Cell::DecodeState(map.storageCell(x, y)); }
  int count(std::uint32_t state) const {
    return static_cast<int>(std::ranges::count(map.full_storage(), state, Cell::DecodeState));
  }
  // Generates a map of which nothing has been explored.
  void generateMap(std::uint32_t seed) { map.fillup(seed, {}, {}); }
  // Generates maps from different seeds until the first discovery finds `wanted`.
  void discoverUntil(Cell::Encounter wanted) {
    for (std::uint32_t seed = 1; seed < 200; ++seed) {
      rng = runtime::PRNG(seed);
      generateMap(7);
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
  generateMap(7);
  std::string bytes;
  for (const std::uint32_t cell : map.full_storage()) runtime::put(bytes, cell);
  EXPECT_EQ(crc32(0, reinterpret_cast<const Bytef*>(bytes.data()), bytes.size()), 0x7A2D6EC4)
      << "players would find other land, since only the cells that they have explored are stored";
  std::array<int, 4> lands{};
  for (const std::uint32_t cell : map.full_storage()) ++lands[Cell::Decode(cell).setting_id];
  EXPECT_THAT(lands, ElementsAre(1057, 1042, 992, 1005)) << "sand, grass, lava, snow";
}

TEST_F(World, newMapIsOnlyOpenAroundTheCastle) {
  generateMap(7);
  EXPECT_EQ(count(Cell::STATE_DISCOVERABLE), 6) << "the castle's neighbors";
  EXPECT_EQ(count(Cell::STATE_MISTYFOG), 12) << "the cells behind them";
  EXPECT_EQ(map.knownCellsNumber(), 0u);
  EXPECT_EQ(map.storageCell(-1, 0), WorldMap::OUTSIDE);
  EXPECT_EQ(map.storageCell(0, 64), WorldMap::OUTSIDE) << "the map has 64 rows";
}

// The random generator would draw nothing but zeros from seed 0.
TEST_F(World, seed0GeneratesTheMapOfSeed65536) {
  generateMap(0);
  const std::vector<std::uint32_t> first(map.full_storage().begin(), map.full_storage().end());
  generateMap(65536);
  EXPECT_TRUE(std::ranges::equal(first, map.full_storage()));
}

// The server stores changed cells as words, in numbered slots. The last valid word of a cell counts.
TEST_F(World, storedCellsReplaceGeneratedOnes) {
  const auto word = [](Cell cell, int x, int y) {
    return CellWord::PackCellWithCoords(cell.storageValue(), x, y);
  };
  const Cell empty{.setting_id = 0, .tile_id = 3, .state = 4};
  const Cell chest{.setting_id = 1,
                   .tile_id = 2,
                   .state = Cell::STATE_DISCOVERED,
                   .content = Cell::CONTENT_ENCOUNTER,
                   .encounter = Cell::ENCOUNTER_CHEST,
                   .encounter_value = 2};
  const Cell withUnknownTile{.setting_id = 0, .tile_id = 12, .state = 4},
      withUnknownState{.setting_id = 3, .tile_id = 0, .state = 5},
      withUnknownChest{.state = 4, .content = 1, .encounter = 2, .encounter_value = 3};
  const std::vector<std::uint32_t> words{word(empty, 5, 6), word(chest, 5, 6), word(withUnknownTile, 7, 7),
                                         word(withUnknownState, 7, 7), word(withUnknownChest, 7, 7)};
  EXPECT_EQ(CellWord::unpack(CellWord::pack(words)), words);

  generateMap(7);
  const std::uint32_t generated = map.storageCell(7, 7);
  map.fillup(7, {}, words);
  EXPECT_EQ(Cell::Decode(map.storageCell(5, 6)), chest);
  EXPECT_EQ(map.storageCell(7, 7), generated) << "invalid cells should be ignored";
  EXPECT_EQ(map.findEncounterCellIndex(5, 6), 1u) << "the chest is in the second slot";
  EXPECT_EQ(map.findEncounterCellIndex(7, 7), WorldMap::NO_SLOT);
  EXPECT_EQ(map.knownCellsNumber(), 5u) << "each word uses a slot";

  // Counting the cells also lists them, by their first words, even if later ones replace these.
  std::vector<std::uint32_t> firstWordOfEachCell;
  EXPECT_EQ(WorldMap::CountKnownCells(words, &firstWordOfEachCell), 2u);
  EXPECT_THAT(firstWordOfEachCell, ElementsAre(words[0], words[2]));
}

TEST(StoredCells, brokenMapDataAreRejected) {
  const std::string good = CellWord::pack(std::vector<std::uint32_t>(500, 123456789));
  for (std::size_t length = 0; length < good.size() - 4; ++length) {  // more than four characters are missing
    EXPECT_THROW(CellWord::unpack(good.substr(0, length)), std::runtime_error) << length;
  }
  std::string altered = good;
  altered[good.size() / 2] = altered[good.size() / 2] == 'A' ? 'B' : 'A';
  EXPECT_THROW(CellWord::unpack(altered), std::runtime_error);
  EXPECT_THROW(CellWord::unpack(runtime::toBase64(runtime::deflate("1234567"))), std::runtime_error)
      << "7 bytes aren't whole words";
}

// The queue contains two numbers for each changed cell: its slot on the server, and the cell with its
// coordinates.
TEST_F(World, discoveryOpensItsNeighborsAndQueuesTheChanges) {
  discoverUntil(Cell::NO_ENCOUNTER);
  EXPECT_EQ(stateAt(32, 31), Cell::STATE_DISCOVERED);
  EXPECT_EQ(stateAt(32, 30), Cell::STATE_DISCOVERABLE);
  EXPECT_EQ(stateAt(32, 29), Cell::STATE_MISTYFOG);
  EXPECT_THAT(map.extraChances(), ElementsAre(0, 15, 15, 15))
      << "nothing was found, so a resource, a boss and a chest should be likelier by 15 next time";
  EXPECT_EQ(map.explorationPointsUsed(), 1u);
  const auto queue = map.storageQueue();
  const std::uint32_t firstCell = queue[1], secondCell = queue[3];
  EXPECT_EQ(firstCell & CellWord::COORD_BITS_MASK, CellWord::PackCoords(32, 31))
      << "the discovery comes first";
  const std::string begin = "0;" + std::to_string(firstCell) + ";1;" + std::to_string(secondCell) + ";";
  EXPECT_THAT(map.storageQueueText(), testing::StartsWith(begin));

  // The same cell again, a misty one, one in the fog, and one outside the map
  const std::size_t length = queue.size();
  for (const auto& [x, y] : {std::pair{32, 31}, {32, 29}, {0, 0}, {-1, 70}}) {
    const bool isDiscovered = map.discoverTile(x, y);
    EXPECT_FALSE(isDiscovered) << x << ", " << y;
  }
  EXPECT_EQ(map.storageQueue().size(), length);
}

// tileDiscoveringProcess returns the progress of the animation that opens them: 1 only once, and then NaN.
TEST_F(World, neighborsOfADiscoveryOpenWithin800Milliseconds) {
  discoverUntil(Cell::NO_ENCOUNTER);
  EXPECT_EQ(map.tileDiscoveringProcess(), 0);
  clock.advance(0.4);
  EXPECT_NEAR(map.tileDiscoveringProcess(), 0.4 / 0.8, 1e-9);
  clock.advance(1);
  EXPECT_EQ(map.tileDiscoveringProcess(), 1);
  EXPECT_TRUE(std::isnan(map.tileDiscoveringProcess()));
}

// The server stores changed cells in numbered slots. The queue contains the slots and cells for the next
// request.
TEST_F(World, changedCellKeepsItsSlotUntilItIsSent) {
  discoverUntil(Cell::NO_ENCOUNTER);
  const std::uint32_t usedSlots = map.knownCellsNumber(), cell = map.storageCell(32, 31);
  map.upsertStorageCell(32, 31, cell);
  EXPECT_EQ(map.knownCellsNumber(), usedSlots) << "a changed cell keeps its slot";
  map.flushStorageQueue();  // a request contains the changes
  EXPECT_EQ(map.explorationPointsUsed(), 0u);
  map.upsertStorageCell(32, 31, cell);
  EXPECT_EQ(map.storageQueue()[0], usedSlots) << "once a cell was sent, its next change gets a new slot";
}

// The boss is at (32, 31), above the castle.
TEST_F(World, bossBlocksItsNeighborsUntilDefeated) {
  std::vector<Cell::Encounter> reported;
  map.on_encounter_found = [&](Cell::Encounter encounter) { reported.push_back(encounter); };
  discoverUntil(Cell::ENCOUNTER_BOSS);
  EXPECT_EQ(reported.back(), Cell::ENCOUNTER_BOSS);
  EXPECT_EQ(map.findEncounterCellIndex(32, 31), 0u) << "the boss is in the first slot";
  EXPECT_EQ(stateAt(32, 30), Cell::STATE_DISCOVERABLE_LOCKED);
  EXPECT_EQ(stateAt(33, 31), Cell::STATE_DISCOVERABLE_LOCKED)
      << "a boss also locks cells that were open before";
  EXPECT_EQ(stateAt(32, 32), Cell::STATE_DISCOVERED) << "the castle is explored already";

  const bool isDiscovered = map.discoverTile(32, 33);
  EXPECT_TRUE(isDiscovered) << "this cell isn't beside the boss";
  EXPECT_EQ(stateAt(33, 31), Cell::STATE_DISCOVERABLE_LOCKED);
  map.unlockBossNeighbors(32, 31);
  EXPECT_EQ(stateAt(32, 30), Cell::STATE_DISCOVERABLE);
}

TEST_F(World, defeatedBossCanBeResurrectedOnce) {
  discoverUntil(Cell::ENCOUNTER_BOSS);
  Cell boss = Cell::Decode(map.storageCell(32, 31));
  boss.content = Cell::CONTENT_CONSUMED_ENCOUNTER;
  map.upsertStorageCell(32, 31, boss.storageValue());
  EXPECT_EQ(map.findEncounterCellIndex(32, 31), WorldMap::NO_SLOT);

  const std::uint32_t index = boss.bossIndex();
  map.ressurectBoss(boss, 32, 31);
  EXPECT_EQ(Cell::Decode(map.storageCell(32, 31)), boss);
  EXPECT_EQ(boss.bossIndex(), index) << "the same boss should fight again";
  EXPECT_FALSE(boss.isDeadBoss());
  EXPECT_TRUE(map.ressurectionPointUsed());
  EXPECT_THROW(map.ressurectBoss(boss, 32, 31), runtime::AssertionError);
}

// The tiles of each land fill a table with 200 entries, from which new maps draw.
TEST(Tiles, mapTilesAreChosenWithTheRightFrequencies) {
  const std::vector<int> entriesByTile[] = {
      /*sand=*/{0, 38, 38, 19, 19, 19, 19, 10, 10, 19, 5, 4},
      /*grass=*/{42, 42, 21, 21, 21, 11, 5, 11, 11, 11, 4, 0, 0, 0, 0, 0},
      /*lava=*/{43, 43, 22, 11, 5, 11, 22, 22, 11, 5, 5, 0, 0, 0, 0, 0},
      /*snow=*/{40, 40, 20, 20, 10, 10, 20, 5, 5, 10, 20}};
  for (std::uint32_t setting = 0; setting < 4; ++setting) {
    std::vector<int> counted(tilesOf(setting).size());
    for (const std::uint8_t tile : rollTableOf(setting)) ++counted.at(tile);
    EXPECT_EQ(counted, entriesByTile[setting]) << setting;
    for (const Tile& tile : tilesOf(setting)) {
      EXPECT_EQ(tile.chances[0] + tile.chances[1] + tile.chances[2] + tile.chances[3], 100u)
          << tile.filename << ": nothing, a resource, a boss or a chest must be found";
    }
  }
}

// A cell is a hex, 145.08 wide and 88.946 high.
TEST(Places, pointsOnTheMapMatchTheirCells) {
  EXPECT_NEAR(centerOf({1, 0}).x, 108.81, 1e-9) << "the next column is three quarters of a hex to the right";
  EXPECT_NEAR(centerOf({1, 0}).y, 44.4732, 1e-3) << "and half a hex lower";
  for (const core::OffsetCoord cell : {core::OffsetCoord{0, 0}, {33, 12}, {-7, -3}, {63, 63}}) {
    const runtime::Point center = centerOf(cell);
    for (const runtime::Point insideTheHex : {runtime::Point{0, 0}, {33, 40}, {-70, 0}}) {
      EXPECT_EQ(cellAt(center + insideTheHex), cell) << cell.col << ", " << cell.row;
    }
  }
  EXPECT_EQ(distanceFromCenterWorldspace({32, 32}), 0);
  EXPECT_NEAR(distanceFromCenterWorldspace({32, 31}), 88.946, 1e-3) << "the next row is a hex away";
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

// Returns a map file of 16 by 16 cells. The land's first three tiles repeat, and a shield marks (15, 1).
Record mapFile(const char* land) {
  constexpr int size = 16, firstTile = 1, firstMark = 20, shield = firstMark + 2;
  Record terrain = Record::array(), marks = Record::array();
  for (int i = 0; i < size * size; ++i) {
    terrain.push_back(firstTile + i % 3);
    marks.push_back(i == 1 * size + 15 ? shield : i % 20 == 0 ? firstMark : 0);
  }
  return {{"width", size},
          {"height", size},
          {"tilesets",
           {{{"source", std::string("../tiles/") + land + ".tsx"}, {"firstgid", firstTile}},
            {{"firstgid", firstMark}}}},
          {"layers", {{{"data", terrain}}, {{"data", marks}}}}};
}

// In the file, the land's first three tiles repeat, and a shield marks (15, 1).
TEST_F(World, mapFileBecomesTheFieldOfAClanWar) {
  constexpr std::uint32_t sand = 0, snow = 3;
  map.fillupUsingMapFile(mapFile("sand"));
  EXPECT_EQ(map.size(), 16);
  EXPECT_EQ(Cell::Decode(map.storageCell(0, 0)),
            (Cell{.setting_id = sand, .tile_id = 1, .state = Cell::STATE_CLANWAR_PASSABLE}))
      << "the file's first sand tile is our tile 1, since tile 0 is only used beyond the map";
  EXPECT_EQ(Cell::Decode(map.storageCell(2, 0)),
            (Cell{.setting_id = sand, .tile_id = 3, .state = Cell::STATE_CLANWAR_UNPASSABLE}))
      << "nobody can pass the third sand tile";
  EXPECT_EQ(Cell::Decode(map.storageCell(15, 1)).encounter, Cell::ENCOUNTER_CHEST)
      << "in clan wars, this is a shield";
  EXPECT_EQ(map.storageCell(16, 0), WorldMap::OUTSIDE);
  EXPECT_EQ(WorldMap(clock).findEncounterCellIndex(1, 1), WorldMap::NO_SLOT) << "a new map has no encounters";
  map.fillupUsingMapFile(mapFile("snow"));
  EXPECT_EQ(Cell::Decode(map.storageCell(0, 0)),
            (Cell{.setting_id = snow, .tile_id = 0, .state = Cell::STATE_CLANWAR_PASSABLE}));
}

TEST_F(World, brokenMapFileIsRejected) {
  generateMap(7);
  const std::vector<std::uint32_t> before(map.full_storage().begin(), map.full_storage().end());
  const std::pair<const char*, Record> faults[] = {
      {"/width", 15},
      {"/height", "high"},
      {"/tilesets/0/source", "sand"},
      {"/tilesets/0/firstgid", nullptr},
      {"/tilesets/1", 7},
      {"/layers", Record::array()},
      {"/layers/0/data", {1, 2, 3}},
      {"/layers/0/data/255", 0},            // no tile
      {"/layers/0/data/255", 40},           // an unknown tile
      {"/layers/0/data/255", 2147483649u},  // a rotated tile
      {"/layers/1/data/255", -1.5},
  };
  for (const auto& [place, value] : faults) {
    Record raw = mapFile("grass");
    raw[Record::json_pointer(place)] = value;
    EXPECT_THROW(map.fillupUsingMapFile(raw), std::runtime_error) << place;
  }
  EXPECT_THROW(map.fillupUsingMapFile(nullptr), std::runtime_error);
  EXPECT_TRUE(std::ranges::equal(before, map.full_storage())) << "the previous map should stay";
}

}  // namespace
}  // namespace lobby
