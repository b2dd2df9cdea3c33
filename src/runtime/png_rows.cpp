#include "runtime/png_rows.h"

#include <png.h>

#include <algorithm>
#include <cstring>
#include <memory>
#include <stdexcept>

#include "runtime/compression.h"
#include "runtime/pixels.h"

namespace runtime {

namespace {

// Moves four pixels to later places: (p0, p1, p2, p3) becomes (0, p0, p1, p2) if the distance is 1.
template <int distance>
Pixels movedBy(Pixels pixels) {
  constexpr Pixels zeros{};  // the indexes 0 to 3 refer to these, and 4 to 7 to the pixels
  return __builtin_shufflevector(zeros, pixels, 4 - distance, 5 - distance, 6 - distance, 7 - distance);
}

// Prefix sum: adds to each pixel all those before it, so that 1, 2, 3, 4 becomes 1, 3, 6, 10.
void toPrefixSum(Picture::Pixel* line, std::size_t width) {
  Pixels sumBefore{};  // each element is the sum of all pixels before x
  std::size_t x = 0;
  for (; x + 4 <= width; x += 4) {
    Pixels sums = fourPixelsAt(line + x);       // a, b, c, d
    sums = sumOfBytes(sums, movedBy<1>(sums));  // a, a+b, b+c, c+d
    sums = sumOfBytes(sums, movedBy<2>(sums));  // a, a+b, a+b+c, a+b+c+d
    sums = sumOfBytes(sums, sumBefore);
    std::memcpy(line + x, &sums, sizeof sums);
    sumBefore = __builtin_shufflevector(sums, sums, 3, 3, 3, 3);  // the last sum, four times
  }
  Picture::Pixel sum = sumBefore[0];
  for (; x < width; ++x) {  // the last pixels, if the width isn't a multiple of four
    sum = sumOfBytes(sum, line[x]);
    line[x] = sum;
  }
}

// Adds the pixels of the line above.
void addLine(const Picture::Pixel* lineAbove, Picture::Pixel* line, std::size_t width) {
  for (std::size_t x = 0; x < width; ++x) line[x] = sumOfBytes(line[x], lineAbove[x]);
}

// Replaces the differences in a row by the pixels. Returns false for other filters than those of `encodePng`.
// `lineAbove` is null for the first row.
bool reverseFilter(char filter, Picture::Pixel* line, std::size_t width, const Picture::Pixel* lineAbove) {
  switch (filter) {
    case PNG_FILTER_VALUE_NONE:
      return true;
    case PNG_FILTER_VALUE_SUB:  // differences to the pixel on the left
      toPrefixSum(line, width);
      return true;
    case PNG_FILTER_VALUE_UP:
      if (lineAbove) addLine(lineAbove, line, width);
      return true;
    default:
      return false;
  }
}

}  // namespace

bool decodePngRows(const std::string& rows, Picture& picture) {
  const std::size_t width = picture.width();
  const std::size_t height = picture.height();
  const std::size_t rowSize = 1 + sizeof(Picture::Pixel) * width;  // the filter's number, then the pixels
  const std::size_t size = rowSize * height;
  const auto unpackedRows = std::make_unique_for_overwrite<char[]>(size);
  try {
    inflateInto({unpackedRows.get(), size}, rows);
  } catch (const std::runtime_error&) {  // the data is broken
    return false;
  }

  Picture::Pixel* line = picture.pixels();
  Picture::Pixel* lineAbove = nullptr;
  for (std::size_t y = 0; y < height; ++y) {
    const char* row = unpackedRows.get() + y * rowSize;
    const char filter = row[0];
    std::memcpy(line, row + 1, sizeof(Picture::Pixel) * width);
    // PNG files store red first, pictures blue. This may precede the filter, which treats all channels alike.
    std::transform(line, line + width, line, swapRedAndBlue);
    const bool isFilterSupported = reverseFilter(filter, line, width, lineAbove);
    if (!isFilterSupported) return false;
    lineAbove = line;
    line += width;
  }
  return true;
}

}  // namespace runtime
