// An animation: an image that shows textures one after another.
#pragma once

#include <functional>

#include "runtime/image.h"
#include "runtime/log.h"

namespace runtime {

class Clips;

class Clip : public Image {
 public:
  explicit Clip(std::vector<TexturePtr> frames, double frameRate = 30);
  ~Clip() override;

  // Plays in real time, independently of the game's speed. `driver` advances the clip.
  void play(Clips& driver);
  void stop();
  bool playing() const { return driver_ != nullptr; }

  int numFrames() const { return static_cast<int>(frames_.size()); }
  int currentFrame() const { return frame_; }  // counted from 0
  void setCurrentFrame(int frame);
  void reverseFrames();

  double frameRate;  // may change while it plays
  bool loop = true;
  // Called when the last frame has been shown for its full time; never if `loop` is set.
  std::function<void()> completion;

 private:
  friend class Clips;
  bool advance(double seconds);  // returns true when the last frame has been shown for its full time

  std::vector<TexturePtr> frames_;
  int frame_ = 0;
  double frameProgress_ = 0;  // the part of the frame's time that has passed, 0 to 1
  Clips* driver_ = nullptr;
};

// Advances all clips that are playing.
class Clips {
 public:
  explicit Clips(Errors& errors) : errors_(errors) {}
  ~Clips();
  void advance(double seconds);

 private:
  friend class Clip;
  Errors& errors_;
  std::vector<Clip*> clips_;  // null: stopped since the last turn
};

}  // namespace runtime
