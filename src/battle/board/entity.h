// The base of everything in the battle's scene.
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
  // Entities are numbered in order of creation, so ids differ between the two players' games in a duel. A
  // cell's id is its index in Grid::points.
  int id;
  std::string toString() const;  // such as "CardObjectUnit_17"

  bool isCollidable = false;  // takes part in hit-testing
  bool isSelectable = false, isSelected = false;
  void Select() { isSelected = true; }
  void Deselect() { isSelected = false; }
  bool isMorvShape = false;        // hit-testing uses a diamond of MORV_SIZE instead of the bounds
  bool notForDebugRender = false;  // developers don't see its outline
  bool pausable = true;            // Update isn't called while the scene is paused

  bool isUpdatable() const { return updatable_; }
  void setUpdatable(bool updatable);  // whether the scene calls Update in every frame

  // Called by the scene

  virtual void Added();
  virtual void Removed();  // also removes its children
  bool isRemoved() const { return isRemoved_; }
  virtual void Update(double /*seconds*/) {}
  virtual void StageResized() {}

  // Taps

  // Whether this point of the stage is inside the entity
  virtual bool HitTest(int mx, int my) const;
  // Whether this is part of the HUD. Touching the HUD neither pans the board nor plays a card.
  virtual bool isOfInterface() const { return false; }
  virtual void Pressed() {}
  // Called when the press ends. `overIt`: the pointer is still over this entity and hasn't dragged the board
  virtual void LetGo(bool /*overIt*/) {}

 protected:
  virtual bool keepsChildrenWhenRemoved() const { return false; }

 private:
  bool updatable_ = false;
  bool isRemoved_ = false;
  // Removed children live as long as this entity, because others may still have plain pointers to them.
  std::vector<std::shared_ptr<runtime::DisplayObject>> removedChildren_;
};

// A reusable entity. Game::CreateObject takes it from a pool, and Recycle returns it to the pool.
class IRecycle : public Entity {
 public:
  using Entity::Entity;

  std::string poolName;
  unsigned uses = 0;  // how often it was taken from the pool, to distinguish its uses

  virtual void Setup() = 0;  // called for each use, after its fields were set
  virtual void Recycle();    // hides it and returns it to its pool, unless it is already there
  bool isRecycled() const { return bRecycled; }

  void Added() override;

 protected:
  bool keepsChildrenWhenRemoved() const override { return bRecycled; }  // for its next use

 private:
  bool bRecycled = false;  // it is in its pool
};

}  // namespace battle
