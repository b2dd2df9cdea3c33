// The dungeon mode: a hero goes from room to room until he finds the prize or dies.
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
class RoomSign;

class ModeDungeon : public ModeBase {
 public:
  explicit ModeDungeon(Game& game);
  ~ModeDungeon() override;

  // Life cycle
  void CreateField() override;  // creates the first room
  void Open() override { Start(); }
  void Start() override;  // lets the player choose a hero
  void Clear() override;
  void StageResized() override;
  bool isAtRest() const override;
  void UseCard(Entity& tapped) override;

  // The run
  const Dungeon dungeon;
  DungeonSkillsManager skills;
  Room* room() const { return room_.get(); }    // null between two rooms
  int roomIndex() const { return roomIndex_; }  // rooms count from 0
  int heroClass() const { return heroClass_; }  // `nobody` until the player has chosen a hero
  void ChooseHero(int chosenClass);             // enters the first room with a hero of this class
  void TakeWeapon();                            // called when the hero picks up a weapon
  void LeaveRoom(const RoomExit& exit);
  void ShowPrompt(bool on);  // reminds the player that the hero may still attack

  // Called when an enemy has died. Counts it and drops its reward.
  void DropReward(const DungeonEnemy& enemy);
  void KillPlayer();
  void TakePrize();  // ends the run with the prize of the boss or of the treasure room

 private:
  void OpenRoom(Side enteredBy);
  void EnterRoom(Side enteredBy);
  void ShowRoom();
  void ApplyAllWeapons(double bonusPerWeapon);
  void DropPrize(CardCell& cell);
  void TakePrizeOfBoss();
  void EndRun();  // stops all actions of the player and the enemies
  void EndWithResult(const char* result, const char* title, const std::string& text);
  void CompleteRun();
  runtime::RecordPtr RunRecord() const;

  std::unique_ptr<Room> room_;
  int roomIndex_ = 0;
  int heroClass_ = nobody;

  // Values that the hero keeps when he enters the next room
  std::optional<int> savedHealth_;  // not set: full health
  int weaponsTaken_ = 0;            // weapons picked up so far, each of which increases the damage

  int killedEnemies_ = 0;  // without the boss
  bool bossKilled_ = false, chestFound_ = false;
  DungeonCurtain* curtain_ = nullptr;
  RoomSign* sign_ = nullptr;
};

}  // namespace battle
