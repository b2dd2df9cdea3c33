#include "painter.h"

std::span<const Painter> effectPainters() { return {}; }
