// The callback for the completion of an animation or another step.
#pragma once

#include "runtime/done.h"

namespace battle {

using runtime::Done;

}  // namespace battle
