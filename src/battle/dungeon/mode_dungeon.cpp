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
// Maps of the rooms with riddles. If one of them is drawn but can't be entered from the hero's side, the
// other isn't tried either.
const std::array<std::string, 2> puzzles{"dung_9", "dung_13"};
constexpr const char* summoned = "c_yellow_vampire";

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
  LayRoom(Side::any);
}

void ModeDungeon::Start() {
  isStarted = true;
  game.scene.autoFitView = false;
  game.playerInput.isBlocked = true;
  tools()->BlockAll();
  curtain_ = game.gui.Add(game.make<DungeonCurtain>());
  curtain_->ShowRoom(1);
  curtain_->Rise();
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

void ModeDungeon::UseCard(Entity* entity, const Placement&) {
  if (entity && room && room->playerUnit && !isEnded) room->phases.HandleTap(*entity);
}

// Rooms

void ModeDungeon::LayRoom(Side enteredBy) {
  enteredBy_ = enteredBy;
  weaponDroppedCount_ = 0;
  turn = 0;

  Room::Kind kind = Room::ordinary;
  std::vector<std::string> maps;
  if (!dungeon.bossName.empty() && (roomIndex == dungeon.bossRoom || dungeon.isTest)) {
    kind = Room::boss;
    maps = {"dung_boss_" + game.cards.find(dungeon.bossName)->element};
  } else if (roomIndex == dungeon.treasureRoom) {
    kind = Room::treasure;
    maps = {"dung_treasure"};
  } else if (roomIndex == 0 && !dungeon.firstRoom.empty()) {
    maps = {dungeon.firstRoom};
  } else {
    for (int i = 0; i < ordinaryRooms; ++i) maps.push_back("dung_" + std::to_string(i));
  }

  while (!maps.empty()) {
    const std::string map = maps[game.random.RandomIndex(maps.size())];
    const bool isPuzzle = runtime::holds(puzzles, map);
    std::erase_if(maps, [&](const auto& other) {
      return other == map || (isPuzzle && runtime::holds(puzzles, other));
    });
    try {
      auto drawn = std::make_unique<Room>(*this, kind, map);
      if (drawn->entries(enteredBy).empty()) continue;
      room = std::move(drawn);
      return;
    } catch (const std::runtime_error& error) {
      game.application.log.once(error.what());
    }
  }
  constexpr const char* sides[] = {"any side", "the bottom", "the right", "the top", "the left"};
  throw std::runtime_error(std::string("no room of the dungeon can be entered from ") +
                           sides[int(enteredBy) + 1]);
}

void ModeDungeon::ChooseHero(int hero) {
  if (heroClass != nobody) return;  // a hero has entered already
  heroClass = hero;
  EnterRoom();
}

void ModeDungeon::EnterRoom() {
  const DungeonStat& stat = dungeon.playerStats[heroClass];
  const auto entries = room->entries(enteredBy_);
  CardCell& entry = *entries[game.random.RandomIndex(entries.size())];
  CardObjectUnitDungeon& hero = room->AddUnit(*game.cards.find(stat.listIDs[0]), stat, heroClass, 0, entry);
  hero.health = hpStatsCached_.value_or(hero.health);
  SetPower(weaponBonus);
  room->CloseExitsAt(entry);
  ShowRoom();
  game.playerInput.isBlocked = false;
  tools()->UnblockButtons();
  room->phases.Begin();
  if (room->kind == Room::boss) {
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
  const Side side = opposite(sideOf(room->playerUnit->position(), exit.position()));
  hpStatsCached_ = room->playerUnit->health;
  skills.Reset();
  room->phases.End();
  game.playerInput.isBlocked = true;
  tools()->BlockAll();
  curtain_->Fall([this, side] { OpenRoom(side); });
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
    return CompleteEndgame(true, RunRecord());
  }
  EnterRoom();
}

void ModeDungeon::ShowPrompt(bool on) { curtain_->ShowPrompt(on); }

// Items

void ModeDungeon::SetPower(double bonus) {
  CardObjectUnitDungeon& hero = *room->playerUnit;
  hero.power = hero.stat.damage + static_cast<int>(cachedDamageEnchant_ * hero.stat.damage * bonus);
  hero.SetWeaponEnchant(cachedDamageEnchant_);
}

// Picking up a weapon multiplies the bonus of all the hero's weapons by the difficulty, until he enters the
// next room.
void ModeDungeon::TakeWeapon() {
  ++cachedDamageEnchant_;
  SetPower(weaponBonus * dungeon.difficulty);
}

void ModeDungeon::DropReward(const CardObjectUnitDungeon& enemy) {
  if (enemy.isBoss) {
    bossKilled_ = true;
    AddPrize(*room, *enemy.parentCell, dungeon.bossReward ? "scroll_key" : "chest_gold");
    game.sounds.PlaySound("treasure_drop");
    EmitParticles(game, "prizeStars", *game.scene.CONTAINER_EFFECTS, enemy.parentCell->position());
    EffectDungeonAngelFlash(game, enemy.parentCell->position());
    return;
  }
  ++fragCount_;
  if (enemy.cardInfo->name == summoned) return;
  skills.AwardCharge(enemy.position());

  const int draw = game.random.RandomInt(99);
  constexpr int finds = 50, potions = 25;
  if (draw >= finds) return;
  const bool isWeapon = draw > potions && ++weaponDroppedCount_ <= weaponsInRoom;
  AddPickUp(*room, enemy.parentCell->position(), !isWeapon);
}

// The end of the run

void ModeDungeon::KillPlayer() {
  if (isEnded) return;
  EndRun();
  if (const auto asked = std::exchange(skills.playerDeathHook, nullptr); asked && !asked()) return;
  End(bridge::result::DEFEAT, TextBank::BATTLE_RESULT_DEFEAT, game.Text(TextBank::DUNGEON_END_DEFEAT));
}

void ModeDungeon::TakePrize() {
  if (room->kind == Room::treasure) {
    chestFound_ = true;
    return End(bridge::result::VICTORY, TextBank::DUNGEON_TREASURE_FOUNDED_TITLE,
               game.Text(TextBank::DUNGEON_TREASURE_FOUNDED_TEXT));
  }
  chestFound_ = !dungeon.bossReward;
  const std::string boss = runtime::toUpper(game.cards.find(dungeon.bossName)->title);
  const char* prize = dungeon.bossReward ? TextBank::DUNGEON_END_VICTORY_DROP_RECIPE
                                         : TextBank::DUNGEON_END_VICTORY_DROP_CHEST;
  End(bridge::result::VICTORY, TextBank::BATTLE_RESULT_VICTORY,
      game.Text(TextBank::DUNGEON_END_VICTORY_BOSS) + boss + game.Text(prize));
}

void ModeDungeon::EndRun() {
  isEnded = true;
  skills.Disarm();
  room->phases.End();
}

void ModeDungeon::End(const char* result, const char* title, const std::string& text) {
  EndRun();
  CloseQuestions();  // otherwise the player could still retreat and lose the rewards
  battleResult = result;
  WindowPlask::Settings box;
  box.titleType = result;
  box.titleText = game.Text(title);
  box.descriptionText = text;
  box.isInfoPlask = box.useAutoclosing = true;
  box.cancelCallback = AlsoCallOnLeaving([this] { CompleteEndgame(true, RunRecord()); });
  game.gui.OpenWindow<WindowPlask>(std::move(box));
}

runtime::RecordPtr ModeDungeon::RunRecord() const {
  return runtime::share({{"boss_defeated", bossKilled_},
                         {"mobs_killed", fragCount_},
                         {"chest_found", chestFound_},
                         {"rooms_opened", roomIndex}});
}

}  // namespace battle
