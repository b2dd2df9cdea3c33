#include "host/player_pictures.h"

#include <algorithm>
#include <cmath>

#include "runtime/text.h"

namespace host {

runtime::PicturePtr drawNamePlate(const runtime::BitmapFont& font, const std::string& name, bool mirrored) {
  constexpr int width = 538, height = 70, textWidth = 430, textHeight = 50;
  const std::u32string characters = runtime::decode(runtime::toUpper(name));
  double length = 1;
  for (const char32_t code : characters) {
    if (const auto* character = font.character(code)) length += character->advance;
  }
  const double scale = std::min(textWidth / length, textHeight / font.lineHeight());

  auto plate = std::make_shared<runtime::Picture>(width, height);
  // The strip's other end is slanted. A mirrored plate is turned back when it is shown.
  double x = (470 - length * scale) / 2 + (mirrored ? width - 470 : 0);
  const double y = (height - font.lineHeight() * scale) / 2;
  for (const char32_t code : characters) {
    const auto* character = font.character(code);
    if (!character) continue;
    if (const auto& texture = character->texture) {
      const runtime::Rectangle& part = texture->region();
      runtime::Picture glyph(std::max(1, int(part.width)), std::max(1, int(part.height)));
      for (int row = 0; row < glyph.height(); ++row) {
        for (int column = 0; column < glyph.width(); ++column) {
          glyph.pixels()[row * glyph.width() + column] =
              texture->picture()->pixel(int(part.x) + column, int(part.y) + row);
        }
      }
      plate->draw(*glyph.scaled(std::max(1, int(std::lround(glyph.width() * scale))),
                                std::max(1, int(std::lround(glyph.height() * scale)))),
                  int(std::lround(x + character->x * scale)), int(std::lround(y + character->y * scale)));
    }
    x += character->advance * scale;
  }
  return mirrored ? plate->mirrored() : plate;
}

// A triangle in the corner of the screen that the hand leaves free, with a gold edge towards the hand.
runtime::PicturePtr drawAvatar(const runtime::Picture& portrait, bool mirrored) {
  constexpr int size = 200, portraitSize = 172, edge = 4, shift = -14;
  const auto scaled = portrait.scaled(portraitSize, portraitSize);
  const auto face = mirrored ? scaled->mirrored() : scaled;
  auto avatar = std::make_shared<runtime::Picture>(size, size, 0xFF1B1012);
  avatar->draw(*face, shift, shift);
  for (int y = 0; y < size; ++y) {
    const int border = size - y;  // where the hand begins
    avatar->fill(border, y, size - border, 1, 0);
    avatar->fill(std::max(0, border - edge), y, std::min(edge, border), 1, 0xFFD8A640);
  }
  return avatar;
}

}  // namespace host
