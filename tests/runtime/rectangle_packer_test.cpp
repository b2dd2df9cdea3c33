#include "runtime/rectangle_packer.h"

#include <gmock/gmock.h>

namespace runtime {
namespace {

using testing::ElementsAre;

TEST(RectanglePacker, BoxesThatDontFitAreReportedAndOthersKeepTheirPadding) {
  constexpr int size = 256, padding = 2;
  RectanglePacker packer(size, size, padding);
  // 45 boxes of different sizes, which together cover two thirds of the area
  int numFitting = 0;  // also the id of the next box
  for (int width = 5; width <= 45; width += 5) {
    for (int height = 60; height > 5; height -= 11) {
      packer.insert(width, height, /*id=*/numFitting);
      ++numFitting;
    }
  }
  const int idOfTooWideBox = numFitting;
  packer.insert(size + 1, 1, idOfTooWideBox);

  const std::vector<int> leftOut = packer.pack();
  EXPECT_THAT(leftOut, ElementsAre(idOfTooWideBox));
  EXPECT_THROW(packer.get(idOfTooWideBox), std::out_of_range);

  for (int id = 0; id < numFitting; ++id) {
    const Rectangle box = packer.get(id);
    EXPECT_GE(box.x, 0);
    EXPECT_GE(box.y, 0);
    EXPECT_LE(box.right(), size);
    EXPECT_LE(box.bottom(), size);
    // Each box has its padding on the right and below.
    const Rectangle withPadding{box.x, box.y, box.width + padding, box.height + padding};
    for (int otherId = 0; otherId < id; ++otherId) {
      const Rectangle other = packer.get(otherId);
      const Rectangle otherWithPadding{other.x, other.y, other.width + padding, other.height + padding};
      EXPECT_FALSE(withPadding.intersects(otherWithPadding)) << id << " is too near to " << otherId;
    }
  }
}

// With a padding of 2 between them, the first three boxes fill the area: 49 + 2 + 49 = 100.
TEST(RectanglePacker, PackedBoxesFillTheWholeArea) {
  RectanglePacker packer(100, 100, /*padding=*/2);
  packer.insert(49, 49, /*id=*/0);
  packer.insert(100, 49, /*id=*/1);
  packer.insert(49, 49, /*id=*/2);
  packer.insert(1, 1, /*id=*/3);
  EXPECT_THAT(packer.pack(), ElementsAre(3)) << "only the last box should be left out";
}

}  // namespace
}  // namespace runtime
