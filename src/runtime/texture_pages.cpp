#include "runtime/texture_pages.h"

#include <GLES3/gl3.h>
#include <malloc.h>

#include <algorithm>
#include <cstring>

#include "runtime/graphics.h"
#include "runtime/pixels.h"

namespace runtime {

namespace {

constexpr int shelfStep = 16;  // shelf heights are multiples of this, which makes shelves easier to reuse
constexpr int numSharedLevels = 3, numLevelsAlone = 5;
constexpr int border = 4;  // pixels around each picture on a shared page; one is left at quarter size

int roundedUp(int size, int step) { return (size + step - 1) / step * step; }

bool isOpaqueLine(const Picture::Pixel* line, int width) {
  Picture::Pixel commonBits = 0xFFFFFFFF;  // those that are set in all pixels
  for (int x = 0; x < width; ++x) commonBits &= line[x];
  const Picture::Pixel commonAlpha = commonBits >> 24;
  return commonAlpha == 255;  // only if each alpha is 255
}

// Copies a row of pixels, and multiplies their colours by alpha, as blending needs them.
void premultiply(const Picture::Pixel* from, int width, std::uint32_t* to) {
  int x = 0;
  for (; x + 4 <= width; x += 4) {  // four pixels at a time
    const Pixels pixels = premultiplied(fourPixelsAt(from + x));
    std::memcpy(to + x, &pixels, sizeof pixels);
  }
  for (; x < width; ++x) to[x] = premultiplied(from[x]);  // and then the rest
}

// The average of each channel, computed for two channels at a time.
std::uint32_t average(std::uint32_t a, std::uint32_t b, std::uint32_t c, std::uint32_t d) {
  constexpr std::uint32_t twoChannels = 0x00FF00FF;
  constexpr std::uint32_t rounding = 0x00020002;  // half of 4, for each channel
  const auto averageAt = [&](int shift) {
    const std::uint32_t sum = ((a >> shift) & twoChannels) + ((b >> shift) & twoChannels) +
                              ((c >> shift) & twoChannels) + ((d >> shift) & twoChannels);
    return (((sum + rounding) >> 2) & twoChannels) << shift;  // divided by 4
  };
  return averageAt(0) | averageAt(8);
}

// Scales a picture down to half its size, in the same memory. Its width and height must be even.
void halve(std::uint32_t* pixels, int width, int height) {
  std::uint32_t* target = pixels;
  for (int y = 0; y < height; y += 2) {
    const std::uint32_t* line = pixels + static_cast<std::size_t>(y) * width;
    const std::uint32_t* nextLine = line + width;
    for (int x = 0; x < width; x += 2) {
      *target = average(line[x], line[x + 1], nextLine[x], nextLine[x + 1]);
      ++target;
    }
  }
}

}  // namespace

std::array<float, 4> TexturePages::Place::coordinatesOf(const Rectangle& pixels) const {
  const float left = x + float(pixels.x) * pixelWidth;
  const float top = y + float(pixels.y) * pixelHeight;
  const float right = x + float(pixels.right()) * pixelWidth;
  const float bottom = y + float(pixels.bottom()) * pixelHeight;
  return {left, top, right, bottom};
}

TexturePages::TexturePages() {
  // Makes the allocator return the memory of large pictures to the system as soon as it is freed.
  constexpr int largeSize = 1 << 20;  // bytes
  mallopt(M_MMAP_THRESHOLD, largeSize);
  mallopt(M_TRIM_THRESHOLD, largeSize);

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
  const int smallestLevel = entry.numLevels - 1;
  return entry.levels[std::min(halvings, smallestLevel)].place;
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
  const int numLevels = isAlone ? numLevelsAlone : numSharedLevels;
  const int borderWidth = isAlone ? 0 : border;
  const int step = 1 << (numLevels - 1);  // a multiple of this can be halved for each level
  int width = roundedUp(picture.width() + 2 * borderWidth, step);
  int height = roundedUp(picture.height() + 2 * borderWidth, step);
  const auto pixels = std::make_unique_for_overwrite<std::uint32_t[]>(std::size_t(width) * height);
  const bool isOpaque = writePixels(picture, pixels.get(), borderWidth, width, height);
  picture.freePixels();  // until they are needed again

  Entry entry{.picture = texture.picture(), .levels = {}, .numLevels = numLevels};
  ++latestContentVersion_;
  float scale = 1;
  for (int i = 0; i < numLevels; ++i) {
    const bool isFullSize = i == 0;
    if (!isFullSize) {
      halve(pixels.get(), width, height);  // many times faster than drivers do it
      width /= 2;
      height /= 2;
      scale /= 2;
    }
    entry.levels[i] = reserveAndBind(width, height, isAlone);
    const PixelArea& area = entry.levels[i].area;
    glTexSubImage2D(GL_TEXTURE_2D, /*level=*/0, area.place.x, area.place.y, width, height, format_,
                    GL_UNSIGNED_BYTE, pixels.get());
    entry.bytes += sizeof(std::uint32_t) * width * height;

    // Callers always count in pixels of the full size. On this copy, such a pixel is only `scale` wide and
    // high.
    Place& place = entry.levels[i].place;
    place.pixelWidth *= scale;
    place.pixelHeight *= scale;
    place.x += borderWidth * place.pixelWidth;  // from the border's corner to the picture's
    place.y += borderWidth * place.pixelHeight;
    place.isOpaque = isOpaque;
  }
  bytes_ += entry.bytes;
  return entry;
}

TexturePtr TexturePages::copyFromFramebuffer(int left, int top, int width, int height) {
  // The picture only exists in the graphics memory: it has no pixels that could be uploaded again.
  const auto paintNothing = [](Picture&) {};
  const auto picture = std::make_shared<Picture>(width, height, paintNothing);
  Entry entry{.picture = picture, .levels = {}, .numLevels = 1, .canBeUploadedAgain = false};
  ++latestContentVersion_;
  const bool isAlone = !fitsWithOthers(width, height);
  const MipLevel fullSize = reserveAndBind(width, height, isAlone);
  const PixelArea& area = fullSize.area;
  glCopyTexSubImage2D(GL_TEXTURE_2D, /*level=*/0, area.place.x, area.place.y, left, top, width, height);
  entry.levels[0] = fullSize;
  entries_.emplace(picture.get(), std::move(entry));
  return std::make_shared<Texture>(picture);
}

TexturePages::MipLevel TexturePages::reserveAndBind(int width, int height, bool isAlone) {
  PixelArea area;
  int pageWidth = pageWidth_;
  int pageHeight = pageHeight_;
  if (isAlone) {
    area = {.page = makePage(width, height), .place = {.x = 0, .y = 0}, .width = width};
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
                    .x = area.place.x * pixelWidth,
                    .y = area.place.y * pixelHeight,
                    .pixelWidth = pixelWidth,
                    .pixelHeight = pixelHeight,
                    .contentVersion = latestContentVersion_,
                    .isOpaque = false};  // `upload` sets it if that is known
  return {.place = place, .area = area};
}

// Repeats the outermost pixels on the border, which keeps the edges clean when the picture is scaled.
bool TexturePages::writePixels(const Picture& picture, std::uint32_t* target, int border, int fullWidth,
                               int fullHeight) const {
  const int width = picture.width();
  const int height = picture.height();
  const Picture::Pixel* pixels = picture.pixels();
  bool isOpaque = true;
  for (int row = 0; row < fullHeight; ++row) {
    const int y = std::clamp(row - border, 0, height - 1);
    const Picture::Pixel* line = pixels + static_cast<std::size_t>(y) * width;
    std::uint32_t* const rowStart = target + static_cast<std::size_t>(row) * fullWidth;
    std::uint32_t* const rowEnd = rowStart + fullWidth;
    std::uint32_t* const lineStart = rowStart + border;  // after the border
    std::uint32_t* const lineEnd = lineStart + width;
    if (isOpaqueLine(line, width)) {
      std::copy_n(line, width, lineStart);
    } else {
      premultiply(line, width, lineStart);
      isOpaque = false;
    }
    const bool isRedFirst = format_ != blueFirst;  // pictures have blue first
    if (isRedFirst) std::transform(lineStart, lineEnd, lineStart, swapRedAndBlue);

    const std::uint32_t firstPixel = *lineStart;
    const std::uint32_t lastPixel = *(lineEnd - 1);
    std::fill(rowStart, lineStart, firstPixel);  // the border on the left
    std::fill(lineEnd, rowEnd, lastPixel);       // and on the right
  }
  return isOpaque;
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
  if (bytes_ > memory) removeIdlePictures(memory);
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
    if (bytes_ <= memory) break;
    const auto entry = entries_.find(picture);
    release(entry->second);
    entries_.erase(entry);
  }
}

void TexturePages::release(const Entry& entry) {
  for (int i = 0; i < entry.numLevels; ++i) release(entry.levels[i].area);
  bytes_ -= entry.bytes;
}

// Reserves space on the shared page where it wastes the least, or on a new page if no other has room.
TexturePages::PixelArea TexturePages::reserve(int width, int height) {
  height = roundedUp(height, shelfStep);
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
  const Shelves::Place place = bestPage->shelves->take(bestOffer, width, height);
  return {.page = bestPage->name, .place = place, .width = width};
}

// Makes the area free for other pictures. Deletes its page if that is unused now.
void TexturePages::release(const PixelArea& area) {
  const auto page = std::ranges::find(pages_, area.page, &Page::name);
  const bool isShared = page->shelves.has_value();
  if (isShared) {
    page->shelves->release(area.place, area.width);
    if (!page->shelves->isEmpty()) return;
  }
  glDeleteTextures(1, &page->name);
  pages_.erase(page);
}

}  // namespace runtime
