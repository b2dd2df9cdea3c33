// Counters that are saved in records: without overflow, and for limits such as "five times an hour".
#pragma once

#include <cstdint>

#include "runtime/record.h"

namespace server {

// Returns the highest possible number if the sum is too large.
std::uint32_t sumWithoutOverflow(std::uint32_t one, std::uint32_t other);
// Adds to a counter without overflow, and returns the new value.
std::uint32_t increase(runtime::Record& counter, std::uint32_t amount);

// Counts an event, and returns how often it has happened in the current period. The record `period` contains
// this number and the period's start. A new period begins after `length` milliseconds.
std::uint32_t countEvent(runtime::Record& period, double now, double length);

// Returns the sum of what `addRecent` has added to this record in the last `length` milliseconds. This window
// slides: a limit for a day counts the last 24 hours, so nobody gains by waiting for midnight.
double recentSum(const runtime::Record& recent, double now, double length);
// Adds an amount to the record, and removes those that are older than `length` milliseconds.
void addRecent(runtime::Record& recent, double amount, double now, double length);

}  // namespace server
