#include "lobby/screens/screens_and_panels.h"

#include "gui/registry.inl"

namespace lobby {

ScreensAndPanels::ScreensAndPanels(Gui& gui) : Registry(gui) {}
ScreensAndPanels::~ScreensAndPanels() = default;

}  // namespace lobby
