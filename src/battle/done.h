// The completion callback that rules wait for.
#pragma once

#include "runtime/done.h"

namespace battle {

using runtime::Done;

}  // namespace battle
