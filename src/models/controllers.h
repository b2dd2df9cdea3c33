// What moves a node: animations, played on channels and blended, and transforms that a program binds from
// outside.
#pragma once

#include <array>
#include <cstdint>
#include <limits>
#include <memory>
#include <variant>

#include "core/playback.h"
#include "models/quaternion3d.h"

namespace models {

// Asks a controller for parts of a node's local transform and takes its answer. Whoever is named is asked
// for.
struct EvaluatedControllerData {
  Vector3* in_pos = nullptr;
  Quaternion3D* in_rot = nullptr;
  Matrix4* in_scale = nullptr;
  double* in_scale_dsign = nullptr;          // goes with the scale
  const Matrix4* out_override_tm = nullptr;  // instead of them all
};

class IControllerChannelEvaluator {
 public:
  virtual ~IControllerChannelEvaluator() = default;
  virtual bool getValue(double t, unsigned playback_type, EvaluatedControllerData& value) const = 0;
};
using EvaluatorPtr = std::unique_ptr<IControllerChannelEvaluator>;

enum class AnimationController { AUTOCROSSFADE, BICHANNEL, PR };

enum class ExternalTransform {
  POSITION,
  POSITION_OFFSET,
  ROTATION,
  ROTATION_OFFSET,
  SCALE,
  SCALE_OFFSET,  // multiplies the animation's
  SCALE_DSIGN,
  WHOLE_TRANSFORM  // the local matrix
};
// Read with every sample, so it may change, and has to live while it is bound.
using ExternalSource =
    std::variant<std::nullptr_t, const Vector3*, const Quaternion3D*, const Matrix4*, const double*>;

class INode3DController {
 public:
  virtual ~INode3DController() = default;
  virtual bool canBeLinearInterpolated() const = 0;  // between samples that are some time apart
  virtual void bindExternalTransform(ExternalTransform type, ExternalSource source) = 0;  // null unbinds
  virtual bool sample(double t, EvaluatedControllerData& data) = 0;  // false: nothing moves the node
};

class IMultichannelPlaybackController : public INode3DController {
 public:
  virtual void setEvaluator(int channel, EvaluatorPtr evaluator) = 0;
  virtual void resetEvaluator(int channel) = 0;  // comes before a new one
  virtual void startChannelPlayback(int channel, double start_time, unsigned playback_type) = 0;
  virtual void stopChannelPlayback(int channel) = 0;
  virtual void adjustChannelPlaybackSpeed(int channel, double speed) = 0;
  virtual void pauseChannelPlayback(int channel, bool paused) = 0;
};

// What is bound to a controller from outside. An override and an offset of the same part exclude each other.
class ExternalTransforms {
 public:
  void bind(ExternalTransform type, const ExternalSource& source);
  bool any() const;
  const Matrix4* whole() const { return tm_override; }
  bool apply(EvaluatedControllerData& data, bool rotates_position) const;  // false: nothing was asked for

 private:
  const Vector3 *pos_override = nullptr, *pos_offset = nullptr;
  const Quaternion3D *rot_override = nullptr, *rot_offset = nullptr;
  const Matrix4 *scale_override = nullptr, *scale_offset = nullptr, *tm_override = nullptr;
  const double* dsign_override = nullptr;
};

// Blends channel 0 into channel 1 and adds channel 2, whose animation holds offsets.
class BiChannelPRSController : public IMultichannelPlaybackController {
 public:
  explicit BiChannelPRSController(const core::GameClock& clock) : BiChannelPRSController(clock, false, 0) {}

  double blend_start_time = 0, blend_end_time = 0;  // an empty interval: channel 1 alone
  bool blend_reverse = false;
  bool allow_COM_rotation = true;  // a bound rotation offset turns the position, too, before its offset

  bool canBeLinearInterpolated() const override { return !external_.any(); }
  void bindExternalTransform(ExternalTransform type, ExternalSource source) override;
  bool sample(double t, EvaluatedControllerData& data) override;

  void setEvaluator(int channel, EvaluatorPtr evaluator) override;
  void resetEvaluator(int channel) override;
  void startChannelPlayback(int channel, double start_time, unsigned playback_type) override;
  void stopChannelPlayback(int channel) override;
  void adjustChannelPlaybackSpeed(int channel, double speed) override;  // as if it had always been so fast
  void pauseChannelPlayback(int channel, bool paused) override;

 protected:
  BiChannelPRSController(const core::GameClock& clock, bool auto_crossfade, double crossfade_period)
      : clock_(clock), auto_crossfade(auto_crossfade), crossfade_period(crossfade_period) {}

 private:
  struct Channel {
    EvaluatorPtr evaluator = {};
    bool on = false, pause = false;
    double start = 0, play_speed = 1;
    double pause_time = 0;  // while paused: when that began, less the pauses before it; else all pauses
    unsigned play_type = core::Playback::NORMAL;
    bool crossfade_channel = false;  // displaced by a new animation, it fades out once that one starts
    double crossfade_start = std::numeric_limits<double>::infinity();

    double played(double t) const;
  };
  bool isDisplaced(int channel) const;  // by the next animation that the channel gets
  bool contributes(int channel, double t) const;
  double weight(double t) const;  // of channel 1

  const core::GameClock& clock_;
  const bool auto_crossfade;
  const double crossfade_period;
  std::array<Channel, 3> channels;
  ExternalTransforms external_;
};

// A new animation on channel 0 or 1 takes over from the one that plays there.
class BiChannelPRSAutocrossfadeController final : public BiChannelPRSController {
 public:
  explicit BiChannelPRSAutocrossfadeController(const core::GameClock& clock)
      : BiChannelPRSController(clock, true, 0.3) {}
};

// Just one channel, which is 0, and no scale from outside. Its speed changes without a jump.
class SingleChannelPRController final : public core::EndlessPlaybackState,
                                        public IMultichannelPlaybackController {
 public:
  using EndlessPlaybackState::EndlessPlaybackState;

  bool canBeLinearInterpolated() const override { return can_be_lerp; }
  void bindExternalTransform(ExternalTransform type, ExternalSource source) override;
  bool sample(double t, EvaluatedControllerData& data) override;

  void setEvaluator(int channel, EvaluatorPtr evaluator) override;
  void resetEvaluator(int channel) override;
  void startChannelPlayback(int channel, double start_time, unsigned playback_type) override;
  void stopChannelPlayback(int channel) override;
  void adjustChannelPlaybackSpeed(int channel, double speed) override;
  void pauseChannelPlayback(int channel, bool paused) override;

 private:
  EvaluatorPtr evaluator_;
  ExternalTransforms external_;
  bool can_be_lerp = true;
};

}  // namespace models
