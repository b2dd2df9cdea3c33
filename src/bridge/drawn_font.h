// Bitmap fonts that are made while the game runs, by drawing characters of another font.
#pragma once

#include <string>

#include "runtime/application.h"
#include "runtime/text_field.h"

namespace bridge {

// Makes a font of the text's characters, in the size and colour in which the text is drawn.
runtime::FontPtr fontFromText(runtime::Application& application, const runtime::TextField& text);
// Makes a font of these characters, in white.
runtime::FontPtr fontFromCharacters(runtime::Application& application, const runtime::FontPtr& font,
                                    const std::string& characters, double size);

}  // namespace bridge
