#include "battle/skills/paused_resolution.h"

#include <stdexcept>
#include <utility>

#include "battle/game.h"

namespace battle {

struct PausedResolution::State {
  Game& game;
  Done resume;
  std::function<void()> restart;

  // Called when no copy of the PausedResolution is left.
  ~State() {
    const bool hasSkillFinished = !resume;  // continueWithNextSkill or resolveBoardAgain was called
    if (hasSkillFinished) return;

    // Nobody can call `resume` any more, so this is done here. Otherwise the battle would stop.
    const std::logic_error error("a skill has let go of its step without ending it");
    game.application.errors.report(std::make_exception_ptr(error));
    game.inNextFrame([resume = resume] { resume(); });
  }
};

PausedResolution::PausedResolution(Game& game, std::function<void()> resume, std::function<void()> restart) {
  const Done callOnce = game.callback(std::move(resume));  // later calls do nothing
  // Each call of a skill creates a state, so its memory is reused.
  const runtime::PoolAllocator<State> allocator(game.guard()->memory);
  state_ = std::allocate_shared<State>(allocator, game, callOnce, std::move(restart));
}

void PausedResolution::continueWithNextSkill() const { state_->resume(); }

void PausedResolution::resolveBoardAgain() const {
  const bool hasSkillFinished = !state_->resume;
  if (hasSkillFinished) return;
  state_->resume.cancel();  // otherwise an error would be logged, since `resume` is never called
  const auto restart = std::exchange(state_->restart, nullptr);
  restart();
}

}  // namespace battle
