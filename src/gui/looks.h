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

// Worn by many objects at once
struct Looks {
  Looks();
  const std::shared_ptr<runtime::Filter> disabled;
  const std::shared_ptr<runtime::Filter> filter_desat100;  // fully grey: not owned yet, or not available
};

void SetDisplayObjectSelectionState(runtime::DisplayObject& object, bool selected);

// A whole dialog that waits for an answer. It must not wear any other filter.
void SetDialogAvailabilityDisplayState(const Looks& looks, runtime::DisplayObject& dialog, bool available);

// To the target colour and back. With an id it takes the place of another one with the same id.
void PulseTextColor(Gui& gui, TextField& text, runtime::Rgb start, runtime::Rgb target, double seconds,
                    const std::string& id = "");

std::string CardLevelCaption(const core::Language& language, int level);  // stored from 0, shown from 1

}  // namespace gui
