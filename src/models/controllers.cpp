#include "models/controllers.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <string>
#include <utility>

#include "core/numbers.h"
#include "runtime/log.h"

namespace models {

// External transforms

void ExternalTransforms::bind(ExternalTransform type, const ExternalSource& source) {
  // A source of the wrong type counts as null.
  const auto take = [&]<class Kind>(const Kind*& place) {
    const Kind* const* value = std::get_if<const Kind*>(&source);
    place = value ? *value : nullptr;
    return place != nullptr;
  };
  const auto instead = [&](auto& place, auto& other) {
    if (take(place)) other = nullptr, tm_override = nullptr;
  };
  switch (type) {
    case ExternalTransform::POSITION:
      return instead(pos_override, pos_offset);
    case ExternalTransform::POSITION_OFFSET:
      return instead(pos_offset, pos_override);
    case ExternalTransform::ROTATION:
      return instead(rot_override, rot_offset);
    case ExternalTransform::ROTATION_OFFSET:
      return instead(rot_offset, rot_override);
    case ExternalTransform::SCALE:
      return instead(scale_override, scale_offset);
    case ExternalTransform::SCALE_OFFSET:
      return instead(scale_offset, scale_override);
    case ExternalTransform::SCALE_DSIGN:
      if (take(dsign_override)) tm_override = nullptr;
      return;
    case ExternalTransform::WHOLE_TRANSFORM:
      const Matrix4* whole = nullptr;
      if (take(whole)) *this = {};
      tm_override = whole;
  }
}

bool ExternalTransforms::any() const {
  return pos_override || pos_offset || rot_override || rot_offset || scale_override || scale_offset ||
         dsign_override || tm_override;
}

bool ExternalTransforms::apply(EvaluatedControllerData& data, bool rotates_position) const {
  const auto [pos, rot, scale, dsign, whole] = data;
  if (pos && pos_override) *pos = *pos_override;
  if (pos && pos_offset) {
    if (rot_offset && rotates_position) *pos = Quaternion3D::RotatePoint(*rot_offset, *pos);
    *pos = *pos + *pos_offset;
  }
  if (rot && rot_override) *rot = *rot_override;
  if (rot && rot_offset) *rot = Quaternion3D::RotateBy(*rot, *rot_offset);
  if (scale && scale_override) *scale = *scale_override;
  if (scale && scale_offset) scale->multiply(*scale_offset);
  if (dsign && dsign_override) *dsign = *dsign_override;
  return (pos && (pos_override || pos_offset)) || (rot && (rot_override || rot_offset)) ||
         (scale && (scale_override || scale_offset || dsign_override));
}

// The controller that blends two channels and adds a third one

double BiChannelPRSController::Channel::played(double t) const {
  return std::max(0., pause ? pause_time - start : (t - start - pause_time) * play_speed);
}

void BiChannelPRSController::bindExternalTransform(ExternalTransform type, ExternalSource source) {
  external_.bind(type, source);
}

bool BiChannelPRSController::isDisplaced(int channel) const {
  const Channel& playing = channels.at(channel);
  return auto_crossfade && channel < 2 && playing.evaluator && !playing.crossfade_channel;
}

void BiChannelPRSController::setEvaluator(int channel, EvaluatorPtr evaluator) {
  if (isDisplaced(channel)) {
    Channel &here = channels[channel], &other = channels[channel ^ 1];
    other.evaluator.reset();
    if (here.on) {
      std::swap(here, other);
      other.crossfade_channel = true;
    }
  }
  channels.at(channel) = {std::move(evaluator)};
}

void BiChannelPRSController::resetEvaluator(int channel) {
  if (!isDisplaced(channel)) channels[channel] = {};
}

void BiChannelPRSController::startChannelPlayback(int channel, double start_time, unsigned playback_type) {
  Channel& started = channels.at(channel);
  if (!started.evaluator || started.crossfade_channel) return;
  started = {std::move(started.evaluator), true, false, start_time};
  started.play_type = playback_type;
  if (!auto_crossfade || channel > 1) return;
  Channel& other = channels[channel ^ 1];
  if (other.crossfade_channel && std::isinf(other.crossfade_start)) other.crossfade_start = start_time;
}

void BiChannelPRSController::stopChannelPlayback(int channel) {
  Channel& stopped = channels.at(channel);
  if (stopped.crossfade_channel) return;
  stopped.on = stopped.pause = false;
  stopped.pause_time = 0;
}

void BiChannelPRSController::adjustChannelPlaybackSpeed(int channel, double speed) {
  ASSERT(speed > 0);
  Channel& adjusted = channels.at(channel);
  if (adjusted.evaluator && !adjusted.crossfade_channel) adjusted.play_speed = speed;
}

void BiChannelPRSController::pauseChannelPlayback(int channel, bool paused) {
  Channel& playing = channels.at(channel);
  if (!playing.evaluator || !playing.on || playing.crossfade_channel) return;
  if (playing.pause != paused) playing.pause_time = clock_.now() - playing.pause_time;
  playing.pause = paused;
}

bool BiChannelPRSController::contributes(int channel, double t) const {
  const Channel& playing = channels[channel];
  return playing.evaluator && playing.on && t <= playing.crossfade_start + crossfade_period;
}

double BiChannelPRSController::weight(double t) const {
  const auto share = [t](double start, double duration) {
    return duration > 0 ? core::scurve(std::clamp((t - start) / duration, 0., 1.)) : 1;
  };
  for (int channel = 0; channel < 2; ++channel) {
    if (!channels[channel].crossfade_channel) continue;
    const double arrived = share(channels[channel].crossfade_start, crossfade_period);
    return channel == 0 ? arrived : 1 - arrived;
  }
  const double blended = share(blend_start_time, blend_end_time - blend_start_time);
  return blend_reverse ? 1 - blended : blended;
}

bool BiChannelPRSController::sample(double t, EvaluatedControllerData& data) {
  if ((data.out_override_tm = external_.whole())) return true;
  struct Pose {
    Vector3 pos;
    Quaternion3D rot;
    Matrix4 scale;
    double dsign = 1;
    bool sampled = false;
  };
  std::array<Pose, 3> poses;
  for (int i = 0; i < 3; ++i) {
    if (!contributes(i, t)) continue;
    Pose& pose = poses[i];
    EvaluatedControllerData request{data.in_pos ? &pose.pos : nullptr, data.in_rot ? &pose.rot : nullptr,
                                    data.in_scale ? &pose.scale : nullptr,
                                    data.in_scale ? &pose.dsign : nullptr};
    pose.sampled = channels[i].evaluator->getValue(channels[i].played(t), channels[i].play_type, request);
  }
  const auto& [first, second, added] = poses;
  if (!first.sampled && !second.sampled) return external_.apply(data, allow_COM_rotation);

  const double share = first.sampled && second.sampled ? weight(t) : 0;
  const auto blend = [&](auto* output, auto Pose::*part, auto mix, auto add) {
    if (!output) return;
    *output = !second.sampled  ? first.*part
              : !first.sampled ? second.*part
                               : mix(first.*part, second.*part, share);
    if (added.sampled) *output = add(*output, added.*part);
  };
  blend(data.in_pos, &Pose::pos, core::Lerp, std::plus());
  blend(data.in_rot, &Pose::rot, Quaternion3D::Slerp, Quaternion3D::RotateBy);
  blend(data.in_scale, &Pose::scale, Matrix4::Lerp3x3, Matrix4::Multiply);
  blend(data.in_scale_dsign, &Pose::dsign, Matrix4::LerpScalingMatrixDeterminantSign,
        [](double sign, double) { return sign; });
  external_.apply(data, allow_COM_rotation);
  return true;
}

// The controller with a single channel

void SingleChannelPRController::bindExternalTransform(ExternalTransform type, ExternalSource source) {
  const bool isScale = type == ExternalTransform::SCALE || type == ExternalTransform::SCALE_OFFSET ||
                       type == ExternalTransform::SCALE_DSIGN;
  ASSERT(!isScale, ("unsupported transform: " + std::to_string(static_cast<int>(type))).c_str());
  external_.bind(type, source);
  can_be_lerp = !evaluator_ || !external_.any();
}

bool SingleChannelPRController::sample(double t, EvaluatedControllerData& data) {
  if ((data.out_override_tm = external_.whole())) return true;
  if (!evaluator_) return false;
  const bool sampled = evaluator_->getValue(timeBeingPlayed(t), play_type_, data);
  return external_.apply(data, false) || sampled;
}

void SingleChannelPRController::setEvaluator(int channel, EvaluatorPtr evaluator) {
  ASSERT(channel == 0);
  evaluator_ = std::move(evaluator);
}

void SingleChannelPRController::resetEvaluator(int channel) {
  ASSERT(channel == 0);
  evaluator_.reset();
  const Matrix4* whole = external_.whole();
  external_ = {};
  if (whole) external_.bind(ExternalTransform::WHOLE_TRANSFORM, whole);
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
