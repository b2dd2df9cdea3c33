// Controllers move the nodes of models. They play animations on channels and blend them. The program can also
// bind its own transforms, which replace or change parts of the animation.
#pragma once

#include <array>
#include <cstdint>
#include <limits>
#include <memory>
#include <optional>
#include <variant>

#include "core/playback.h"
#include "models/quaternion3d.h"

namespace models {

// A request for parts of a node's local transform. The controller sets those whose pointers aren't null.
struct EvaluatedControllerData {
  Vector3* in_pos = nullptr;
  Quaternion3D* in_rot = nullptr;
  Matrix4* in_scale = nullptr;
  double* in_scale_dsign = nullptr;          // -1 if the scale contains a reflection, otherwise 1
  const Matrix4* out_override_tm = nullptr;  // set by the controller if one matrix replaces all parts

  // Returns a request for the same parts, which lets a controller write them to `output` instead.
  EvaluatedControllerData requestSameParts(XForm3D& output) const;
  // These change the requested parts, to which the pointers lead. The request itself stays the same.
  void set(const XForm3D& pose) const;
  void blendWith(const XForm3D& pose, double weight_of_pose) const;
  void add(const XForm3D& offsets) const;
};

class IControllerChannelEvaluator {  // an animation for a controller's channel
 public:
  virtual ~IControllerChannelEvaluator() = default;
  // Sets the requested parts to the pose after `t` seconds. Returns false if there is none.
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
  SCALE_OFFSET,  // multiplied by the animation's scale
  SCALE_DSIGN,
  WHOLE_TRANSFORM  // replaces the whole local matrix
};
// The value is read for every sample. So it may change, and has to exist as long as it is bound.
using ExternalSource =
    std::variant<std::nullptr_t, const Vector3*, const Quaternion3D*, const Matrix4*, const double*>;

class INode3DController {
 public:
  virtual ~INode3DController() = default;
  virtual bool canBeLinearInterpolated() const = 0;  // whether poses between two samples can be interpolated
  // Null removes the transform.
  virtual void bindExternalTransform(ExternalTransform type, ExternalSource source) = 0;
  // Returns false if nothing moves the node.
  virtual bool sample(double t, EvaluatedControllerData& data) = 0;
};

class IMultichannelPlaybackController : public INode3DController {
 public:
  virtual void setEvaluator(int channel, EvaluatorPtr evaluator) = 0;
  // Has to be called before a new evaluator is set. Removes the old one, unless the controller crossfades
  // from it to the new one.
  virtual void resetEvaluator(int channel) = 0;
  virtual void startChannelPlayback(int channel, double start_time, unsigned playback_type) = 0;
  virtual void stopChannelPlayback(int channel) = 0;
  virtual void adjustChannelPlaybackSpeed(int channel, double speed) = 0;
  virtual void pauseChannelPlayback(int channel, bool paused) = 0;
};

// The transforms that the program has bound to a controller. For each part of the pose, an override replaces
// the animation's value, and an offset is added to it. Binding one of them removes the other.
class ExternalTransforms {
 public:
  void bind(ExternalTransform type, const ExternalSource& source);  // null removes the transform
  bool operator==(const ExternalTransforms&) const = default;
  bool any() const { return *this != ExternalTransforms(); }
  const Matrix4* wholeMatrix() const { return tm_override; }  // null unless one is bound
  // Replaces or changes the requested parts of a pose. Returns false if it changed nothing. If
  // `rotates_position` is true and both offsets are bound, the position is rotated before its offset is
  // added.
  bool apply(EvaluatedControllerData& data, bool rotates_position = false) const;

 private:
  template <class Kind>
  void bindPart(const Kind*& bound, const Kind*& excluded, const ExternalSource& source);

  const Vector3 *pos_override = nullptr, *pos_offset = nullptr;
  const Quaternion3D *rot_override = nullptr, *rot_offset = nullptr;
  const Matrix4 *scale_override = nullptr, *scale_offset = nullptr, *tm_override = nullptr;
  const double* dsign_override = nullptr;
};

// Blends from channel 0 to channel 1, and adds channel 2, whose animation contains offsets.
class BiChannelPRSController : public IMultichannelPlaybackController {
 public:
  explicit BiChannelPRSController(const core::GameClock& clock) : BiChannelPRSController(clock, false, 0) {}

  double blend_start_time = 0, blend_end_time = 0;  // if the interval is empty, only channel 1 is used
  bool blend_reverse = false;
  // Whether a bound ROTATION_OFFSET also rotates the node's position. It only does so together with a
  // POSITION_OFFSET, which is added after that.
  bool allow_COM_rotation = true;

  bool canBeLinearInterpolated() const override { return !external_transforms_.any(); }
  void bindExternalTransform(ExternalTransform type, ExternalSource source) override;
  bool sample(double t, EvaluatedControllerData& data) override;

  void setEvaluator(int channel, EvaluatorPtr evaluator) override;
  void resetEvaluator(int channel) override;
  void startChannelPlayback(int channel, double start_time, unsigned playback_type) override;
  void stopChannelPlayback(int channel) override;
  // Changes the speed. The animation jumps to where it would be if it had always been played at this speed.
  void adjustChannelPlaybackSpeed(int channel, double speed) override;
  void pauseChannelPlayback(int channel, bool paused) override;

 protected:
  BiChannelPRSController(const core::GameClock& clock, bool auto_crossfade, double crossfade_period)
      : clock_(clock), auto_crossfade(auto_crossfade), crossfade_period(crossfade_period) {}

 private:
  struct Channel : core::EndlessPlaybackState {
    explicit Channel(const core::GameClock& clock, EvaluatorPtr animation = {})
        : EndlessPlaybackState(clock), evaluator(std::move(animation)) {}

    EvaluatorPtr evaluator;
    // Whether a new animation replaces this one. This one then fades out as soon as the new one starts.
    bool crossfade_channel = false;
    static constexpr double not_yet = std::numeric_limits<double>::infinity();
    double crossfade_start = not_yet;

    bool isPlayed() const { return evaluator && status() != core::PlaybackStatus::STOPPED; }  // or paused
    bool isReplaced() const { return crossfade_channel; }
    bool waitsToFadeOut() const { return isReplaced() && crossfade_start == not_yet; }
    // Sets the requested parts to the animation's pose at this time. Returns false if there is none.
    bool getValue(double t, EvaluatedControllerData& value) const {
      return evaluator->getValue(timeBeingPlayed(t), play_type, value);
    }
  };
  static bool isBlended(int channel) { return channel < 2; }  // channel 2 is added
  bool fadesOutWhenReplaced(int channel) const;
  void moveToOtherChannel(int channel);
  Channel& otherBlendedChannel(int channel) { return channels[channel == 0 ? 1 : 0]; }
  std::optional<XForm3D> sampleChannel(int channel, double t, const EvaluatedControllerData& requested) const;
  double weightOfSecondChannel(double t) const;

  const core::GameClock& clock_;
  const bool auto_crossfade;
  const double crossfade_period;
  std::array<Channel, 3> channels{Channel(clock_), Channel(clock_), Channel(clock_)};
  ExternalTransforms external_transforms_;
};

// Crossfades from the current animation of channel 0 or 1 to a new one.
class BiChannelPRSAutocrossfadeController final : public BiChannelPRSController {
 public:
  explicit BiChannelPRSAutocrossfadeController(const core::GameClock& clock)
      : BiChannelPRSController(clock, true, 0.3) {}
};

// Has only channel 0, and no scale can be bound to it. Changing the speed keeps the current position.
// Removing the animation also removes bound positions and rotations.
//
// Transforms have to be bound after the animation was set. Otherwise, a node that interpolates between
// samples only notices their changes at its next sample.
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
  ExternalTransforms external_transforms_;
  bool can_be_lerp = true;  // only changes when a transform is bound, or when the animation is removed
};

}  // namespace models
