#include "bridge/card_atlas_builder.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <stdexcept>

#include "runtime/canvas.h"
#include "runtime/rectangle_packer.h"

namespace bridge {

namespace {

constexpr int padding = 2;  // pixels between the pictures

int scaled(int size, double scale) {
  const int scaledSize = static_cast<int>(std::ceil(size * scale));
  return std::max(1, scaledSize);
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

CardAtlasBuilder::CardAtlasBuilder(const std::vector<AtlasPicture>& pictures) : pictures_(pictures) {
  for (const AtlasPicture& picture : pictures) {
    const bool hasPixels = picture.graphic && picture.graphic->width() > 0 && picture.graphic->height() > 0;
    if (!hasPixels) throw std::runtime_error(picture.textureName + " size is 0");
  }
  while (!findPlaces()) scale_ /= 2;
}

// Finds a place for each picture at the current scale. Returns false if they don't all fit.
bool CardAtlasBuilder::findPlaces() {
  runtime::RectanglePacker packer(DEFAULT_CANVAS_WIDTH, DEFAULT_CANVAS_WIDTH, padding);
  const int numPictures = static_cast<int>(pictures_.size());
  for (int i = 0; i < numPictures; ++i) {
    const runtime::Picture& picture = *pictures_[i].graphic;
    packer.insert(scaled(picture.width(), scale_), scaled(picture.height(), scale_), /*id=*/i);
  }
  const std::vector<int> idsWithoutPlace = packer.pack();
  if (!idsWithoutPlace.empty()) return false;

  for (int i = 0; i < numPictures; ++i) places_.push_back(packer.get(i));
  return true;
}

// Returns a picture that is just large enough for all places. It is painted when one of its pixels is first
// needed.
runtime::PicturePtr CardAtlasBuilder::makeCanvas(bool mipmaps) const {
  unsigned width = 1, height = 1;
  for (const runtime::Rectangle& place : places_) {
    width = std::max(width, static_cast<unsigned>(place.right()));
    height = std::max(height, static_cast<unsigned>(place.bottom()));
  }
  if (mipmaps) {  // which need sides that are powers of two
    width = std::bit_ceil(width);
    height = std::bit_ceil(height);
  }
  const auto onFirstUse = [pictures = pictures_, places = places_](runtime::Picture& canvas) {
    paint(canvas, pictures, places);
  };
  return std::make_shared<runtime::Picture>(static_cast<int>(width), static_cast<int>(height), onFirstUse);
}

CardAtlasBuilder::AtlasPtr CardAtlasBuilder::fromPictureEntries(const std::vector<AtlasPicture>& pictures,
                                                                bool mipmaps) {
  const CardAtlasBuilder builder(pictures);
  const runtime::Texture texture(builder.makeCanvas(mipmaps), builder.scale_, mipmaps);
  const auto atlas = std::make_shared<runtime::TextureAtlas>(texture);
  for (std::size_t i = 0; i < pictures.size(); ++i) {
    atlas->add(pictures[i].textureName, builder.places_[i]);
  }
  return atlas;
}

// Draws the child as it appears in its container.
static runtime::PicturePtr pictureOf(const runtime::DisplayObject& child, runtime::Application& application) {
  const runtime::Rectangle nothing;  // for a child without content
  const runtime::Rectangle box = child.contentBounds(child.matrix()).value_or(nothing);  // in the container
  // Pictures consist of whole pixels.
  const double left = std::floor(box.x);
  const double top = std::floor(box.y);
  const int width = std::max(1, static_cast<int>(std::ceil(box.right() - left)));
  const int height = std::max(1, static_cast<int>(std::ceil(box.bottom() - top)));

  runtime::Matrix containerToPicture;
  containerToPicture.tx = -left;
  containerToPicture.ty = -top;
  return application.draw(TransformedChild(child), width, height, containerToPicture);
}

CardAtlasBuilder::AtlasPtr CardAtlasBuilder::fromContainer(runtime::Application& application,
                                                           const runtime::Container& container,
                                                           bool mipmaps) {
  std::vector<AtlasPicture> pictures;
  for (const auto& child : container.children()) {
    pictures.push_back({child->name, pictureOf(*child, application)});
  }
  return fromPictureEntries(pictures, mipmaps);
}

}  // namespace bridge
