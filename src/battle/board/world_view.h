// The player's view of the battle's world: which part of it the screen shows, and how large.
#pragma once

#include <optional>

#include "battle/board/surroundings.h"
#include "runtime/signal.h"

namespace battle {

enum class Pace { gradually, immediately };

class WorldView : public runtime::Container {
 public:
  explicit WorldView(Game& game) : game_(game) {}

  runtime::Rectangle freeScreen;  // the part of the screen that the HUD leaves free
  // The part of the world to which panning is limited. If it isn't set, the screen's size is the limit.
  std::optional<runtime::Rectangle> area;
  double zoom = 1;
  bool canFitView = true, autoFitView = true, canPan = true, canZoom = true;

  void FocusTo(int x, int y);  // moves a point of the world to the centre of freeScreen
  void ZoomTo(double value, Pace pace = Pace::gradually);
  void FitToView(double maxZoom = 100);  // makes the whole map and `area` visible
  runtime::Signal<> fitted;
  // Called in each frame while the player drags the board. The distance is measured from the pointer's new
  // position to the previous one.
  void SceneMoved(double dx, double dy);

  // Conversion between the world and the stage

  int worldX() const;  // the position of the world's origin
  int worldY() const;
  runtime::Point toWorld(runtime::Point stagePoint) const;
  runtime::Point toStage(runtime::Point worldPoint) const;
  // The screen corner to which defeated cards and rewards fly, in world coordinates
  runtime::Point cornerOf(int team) const;

 protected:
  void CreateWorld();  // an empty one, in front of the background
  void CreateParticles() { surroundings_.CreateParticles(game_, *world_); }  // in front of the world's layers
  void DestroyWorld();

  // Called in each frame during the battle
  void UpdateZoom(double seconds);
  void RefitAfterResize();
  void UpdatePan(double seconds);
  void StageResized();  // called during the battle when the size of the screen has changed

  Game& game_;
  runtime::Container* world_ = nullptr;  // null before and after the battle

 private:
  Surroundings surroundings_;
  double desiredZoom_ = 1;
  int stepX_ = 0, stepY_ = 0;  // by how many pixels the world moves in the next frame

  // See RefitAfterResize
  bool isRefitDue_ = false;
  int framesUntilNextRefit_ = 0;
};

}  // namespace battle
