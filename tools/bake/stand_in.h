#pragma once

#include "drawing.h"
#include "manifest.h"

/// A flat shape in place of a picture that isn't drawn yet.
Surface standIn(const Picture& picture);
