#include "runtime/texture_pages.h"

#include <GLES3/gl3.h>

#include <algorithm>
#include <bit>

#include "runtime/graphics.h"

namespace runtime {

namespace {

constexpr int shelfStep = 16;  // shelves of like height are filled again more easily
constexpr int levels = 3;      // of a shared page: full, half and quarter size
constexpr int border = 4;      // around a picture on it: a pixel at quarter size
constexpr int levelsAlone = 5;

int rounded(int size, int step) { return (size + step - 1) / step * step; }

unsigned makePage(int width, int height, int levels) {
  unsigned name = 0;
  glGenTextures(1, &name);
  glBindTexture(GL_TEXTURE_2D, name);
  glTexStorage2D(GL_TEXTURE_2D, levels, GL_RGBA8, width, height);
  return name;
}

// The average of each channel, two at a time.
std::uint32_t average(std::uint32_t a, std::uint32_t b, std::uint32_t c, std::uint32_t d) {
  constexpr std::uint32_t even = 0x00FF00FF, half = 0x00020002;
  const auto pair = [&](int shift) {
    const std::uint32_t sum =
        (a >> shift & even) + (b >> shift & even) + (c >> shift & even) + (d >> shift & even) + half;
    return (sum >> 2 & even) << shift;
  };
  return pair(0) | pair(8);
}

// Halves a picture in its place.
void halve(std::vector<std::uint32_t>& pixels, int width, int height) {
  std::uint32_t* target = pixels.data();
  for (int y = 0; y < height; y += 2) {
    const std::uint32_t* line = pixels.data() + static_cast<std::size_t>(y) * width;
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
  // A larger one takes long to open, for a single picture too, and holds memory that nobody uses.
  glGetIntegerv(GL_MAX_TEXTURE_SIZE, &pageWidth_);
  pageWidth_ = std::min(pageWidth_, 2048);
  pageHeight_ = pageWidth_ / 2;
}

TexturePages::~TexturePages() {
  for (const Page& page : pages_) glDeleteTextures(1, &page.name);
}

const TexturePages::Place& TexturePages::find(const Texture& texture) {
  const Picture* picture = texture.picture().get();
  auto found = entries_.find(picture);
  if (found == entries_.end()) found = entries_.emplace(picture, upload(texture)).first;
  return found->second.place;
}

TexturePages::Entry TexturePages::upload(const Texture& texture) {
  const Picture& picture = *texture.picture();
  const bool isAlone =
      texture.mipmaps() || picture.width() > pageWidth_ / 2 || picture.height() > pageHeight_ / 2;
  const int edge = isAlone ? 0 : border, sizes = isAlone ? levelsAlone : levels;
  int width = rounded(picture.width(), 1 << (sizes - 1)) + 2 * edge;
  int height = rounded(picture.height(), 1 << (sizes - 1)) + 2 * edge;
  copy(picture, edge, width, height);
  Spot spot{0, 0, 0, width};
  if (isAlone) {
    spot.page = makePage(width, height, sizes);
    pages_.push_back({spot.page, {}});
  } else {
    spot = reserve(width, height);
  }
  const float unitX = 1.f / (isAlone ? width : pageWidth_), unitY = 1.f / (isAlone ? height : pageHeight_);
  glBindTexture(GL_TEXTURE_2D, spot.page);
  // Halved here: drivers take many times as long.
  for (int level = 0; level < sizes; ++level) {
    if (level > 0) halve(buffer_, width * 2, height * 2);
    glTexSubImage2D(GL_TEXTURE_2D, level, spot.x >> level, spot.y >> level, width, height, GL_RGBA,
                    GL_UNSIGNED_BYTE, buffer_.data());
    width /= 2, height /= 2;
  }
  if (isAlone) std::vector<std::uint32_t>().swap(buffer_);  // what it held may have been large
  const Place place{spot.page, (spot.x + edge) * unitX, (spot.y + edge) * unitY, unitX, unitY, ++uploads_};
  return {texture.picture(), place, spot};
}

// Into the buffer. The outermost pixels are repeated on the border, which keeps the edge clean.
void TexturePages::copy(const Picture& picture, int border, int fullWidth, int fullHeight) {
  buffer_.resize(static_cast<std::size_t>(fullWidth) * fullHeight);
  const int width = picture.width(), height = picture.height();
  const Picture::Pixel* pixels = picture.pixels();
  std::uint32_t* target = buffer_.data();
  for (int y = -border; y < fullHeight - border; ++y) {
    const Picture::Pixel* line = pixels + static_cast<std::size_t>(std::clamp(y, 0, height - 1)) * width;
    for (int x = -border; x < fullWidth - border; ++x) {
      *target++ = premultiplied(line[std::clamp(x, 0, width - 1)]);
    }
  }
  picture.forget();
}

void TexturePages::freeUnused() {
  std::erase_if(entries_, [this](const auto& item) {
    if (!item.second.picture.expired()) return false;
    release(item.second.spot);
    return true;
  });
}

bool TexturePages::empty(const Shelf& shelf) const {
  return shelf.gaps.size() == 1 && shelf.gaps.front().width == pageWidth_;
}

TexturePages::Spot TexturePages::reserve(int width, int height) {
  height = rounded(height, shelfStep);
  // The lowest shelf that does, but one in use only if it isn't much too high; an empty one is cut to size.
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
  pages_.push_back({makePage(pageWidth_, pageHeight_, levels), {{0, pageHeight_, {{0, pageWidth_}}}}});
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

    // Empty neighbours become one shelf again.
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
