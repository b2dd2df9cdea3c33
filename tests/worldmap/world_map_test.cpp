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
#include "runtime/compression.h"
#include "runtime/encodings.h"
#include "runtime/log.h"

namespace lobby {
namespace {

using core::Cell, core::CellWord, runtime::Record, testing::ElementsAre;

// The player's world has 64 by 64 cells, with the castle in the middle.
struct World : testing::Test {
  World() { clock.setGametime(100); }

  std::uint32_t storedAt(core::OffsetCoord cell) const { return map.storageCell(cell.col, cell.row); }
  Cell cellAt(core::OffsetCoord cell) const { return Cell::Decode(storedAt(cell)); }
  std::uint32_t stateAt(core::OffsetCoord cell) const { return cellAt(cell).state; }
  int count(std::uint32_t state) const {
    return static_cast<int>(std::ranges::count(map.full_storage(), state, Cell::DecodeState));
  }
  // Returns all cells of the map.
  std::vector<std::uint32_t> allCells() const {
    return {map.full_storage().begin(), map.full_storage().end()};
  }
  // Generates a map of which nothing has been explored.
  void generateMap(std::uint32_t seed = 7) { map.fillup(seed, {}, {}); }
  // Explores the cell above the castle. Generates maps with other random numbers until `wanted` is found
  // there.
  void exploreAndFind(std::uint32_t wanted) {
    for (std::uint32_t seed = 1; seed < 200; ++seed) {
      rng = runtime::PRNG(seed);
      generateMap();
      map.discoverTile(explored.col, explored.row);
      if (cellAt(explored).encounter == wanted) return;
    }
    FAIL() << "no seed leads to this encounter";
  }
  // Changes what exploreAndFind has found, as after a boss's defeat.
  void useUpEncounter() {
    Cell cell = cellAt(explored);
    cell.content = usedUpEncounter;
    map.upsertStorageCell(explored.col, explored.row, cell.storageValue());
  }

  // The numbers that stand for the states and contents of cells in stored maps
  static constexpr std::uint32_t misty = 1, discoverable = 2, locked = 3, discovered = 4;
  static constexpr std::uint32_t containsEncounter = 1, usedUpEncounter = 2;
  static constexpr std::uint32_t nothing = 0, boss = 1, chest = 2;

  static constexpr core::OffsetCoord castle{32, 32};
  static constexpr core::OffsetCoord explored{32, 31};        // the cell above the castle
  static constexpr core::OffsetCoord behindExplored{32, 30};  // seen from the castle
  static constexpr core::OffsetCoord twoBehindExplored{32, 29};
  static constexpr core::OffsetCoord besideCastleAndExplored{33, 31};

  core::GameClock clock;
  runtime::PRNG rng{1};
  WorldMap map{clock, rng, runtime::PRNG(5)};
};

TEST_F(World, sameSeedGeneratesTheSameMap) {
  generateMap(/*seed=*/7);

  std::string bytes;
  for (const std::uint32_t cell : map.full_storage()) runtime::put(bytes, cell);
  const auto checksum = crc32(0, reinterpret_cast<const Bytef*>(bytes.data()), bytes.size());
  EXPECT_EQ(checksum, 0x7A2D6EC4)
      << "players would find other land, since only the cells that they have explored are stored";
}

TEST_F(World, eachLandFillsAboutAQuarterOfTheMap) {
  generateMap();

  std::array<int, 4> cellsOfLands{};
  for (const std::uint32_t cell : map.full_storage()) {
    const std::uint32_t land = Cell::Decode(cell).setting_id;
    ++cellsOfLands[land];
  }
  EXPECT_THAT(cellsOfLands, ElementsAre(1057, 1042, 992, 1005)) << "sand, grass, lava and snow";
}

TEST_F(World, newMapIsOnlyOpenAroundTheCastle) {
  generateMap();

  EXPECT_EQ(count(discoverable), 6) << "the castle's neighbors";
  EXPECT_EQ(count(misty), 12) << "the cells behind them";
  EXPECT_EQ(map.changes().knownCellsNumber(), 0u) << "the server has stored no cells";
  EXPECT_EQ(map.storageCell(-1, 0), WorldMap::OUTSIDE);
  EXPECT_EQ(map.storageCell(0, 64), WorldMap::OUTSIDE) << "the map has 64 rows";
}

// The random generator would draw nothing but zeros from seed 0.
TEST_F(World, seed0GeneratesTheMapOfSeed65536) {
  generateMap(0);
  const std::vector<std::uint32_t> mapOfSeed0 = allCells();

  generateMap(65536);

  EXPECT_TRUE(allCells() == mapOfSeed0);
}

// The server stores changed cells as words, in numbered slots.
struct StoredWorld : World {
  // Returns the word for a cell at these coordinates.
  static std::uint32_t word(const Cell& cell, int x, int y) {
    return CellWord::PackCellWithCoords(cell.storageValue(), x, y);
  }
  // Generates the same map as `generateMap()`, and replaces the cells that the server has stored.
  void generateMapWith(const std::vector<std::uint32_t>& words) {
    map.fillup(/*tile_seed=*/7, /*extra_chances=*/{}, words);
  }
  const Cell emptyCell{.setting_id = 0, .tile_id = 3, .state = discovered};
  const Cell cellWithChest{.setting_id = 1,
                           .tile_id = 2,
                           .state = discovered,
                           .content = containsEncounter,
                           .encounter = chest,
                           .encounter_value = 2};
};

TEST_F(StoredWorld, lastStoredWordOfACellReplacesTheGeneratedOne) {
  generateMapWith({word(emptyCell, 5, 6), word(cellWithChest, 5, 6)});

  EXPECT_EQ(cellAt({5, 6}), cellWithChest);
  EXPECT_EQ(map.changes().findEncounterCellIndex(5, 6), 1u) << "the chest is in the second slot";
  EXPECT_EQ(map.changes().knownCellsNumber(), 2u) << "each word uses a slot";
}

TEST_F(StoredWorld, invalidStoredCellsAreIgnored) {
  generateMap();
  const std::uint32_t generated = map.storageCell(7, 7);

  const struct {
    const char* fault;
    Cell cell;
  } cases[] = {
      {"an unknown tile of sand", {.setting_id = 0, .tile_id = 12, .state = discovered}},
      {"an unknown state", {.setting_id = 3, .tile_id = 0, .state = 5}},
      {"an unknown chest",
       {.state = discovered, .content = containsEncounter, .encounter = chest, .encounter_value = 3}}};
  for (const auto& [fault, cell] : cases) {
    SCOPED_TRACE(fault);
    generateMapWith({word(cell, 7, 7)});
    EXPECT_EQ(map.storageCell(7, 7), generated);
    EXPECT_EQ(map.changes().findEncounterCellIndex(7, 7), WorldChanges::NO_SLOT);
    EXPECT_EQ(map.changes().knownCellsNumber(), 1u) << "the word still uses a slot on the server";
  }
}

// Cells are counted even if their words are invalid.
TEST_F(StoredWorld, wordsOfTheSameCellAreCountedOnce) {
  const std::uint32_t first = word(emptyCell, 5, 6);
  const std::uint32_t changed = word(cellWithChest, 5, 6);  // the same cell, after a chest was found there
  const std::uint32_t otherCell = word({.tile_id = 12, .state = discovered}, 7, 7);  // an unknown tile

  std::vector<std::uint32_t> firstWordOfEachCell;
  const std::uint32_t numCells =
      WorldChanges::CountKnownCells({{first, changed, otherCell}}, &firstWordOfEachCell);

  EXPECT_EQ(numCells, 2u);
  EXPECT_THAT(firstWordOfEachCell, ElementsAre(first, otherCell));
}

TEST_F(StoredWorld, packedWordsAreRestored) {
  const std::vector<std::uint32_t> words{word(emptyCell, 5, 6), word(cellWithChest, 7, 7)};

  const std::string text = CellWord::pack(words);

  EXPECT_EQ(CellWord::unpack(text), words);
}

TEST(StoredCells, brokenMapDataAreRejected) {
  const std::string good = CellWord::pack(std::vector<std::uint32_t>(500, 123456789));
  for (std::size_t length = 0; length < good.size(); ++length) {
    const std::string truncated = good.substr(0, length);
    EXPECT_THROW(CellWord::unpack(truncated), std::runtime_error) << length;
  }

  std::string altered = good;
  char& character = altered[good.size() / 2];
  character = character == 'A' ? 'B' : 'A';
  EXPECT_THROW(CellWord::unpack(altered), std::runtime_error);

  const std::string sevenBytes = runtime::toBase64(runtime::deflate("1234567"));
  EXPECT_THROW(CellWord::unpack(sevenBytes), std::runtime_error) << "7 bytes aren't whole words";
}

TEST_F(World, discoveryOpensItsNeighbors) {
  exploreAndFind(nothing);

  EXPECT_EQ(stateAt(explored), discovered);
  EXPECT_EQ(stateAt(behindExplored), discoverable);
  EXPECT_EQ(stateAt(twoBehindExplored), misty);
  EXPECT_THAT(map.extraChances(), ElementsAre(0, 15, 15, 15))
      << "nothing was found, so a resource, a boss and a chest should be likelier by 15 next time";
}

// The queue contains two numbers for each changed cell: its slot on the server, and the cell with its
// coordinates. Slots are counted from 0.
TEST_F(World, discoveryQueuesTheChangedCellsForTheServer) {
  exploreAndFind(nothing);

  const std::span<const std::uint32_t> queue = map.changes().storageQueue();
  const std::uint32_t discovery = queue[1], firstNeighbor = queue[3];
  EXPECT_EQ(CellWord::x(discovery), 32u);
  EXPECT_EQ(CellWord::y(discovery), 31u) << "the explored cell comes first";
  const std::string discoveryInSlot0 = "0;" + std::to_string(discovery) + ";";
  const std::string neighborInSlot1 = "1;" + std::to_string(firstNeighbor) + ";";
  EXPECT_THAT(map.changes().storageQueueText(), testing::StartsWith(discoveryInSlot0 + neighborInSlot1));
}

TEST_F(World, onlyOpenCellsCanBeDiscovered) {
  exploreAndFind(nothing);
  const std::size_t queueBefore = map.changes().storageQueue().size();

  EXPECT_FALSE(map.discoverTile(explored.col, explored.row)) << "it is already discovered";
  EXPECT_FALSE(map.discoverTile(twoBehindExplored.col, twoBehindExplored.row)) << "it is misty";
  EXPECT_FALSE(map.discoverTile(0, 0)) << "it is in the fog";
  EXPECT_FALSE(map.discoverTile(-1, 70)) << "it is outside the map";
  EXPECT_EQ(map.changes().storageQueue().size(), queueBefore) << "nothing should have changed";
}

// The neighbors open in an animation. tileDiscoveringProcess returns its progress: 1 only once, and then NaN.
TEST_F(World, neighborsOfADiscoveryOpenWithin800Milliseconds) {
  exploreAndFind(nothing);
  EXPECT_EQ(map.tileDiscoveringProcess(), 0);

  clock.advance(0.4);
  EXPECT_NEAR(map.tileDiscoveringProcess(), 0.4 / 0.8, 1e-9);

  clock.advance(1);
  EXPECT_EQ(map.tileDiscoveringProcess(), 1);
  EXPECT_TRUE(std::isnan(map.tileDiscoveringProcess()));
}

// The server stores changed cells in slots, which are numbered from 0. The queue contains the slots and cells
// for the next request.
TEST_F(World, changedCellKeepsItsSlotUntilItIsSent) {
  exploreAndFind(nothing);
  const std::uint32_t numUsedSlots = map.changes().knownCellsNumber();
  const std::uint32_t cell = storedAt(explored);

  map.upsertStorageCell(explored.col, explored.row, cell);
  EXPECT_EQ(map.changes().knownCellsNumber(), numUsedSlots) << "a changed cell keeps its slot";

  map.flushStorageQueue();  // a request contains the changes
  map.upsertStorageCell(explored.col, explored.row, cell);
  const std::uint32_t slotOfFirstChange = map.changes().storageQueue()[0];
  const std::uint32_t firstNewSlot = numUsedSlots;
  EXPECT_EQ(slotOfFirstChange, firstNewSlot) << "of each cell, the server uses the last slot";
}

TEST_F(World, explorationPointsAreSentOnlyOnce) {
  exploreAndFind(nothing);
  EXPECT_EQ(map.changes().explorationPointsUsed(), 1u);

  map.flushStorageQueue();  // a request contains the changes and the used points

  EXPECT_EQ(map.changes().explorationPointsUsed(), 0u);
}

TEST_F(World, discoveredBossIsReported) {
  std::uint32_t lastReported = nothing;
  map.on_encounter_found = [&](Cell::Encounter encounter) { lastReported = encounter; };

  exploreAndFind(boss);

  EXPECT_EQ(lastReported, boss);
}

TEST_F(World, bossBlocksItsNeighborsUntilDefeated) {
  exploreAndFind(boss);
  EXPECT_EQ(stateAt(behindExplored), locked);
  EXPECT_EQ(stateAt(besideCastleAndExplored), locked) << "a boss also locks cells that were open before";
  EXPECT_EQ(stateAt(castle), discovered) << "the castle is explored already";

  map.flushStorageQueue();  // a request contains the changes so far
  map.unlockBossNeighbors(explored.col, explored.row);
  EXPECT_EQ(stateAt(behindExplored), discoverable);
  EXPECT_EQ(stateAt(besideCastleAndExplored), discoverable);
  const std::size_t numUnlocked = 6 - 1;  // all neighbors but the castle
  EXPECT_EQ(map.changes().storageQueue().size(), 2 * numUnlocked)
      << "the server should store each unlocked cell, with its slot";
}

// Usually, discovering a cell opens all its neighbors.
TEST_F(World, otherDiscoveriesDoNotOpenWhatABossBlocks) {
  exploreAndFind(boss);
  const core::OffsetCoord blocked = besideCastleAndExplored;
  const core::OffsetCoord belowBlocked{33, 32};

  EXPECT_TRUE(map.discoverTile(belowBlocked.col, belowBlocked.row));

  EXPECT_NE(cellAt(belowBlocked).encounter, boss) << "another boss would block the cell, too";
  EXPECT_EQ(stateAt(blocked), locked);
}

// The server stores encounters in numbered slots. The first one is 0.
TEST_F(World, encounterHasASlotUntilItIsUsedUp) {
  EXPECT_EQ(map.changes().findEncounterCellIndex(1, 1), WorldChanges::NO_SLOT)
      << "a new map has no encounters";

  exploreAndFind(boss);
  EXPECT_EQ(map.changes().findEncounterCellIndex(explored.col, explored.row), 0u);

  useUpEncounter();
  EXPECT_EQ(map.changes().findEncounterCellIndex(explored.col, explored.row), WorldChanges::NO_SLOT);
}

TEST_F(World, defeatedBossCanBeResurrectedOnce) {
  exploreAndFind(boss);
  const Cell withLivingBoss = cellAt(explored);
  useUpEncounter();  // the boss is defeated
  Cell cell = cellAt(explored);
  EXPECT_TRUE(cell.isDeadBoss());

  map.ressurectBoss(cell, explored.col, explored.row);  // also changes `cell`

  EXPECT_FALSE(cell.isDeadBoss());
  EXPECT_EQ(cell.bossIndex(), withLivingBoss.bossIndex()) << "the same boss should fight again";
  EXPECT_EQ(cellAt(explored), cell);
  EXPECT_TRUE(map.changes().ressurectionPointUsed());
  EXPECT_THROW(map.ressurectBoss(cell, explored.col, explored.row), runtime::AssertionError)
      << "before the next request to the server, only one boss can be resurrected";
}

// New maps draw their tiles from a table with 200 entries for each land. These numbers mustn't change,
// because players would find other land in the cells that they haven't explored. Tiles without entries are
// only used elsewhere, such as in clan wars.
TEST(Tiles, mapTilesAreChosenWithTheRightFrequencies) {
  const std::vector<int> entriesByTile[] = {
      /*sand=*/{0, 38, 38, 19, 19, 19, 19, 10, 10, 19, 5, 4},
      /*grass=*/{42, 42, 21, 21, 21, 11, 5, 11, 11, 11, 4, 0, 0, 0, 0, 0},
      /*lava=*/{43, 43, 22, 11, 5, 11, 22, 22, 11, 5, 5, 0, 0, 0, 0, 0},
      /*snow=*/{40, 40, 20, 20, 10, 10, 20, 5, 5, 10, 20}};
  for (std::uint32_t land = 0; land < 4; ++land) {
    std::vector<int> counted(tilesOf(land).size());
    for (const std::uint8_t tile : rollTableOf(land)) ++counted.at(tile);
    EXPECT_EQ(counted, entriesByTile[land]) << "land " << land;
  }
}

TEST(Tiles, chancesOfDiscoveriesAddUpTo100Percent) {
  for (std::uint32_t land = 0; land < 4; ++land) {
    for (const Tile& tile : tilesOf(land)) {
      const auto [nothing, resource, boss, chest] = tile.chances;
      EXPECT_EQ(nothing + resource + boss + chest, 100u) << tile.filename;
    }
  }
}

// A cell is a hex, 145.08 wide and 88.946 high.
TEST(Places, cellsAreArrangedInAHoneycomb) {
  const runtime::Point nextColumn = centerOf({1, 0});  // the cell (0, 0) is at (0, 0)
  EXPECT_NEAR(nextColumn.x, 108.81, 1e-9) << "three quarters of a hex to the right";
  EXPECT_NEAR(nextColumn.y, 44.4732, 1e-3) << "half a hex lower";

  const core::OffsetCoord middle{32, 32}, nextRow{32, 31};
  EXPECT_EQ(distanceFromCenterWorldspace(middle), 0);
  EXPECT_NEAR(distanceFromCenterWorldspace(nextRow), 88.946, 1e-3) << "the height of a hex";
}

// A cell is a hex, 145.08 wide and 88.946 high.
TEST(Places, pointsOnTheMapMatchTheirCells) {
  const core::OffsetCoord cells[] = {{0, 0}, {33, 12}, {-7, -3}, {63, 63}};
  const runtime::Point center{0, 0}, nearLowerEdge{33, 40}, nearLeftCorner{-70, 0};  // relative to the center
  for (const core::OffsetCoord cell : cells) {
    for (const runtime::Point insideTheHex : {center, nearLowerEdge, nearLeftCorner}) {
      EXPECT_EQ(cellAt(centerOf(cell) + insideTheHex), cell) << cell.col << ", " << cell.row;
    }
  }
}

// A defeated boss can leave a shard of a boss card, which depends on the land.
TEST_F(World, bossesGuardAllBossCardsAndNoOthers) {
  const AllItemsDatabase items(std::make_shared<bridge::CardDatabase>());

  std::set<std::string_view> guardedCards;
  for (std::uint32_t land = 0; land < Cell::SETTING_NUM; ++land) {
    for (const std::string_view id : map.getPossibleBossCards(land)) guardedCards.insert(id);
  }

  std::set<std::string_view> bossCards;
  for (const std::string& id : items.cards_by_tier[CardTierType::NO_TIER].units) {  // boss cards have no tier
    const auto* card = items.find<InventoryUnitCardSKU>(id);
    if (card->subtier == CardSubtierType::SUBTIER_BOSS) bossCards.insert(id);
  }
  EXPECT_EQ(guardedCards, bossCards);
}

// Returns a map file of 16 by 16 cells. From left to right, the land's first three tiles repeat, and a shield
// marks (15, 1).
Record mapFile(const char* land) {
  constexpr int size = 16;
  constexpr int firstTile = 1, firstMark = 20;  // numbers by which the file refers to tiles and marks
  constexpr int shield = firstMark + 2, noMark = 0;
  Record terrain = Record::array(), marks = Record::array();
  for (int i = 0; i < size * size; ++i) {  // row by row
    terrain.push_back(firstTile + i % 3);
    const bool hasOtherMark = i % 20 == 0;
    marks.push_back(hasOtherMark ? firstMark : noMark);
  }
  marks[/*row*/ 1 * size + /*column*/ 15] = shield;
  return {{"width", size},
          {"height", size},
          {"tilesets",
           {{{"source", std::string("../tiles/") + land + ".tsx"}, {"firstgid", firstTile}},
            {{"firstgid", firstMark}}}},
          {"layers", {{{"data", terrain}}, {{"data", marks}}}}};
}

// The file's first row contains the land's first three tiles again and again. A shield marks (15, 1).
TEST_F(World, mapFileBecomesTheFieldOfAClanWar) {
  constexpr std::uint32_t sand = 0, snow = 3;
  constexpr std::uint32_t passable = 0, unpassable = 2;  // states of cells in clan wars

  map.fillupUsingMapFile(mapFile("sand"));
  EXPECT_EQ(map.size(), 16);
  EXPECT_EQ(map.storageCell(16, 0), WorldMap::OUTSIDE) << "the last column is 15";
  EXPECT_EQ(cellAt({0, 0}), (Cell{.setting_id = sand, .tile_id = 1, .state = passable}))
      << "the file's first sand tile is our tile 1, since tile 0 is only used beyond the map";
  EXPECT_EQ(cellAt({2, 0}), (Cell{.setting_id = sand, .tile_id = 3, .state = unpassable}))
      << "nobody can pass the third sand tile";
  EXPECT_EQ(cellAt({15, 1}).encounter, chest) << "in clan wars, this is a shield";

  map.fillupUsingMapFile(mapFile("snow"));
  EXPECT_EQ(cellAt({0, 0}), (Cell{.setting_id = snow, .tile_id = 0, .state = passable}))
      << "only sand has an additional tile for the area beyond the map";
}

TEST_F(World, brokenMapFileIsRejected) {
  generateMap();
  const std::vector<std::uint32_t> before = allCells();

  // Each case replaces one value of a valid file.
  const struct {
    const char* place;
    Record value;
    const char* fault;
  } cases[] = {
      {"/width", 15, "the map isn't square"},
      {"/height", "high", "not a number"},
      {"/tilesets/0/source", "sand", "not the path of a file"},
      {"/tilesets/0/firstgid", nullptr, "the number of the first tile is missing"},
      {"/tilesets/1", 7, "not a set of marks"},
      {"/layers", Record::array(), "no layers"},
      {"/layers/0/data", {1, 2, 3}, "only three cells"},
      {"/layers/0/data/255", 0, "a cell without a tile"},
      {"/layers/0/data/255", 40, "an unknown tile"},
      {"/layers/0/data/255", 2147483649u, "a rotated tile"},
      {"/layers/1/data/255", -1.5, "not the number of a mark"},
  };
  for (const auto& [place, value, fault] : cases) {
    Record broken = mapFile("grass");
    broken[Record::json_pointer(place)] = value;
    EXPECT_THROW(map.fillupUsingMapFile(broken), std::runtime_error) << place << ": " << fault;
  }
  EXPECT_THROW(map.fillupUsingMapFile(nullptr), std::runtime_error);

  EXPECT_TRUE(allCells() == before) << "the previous map should stay";
}

}  // namespace
}  // namespace lobby
