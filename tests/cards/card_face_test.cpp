#include "bridge/card_face.h"

#include <gmock/gmock.h>

#include <map>

#include "tests/shown.h"

namespace bridge {
namespace {

// Each character of a number has a picture of its own, such as "params_7".
struct CardFaceTest : testing::Test {
  // Creates the picture when a card first asks for it.
  runtime::TexturePtr pictureNamed(const std::string& name) {
    runtime::TexturePtr& picture = pictures[name];
    if (!picture) picture = std::make_shared<runtime::Texture>(std::make_shared<runtime::Picture>(10, 10));
    return picture;
  }
  std::shared_ptr<CardFace> makeCard(CardKind kind) {
    return std::make_shared<CardFace>(CardLook{.kind = kind},
                                      [this](const std::string& name) { return pictureNamed(name); });
  }

  std::map<std::string, runtime::TexturePtr> pictures;  // by name
};

TEST_F(CardFaceTest, UnitShowsEachValueAtItsSide) {
  const auto unit = makeCard(UNITS);
  unit->showValues({1, 2, 3, 4});

  const auto placeOf = [&](const std::string& digit) {  // relative to the middle of the card
    const runtime::Image* image = findImage(pictures.at("params_" + digit), *unit);
    return image->getBounds(unit.get()).center();
  };
  EXPECT_LT(placeOf("1").y, 0) << "the first value belongs to the top";
  EXPECT_GT(placeOf("2").x, 0) << "the second value belongs to the right side";
  EXPECT_GT(placeOf("3").y, 0) << "the third value belongs to the bottom";
  EXPECT_LT(placeOf("4").x, 0) << "the fourth value belongs to the left side";
}

TEST_F(CardFaceTest, SpellsShowAMinusAndWeaponsAPlus) {
  makeCard(SPELLS)->showValues({5});
  EXPECT_TRUE(pictures.contains("params_minus"));
  EXPECT_FALSE(pictures.contains("params_plus"));

  makeCard(WEAPONS)->showValues({5});
  EXPECT_TRUE(pictures.contains("params_plus"));
}

}  // namespace
}  // namespace bridge
