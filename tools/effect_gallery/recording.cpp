/*
 * Draws effects one at a time and keeps their looks, so that two recordings can be compared. Each
 * AddFrame call appends one frame, drawn through drawAlone on the shared canvas. DifferenceFrom
 * matches looks by position, so the order of effects within a frame matters.
 */
#include "recording.h"

#include "battle/game.h"
#include "runtime/type_name.h"

namespace {

// Draws an effect as its parent does: with its own place, colours and opacity.
struct DrawnEffect : runtime::DisplayObject {
  explicit DrawnEffect(const battle::Entity& effect) : effect(effect) {}
  void draw(runtime::Canvas& canvas) const override { canvas.draw(effect); }
  std::optional<runtime::Rectangle> contentBounds(const runtime::Matrix&) const override { return {}; }
  const battle::Entity& effect;
};

}  // namespace

const runtime::Frame& drawAlone(const battle::Entity& effect, runtime::Canvas& canvas) {
  const battle::Game& game = effect.game;
  // The parent's matrix, since drawing the effect adds its own place; the effect's global matrix
  // would apply that twice.
  const runtime::Matrix place = effect.parent()->globalMatrix();
  canvas.collect(DrawnEffect(effect), place, game.screenWidth, game.screenHeight);
  return canvas.frame();
}

void Recording::AddFrame(const std::vector<battle::Entity*>& effects) {
  std::vector<Look>& frame = frames_.emplace_back();
  for (const battle::Entity* effect : effects) {
    const std::string className = runtime::nameOf(typeid(*effect));
    // Look stores a copy of the frame, because the next drawAlone reuses the canvas.
    frame.push_back({className, drawAlone(*effect, canvas_)});
  }
}

std::string Recording::DifferenceFrom(const Recording& other) const {
  for (std::size_t i = 0; i < frames_.size(); ++i) {
    // If one recording shows more effects here, one of them has ended too early in the other recording.
    const bool hasMore = frames_[i].size() > other.frames_[i].size();
    const std::vector<Look>& more = hasMore ? frames_[i] : other.frames_[i];
    const std::vector<Look>& fewer = hasMore ? other.frames_[i] : frames_[i];
    for (std::size_t k = 0; k < more.size(); ++k) {
      // With A, B, C against A, C, the looks at k = 1 differ and B is named. The size check comes
      // first, as `fewer` may have no look at k.
      const bool isSame = k < fewer.size() && areSame(more[k], fewer[k]);
      if (!isSame) return more[k].effect + ", from frame " + std::to_string(i);
    }
  }
  return "";
}

bool Recording::areSame(const Look& one, const Look& other) {
  return one.effect == other.effect && one.drawing.looksLike(other.drawing);
}
