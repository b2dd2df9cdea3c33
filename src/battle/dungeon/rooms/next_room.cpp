#include "battle/dungeon/rooms/next_room.h"

#include <stdexcept>

#include "battle/dungeon/mode_dungeon.h"
#include "runtime/lists.h"

namespace battle {

namespace {

constexpr int ordinaryRooms = 15;
const std::array<std::string, 2> riddleMaps{"dung_9", "dung_13"};

// Names the side in an error message.
std::string textFor(Side side) {
  switch (side) {
    case Side::any:
      return "any side";
    case Side::bottom:
      return "the bottom";
    case Side::right:
      return "the right";
    case Side::top:
      return "the top";
    case Side::left:
      return "the left";
  }
  return "";
}

Room::Kind KindOfRoom(const Dungeon& dungeon, int roomIndex) {
  const bool isBossRoom = roomIndex == dungeon.bossRoom || dungeon.isTest;  // in test runs, every room is
  const bool hasBoss = !dungeon.bossName.empty();
  if (isBossRoom && hasBoss) return Room::bossRoom;
  if (roomIndex == dungeon.treasureRoom) return Room::treasureRoom;
  return Room::ordinaryRoom;
}

// Returns the names of all maps from which the room can be drawn.
std::vector<std::string> MapsFor(Room::Kind kind, const ModeDungeon& mode) {
  const Dungeon& dungeon = mode.dungeon;
  if (kind == Room::bossRoom) {
    const CardInfo& boss = *mode.game.cards.find(dungeon.bossName);
    return {"dung_boss_" + boss.element};  // such as "dung_boss_fire"
  }
  if (kind == Room::treasureRoom) return {"dung_treasure"};
  const bool isFirstRoomGiven = !dungeon.firstRoom.empty();
  if (mode.roomIndex() == 0 && isFirstRoomGiven) return {dungeon.firstRoom};

  std::vector<std::string> maps;
  for (int i = 0; i < ordinaryRooms; ++i) maps.push_back("dung_" + std::to_string(i));
  return maps;
}

// Returns null if the map is invalid or the room can't be entered from this side.
std::unique_ptr<Room> TryRoom(ModeDungeon& mode, Room::Kind kind, const std::string& map, Side enteredBy) {
  try {
    auto room = std::make_unique<Room>(mode, kind, map);
    const bool canBeEntered = !room->cells.entries(enteredBy).empty();
    if (canBeEntered) return room;
  } catch (const std::runtime_error& error) {
    mode.game.application.log.once(error.what());
  }
  return nullptr;
}

}  // namespace

// Draws a map. If the hero can't enter its room, another one is drawn.
std::unique_ptr<Room> MakeNextRoom(ModeDungeon& mode, Side enteredBy) {
  const Room::Kind kind = KindOfRoom(mode.dungeon, mode.roomIndex());
  std::vector<std::string> maps = MapsFor(kind, mode);
  while (!maps.empty()) {
    const int index = mode.game.random.RandomIndex(maps.size());
    const std::string map = maps[index];
    std::unique_ptr<Room> room = TryRoom(mode, kind, map, enteredBy);
    if (room) return room;

    std::erase(maps, map);
    const bool hasRiddle = runtime::holds(riddleMaps, map);
    if (!hasRiddle) continue;
    for (const std::string& riddleMap : riddleMaps) std::erase(maps, riddleMap);  // they count as one map
  }
  throw std::runtime_error("no room of the dungeon can be entered from " + textFor(enteredBy));
}

}  // namespace battle
