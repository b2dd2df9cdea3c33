// Names that others chose, in the room that a view has for them.
#pragma once

#include <string>

#include "lobby/dialogs/view.h"
#include "runtime/text.h"

namespace lobby {

// Shortens a text of one line until it fits; none other is touched.
inline void setFittedText(TextField& field, const std::string& text, double width) {
  field.setText(text);
  for (std::size_t length = runtime::length(text); length > 1 && field.textSize().x > width; --length) {
    field.setText(runtime::cut(text, 0, length - 1) + "...");
  }
}

}  // namespace lobby
