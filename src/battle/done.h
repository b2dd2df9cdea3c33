// The completion that a rule waits for.
#pragma once

#include "runtime/done.h"

namespace battle {

using runtime::Done;

}  // namespace battle
