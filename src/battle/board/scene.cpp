#include "battle/board/scene.h"

#include "battle/game.h"

namespace battle {

struct Scene::View {};

Scene::Scene(Game& game) : game_(game) {}
void Scene::Create() {}
void Scene::CreateField(const std::string&) {}
void Scene::Destroy() {}
void Scene::Update(double) {}
void Scene::Remove(Entity*) {}
void Scene::AddToUpdate(Entity&) {}
void Scene::RemoveFromUpdate(Entity&) {}
void Scene::FocusTo(int, int) {}
void Scene::ZoomTo(double value, bool) { zoom = value; }
void Scene::FitToView() {}
void Scene::SceneMoved(double, double) {}
int Scene::worldX() const { return 0; }
int Scene::worldY() const { return 0; }
runtime::Point Scene::toWorld(runtime::Point stagePoint) const { return stagePoint; }
runtime::Point Scene::toStage(runtime::Point worldPoint) const { return worldPoint; }
void Scene::StageResized() {}
void Scene::StageTouched() {}
void Scene::ToggleCellsGlow(bool, const std::vector<CardCell*>*) {}
bool Scene::add(Entity* entity, runtime::Container* container) {
  if (!entity) return false;
  (container ? *container : *this).addChild(*entity);
  entity->Added();
  return true;
}

}  // namespace battle
