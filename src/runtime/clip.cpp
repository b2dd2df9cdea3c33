#include "runtime/clip.h"

#include <algorithm>

namespace runtime {

Clip::Clip(std::vector<TexturePtr> frames, double frameRate)
    : Image(frames.empty() ? nullptr : frames.front()), frameRate(frameRate), frames_(std::move(frames)) {}

Clip::~Clip() { stop(); }

void Clip::play(Clips& driver) {
  if (driver_ == &driver) return;
  stop();
  driver_ = &driver;
  driver.clips_.push_back(this);
}

void Clip::stop() {
  if (!driver_) return;
  // Isn't erased from the list, because `Clips::advance` may be looping over it.
  for (Clip*& clip : driver_->clips_) {
    if (clip == this) clip = nullptr;
  }
  driver_ = nullptr;
}

void Clip::setCurrentFrame(int frame) {
  if (frames_.empty()) return;
  frame_ = std::clamp(frame, 0, numFrames() - 1);
  frameProgress_ = 0;
  texture = frames_[frame_];
}

void Clip::reverseFrames() {
  std::ranges::reverse(frames_);
  if (!frames_.empty()) texture = frames_[frame_];  // the current frame's number stays the same
}

bool Clip::advance(double seconds) {
  if (frames_.empty()) return !loop;  // without frames, the end is reached at once
  const bool isMoving = frameRate > 0;
  if (!isMoving) return false;

  frameProgress_ += seconds * frameRate;
  constexpr double rounding = 1e-6;   // otherwise two turns of 1/60 s might be less than a frame of 1/30 s
  constexpr double mostFrames = 1e9;  // fits into an int, even after a very long pause
  const int numPassed = static_cast<int>(std::min(frameProgress_ + rounding, mostFrames));
  if (numPassed == 0) return false;
  frameProgress_ = std::max(frameProgress_ - numPassed, 0.0);

  const int numLeft = numFrames() - frame_;  // with the current one
  const bool hasEnded = !loop && numPassed >= numLeft;
  if (hasEnded) {
    frame_ = numFrames() - 1;
  } else {
    frame_ = (frame_ + numPassed) % numFrames();
  }
  texture = frames_[frame_];
  return hasEnded;
}

Clips::~Clips() {
  for (Clip* clip : clips_) {  // null if it was stopped
    if (clip) clip->driver_ = nullptr;
  }
}

void Clips::advance(double seconds) {
  // Clips that a callback starts in this loop only advance from the next turn on.
  const std::size_t count = clips_.size();
  for (std::size_t i = 0; i < count; ++i) {
    Clip* clip = clips_[i];
    if (!clip) continue;  // it was stopped
    const bool hasEnded = clip->advance(seconds);
    if (!hasEnded) continue;
    clip->stop();
    const auto completion = clip->completion;  // a copy, because the callback may destroy the clip
    if (completion) errors_.guard(completion);
  }
  std::erase(clips_, nullptr);
}

}  // namespace runtime
