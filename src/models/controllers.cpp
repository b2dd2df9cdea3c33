#include "models/controllers.h"

#include <algorithm>
#include <string>
#include <utility>

#include "core/numbers.h"
#include "runtime/log.h"

namespace models {

// Requests

EvaluatedControllerData EvaluatedControllerData::requestSameParts(XForm3D& output) const {
  EvaluatedControllerData request;
  if (in_pos) request.in_pos = &output.pos;
  if (in_rot) request.in_rot = &output.rot;
  if (in_scale) {
    request.in_scale = &output.scale;
    request.in_scale_dsign = &output.dsign;
  }
  return request;
}

void EvaluatedControllerData::set(const XForm3D& pose) const {
  if (in_pos) *in_pos = pose.pos;
  if (in_rot) *in_rot = pose.rot;
  if (in_scale) *in_scale = pose.scale;
  if (in_scale_dsign) *in_scale_dsign = pose.dsign;  // -1 if the scale contains a reflection, otherwise 1
}

void EvaluatedControllerData::blendWith(const XForm3D& pose, double weight_of_pose) const {
  if (in_pos) *in_pos = core::Lerp(*in_pos, pose.pos, weight_of_pose);
  if (in_rot) *in_rot = Quaternion3D::Slerp(*in_rot, pose.rot, weight_of_pose);
  if (in_scale) *in_scale = Matrix4::Lerp3x3(*in_scale, pose.scale, weight_of_pose);
  double* sign = in_scale_dsign;
  if (sign) *sign = Matrix4::LerpScalingMatrixDeterminantSign(*sign, pose.dsign, weight_of_pose);
}

void EvaluatedControllerData::add(const XForm3D& offsets) const {
  if (in_pos) *in_pos = *in_pos + offsets.pos;
  if (in_rot) *in_rot = Quaternion3D::RotateBy(*in_rot, offsets.rot);
  if (in_scale) in_scale->multiply(offsets.scale);
}

// External transforms

// Returns null for a source of another type.
template <class Kind>
static const Kind* pointerTo(const ExternalSource& source) {
  const Kind* const* pointer = std::get_if<const Kind*>(&source);
  return pointer ? *pointer : nullptr;
}

// Lets `bound`, such as `pos_override`, point to the source's value, or sets it to null if the source is
// null. A new value removes two others that can't be bound at the same time: `excluded`, such as
// `pos_offset`, and the matrix that replaces the whole transform.
template <class Kind>
void ExternalTransforms::bindPart(const Kind*& bound, const Kind*& excluded, const ExternalSource& source) {
  bound = pointerTo<Kind>(source);
  if (!bound) return;
  excluded = nullptr;
  tm_override = nullptr;
}

void ExternalTransforms::bind(ExternalTransform type, const ExternalSource& source) {
  switch (type) {
    case ExternalTransform::POSITION:
      return bindPart(pos_override, /*excluded=*/pos_offset, source);
    case ExternalTransform::POSITION_OFFSET:
      return bindPart(pos_offset, /*excluded=*/pos_override, source);
    case ExternalTransform::ROTATION:
      return bindPart(rot_override, /*excluded=*/rot_offset, source);
    case ExternalTransform::ROTATION_OFFSET:
      return bindPart(rot_offset, /*excluded=*/rot_override, source);
    case ExternalTransform::SCALE:
      return bindPart(scale_override, /*excluded=*/scale_offset, source);
    case ExternalTransform::SCALE_OFFSET:
      return bindPart(scale_offset, /*excluded=*/scale_override, source);
    case ExternalTransform::SCALE_DSIGN:
      dsign_override = pointerTo<double>(source);  // -1 if the scale contains a reflection, otherwise 1
      if (dsign_override) tm_override = nullptr;
      return;
    case ExternalTransform::WHOLE_TRANSFORM:
      const Matrix4* whole = pointerTo<Matrix4>(source);
      if (whole) *this = {};  // removes all other transforms
      tm_override = whole;
  }
}

bool ExternalTransforms::apply(EvaluatedControllerData& data, bool rotates_position) const {
  // The parts of the animation's pose, which are changed here; null for those that the caller doesn't need
  Vector3* const position = data.in_pos;
  Quaternion3D* const rotation = data.in_rot;
  Matrix4* const scale = data.in_scale;
  double* const scale_sign = data.in_scale_dsign;  // -1 if the node is mirrored, otherwise 1

  if (position && pos_override) *position = *pos_override;
  if (position && pos_offset) {
    if (rot_offset && rotates_position) *position = Quaternion3D::RotatePoint(*rot_offset, *position);
    *position = *position + *pos_offset;
  }

  if (rotation && rot_override) *rotation = *rot_override;
  if (rotation && rot_offset) *rotation = Quaternion3D::RotateBy(*rotation, *rot_offset);

  if (scale && scale_override) *scale = *scale_override;
  if (scale && scale_offset) scale->multiply(*scale_offset);
  if (scale_sign && dsign_override) *scale_sign = *dsign_override;

  const bool changes_position = position && (pos_override || pos_offset);
  const bool changes_rotation = rotation && (rot_override || rot_offset);
  const bool changes_scale = scale && (scale_override || scale_offset || dsign_override);
  return changes_position || changes_rotation || changes_scale;
}

// The controller that blends two channels and adds a third one

void BiChannelPRSController::bindExternalTransform(ExternalTransform type, ExternalSource source) {
  external_transforms_.bind(type, source);
}

// Whether the channel's animation is crossfaded with the next one, instead of being removed at once.
bool BiChannelPRSController::fadesOutWhenReplaced(int channel) const {
  const Channel& playing = channels.at(channel);
  const bool can_fade = auto_crossfade && isBlended(channel);
  const bool has_animation = playing.evaluator != nullptr;
  const bool fades_out_already = playing.isReplaced();
  return can_fade && has_animation && !fades_out_already;
}

// Sets the animation of a channel. It isn't played before `startChannelPlayback`.
void BiChannelPRSController::setEvaluator(int channel, EvaluatorPtr evaluator) {
  if (fadesOutWhenReplaced(channel)) moveToOtherChannel(channel);
  channels.at(channel) = Channel(clock_, std::move(evaluator));
}

// Lets the current animation make room for a new one. It fades out on the other channel, once the new one
// has started.
void BiChannelPRSController::moveToOtherChannel(int channel) {
  Channel& current = channels[channel];
  Channel& other = otherBlendedChannel(channel);
  other = Channel(clock_);          // removes an older animation, even if it hasn't faded out yet
  if (!current.isPlayed()) return;  // was never started, or was stopped
  other = std::move(current);
  other.crossfade_channel = true;
}

// Called before a new animation is set. If the old one is to fade out, `setEvaluator` still needs it.
void BiChannelPRSController::resetEvaluator(int channel) {
  if (!fadesOutWhenReplaced(channel)) channels[channel] = Channel(clock_);
}

// Starts the animation that `setEvaluator` has set. `start_time` is a time of the game clock.
void BiChannelPRSController::startChannelPlayback(int channel, double start_time, unsigned playback_type) {
  Channel& started = channels.at(channel);
  if (!started.evaluator) return;
  if (started.isReplaced()) return;  // an old animation, which is fading out

  started.start(start_time, playback_type);  // without pauses, and at normal speed

  // Fades out the previous animation, if any, which `setEvaluator` has moved to the other channel.
  const bool is_crossfaded = auto_crossfade && isBlended(channel);
  Channel& previous = otherBlendedChannel(channel);
  if (is_crossfaded && previous.waitsToFadeOut()) previous.crossfade_start = start_time;
}

void BiChannelPRSController::stopChannelPlayback(int channel) {
  Channel& stopped = channels.at(channel);
  if (stopped.isReplaced()) return;  // it ends by fading out
  stopped.stop();
}

void BiChannelPRSController::adjustChannelPlaybackSpeed(int channel, double speed) {
  ASSERT(speed > 0);
  Channel& adjusted = channels.at(channel);
  if (!adjusted.evaluator) return;
  if (adjusted.isReplaced()) return;  // an old animation, which fades out at its own speed
  adjusted.jumpToSpeed(speed);
}

// Pauses an animation or continues it.
void BiChannelPRSController::pauseChannelPlayback(int channel, bool paused) {
  Channel& playing = channels.at(channel);
  if (!playing.isPlayed() || playing.isReplaced()) return;
  playing.pause(paused);
}

// Returns how far a blend has come at the time `t`, from 0 to 1. It begins and ends slowly.
static double blendProgress(double t, double start, double duration) {
  const bool takes_time = duration > 0;
  if (!takes_time) return 1;
  const double passed = std::clamp((t - start) / duration, 0., 1.);
  return core::scurve(passed);
}

// Returns the weight of channel 1 in its blend with channel 0, from 0 to 1.
double BiChannelPRSController::weightOfSecondChannel(double t) const {
  // An animation that is replaced fades out, while the new one on the other channel fades in.
  const Channel& first = channels[0];
  const Channel& second = channels[1];
  if (first.isReplaced()) return blendProgress(t, first.crossfade_start, crossfade_period);
  if (second.isReplaced()) return 1 - blendProgress(t, second.crossfade_start, crossfade_period);

  // Otherwise, both are blended as the program has set it: from channel 0 to 1, or in reverse.
  const double blend_duration = blend_end_time - blend_start_time;
  const double progress = blendProgress(t, blend_start_time, blend_duration);
  return blend_reverse ? 1 - progress : progress;
}

// Returns the requested parts of a channel's pose; not set if the channel has none at this time.
std::optional<XForm3D> BiChannelPRSController::sampleChannel(int channel, double t,
                                                             const EvaluatedControllerData& requested) const {
  const Channel& playing = channels[channel];
  const double fade_out_end = playing.crossfade_start + crossfade_period;  // infinite if it doesn't fade out
  const bool has_faded_out = t > fade_out_end;
  if (!playing.isPlayed() || has_faded_out) return {};

  std::optional<XForm3D> pose(std::in_place);
  EvaluatedControllerData request = requested.requestSameParts(*pose);  // `getValue` writes to `pose`
  const bool has_pose = playing.getValue(t, request);
  if (!has_pose) pose.reset();
  return pose;
}

// Called by the node to get its pose at the time `t`. `data` requests the parts that the node needs.
bool BiChannelPRSController::sample(double t, EvaluatedControllerData& data) {
  // A matrix that the program has bound replaces the whole pose.
  data.out_override_tm = external_transforms_.wholeMatrix();
  if (data.out_override_tm) return true;

  // Channels 0 and 1 are blended. Channel 2 contains offsets, which are added to the result.
  const std::optional<XForm3D> first = sampleChannel(0, t, data);
  const std::optional<XForm3D> second = sampleChannel(1, t, data);
  const std::optional<XForm3D> offsets = sampleChannel(2, t, data);
  if (first && second) {
    data.set(*first);
    data.blendWith(*second, weightOfSecondChannel(t));
  } else if (first) {
    data.set(*first);
  } else if (second) {
    data.set(*second);
  }
  const bool is_animated = first || second;
  if (is_animated && offsets) data.add(*offsets);  // without an animation, there is nothing to add them to

  // Applies the positions, rotations and scales that the program has bound.
  const bool is_transformed = external_transforms_.apply(data, /*rotates_position=*/allow_COM_rotation);
  return is_animated || is_transformed;
}

// The controller with a single channel

// Lets the program replace or change the position or rotation. Throws for scales.
void SingleChannelPRController::bindExternalTransform(ExternalTransform type, ExternalSource source) {
  const bool is_scale = type == ExternalTransform::SCALE || type == ExternalTransform::SCALE_OFFSET ||
                        type == ExternalTransform::SCALE_DSIGN;
  ASSERT(!is_scale, ("unsupported transform: " + std::to_string(static_cast<int>(type))).c_str());
  external_transforms_.bind(type, source);

  // Bound values may change at any time, so poses between two samples can't be interpolated then.
  const bool changes_animation = evaluator_ && external_transforms_.any();
  can_be_lerp = !changes_animation;
}

// Called by the node to get its pose at the time `t`. `data` requests the parts that the node needs.
bool SingleChannelPRController::sample(double t, EvaluatedControllerData& data) {
  // A matrix that the program has bound replaces the whole pose.
  data.out_override_tm = external_transforms_.wholeMatrix();
  if (data.out_override_tm) return true;

  if (!evaluator_) return false;  // without an animation, other bound transforms have no effect
  const double played_seconds = timeBeingPlayed(t);
  const bool is_animated = evaluator_->getValue(played_seconds, play_type, data);
  const bool is_transformed = external_transforms_.apply(data);
  return is_animated || is_transformed;
}

void SingleChannelPRController::setEvaluator(int channel, EvaluatorPtr evaluator) {
  ASSERT(channel == 0);
  evaluator_ = std::move(evaluator);
}

// Removes the animation, and the positions and rotations that were bound to change it.
void SingleChannelPRController::resetEvaluator(int channel) {
  ASSERT(channel == 0);
  evaluator_.reset();
  // A bound matrix stays, since it doesn't depend on the animation. Nothing else can be bound beside it.
  if (!external_transforms_.wholeMatrix()) external_transforms_ = {};
  can_be_lerp = true;
}

void SingleChannelPRController::startChannelPlayback(int channel, double start_time, unsigned playback_type) {
  ASSERT(channel == 0);
  start(start_time, playback_type);
}

void SingleChannelPRController::stopChannelPlayback(int channel) {
  ASSERT(channel == 0);
  stop();
}

void SingleChannelPRController::adjustChannelPlaybackSpeed(int channel, double speed) {
  ASSERT(channel == 0);
  adjustSpeed(speed);
}

void SingleChannelPRController::pauseChannelPlayback(int channel, bool paused) {
  ASSERT(channel == 0);
  pause(paused);
}

}  // namespace models
