#include "runtime/font.h"

#include <cmath>

namespace runtime {

static std::uint64_t pairOf(char32_t first, char32_t second) { return std::uint64_t{first} << 32 | second; }

Font::Font(TexturePtr texture, const pugi::xml_document& description) {
  const pugi::xml_node font = description.child("font");
  if (const double size = std::abs(font.child("info").attribute("size").as_double()); size > 0) size_ = size;
  lineHeight_ = font.child("common").attribute("lineHeight").as_double(size_);
  // Texts are shown much smaller than the characters lie here.
  if (texture) texture = std::make_shared<Texture>(texture->picture(), texture->scale(), true);

  for (pugi::xml_node node : font.child("chars").children("char")) {
    const auto number = [&](const char* name) { return node.attribute(name).as_double(); };
    const Rectangle region{number("x"), number("y"), number("width"), number("height")};
    characters_[node.attribute("id").as_uint()] = {
        texture && !region.empty() ? std::make_shared<Texture>(*texture, region) : nullptr, number("xoffset"),
        number("yoffset"), number("xadvance")};
  }
  for (pugi::xml_node node : font.child("kernings").children("kerning")) {
    kernings_[pairOf(node.attribute("first").as_uint(), node.attribute("second").as_uint())] =
        node.attribute("amount").as_double();
  }
}

FontPtr Font::standIn() {
  pugi::xml_document description;
  description.load_string(R"(
      <font><info size="16"/><common lineHeight="20"/><chars>
        <char id="32" xadvance="8"/>
        <char id="63" width="6" height="12" xoffset="1" yoffset="4" xadvance="8"/>
      </chars></font>)");
  return std::make_shared<Font>(std::make_shared<Texture>(std::make_shared<Picture>(6, 12, ~0u)),
                                description);
}

const Font::Character* Font::character(char32_t code) const {
  const auto found = characters_.find(code);
  return found == characters_.end() ? nullptr : &found->second;
}

double Font::kerning(char32_t first, char32_t second) const {
  const auto found = kernings_.find(pairOf(first, second));
  return found == kernings_.end() ? 0 : found->second;
}

FontPtr Fonts::get(const std::string& name) const {
  const auto found = fonts_.find(name);
  return found == fonts_.end() ? nullptr : found->second;
}

}  // namespace runtime
