// How controls and texts show their state.
#pragma once

#include <memory>
#include <string>

#include "core/language.h"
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
  // Removes all colour, to show that something isn't owned yet or isn't available.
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

// Levels are stored from 0, but shown from 1.
std::string CardLevelCaption(const core::Language& language, int level);

}  // namespace gui
