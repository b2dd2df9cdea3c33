#include "runtime/texture_pages.h"

#include <GLES3/gl3.h>
#include <malloc.h>

#include <algorithm>
#include <cstring>
#include <functional>
#include <numeric>

#include "runtime/graphics.h"
#include "runtime/pixels.h"

namespace runtime {

namespace {

constexpr int shelfStep = 16;  // shelf heights are multiples of this, which makes shelves easier to reuse
constexpr int sharedSizes = 3, sizesAlone = 5;
constexpr int border = 4;  // pixels around each picture on a shared page; one is left at quarter size

int rounded(int size, int step) { return (size + step - 1) / step * step; }

void premultiply(const Picture::Pixel* from, int width, std::uint32_t* to) {
  int x = 0;
  for (; x + 4 <= width; x += 4) {
    const Pixels pixels = premultiplied(pixelsAt(from + x));
    std::memcpy(to + x, &pixels, sizeof pixels);
  }
  for (; x < width; ++x) to[x] = premultiplied(from[x]);
}

// The average of each channel, computed for two channels at a time.
std::uint32_t average(std::uint32_t a, std::uint32_t b, std::uint32_t c, std::uint32_t d) {
  constexpr std::uint32_t even = 0x00FF00FF, half = 0x00020002;
  const auto pair = [&](int shift) {
    const std::uint32_t sum =
        (a >> shift & even) + (b >> shift & even) + (c >> shift & even) + (d >> shift & even) + half;
    return (sum >> 2 & even) << shift;
  };
  return pair(0) | pair(8);
}

// Scales a picture down to half its size, in the same memory.
void halve(std::uint32_t* pixels, int width, int height) {
  std::uint32_t* target = pixels;
  for (int y = 0; y < height; y += 2) {
    const std::uint32_t* line = pixels + static_cast<std::size_t>(y) * width;
    for (int x = 0; x < width; x += 2) {
      *target++ = average(line[x], line[x + 1], line[x + width], line[x + width + 1]);
    }
  }
}

}  // namespace

std::array<float, 4> TexturePages::Place::part(const Rectangle& pixels) const {
  return {x + static_cast<float>(pixels.x) * unitX, y + static_cast<float>(pixels.y) * unitY,
          x + static_cast<float>(pixels.right()) * unitX, y + static_cast<float>(pixels.bottom()) * unitY};
}

TexturePages::TexturePages() {
  // Makes the allocator return the memory of large pictures to the system as soon as it is freed.
  for (const int limit : {M_MMAP_THRESHOLD, M_TRIM_THRESHOLD}) mallopt(limit, 1 << 20);
  const auto* extensions = reinterpret_cast<const char*>(glGetString(GL_EXTENSIONS));
  const bool known = extensions && std::strstr(extensions, "GL_EXT_texture_format_BGRA8888");
  format_ = known ? blueFirst : GL_RGBA;
  // Limits the size of a page. Larger ones take a long time to create, even for a single picture, and waste
  // memory.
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
  entry.lastFrame = frame_;
  return entry.sizes[std::min(halvings, entry.numSizes - 1)].place;
}

unsigned TexturePages::makePage(int width, int height) const {
  unsigned name = 0;
  glGenTextures(1, &name);
  glBindTexture(GL_TEXTURE_2D, name);
  glTexImage2D(GL_TEXTURE_2D, 0, format_, width, height, 0, format_, GL_UNSIGNED_BYTE, nullptr);
  return name;
}

bool TexturePages::fitsWithOthers(int width, int height) const {
  return width <= pageWidth_ / 2 && height <= pageHeight_ / 2;
}

TexturePages::Entry TexturePages::upload(const Texture& texture) {
  const Picture& picture = *texture.picture();
  const bool isAlone = texture.mipmaps() || !fitsWithOthers(picture.width(), picture.height());
  Entry entry{.picture = texture.picture(), .sizes = {}, .numSizes = isAlone ? sizesAlone : sharedSizes};
  const int edge = isAlone ? 0 : border, step = 1 << (entry.numSizes - 1);
  int width = rounded(picture.width(), step) + 2 * edge, height = rounded(picture.height(), step) + 2 * edge;
  const auto pixels =
      std::make_unique_for_overwrite<std::uint32_t[]>(static_cast<std::size_t>(width) * height);
  const bool isOpaque = copy(picture, pixels.get(), edge, width, height);
  ++uploads_;
  float size = 1;
  for (int i = 0; i < entry.numSizes; ++i, width /= 2, height /= 2, size /= 2) {
    if (i > 0) halve(pixels.get(), width * 2, height * 2);  // many times faster than drivers do it
    auto& [place, spot] = entry.sizes[i];
    makeRoom(entry.sizes[i], width, height, isAlone);
    glTexSubImage2D(GL_TEXTURE_2D, 0, spot.x, spot.y, width, height, format_, GL_UNSIGNED_BYTE, pixels.get());
    place.x += edge * size * place.unitX;
    place.y += edge * size * place.unitY;
    place.unitX *= size;
    place.unitY *= size;
    place.isOpaque = isOpaque;
    entry.bytes += sizeof(std::uint32_t) * width * height;
  }
  bytes_ += entry.bytes;
  return entry;
}

TexturePtr TexturePages::copyDrawn(int left, int top, int width, int height) {
  // The pixels are only in the graphics memory.
  const auto picture = std::make_shared<Picture>(width, height, [](Picture&) {});
  Entry entry{.picture = picture, .sizes = {}, .numSizes = 1, .canBeCopiedAgain = false};
  ++uploads_;
  makeRoom(entry.sizes[0], width, height, !fitsWithOthers(width, height));
  const Spot& spot = entry.sizes[0].spot;
  glCopyTexSubImage2D(GL_TEXTURE_2D, 0, spot.x, spot.y, left, top, width, height);
  entries_.emplace(picture.get(), std::move(entry));
  return std::make_shared<Texture>(picture);
}

void TexturePages::makeRoom(Size& size, int width, int height, bool isAlone) {
  if (isAlone) {
    size.spot = {makePage(width, height), 0, 0, width};
    pages_.push_back({size.spot.page, {}});
  } else {
    size.spot = reserve(width, height);
  }
  glBindTexture(GL_TEXTURE_2D, size.spot.page);
  const float unitX = 1.f / (isAlone ? width : pageWidth_), unitY = 1.f / (isAlone ? height : pageHeight_);
  size.place = {size.spot.page, size.spot.x * unitX, size.spot.y * unitY, unitX, unitY, uploads_, false};
}

// Repeats the outermost pixels on the border, which keeps the edges clean when the picture is scaled.
bool TexturePages::copy(const Picture& picture, std::uint32_t* target, int border, int fullWidth,
                        int fullHeight) const {
  const int width = picture.width(), height = picture.height();
  const Picture::Pixel* pixels = picture.pixels();
  bool isOpaque = true;
  for (int y = -border; y < fullHeight - border; ++y) {
    const Picture::Pixel* line = pixels + static_cast<std::size_t>(std::clamp(y, 0, height - 1)) * width;
    std::uint32_t* const start = target + border;
    target = start + width;
    const bool isOpaqueLine = std::accumulate(line, line + width, ~0u, std::bit_and()) >> 24 == 255;
    isOpaque &= isOpaqueLine;
    isOpaqueLine ? void(std::copy_n(line, width, start)) : premultiply(line, width, start);
    if (format_ != blueFirst) std::transform(start, target, start, redFirst);
    std::fill_n(start - border, border, *start);
    target = std::fill_n(target, fullWidth - border - width, target[-1]);
  }
  picture.freePixels();
  return isOpaque;
}

void TexturePages::freeUnused() {
  std::erase_if(entries_, [this](const auto& item) {
    if (!item.second.picture.expired()) return false;
    release(item.second);
    return true;
  });
}

void TexturePages::beginFrame(std::size_t memory) {
  constexpr int patience = 600;  // a picture may be removed if it wasn't drawn for this many frames
  freeUnused();
  ++frame_;
  if (bytes_ <= memory) return;
  std::vector<std::pair<int, const Picture*>> idle;
  for (const auto& [picture, entry] : entries_) {
    const bool mayGo = entry.canBeCopiedAgain && !picture->staysInGraphicsMemory;
    if (entry.lastFrame + patience < frame_ && mayGo) idle.emplace_back(entry.lastFrame, picture);
  }
  std::ranges::sort(idle);
  for (auto next = idle.begin(); next != idle.end() && bytes_ > memory; ++next) {
    const auto entry = entries_.find(next->second);
    release(entry->second);
    entries_.erase(entry);
  }
}

void TexturePages::release(const Entry& entry) {
  for (int i = 0; i < entry.numSizes; ++i) release(entry.sizes[i].spot);
  bytes_ -= entry.bytes;
}

bool TexturePages::empty(const Shelf& shelf) const {
  return shelf.gaps.size() == 1 && shelf.gaps.front().width == pageWidth_;
}

TexturePages::Spot TexturePages::reserve(int width, int height) {
  height = rounded(height, shelfStep);
  // Chooses the shelf with the smallest sufficient height. A shelf in use mustn't be much too high. An empty
  // one is only chosen if no other fits, and is cut to size.
  Page* best = nullptr;
  std::size_t bestShelf = 0;
  int leastCost = 0;
  for (Page& page : pages_) {
    for (std::size_t i = 0; i < page.shelves.size(); ++i) {
      const Shelf& shelf = page.shelves[i];
      const int cost = empty(shelf) ? pageHeight_ + shelf.height : shelf.height;
      if (shelf.height < height || (!empty(shelf) && shelf.height > height * 3 / 2)) continue;
      if (best && cost >= leastCost) continue;
      if (std::none_of(shelf.gaps.begin(), shelf.gaps.end(),
                       [&](const Gap& gap) { return gap.width >= width; })) {
        continue;
      }
      best = &page, bestShelf = i, leastCost = cost;
    }
  }
  if (best) return take(*best, bestShelf, width, height);
  pages_.push_back({makePage(pageWidth_, pageHeight_), {{0, pageHeight_, {{0, pageWidth_}}}}});
  return take(pages_.back(), 0, width, height);
}

TexturePages::Spot TexturePages::take(Page& page, std::size_t index, int width, int height) {
  if (const int rest = page.shelves[index].height - height; rest > 0 && empty(page.shelves[index])) {
    const int y = page.shelves[index].y + height;
    page.shelves[index].height = height;
    page.shelves.insert(page.shelves.begin() + index + 1, {y, rest, {{0, pageWidth_}}});
  }
  Shelf& shelf = page.shelves[index];
  const auto gap = std::find_if(shelf.gaps.begin(), shelf.gaps.end(),
                                [&](const Gap& candidate) { return candidate.width >= width; });
  const Spot spot{page.name, gap->x, shelf.y, width};
  gap->x += width;
  gap->width -= width;
  if (gap->width == 0) shelf.gaps.erase(gap);
  return spot;
}

void TexturePages::release(const Spot& spot) {
  const auto page =
      std::find_if(pages_.begin(), pages_.end(), [&](const Page& one) { return one.name == spot.page; });
  auto& shelves = page->shelves;
  const auto shelf =
      std::find_if(shelves.begin(), shelves.end(), [&](const Shelf& one) { return one.y == spot.y; });
  if (shelf != shelves.end()) {
    auto& gaps = shelf->gaps;
    auto gap = std::find_if(gaps.begin(), gaps.end(), [&](const Gap& one) { return one.x > spot.x; });
    gap = gaps.insert(gap, {spot.x, spot.width});
    if (gap + 1 != gaps.end() && gap->x + gap->width == (gap + 1)->x) {
      gap->width += (gap + 1)->width;
      gaps.erase(gap + 1);
    }
    if (gap != gaps.begin() && (gap - 1)->x + (gap - 1)->width == gap->x) {
      (gap - 1)->width += gap->width;
      gaps.erase(gap);
    }
    if (!empty(*shelf)) return;

    // Merges adjacent empty shelves.
    for (std::size_t i = 0; i + 1 < shelves.size();) {
      if (empty(shelves[i]) && empty(shelves[i + 1])) {
        shelves[i].height += shelves[i + 1].height;
        shelves.erase(shelves.begin() + i + 1);
      } else {
        ++i;
      }
    }
    if (shelves.size() > 1) return;
  }
  glDeleteTextures(1, &page->name);
  pages_.erase(page);
}

}  // namespace runtime
