#include "battle/dungeon/mode_dungeon.h"

#include <algorithm>
#include <nlohmann/json.hpp>
#include <stdexcept>
#include <utility>

#include "battle/board/grid.h"
#include "battle/board/input.h"
#include "battle/board/scene.h"
#include "battle/cards/card_cell.h"
#include "battle/dungeon/rooms/room_exit.h"
#include "battle/dungeon/rooms/treasure.h"
#include "battle/dungeon/windows/dungeon_curtain.h"
#include "battle/dungeon/windows/window_dungeon_boss_card.h"
#include "battle/dungeon/windows/window_dungeon_card_select.h"
#include "battle/dungeon/windows/window_dungeon_skills.h"
#include "battle/hud/gui.h"
#include "battle/hud/text_bank.h"
#include "battle/hud/window_plask.h"
#include "battle/hud/window_tools.h"
#include "battle/sound_manager.h"
#include "runtime/lists.h"
#include "runtime/text.h"

namespace battle {

namespace {

constexpr double nearestZoom = 0.5;
constexpr double weaponBonus = 0.5;  // each weapon adds this share of the hero's basic power
constexpr int weaponsInRoom = 3;
constexpr int ordinaryRooms = 15;
const std::array<std::string, 2> puzzles{"dung_9", "dung_13"};  // maps of the rooms with riddles
constexpr const char* summonedCard = "c_yellow_vampire";        // summoned by a boss, so it drops nothing

const runtime::Record& configurationOf(const Game& game) {
  if (!game.dungeonConfig) throw std::runtime_error("the dungeon has no configuration");
  return *game.dungeonConfig;
}

}  // namespace

ModeDungeon::ModeDungeon(Game& game)
    : ModeBase(game), dungeon(configurationOf(game), game.cards, game.application.log), skills(*this) {}
ModeDungeon::~ModeDungeon() = default;

// Life cycle

void ModeDungeon::CreateField() {
  game.application.stage.clearColor = 0x181B20;
  LayRoom(/*enteredBy=*/Side::any);
}

void ModeDungeon::Start() {
  isStarted = true;
  game.scene.autoFitView = false;
  game.playerInput.isBlocked = true;
  toolBar()->BlockAll();
  curtain_ = game.gui.Add(game.make<DungeonCurtain>());
  curtain_->ShowRoom(1);
  curtain_->Brighten();
  ShowRoom();
  game.gui.OpenWindow<WindowDungeonSkills>(*this);
  game.gui.OpenWindow<WindowDungeonCardSelect>(*this);
}

void ModeDungeon::Clear() {
  game.application.stage.clearColor = 0;
  room.reset();
  ModeBase::Clear();
}

void ModeDungeon::StageResized() {
  if (room) ShowRoom();
}

bool ModeDungeon::isAtRest() const {
  const bool isChoosing = isStarted && heroClass == nobody;
  return isEnded || isChoosing || (room && room->phases.isPlayerPhase());
}

void ModeDungeon::UseCard(Entity* tapped, const Placement&) {
  if (tapped && room && room->playerUnit && !isEnded) room->phases.HandleTap(*tapped);
}

// Rooms

void ModeDungeon::LayRoom(Side enteredBy) {
  enteredBy_ = enteredBy;
  weaponsDropped_ = 0;
  turn = 0;

  const Room::Kind kind = KindOfRoom();
  std::vector<std::string> maps = MapsFor(kind);
  while (!maps.empty()) {
    const std::string map = maps[game.random.RandomIndex(maps.size())];
    // If the hero can't enter this room, another map is drawn. The puzzles count as one map.
    const bool isPuzzle = runtime::holds(puzzles, map);
    std::erase_if(maps, [&](const auto& other) {
      return other == map || (isPuzzle && runtime::holds(puzzles, other));
    });
    if (auto newRoom = TryRoom(kind, map, enteredBy)) {
      room = std::move(newRoom);
      return;
    }
  }
  constexpr const char* sides[] = {"any side", "the bottom", "the right", "the top", "the left"};
  const int sideIndex = int(enteredBy) + 1;  // `Side` begins with -1
  throw std::runtime_error(std::string("no room of the dungeon can be entered from ") + sides[sideIndex]);
}

Room::Kind ModeDungeon::KindOfRoom() const {
  const bool isBossRoom = roomIndex == dungeon.bossRoom || dungeon.isTest;  // in test runs, every room is
  if (isBossRoom && !dungeon.bossName.empty()) return Room::bossRoom;
  return roomIndex == dungeon.treasureRoom ? Room::treasureRoom : Room::ordinaryRoom;
}

std::vector<std::string> ModeDungeon::MapsFor(Room::Kind kind) const {
  if (kind == Room::bossRoom) return {"dung_boss_" + game.cards.find(dungeon.bossName)->element};
  if (kind == Room::treasureRoom) return {"dung_treasure"};
  if (roomIndex == 0 && !dungeon.firstRoom.empty()) return {dungeon.firstRoom};
  std::vector<std::string> maps;
  for (int i = 0; i < ordinaryRooms; ++i) maps.push_back("dung_" + std::to_string(i));
  return maps;
}

// Returns null if the map is invalid or the room can't be entered from this side.
std::unique_ptr<Room> ModeDungeon::TryRoom(Room::Kind kind, const std::string& map, Side enteredBy) {
  try {
    auto newRoom = std::make_unique<Room>(*this, kind, map);
    if (!newRoom->entries(enteredBy).empty()) return newRoom;
  } catch (const std::runtime_error& error) {
    game.application.log.once(error.what());
  }
  return nullptr;
}

void ModeDungeon::ChooseHero(int chosenClass) {
  if (heroClass != nobody) return;  // a hero has entered already
  heroClass = chosenClass;
  EnterRoom();
}

void ModeDungeon::EnterRoom() {
  const DungeonStat& stat = dungeon.playerStats[heroClass];
  const auto entries = room->entries(enteredBy_);
  CardCell& entry = *entries[game.random.RandomIndex(entries.size())];
  CardObjectUnitDungeon& hero = room->AddHero(stat, heroClass, entry);
  hero.health = savedHealth_.value_or(hero.health);
  ApplyAllWeapons(weaponBonus);
  room->CloseExitsAt(entry);
  ShowRoom();
  game.playerInput.isBlocked = false;
  toolBar()->UnblockButtons();
  room->phases.Begin();
  if (room->kind == Room::bossRoom) {
    game.gui.OpenWindow<WindowDungeonBossCard>(*room->enemyUnitsList.front());
  }
}

void ModeDungeon::ShowRoom() {
  game.scene.area = room->area();
  game.scene.FitToView(nearestZoom * game.screenScaleFactor);
  const runtime::Point middle = game.scene.area->center();
  game.scene.FocusTo(static_cast<int>(middle.x), static_cast<int>(middle.y));
}

void ModeDungeon::LeaveRoom(const RoomExit& exit) {
  const Side exitSide = sideOf(room->playerUnit->position(), exit.position());
  savedHealth_ = room->playerUnit->health;
  skills.Reset();
  room->phases.End();
  game.playerInput.isBlocked = true;
  toolBar()->BlockAll();
  // The hero enters the next room from the opposite side.
  curtain_->Darken([this, exitSide] { OpenRoom(opposite(exitSide)); });
}

void ModeDungeon::OpenRoom(Side enteredBy) {
  room.reset();
  ++roomIndex;
  curtain_->ShowRoom(roomIndex + 1);
  try {
    LayRoom(enteredBy);
  } catch (const std::runtime_error& error) {
    game.application.log.write(error.what());
    isEnded = true;
    return CompleteRun();
  }
  EnterRoom();
}

void ModeDungeon::ShowPrompt(bool on) { curtain_->ShowPrompt(on); }

// Items

// Sets the hero's power to the usual damage, plus a share of it for each weapon.
void ModeDungeon::ApplyAllWeapons(double bonusPerWeapon) {
  CardObjectUnitDungeon& hero = *room->playerUnit;
  hero.power = hero.stat.damage + static_cast<int>(weaponsTaken_ * hero.stat.damage * bonusPerWeapon);
  hero.SetWeaponEnchant(weaponsTaken_);
}

void ModeDungeon::TakeWeapon() {
  ++weaponsTaken_;
  // The difficulty only counts in this room. In the next one, EnterRoom applies all weapons without it.
  ApplyAllWeapons(weaponBonus * dungeon.difficulty);
}

void ModeDungeon::DropReward(const CardObjectUnitDungeon& enemy) {
  if (enemy.isBoss) {
    bossKilled_ = true;
    AddPrize(*room, *enemy.parentCell, dungeon.bossReward == Dungeon::recipe ? "scroll_key" : "chest_gold");
    game.sounds.PlaySound("treasure_drop");
    EmitParticles(game, "prizeStars", *game.scene.CONTAINER_EFFECTS, enemy.parentCell->position());
    EffectDungeonAngelFlash(game, enemy.parentCell->position());
    return;
  }
  ++killedEnemies_;
  if (enemy.cardInfo->name == summonedCard) return;
  skills.AwardCharge(enemy.position());

  const int draw = game.random.RandomInt(99);  // 0 to 25: a potion, 26 to 49: a weapon, 50 to 99: nothing
  if (draw >= 50) return;
  // After the room's last weapon, enemies drop potions instead.
  const bool isWeapon = draw >= 26 && weaponsDropped_ < weaponsInRoom;
  const runtime::Point place = enemy.parentCell->position();
  if (isWeapon) {
    ++weaponsDropped_;
    AddWeapon(*room, place);
  } else {
    AddPotion(*room, place);
  }
}

// The end of the run

void ModeDungeon::KillPlayer() {
  if (isEnded) return;
  EndRun();
  const auto deathHook = std::exchange(skills.playerDeathHook, nullptr);
  const bool showsResult = !deathHook || deathHook();  // a skill's hook can hide it by returning false
  if (!showsResult) return;
  EndWithResult(bridge::result::DEFEAT, TextBank::BATTLE_RESULT_DEFEAT,
                game.Text(TextBank::DUNGEON_END_DEFEAT));
}

void ModeDungeon::TakePrize() {
  if (room->kind == Room::treasureRoom) {
    chestFound_ = true;
    return EndWithResult(bridge::result::VICTORY, TextBank::DUNGEON_TREASURE_FOUNDED_TITLE,
                         game.Text(TextBank::DUNGEON_TREASURE_FOUNDED_TEXT));
  }
  const bool isRecipe = dungeon.bossReward == Dungeon::recipe;
  chestFound_ = !isRecipe;
  const std::string boss = runtime::toUpper(game.cards.find(dungeon.bossName)->title);
  const char* prize =
      isRecipe ? TextBank::DUNGEON_END_VICTORY_DROP_RECIPE : TextBank::DUNGEON_END_VICTORY_DROP_CHEST;
  EndWithResult(bridge::result::VICTORY, TextBank::BATTLE_RESULT_VICTORY,
                game.Text(TextBank::DUNGEON_END_VICTORY_BOSS) + boss + game.Text(prize));
}

void ModeDungeon::EndRun() {
  isEnded = true;
  skills.Disarm();
  room->phases.End();
}

void ModeDungeon::EndWithResult(const char* result, const char* title, const std::string& text) {
  EndRun();
  CloseQuestions();  // otherwise the player could still retreat and lose the rewards
  battleResult = result;
  WindowPlask::Settings box;
  box.titleType = result;
  box.titleText = game.Text(title);
  box.descriptionText = text;
  box.isInfoPlask = true;
  box.useAutoclosing = true;
  // Called when the box closes, or when the game goes to the background before that
  box.cancelCallback = AlsoCallWhenAppIsLeft([this] { CompleteRun(); });
  game.gui.OpenWindow<WindowPlask>(std::move(box));
}

// Returns to the lobby, which only uses the run's record and ignores `victory`.
void ModeDungeon::CompleteRun() { CompleteEndgame(/*victory=*/true, RunRecord()); }

runtime::RecordPtr ModeDungeon::RunRecord() const {
  return runtime::share({{"boss_defeated", bossKilled_},
                         {"mobs_killed", killedEnemies_},
                         {"chest_found", chestFound_},
                         {"rooms_opened", roomIndex}});
}

}  // namespace battle
