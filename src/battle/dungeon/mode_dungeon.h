// The dungeon: a hero goes from room to room until he takes the boss's prize or falls.
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "battle/dungeon/dungeon.h"
#include "battle/dungeon/rooms/room.h"
#include "battle/dungeon/skills/dungeon_skills_manager.h"
#include "battle/modes/mode_base.h"

namespace battle {

class DungeonCurtain;

class ModeDungeon : public ModeBase {
 public:
  explicit ModeDungeon(Game& game);
  ~ModeDungeon() override;

  // Life
  void CreateField() override;  // the first room
  void Open() override { Start(); }
  void Start() override;  // the player chooses his hero
  void Clear() override;
  void StageResized() override;
  bool isAtRest() const override;
  void UseCard(Entity* entity, const Placement& enemy = {}) override;

  // The run
  const Dungeon dungeon;
  DungeonSkillsManager skills;
  std::unique_ptr<Room> room;
  int roomIndex = 0;
  int heroClass = nobody;          // so far
  bool hasRisen = false;           // the boss, who does so only once
  void ChooseHero(int heroClass);  // who enters the first room
  void TakeWeapon();               // picked up
  void LeaveRoom(const RoomExit& exit);
  void ShowPrompt(bool on);  // that the hero may still attack

  // Deaths and ends
  void Drop(const CardObjectUnitDungeon& enemy);  // what it leaves behind
  void KillPlayer();
  void TakePrize();  // the boss's, or that of the treasure room

 private:
  void OpenRoom(Side enteredBy);
  void LayRoom(Side enteredBy);  // throws if no room has such an entry
  void EnterRoom();
  void ShowRoom();
  void SetPower(double bonus);
  void EndRun();  // nobody acts any more, the player neither
  void End(const char* result, const char* title, const std::string& text);
  runtime::RecordPtr RunRecord() const;

  // What the hero takes along
  std::optional<int> hpStatsCached_;  // his health; none: all of it
  int cachedDamageEnchant_ = 0;       // weapons

  int weaponDroppedCount_ = 0;  // in this room
  int fragCount_ = 0;           // enemies killed, but for the boss
  bool bossKilled_ = false, chestFound_ = false;
  Side enteredBy_ = Side::any;
  DungeonCurtain* curtain_ = nullptr;
};

}  // namespace battle
