/*
 * Turns the metric list into a constant table for lookups by id.
 */
#include "platform/metric.h"

namespace platform {

// The same list generates `Metric::Id`, so each id is its row's index.
static constexpr MetricDesc events[] = {
#define METRIC(constant, name, description, amount) {Metric::constant, name, description, amount},
#include "platform/metrics.inc"
#undef METRIC
};

const std::span<const MetricDesc> Metric::all = events;

const char* Metric::name(std::uint32_t id) { return id < all.size() ? events[id].name : "BadId"; }

}  // namespace platform
