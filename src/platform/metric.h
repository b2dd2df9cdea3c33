// The events that the lobby can report to analytics.
#pragma once

#include <cstdint>
#include <span>

namespace platform {

struct MetricDesc {
  std::uint32_t id;
  const char* name;  // the name that is sent to analytics
  const char* desc;
  bool value_based;  // whether reports contain an amount
};

class Metric {
 public:
  enum Id : std::uint32_t {
#define METRIC(constant, name, description, amount) constant,
#include "platform/metrics.inc"
#undef METRIC
  };

  static const char* name(std::uint32_t id);  // "BadId" for an unknown id
  static const std::span<const MetricDesc> all;
};

}  // namespace platform
