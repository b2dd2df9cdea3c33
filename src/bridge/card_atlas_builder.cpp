#include "bridge/card_atlas_builder.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <stdexcept>

#include "runtime/bitmap_font.h"
#include "runtime/canvas.h"
#include "runtime/rectangle_packer.h"
#include "runtime/text.h"

namespace bridge {

namespace {

constexpr int padding = 2;  // pixels between the pictures

int scaled(int size, double scale) {
  const int scaledSize = static_cast<int>(std::ceil(size * scale));
  return std::max(1, scaledSize);
}

// Returns the place of each scaled picture in the atlas, or an empty list if they don't all fit.
std::vector<runtime::Rectangle> placesAtScale(const std::vector<AtlasPicture>& pictures, double scale) {
  constexpr int side = CardAtlasBuilder::DEFAULT_CANVAS_WIDTH;
  runtime::RectanglePacker packer(side, side, padding);
  for (std::size_t i = 0; i < pictures.size(); ++i) {
    const runtime::Picture& picture = *pictures[i].graphic;
    const int width = scaled(picture.width(), scale);
    const int height = scaled(picture.height(), scale);
    packer.insert(width, height, /*id=*/static_cast<int>(i));
  }
  const std::vector<int> idsWithoutPlace = packer.pack();
  if (!idsWithoutPlace.empty()) return {};

  std::vector<runtime::Rectangle> places;
  for (std::size_t i = 0; i < pictures.size(); ++i) places.push_back(packer.get(static_cast<int>(i)));
  return places;
}

// Copies each picture to its place in the atlas. Scales it if the place is smaller.
void paint(runtime::Picture& canvas, const std::vector<AtlasPicture>& pictures,
           const std::vector<runtime::Rectangle>& places) {
  for (std::size_t i = 0; i < pictures.size(); ++i) {
    const runtime::Rectangle& place = places[i];
    const int x = static_cast<int>(place.x);
    const int y = static_cast<int>(place.y);
    const int width = static_cast<int>(place.width);
    const int height = static_cast<int>(place.height);

    const runtime::Picture& picture = *pictures[i].graphic;
    const bool hasFullSize = width == picture.width() && height == picture.height();
    if (hasFullSize) {
      canvas.copy(picture, x, y);
    } else {
      canvas.copy(*picture.scaled(width, height), x, y);
    }
  }
}

// Adds the description of a character to a bitmap font: its code, and its place in the font's picture.
void describeCharacter(pugi::xml_node characters, char32_t code, const runtime::Rectangle& box) {
  pugi::xml_node character = characters.append_child("char");
  character.append_attribute("id") = static_cast<unsigned>(code);
  character.append_attribute("x") = box.x;
  character.append_attribute("y") = box.y;
  character.append_attribute("width") = box.width;
  character.append_attribute("height") = box.height;
  character.append_attribute("xadvance") = box.width;  // distance to the next character
}

// Draws a child with its own transformation, alpha and colour, which Application::draw leaves out.
class TransformedChild : public runtime::DisplayObject {
 public:
  explicit TransformedChild(const DisplayObject& child) : child_(child) {}
  std::optional<runtime::Rectangle> contentBounds(const runtime::Matrix& toSpace) const override {
    return child_.contentBounds(toSpace * child_.matrix());
  }
  void draw(runtime::Canvas& canvas) const override { canvas.draw(child_); }

 private:
  const DisplayObject& child_;
};

}  // namespace

std::shared_ptr<const runtime::TextureAtlas> CardAtlasBuilder::fromPictureEntries(
    const std::vector<AtlasPicture>& pictures, bool mipmaps) {
  for (const AtlasPicture& picture : pictures) {
    const bool hasPixels = picture.graphic && picture.graphic->width() > 0 && picture.graphic->height() > 0;
    if (!hasPixels) throw std::runtime_error(picture.textureName + " size is 0");
  }

  double scale = 1;
  std::vector<runtime::Rectangle> places = placesAtScale(pictures, scale);
  while (places.size() < pictures.size()) {  // they don't fit
    scale /= 2;
    places = placesAtScale(pictures, scale);
  }

  // Makes the atlas just large enough for all places.
  unsigned width = 1, height = 1;
  for (const runtime::Rectangle& place : places) {
    width = std::max(width, static_cast<unsigned>(place.right()));
    height = std::max(height, static_cast<unsigned>(place.bottom()));
  }
  if (mipmaps) {  // which need sides that are powers of two
    width = std::bit_ceil(width);
    height = std::bit_ceil(height);
  }

  // Called when a pixel of the atlas is first needed.
  const auto onFirstUse = [pictures, places](runtime::Picture& canvas) { paint(canvas, pictures, places); };
  const auto canvas =
      std::make_shared<runtime::Picture>(static_cast<int>(width), static_cast<int>(height), onFirstUse);
  const runtime::Texture texture(canvas, scale, mipmaps);
  const auto atlas = std::make_shared<runtime::TextureAtlas>(texture);
  for (std::size_t i = 0; i < pictures.size(); ++i) atlas->add(pictures[i].textureName, places[i]);
  return atlas;
}

std::shared_ptr<const runtime::TextureAtlas> CardAtlasBuilder::fromContainer(
    runtime::Application& application, const runtime::Container& container, bool mipmaps) {
  std::vector<AtlasPicture> pictures;
  for (const auto& child : container.children()) {
    const runtime::Matrix childToContainer = child->matrix();
    const runtime::Rectangle nothing;  // for a child without content
    const runtime::Rectangle boxInContainer = child->contentBounds(childToContainer).value_or(nothing);

    // The child's upper left corner in the container becomes that of its picture.
    runtime::Matrix containerToPicture;
    containerToPicture.tx = -std::floor(boxInContainer.x);
    containerToPicture.ty = -std::floor(boxInContainer.y);
    const double rightInPicture = boxInContainer.right() + containerToPicture.tx;
    const double bottomInPicture = boxInContainer.bottom() + containerToPicture.ty;
    const int width = std::max(1, static_cast<int>(std::ceil(rightInPicture)));
    const int height = std::max(1, static_cast<int>(std::ceil(bottomInPicture)));

    const TransformedChild transformed(*child);  // drawn as it appears in the container
    const runtime::PicturePtr picture = application.draw(transformed, width, height, containerToPicture);
    pictures.push_back({child->name, picture});
  }
  return fromPictureEntries(pictures, mipmaps);
}

runtime::FontPtr CardAtlasBuilder::fontFromText(runtime::Application& application,
                                                const runtime::TextField& text) {
  const runtime::Point size = text.textSize();
  const int width = std::max(1, static_cast<int>(std::ceil(size.x)));
  const int height = std::max(1, static_cast<int>(std::ceil(size.y)));
  const runtime::PicturePtr picture = application.draw(text, width, height);

  // Describes the characters in the format of bitmap fonts.
  pugi::xml_document description;
  pugi::xml_node font = description.append_child("font");
  font.append_child("info").append_attribute("size") = text.style().size;
  font.append_child("common").append_attribute("lineHeight") = size.y / text.numLines();
  pugi::xml_node characters = font.append_child("chars");
  std::size_t index = 0;
  for (const char32_t code : runtime::decode(text.text())) {
    const runtime::Rectangle box = text.characterBox(index);
    if (!box.empty()) describeCharacter(characters, code, box);
    ++index;
  }
  const auto texture = std::make_shared<runtime::Texture>(picture);
  return std::make_shared<runtime::BitmapFont>(texture, description);
}

runtime::FontPtr CardAtlasBuilder::fontFromCharacters(runtime::Application& application,
                                                      const runtime::FontPtr& font,
                                                      const std::string& characters, double size) {
  const runtime::TextField text(font, characters, {.size = size});
  return fontFromText(application, text);
}

}  // namespace bridge
