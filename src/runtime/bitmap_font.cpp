#include "runtime/bitmap_font.h"

#include <cmath>

#include "runtime/text.h"

namespace runtime {

// Joins two characters to a key of `kernings_`.
static std::uint64_t pairOf(char32_t first, char32_t second) { return std::uint64_t{first} << 32 | second; }

// Uses mipmaps, because texts are shown much smaller than the characters in the font's texture.
static TexturePtr textureOfCharacters(const PicturePtr& picture) {
  return std::make_shared<Texture>(picture, /*scale=*/1, /*mipmaps=*/true);
}

// Reads an entry such as
//   <char id="38" x="1372" y="8" width="88" height="102" xoffset="2" yoffset="24" xadvance="93"/>
// The first four numbers say where the character is in the texture.
static BitmapFont::Character readCharacter(pugi::xml_node entry, const TexturePtr& allCharacters) {
  const auto number = [&](const char* name) { return entry.attribute(name).as_double(); };
  const Rectangle region{number("x"), number("y"), number("width"), number("height")};
  const bool isVisible = allCharacters && !region.empty();  // blanks are empty
  const TexturePtr texture = isVisible ? std::make_shared<Texture>(*allCharacters, region) : nullptr;
  return {{.texture = texture, .x = number("xoffset"), .y = number("yoffset")}, number("xadvance")};
}

BitmapFont::BitmapFont(const TexturePtr& texture, const pugi::xml_document& description) {
  const pugi::xml_node font = description.child("font");
  const double size = std::abs(font.child("info").attribute("size").as_double());  // some tools negate it
  if (size > 0) size_ = size;
  lineHeight_ = font.child("common").attribute("lineHeight").as_double(/*default=*/size_);

  TexturePtr allCharacters;
  if (texture) allCharacters = textureOfCharacters(texture->picture());
  for (const pugi::xml_node entry : font.child("chars").children("char")) {
    const char32_t code = entry.attribute("id").as_uint();
    characters_.insert_or_assign(code, readCharacter(entry, allCharacters));
  }
  for (const pugi::xml_node entry : font.child("kernings").children("kerning")) {
    const char32_t first = entry.attribute("first").as_uint();
    const char32_t second = entry.attribute("second").as_uint();
    kernings_[pairOf(first, second)] = entry.attribute("amount").as_double();
  }
}

BitmapFont::BitmapFont(const PicturePtr& picture, const std::map<char32_t, Rectangle>& boxes, double size,
                       double lineHeight) {
  size_ = size;
  lineHeight_ = lineHeight;
  const TexturePtr allCharacters = textureOfCharacters(picture);
  for (const auto& [code, box] : boxes) {
    const Image image{.texture = std::make_shared<Texture>(*allCharacters, box), .x = 0, .y = 0};
    characters_.insert_or_assign(code, Character(image, /*advance=*/box.width));
  }
}

FontPtr BitmapFont::placeholder() {
  // The font only has a blank (32) and a question mark (63): a box, which is shown for all other characters.
  pugi::xml_document description;
  description.load_string(R"(
      <font><info size="16"/><common lineHeight="20"/><chars>
        <char id="32" xadvance="8"/>
        <char id="63" xadvance="8" xoffset="1" yoffset="4" width="6" height="12"/>
      </chars></font>)");
  constexpr Picture::Pixel white = 0xFFFFFFFF;
  const auto box = std::make_shared<Texture>(std::make_shared<Picture>(6, 12, white));
  return std::make_shared<BitmapFont>(box, description);
}

const BitmapFont::Character* BitmapFont::character(char32_t code) const {
  const auto found = characters_.find(code);
  return found == characters_.end() ? nullptr : &found->second;
}

double BitmapFont::kerning(char32_t first, char32_t second) const {
  const auto found = kernings_.find(pairOf(first, second));
  return found == kernings_.end() ? 0 : found->second;
}

// Returns the character that is shown for this one, which the font may not have.
char32_t BitmapFont::replacementFor(char32_t code) const {
  if (code == '\t') code = ' ';
  if (character(code)) return code;
  const char32_t uppercase = toUpper(code);
  if (character(uppercase)) return uppercase;
  return U'?';
}

// Places the characters from left to right, with the kerning between them.
Font::Line BitmapFont::layOut(std::u32string_view text) const {
  Line line;
  char32_t previousCode = 0;
  for (std::size_t i = 0; i < text.size(); ++i) {
    const char32_t code = replacementFor(text[i]);
    const Character* character = this->character(code);
    if (!character) continue;  // the font doesn't even have a question mark

    const bool isFirst = line.clusters.empty();
    if (!isFirst) line.clusters.back().advance += kerning(previousCode, code);
    line.clusters.push_back({.character = i,
                             .advance = character->advance,
                             .level = 0,  // from left to right
                             .firstGlyph = line.glyphs.size(),
                             .numGlyphs = 1});
    line.glyphs.push_back({.shape = character, .x = 0, .y = 0});
    previousCode = code;
  }
  return line;
}

Rectangle BitmapFont::Character::bounds() const {
  if (!image_.texture) return {};
  return {image_.x, image_.y, image_.texture->width(), image_.texture->height()};
}

}  // namespace runtime
