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
    glTexSubImage2D(GL_TEXTURE_2D, /*level=*/0, area.x, area.y, width, height, format_, GL_UNSIGNED_BYTE,
                    pixels.get());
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
  glCopyTexSubImage2D(GL_TEXTURE_2D, /*level=*/0, area.x, area.y, left, top, width, height);
  entry.levels[0] = fullSize;
  entries_.emplace(picture.get(), std::move(entry));
  return std::make_shared<Texture>(picture);
}

TexturePages::MipLevel TexturePages::reserveAndBind(int width, int height, bool isAlone) {
  PixelArea area;
  int pageWidth = pageWidth_;
  int pageHeight = pageHeight_;
  if (isAlone) {
    area = {.page = makePage(width, height), .x = 0, .y = 0, .width = width};
    pages_.push_back({.name = area.page, .shelves = {}});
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
                    .x = area.x * pixelWidth,
                    .y = area.y * pixelHeight,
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

bool TexturePages::isEmpty(const Shelf& shelf) const {
  return shelf.gaps.size() == 1 && shelf.gaps.front().width == pageWidth_;
}

// Whether the box fits into a gap of the shelf. If the shelf contains other pictures, it mustn't be much
// higher than the box, because that would waste space.
bool TexturePages::canHold(const Shelf& shelf, int width, int height) const {
  if (shelf.height < height) return false;
  const bool isMuchTooHigh = shelf.height > height * 3 / 2;
  if (isMuchTooHigh && !isEmpty(shelf)) return false;
  return std::ranges::any_of(shelf.gaps, [&](const Gap& gap) { return gap.width >= width; });
}

// Reserves space on a shared page, or on a new page if no other has room. Chooses the lowest shelf that is
// high enough. An empty shelf is only chosen if no other fits, and the part that isn't needed stays free.
TexturePages::PixelArea TexturePages::reserve(int width, int height) {
  height = roundedUp(height, shelfStep);  // shelves of few different heights are easier to reuse
  Page* bestPage = nullptr;
  std::size_t bestShelf = 0;
  int leastCost = 0;
  for (Page& page : pages_) {
    for (std::size_t i = 0; i < page.shelves.size(); ++i) {
      const Shelf& shelf = page.shelves[i];
      int cost = shelf.height;
      if (isEmpty(shelf)) cost += pageHeight_;  // more than any shelf in use
      const bool isBetter = !bestPage || cost < leastCost;
      if (!isBetter || !canHold(shelf, width, height)) continue;
      bestPage = &page;
      bestShelf = i;
      leastCost = cost;
    }
  }
  if (bestPage) return takeFromShelf(*bestPage, bestShelf, width, height);

  const Shelf wholePage{.y = 0, .height = pageHeight_, .gaps = {{.x = 0, .width = pageWidth_}}};
  pages_.push_back({.name = makePage(pageWidth_, pageHeight_), .shelves = {wholePage}});
  return takeFromShelf(pages_.back(), /*shelfIndex=*/0, width, height);
}

// Takes a part of a shelf that has a sufficient gap.
TexturePages::PixelArea TexturePages::takeFromShelf(Page& page, std::size_t shelfIndex, int width,
                                                    int height) {
  std::vector<Shelf>& shelves = page.shelves;
  const int unusedHeight = shelves[shelfIndex].height - height;
  const bool canBeCut = unusedHeight > 0 && isEmpty(shelves[shelfIndex]);
  if (canBeCut) {  // the unused part becomes a shelf of its own
    const int unusedY = shelves[shelfIndex].y + height;
    const Shelf unusedPart{.y = unusedY, .height = unusedHeight, .gaps = {{.x = 0, .width = pageWidth_}}};
    shelves[shelfIndex].height = height;
    shelves.insert(shelves.begin() + shelfIndex + 1, unusedPart);
  }

  Shelf& shelf = shelves[shelfIndex];
  const auto gap = std::ranges::find_if(shelf.gaps, [&](const Gap& one) { return one.width >= width; });
  const PixelArea area{.page = page.name, .x = gap->x, .y = shelf.y, .width = width};
  gap->x += width;
  gap->width -= width;
  if (gap->width == 0) shelf.gaps.erase(gap);
  return area;
}

// Makes the area free for other pictures. Deletes its page if that is unused now.
void TexturePages::release(const PixelArea& area) {
  const auto page = std::ranges::find(pages_, area.page, &Page::name);
  const auto shelf = std::ranges::find(page->shelves, area.y, &Shelf::y);
  const bool isShared = shelf != page->shelves.end();  // a page of a single picture has no shelves
  if (isShared) {
    addGap(shelf->gaps, {.x = area.x, .width = area.width});
    if (!isEmpty(*shelf)) return;
    mergeEmptyShelves(page->shelves);
    // If all shelves were empty, they are a single one now.
    const bool isPageUsed = page->shelves.size() > 1;
    if (isPageUsed) return;
  }
  glDeleteTextures(1, &page->name);
  pages_.erase(page);
}

// Adds a gap to those of a shelf, which are sorted from left to right. Gaps that touch are joined.
void TexturePages::addGap(std::vector<Gap>& gaps, Gap newGap) {
  auto next = std::ranges::find_if(gaps, [&](const Gap& gap) { return gap.x > newGap.x; });
  const bool touchesNext = next != gaps.end() && newGap.x + newGap.width == next->x;
  if (touchesNext) {
    newGap.width += next->width;
    next = gaps.erase(next);
  }
  if (next != gaps.begin()) {
    Gap& previous = *std::prev(next);
    const bool touchesPrevious = previous.x + previous.width == newGap.x;
    if (touchesPrevious) {
      previous.width += newGap.width;
      return;
    }
  }
  gaps.insert(next, newGap);
}

// Joins empty shelves that are next to each other.
void TexturePages::mergeEmptyShelves(std::vector<Shelf>& shelves) const {
  std::size_t i = 0;
  while (i + 1 < shelves.size()) {
    const Shelf& next = shelves[i + 1];
    if (isEmpty(shelves[i]) && isEmpty(next)) {
      shelves[i].height += next.height;
      shelves.erase(shelves.begin() + i + 1);
    } else {
      ++i;
    }
  }
}

}  // namespace runtime
