// Colours, filters and opacity, by which controls and texts show their state.
#pragma once

#include <memory>
#include <string>

#include "runtime/filter.h"

namespace runtime {
class DisplayObject;
}

namespace gui {

class Gui;
class TextField;

// Filters that many objects share
struct Looks {
  Looks();
  const std::shared_ptr<runtime::Filter> disabled;
  // Removes 100% of the saturation, to show that something isn't owned yet or isn't available.
  const std::shared_ptr<runtime::Filter> filter_desat100;
};

// Draws selected objects lighter.
void SetDisplayObjectSelectionState(runtime::DisplayObject& object, bool selected);

// Greys out a dialog that isn't available, for example because it waits for an answer. The dialog mustn't
// have any other filter.
void SetDialogAvailabilityDisplayState(const Looks& looks, runtime::DisplayObject& dialog, bool available);

// Changes the colour to the target and back. With an id, it replaces a running pulse that has the same id.
void PulseTextColor(Gui& gui, TextField& text, runtime::Rgb start, runtime::Rgb target, double seconds,
                    const std::string& id = "");

// Leaves the object unchanged if the difference is below the threshold.
void SetAlpha(runtime::DisplayObject& object, double alpha, double threshold = 1 / 256.);

}  // namespace gui
