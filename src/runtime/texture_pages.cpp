#include "runtime/texture_pages.h"

#include <GLES3/gl3.h>

#include <algorithm>
#include <cstring>

#include "runtime/graphics.h"
#include "runtime/texture_pixels.h"

namespace runtime {

// Pictures on a shared page are surrounded by a border. One pixel of it is left at quarter size.
static constexpr int sharedBorder = 4;
static constexpr int sharedHalvings = 2;
static constexpr int shelfStep = 16;  // shelf heights are multiples of this, so that they are easier to reuse

std::array<float, 4> TexturePages::Place::coordinatesOf(const Rectangle& pixels) const {
  const float left = x + float(pixels.x) * pixelWidth;
  const float top = y + float(pixels.y) * pixelHeight;
  const float right = x + float(pixels.right()) * pixelWidth;
  const float bottom = y + float(pixels.bottom()) * pixelHeight;
  return {left, top, right, bottom};
}

TexturePages::TexturePages() {
  const auto* extensions = reinterpret_cast<const char*>(glGetString(GL_EXTENSIONS));
  const bool supportsBlueFirst = extensions && std::strstr(extensions, "GL_EXT_texture_format_BGRA8888");
  format_ = supportsBlueFirst ? blueFirst : GL_RGBA;

  // Larger pages take a long time to create, even for a single picture, and waste memory.
  glGetIntegerv(GL_MAX_TEXTURE_SIZE, &pageWidth_);
  pageWidth_ = std::min(pageWidth_, 2048);
  pageHeight_ = pageWidth_ / 2;
}

TexturePages::~TexturePages() {
  for (const Page& page : pages_) glDeleteTextures(1, &page.name);
}

const TexturePages::Place& TexturePages::findOrUpload(const Texture& texture, int halvings) {
  const Picture* picture = texture.picture().get();
  auto found = entries_.find(picture);
  if (found == entries_.end()) found = entries_.emplace(picture, upload(texture)).first;
  Entry& entry = found->second;
  entry.lastFrame = frameNumber_;
  const int smallestCopy = entry.numCopies - 1;
  return entry.copies[std::min(halvings, smallestCopy)].place;
}

// Creates an empty texture, and returns its OpenGL name.
unsigned TexturePages::makePage(int width, int height) const {
  unsigned name = 0;
  glGenTextures(1, &name);
  glBindTexture(GL_TEXTURE_2D, name);
  glTexImage2D(GL_TEXTURE_2D, /*level=*/0, format_, width, height, /*border=*/0, format_, GL_UNSIGNED_BYTE,
               /*pixels=*/nullptr);
  return name;
}

bool TexturePages::fitsWithOthers(int width, int height) const {
  return width <= pageWidth_ / 2 && height <= pageHeight_ / 2;
}

// Copies a picture to the graphics memory, at its full size and at reduced sizes.
TexturePages::Entry TexturePages::upload(const Texture& texture) {
  const Picture& picture = *texture.picture();
  const bool isAlone = texture.mipmaps() || !fitsWithOthers(picture.width(), picture.height());
  const int border = isAlone ? 0 : sharedBorder;
  const int numHalvings = isAlone ? mostHalvings : sharedHalvings;
  TexturePixels pixels(picture,
                       {.border = border, .numHalvings = numHalvings, .isBlueFirst = format_ == blueFirst});
  picture.freePixels();  // until they are needed again

  Entry entry{.picture = texture.picture(), .copies = {}, .numCopies = numHalvings + 1};
  ++latestContentVersion_;
  float scale = 1;
  for (int i = 0; i < entry.numCopies; ++i) {
    const bool isFullSize = i == 0;
    if (!isFullSize) {
      pixels.halve();
      scale /= 2;
    }
    Copy& copy = entry.copies[i];
    copy = reserveAndBind(pixels.width(), pixels.height(), isAlone);
    glTexSubImage2D(GL_TEXTURE_2D, /*level=*/0, copy.area.left, copy.area.top, pixels.width(),
                    pixels.height(), format_, GL_UNSIGNED_BYTE, pixels.data());
    entry.bytes += sizeof(std::uint32_t) * pixels.width() * pixels.height();

    // Callers always count in pixels of the full size, which are smaller on this copy.
    Place& place = copy.place;
    place.pixelWidth *= scale;
    place.pixelHeight *= scale;
    place.x += border * place.pixelWidth;  // from the border's corner to the picture's
    place.y += border * place.pixelHeight;
    place.isOpaque = pixels.isOpaque();
  }
  uploadedBytes_ += entry.bytes;
  return entry;
}

TexturePtr TexturePages::copyFromFramebuffer(int left, int top, int width, int height) {
  // The picture only exists in the graphics memory: it has no pixels that could be uploaded again.
  const auto paintNothing = [](Picture&) {};
  const auto picture = std::make_shared<Picture>(width, height, paintNothing);
  Entry entry{.picture = picture, .copies = {}, .numCopies = 1, .canBeUploadedAgain = false};
  ++latestContentVersion_;
  const bool isAlone = !fitsWithOthers(width, height);
  const Copy copy = reserveAndBind(width, height, isAlone);
  glCopyTexSubImage2D(GL_TEXTURE_2D, /*level=*/0, copy.area.left, copy.area.top, left, top, width, height);
  entry.copies[0] = copy;
  entries_.emplace(picture.get(), std::move(entry));
  return std::make_shared<Texture>(picture);
}

TexturePages::Copy TexturePages::reserveAndBind(int width, int height, bool isAlone) {
  Area area;
  int pageWidth = pageWidth_;
  int pageHeight = pageHeight_;
  if (isAlone) {
    area = {.page = makePage(width, height), .left = 0, .top = 0, .width = width};
    pages_.push_back({.name = area.page, .shelves = std::nullopt});
    pageWidth = width;
    pageHeight = height;
  } else {
    area = reserve(width, height);
  }
  glBindTexture(GL_TEXTURE_2D, area.page);

  // In texture coordinates, a whole page has the size 1.
  const float pixelWidth = 1.f / pageWidth;
  const float pixelHeight = 1.f / pageHeight;
  const Place place{.page = area.page,
                    .x = area.left * pixelWidth,
                    .y = area.top * pixelHeight,
                    .pixelWidth = pixelWidth,
                    .pixelHeight = pixelHeight,
                    .contentVersion = latestContentVersion_,
                    .isOpaque = false};  // `upload` sets it if that is known
  return {.place = place, .area = area};
}

void TexturePages::freeUnused() {
  auto item = entries_.begin();
  while (item != entries_.end()) {
    const Entry& entry = item->second;
    const bool isPictureDestroyed = entry.picture.expired();
    if (isPictureDestroyed) {
      release(entry);
      item = entries_.erase(item);
    } else {
      ++item;
    }
  }
}

void TexturePages::beginFrame(std::size_t memory) {
  freeUnused();
  ++frameNumber_;
  if (uploadedBytes_ > memory) removeIdlePictures(memory);
}

// Removes pictures that haven't been drawn for some seconds, until the others take at most `memory` bytes.
void TexturePages::removeIdlePictures(std::size_t memory) {
  constexpr int leastIdleFrames = 600;
  std::vector<std::pair<int, const Picture*>> removable;  // with the last frame that showed them
  for (const auto& [picture, entry] : entries_) {
    const bool isIdle = entry.lastFrame + leastIdleFrames < frameNumber_;
    const bool mayBeRemoved = entry.canBeUploadedAgain && !picture->staysInGraphicsMemory;
    if (isIdle && mayBeRemoved) removable.emplace_back(entry.lastFrame, picture);
  }
  std::ranges::sort(removable);  // by frame, so that the oldest come first
  for (const auto& [lastFrame, picture] : removable) {
    if (uploadedBytes_ <= memory) break;
    const auto entry = entries_.find(picture);
    release(entry->second);
    entries_.erase(entry);
  }
}

void TexturePages::release(const Entry& entry) {
  for (int i = 0; i < entry.numCopies; ++i) release(entry.copies[i].area);
  uploadedBytes_ -= entry.bytes;
}

// Reserves space on the shared page where it wastes the least, or on a new page if no other has room.
TexturePages::Area TexturePages::reserve(int width, int height) {
  height = (height + shelfStep - 1) / shelfStep * shelfStep;  // rounded up
  Page* bestPage = nullptr;
  Shelves::Offer bestOffer{};
  for (Page& page : pages_) {
    if (!page.shelves) continue;
    const std::optional<Shelves::Offer> offer = page.shelves->find(width, height);
    const bool isBetter = offer && (!bestPage || offer->cost < bestOffer.cost);
    if (!isBetter) continue;
    bestPage = &page;
    bestOffer = *offer;
  }
  if (!bestPage) {
    pages_.push_back(
        {.name = makePage(pageWidth_, pageHeight_), .shelves = Shelves(pageWidth_, pageHeight_)});
    bestPage = &pages_.back();
    bestOffer = *bestPage->shelves->find(width, height);
  }
  const auto [left, top] = bestPage->shelves->take(bestOffer, width, height);
  return {.page = bestPage->name, .left = left, .top = top, .width = width};
}

// Makes the area free for other pictures. Deletes its page if that is unused now.
void TexturePages::release(const Area& area) {
  const auto page = std::ranges::find(pages_, area.page, &Page::name);
  const bool isShared = page->shelves.has_value();
  if (isShared) {
    page->shelves->release({area.left, area.top}, area.width);
    if (!page->shelves->isEmpty()) return;
  }
  glDeleteTextures(1, &page->name);
  pages_.erase(page);
}

}  // namespace runtime
