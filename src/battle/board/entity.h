// Everything that lives in the battle's scene.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "runtime/container.h"

namespace battle {

class Game;

class Entity : public runtime::Container {
 public:
  explicit Entity(Game& game, double x = 0, double y = 0);

  Game& game;
  int id;  // in order of making, so it differs between the two modules of a duel; a cell's place on the board
  std::string toString() const;  // "CardObjectUnit_17"

  bool isCollidable = false;  // taps can hit it
  bool isSelectable = false, isSelected = false;
  void Select() { isSelected = true; }
  void Deselect() { isSelected = false; }
  bool isMorvShape = false;  // taps hit a diamond of MORV_SIZE instead of the bounds
  bool isRemoved = false;
  bool notForDebugRender = false;
  bool pausable = true;

  bool isUpdatable() const { return updatable_; }
  void setUpdatable(bool updatable);  // the scene calls Update in every frame

  // Called by the scene
  virtual void Added();
  virtual void Removed();  // takes off what it shows, unless it waits in its pool
  virtual void Update(double /*seconds*/) {}
  virtual void StageResized() {}

  // Taps
  virtual bool HitTest(int mx, int my) const;           // a point of the stage
  virtual bool isOfInterface() const { return false; }  // the board neither pans nor takes a card meanwhile
  virtual void Pressed() {}
  virtual void LetGo(bool /*overIt*/) {}  // the finger was lifted over this entity, or has left it

 protected:
  bool bRecycled = false;

 private:
  bool updatable_ = false;
  std::vector<std::shared_ptr<runtime::DisplayObject>>
      formerChildren_;  // pointers to what it showed stay safe
};

// An entity that goes back to a pool when its work is done. Game::CreateObject hands it out.
class IRecycle : public Entity {
 public:
  using Entity::Entity;

  std::string poolName;
  unsigned uses = 0;  // counts how often it was handed out, to tell one use from the next

  virtual void Setup() = 0;  // at every take, once its fields are set
  virtual void Recycle();    // hides it until its next use; does nothing when it is already back
  bool isRecycled() const { return bRecycled; }
};

}  // namespace battle
