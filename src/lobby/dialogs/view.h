// The includes for the headers of all views.
//
// Each view is filled by its owner before it is shown. It sends no requests, never shows or closes itself,
// and leaves its own buttons to the code that shows it. Rows and pictures that it creates while it is filled
// are handled by the view itself, which reports clicks to the callbacks that were passed to `fillup`. Views
// exist as long as the lobby, so `fillup` sets all that it controls, and replaces what the last call added.
#pragma once

#include "gui/button.h"
#include "gui/text_field.h"

namespace lobby {

using namespace gui;

}  // namespace lobby
