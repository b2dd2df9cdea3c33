// Tests of what is drawn, off-screen with the software driver.
#include <GLES3/gl3.h>
#include <gmock/gmock.h>

#include <numbers>

#include "allocations.h"
#include "runtime/application.h"
#include "runtime/canvas.h"
#include "runtime/filter.h"
#include "runtime/graphics.h"
#include "runtime/image.h"
#include "runtime/shape.h"
#include "runtime/window.h"

namespace runtime {
namespace {

constexpr Picture::Pixel red = 0xFFFF0000, green = 0xFF00FF00, blue = 0xFF0000FF, black = 0xFF000000;

TexturePtr plain(int width, int height, Picture::Pixel color, bool mipmaps = false) {
  return std::make_shared<Texture>(std::make_shared<Picture>(width, height, color), 1, mipmaps);
}

class Drawing : public testing::Test {
 protected:
  // The colour at a point of the stage.
  Picture::Pixel at(int x, int y) { return application.snapshot()->pixel(x, y); }
  // Returns what a window would show, row by row. The last turn must have drawn a frame.
  std::vector<Picture::Pixel> shown() {
    const int width = stage.stageWidth(), height = stage.stageHeight();
    std::vector<Picture::Pixel> pixels(static_cast<std::size_t>(width) * height);
    glReadPixels(0, 0, width, height, GL_RGBA, GL_UNSIGNED_BYTE, pixels.data());
    for (Picture::Pixel& pixel : pixels) pixel = black | swapRedAndBlue(pixel);
    return pixels;
  }

  int framesDrawnBy(int turns) {
    const int before = application.framesDrawn();
    for (int i = 0; i < turns; ++i) application.turn();
    return application.framesDrawn() - before;
  }

  Application application{{.display = Application::Display::offscreen, .width = 64, .height = 48}};
  Stage& stage = application.stage;
};

MATCHER_P(Near, color, "") {
  for (int shift = 0; shift < 32; shift += 8) {
    if (std::abs(static_cast<int>(arg >> shift & 255) - static_cast<int>(color >> shift & 255)) > 2)
      return false;
  }
  return true;
}

TEST_F(Drawing, ImagesAreDrawnMirroredScaledAndRotated) {
  auto picture = std::make_shared<Picture>(2, 1, red);
  picture->pixels()[1] = green;
  auto& group = stage.make<Container>();
  group.x = 10;
  group.scaleX = -4;  // mirrored
  group.scaleY = 4;
  auto& image = group.make<Image>(std::make_shared<Texture>(picture));
  image.y = 2;
  image.smoothing = false;
  stage.clearColor = 0x0000FF;
  const auto shown = application.snapshot();
  EXPECT_EQ(shown->width(), 64);
  EXPECT_EQ(shown->pixel(9, 8), red);
  EXPECT_EQ(shown->pixel(6, 11), red);
  EXPECT_EQ(shown->pixel(5, 8), green);
  EXPECT_EQ(shown->pixel(2, 11), green);
  for (const Point outside : {Point{10, 8}, {1, 8}, {9, 7}, {9, 12}}) {
    EXPECT_EQ(shown->pixel(outside.x, outside.y), blue);
  }
  // Rotates it around its top left corner, so it is now above and to the left of that point.
  image.rotation = std::numbers::pi;
  EXPECT_EQ(at(12, 6), red);
  EXPECT_EQ(at(16, 6), green);
}

TEST_F(Drawing, ColoursAreMixedByBlendModeAlphaAndTint) {
  struct Row {
    BlendMode groupMode, imageMode;
    double alpha;
    Rgb tint;
    Picture::Pixel result;
  };
  stage.clearColor = 0x804000;
  const auto texture = plain(4, 4, 0xFF80FF80);
  for (const auto& [groupMode, imageMode, alpha, tint, result] : {
           Row{BlendMode::inherit, BlendMode::inherit, 1, 0xFFFFFF, 0xFF80FF80},
           Row{BlendMode::inherit, BlendMode::inherit, 0.5, 0xFFFFFF, 0xFF80A040},
           Row{BlendMode::inherit, BlendMode::multiply, 1, 0xFFFFFF, 0xFF404000},
           Row{BlendMode::inherit, BlendMode::multiply, 0.5, 0xFFFFFF, 0xFF604000},
           Row{BlendMode::inherit, BlendMode::inherit, 1, 0xFF0080, 0xFF800040},
           Row{BlendMode::add, BlendMode::inherit, 1, 0xFFFFFF, 0xFFFFFF80},
           Row{BlendMode::add, BlendMode::inherit, 0.5, 0xFFFFFF, 0xFFC0C040},
           Row{BlendMode::screen, BlendMode::inherit, 1, 0xFFFFFF, 0xFFC0FF80},
           Row{BlendMode::add, BlendMode::normal, 0.5, 0xFFFFFF, 0xFF80A040},
       }) {
    stage.removeChildren();
    auto& group = stage.make<Container>();
    group.blendMode = groupMode;
    group.alpha = alpha;
    auto& image = group.make<Image>(texture);
    image.blendMode = imageMode;
    image.tint = tint;
    EXPECT_THAT(at(1, 1), Near(result))
        << int(groupMode) << ' ' << int(imageMode) << ' ' << alpha << ' ' << tint;
  }
}

TEST_F(Drawing, BackgroundShinesThroughTransparentPixels) {
  auto picture = std::make_shared<Picture>(6, 2, green);
  constexpr Picture::Pixel row[] = {0x80FF0000, 0x0000FF00, 0xFF123456, 0x40FFFFFF, 0x8000FF00, 0xC00000FF};
  constexpr Picture::Pixel onBlue[] = {0xFF80007F, blue, 0xFF123456, 0xFF4040FF, 0xFF00807F, blue};
  std::ranges::copy(row, picture->pixels());
  stage.make<Image>(std::make_shared<Texture>(picture)).smoothing = false;
  stage.clearColor = 0x0000FF;
  const auto shown = application.snapshot();
  for (int x = 0; x < 6; ++x) {
    EXPECT_THAT(shown->pixel(x, 0), Near(onBlue[x])) << x;
    EXPECT_EQ(shown->pixel(x, 1), green) << x;
  }
}

TEST_F(Drawing, PicturesDontBleedIntoNeighboursInTheSameTexture) {
  // Large and small pictures on more pages than fit in one batch
  for (int i = 0; i < 24; ++i) {
    const bool large = i % 2;
    const Picture::Pixel color = black | (i * 10) << 16 | (255 - i * 10);
    auto& image = stage.make<Image>(large ? plain(600, 8, color, i % 3 == 0) : plain(3, 3, color));
    image.x = i % 6 * 10;
    image.y = i / 6 * 10;
    image.setWidth(9.5);
    image.setHeight(9.5);
  }
  const auto shown = application.snapshot();
  for (int i = 0; i < 24; ++i) {
    const Picture::Pixel color = black | (i * 10) << 16 | (255 - i * 10);
    for (const int inside : {0, 4, 8}) {
      EXPECT_THAT(shown->pixel(i % 6 * 10 + inside, i / 6 * 10 + inside), Near(color)) << i;
    }
  }
}

TEST_F(Drawing, ScaledDownPictureAveragesItsPixels) {
  const auto board = std::make_shared<Picture>(48, 48, black);
  for (int i = 0; i < 48 * 48; ++i) {
    if ((i + i / 48) % 2) board->pixels()[i] = 0xFFFFFFFF;
  }
  auto& image = stage.make<Image>(std::make_shared<Texture>(board));
  image.setScale(1 / 3.);
  const auto shown = application.snapshot();
  for (int i = 0; i < 16; ++i) EXPECT_THAT(shown->pixel(i, 8), Near(0xFF808080)) << i;
}

TEST_F(Drawing, NewPictureIsDrawnEvenAtTheTextureCoordinatesOfTheOldOne) {
  auto& image = stage.make<Image>(plain(4, 4, red));
  EXPECT_EQ(framesDrawnBy(2), 1);
  image.texture = plain(4, 4, green);  // the new picture is copied to the same place on the texture page
  EXPECT_EQ(framesDrawnBy(2), 1);
  EXPECT_EQ(at(1, 1), green);
}

TEST_F(Drawing, FramesAreOnlyDrawnAfterAChange) {
  auto& group = stage.make<Container>();
  auto& image = group.make<Image>(plain(4, 4, red));
  EXPECT_EQ(framesDrawnBy(3), 1);
  const std::pair<const char*, std::function<void()>> changes[] = {
      {"place", [&] { group.x = 0.25; }},
      {"alpha", [&] { group.alpha = 0.5; }},
      {"tint", [&] { image.tint = 0x123456; }},
      {"blend mode", [&] { group.blendMode = BlendMode::screen; }},
      {"smoothing", [&] { image.smoothing = false; }},
      {"background", [&] { stage.clearColor = 0xFFFFFF; }},
      {"visibility", [&] { group.visible = false; }},
      {"size", [&] { stage.resize(32, 32); }},
  };
  for (const auto& [what, change] : changes) {
    change();
    EXPECT_EQ(framesDrawnBy(3), 1) << what;
  }
  application.snapshot();
  image.x = 5;  // the image is hidden, so moving it isn't a visible change
  EXPECT_EQ(framesDrawnBy(1), 0);
}

// Only changed parts of a frame are redrawn, and groups of unchanging objects are drawn as a single picture.
// The result must look as if everything were drawn in each frame.
TEST_F(Drawing, PartialRedrawsLookLikeWholeFrames) {
  constexpr int scale = 8;  // large enough that the renderer draws groups of objects as a single picture
  stage.resize(64 * scale, 48 * scale);
  stage.clearColor = 0x204060;
  auto& world = stage.make<Container>();
  world.setScale(scale);
  auto& ground = world.make<Image>(plain(64, 30, 0xC0406080));
  auto& mover = world.make<Image>(plain(9, 9, red));
  auto& lit = world.make<Container>();
  lit.make<Image>(plain(20, 20, 0x80FFFFFF)).setPosition({20, 10});
  auto& light = lit.make<Image>(plain(12, 40, 0xFF303000));
  light.blendMode = BlendMode::add;
  light.x = 30;
  auto& bright = lit.make<Image>(plain(24, 24, 0xFFE0E0E0));
  bright.blendMode = BlendMode::add;  // together with the background it would be brighter than white
  lit.make<Image>(plain(24, 24, 0x80000000));
  auto& glowing = world.make<Container>();
  glowing.make<Image>(plain(6, 6, green)).setPosition({50, 6});
  auto& inner = glowing.make<Image>(plain(2, 2, blue));
  inner.setPosition({52, 8});
  glowing.filters = {std::make_shared<Glow>()};
  auto& turned = world.make<Image>(plain(8, 8, 0x80FF00FF));
  turned.setPosition({12, 12});
  turned.rotation = 0.5;
  const auto pattern = std::make_shared<Picture>(150, 90);
  for (int i = 0; i < 150 * 90; ++i) pattern->pixels()[i] = i % 2 ? 0xFFFFFFFF : black;
  auto& sharp = stage.make<Image>(std::make_shared<Texture>(pattern));
  sharp.smoothing = false;
  sharp.setPosition({200.5, 60.5});
  auto& row = world.make<Container>();
  for (int i = 0; i < 20; ++i) row.make<Image>(plain(8, 8, 0x40FFFF00)).setPosition({2.0 * i, 20});
  auto& pulsing = world.make<Image>(plain(30, 6, 0xFF404040));
  pulsing.blendMode = BlendMode::add;
  pulsing.y = 29;
  auto& top = world.make<Image>(plain(10, 10, 0x800000FF));
  top.y = 25;

  const auto check = [&](const std::string& what) {
    application.turn();
    const auto seen = shown();
    const auto whole = application.snapshot();
    for (std::size_t i = 0; i < seen.size(); ++i) {
      const Picture::Pixel expected = whole->pixels()[i];
      if (seen[i] == expected) continue;
      ASSERT_THAT(seen[i], Near(expected))
          << what << " at " << i % whole->width() << ", " << i / whole->width();
    }
  };
  const auto play = [&](const std::string& what) {
    for (int i = 0; i < 8; ++i) {
      mover.setPosition({mover.x > 50 ? 0 : mover.x + 3, mover.y > 30 ? 0 : mover.y + 2});
      pulsing.alpha = 0.3 + 0.05 * i;
      glColorMask(false, false, false, false);  // simulates other code that changes the state of the context
      application.turn();
    }
    mover.x += 1;
    check(what);
  };
  play("still");
  const std::pair<const char*, std::function<void()>> changes[] = {
      {"an object behind the others", [&] { ground.tint = 0xFF8000; }},
      {"an object in front of the others", [&] { top.x = 25; }},
      {"a rotated object", [&] { turned.x = 16; }},
      {"objects replaced by a still picture", [&] { row.x = 20; }},
      {"an object with a filter", [&] { glowing.y = 14; }},
      {"one child less in an object with a filter", [&] { inner.removeFromParent(); }},
      {"one more object in front",
       [&] {
         world.make<Image>(plain(5, 5, green)).setPosition({3, 40});
       }},
      {"the background colour", [&] { stage.clearColor = 0x606060; }},
      {"one object less behind the others", [&] { ground.removeFromParent(); }},
      {"an object that hides everything behind it",
       [&] { world.addChildAt(std::make_shared<Image>(plain(64, 48, blue)), 2); }},
      {"a blend mode that needs the pixels behind it", [&] { top.blendMode = BlendMode::multiply; }},
      {"the size", [&] { stage.resize(60 * scale, 45 * scale); }},
  };
  for (const auto& [what, change] : changes) {
    change();
    check(std::string("changed: ") + what);
    play(std::string("after a change: ") + what);
  }
}

TEST_F(Drawing, DrawingContinuesAfterAnObjectHasThrown) {
  struct Faulty : Image {
    void draw(Canvas&) const override { throw std::runtime_error("faulty"); }
  };
  application.log.sink = [](const std::string&) {};
  auto& image = stage.make<Image>(plain(4, 4, red));
  EXPECT_EQ(framesDrawnBy(2), 1);
  image.x = 10;
  auto& faulty = stage.make<Faulty>();
  EXPECT_EQ(framesDrawnBy(2), 0);
  faulty.removeFromParent();
  EXPECT_EQ(framesDrawnBy(2), 1) << "the image has moved since the last frame";

  EXPECT_THROW(application.draw(Faulty{}, 64, 48), std::runtime_error);
  stage.make<Image>(plain(4, 4, green));
  EXPECT_EQ(framesDrawnBy(1), 1);
  EXPECT_EQ(shown()[10], red) << "the stage still shows the rest";
}

TEST_F(Drawing, DrawingAMovingSceneAllocatesNoMemory) {
  const TexturePtr textures[] = {plain(4, 4, red), plain(8, 8, green), plain(600, 8, blue)};
  for (int i = 0; i < 500; ++i) stage.make<Image>(textures[i % 3]).x = i;
  const auto play = [&] {
    for (const auto& child : stage.children()) child->rotation += 0.1;
    return framesDrawnBy(1);
  };
  for (int i = 0; i < 3; ++i) play();
  const int before = allocations;
  EXPECT_EQ(play(), 1);
  EXPECT_EQ(allocations - before, 0);
}

TEST_F(Drawing, ObjectsWithoutSizeOrValidPositionAreSkipped) {
  auto& image = stage.make<Image>(plain(4, 4, red));
  image.x = std::nan("");
  stage.make<Image>(plain(0, 0, red));
  stage.make<Image>(plain(4, 4, green)).scaleX = 0;
  stage.make<Image>();
  EXPECT_EQ(at(0, 0), black);
}

TEST_F(Drawing, DisplacementFilterShiftsPixelsByItsMap) {
  // The left half of the object is red, the right half blue. Where the map's left half is, pixels are taken
  // from 8 units further to the right.
  auto& group = stage.make<Container>();
  group.x = 10;
  group.scaleX = group.scaleY = 2;
  group.alpha = 0.5;
  group.make<Image>(plain(10, 10, red));
  group.make<Image>(plain(10, 10, blue)).x = 10;
  auto map = std::make_shared<Picture>(20, 10, 0xFF808080);
  map->fill(0, 0, 10, 10, 0xFFFF8080);
  const auto displacement = std::make_shared<Displacement>();
  displacement->map = std::make_shared<Texture>(map);
  displacement->scaleX = 16;
  group.filters = {displacement};
  EXPECT_THAT(at(12, 5), Near(0xFF800000));
  EXPECT_THAT(at(26, 5), Near(0xFF000080)) << "the shift is scaled with the subtree";
  EXPECT_THAT(at(40, 5), Near(0xFF000080));
  EXPECT_EQ(at(52, 5), black);
  displacement->mapOffset.x = -8;  // now the map's grey half, which shifts nothing, is at (26, 5)
  EXPECT_THAT(at(26, 5), Near(0xFF800000));
  group.filters.clear();
  EXPECT_THAT(at(26, 5), Near(0xFF800000));
}

constexpr ColorMatrix grey{0.25, 0.5, 0.25, 0, 0,  //
                           0.25, 0.5, 0.25, 0, 0,  //
                           0.25, 0.5, 0.25, 0, 51, 0, 0, 0, 1, 0};

TEST_F(Drawing, ColorFilterAndColoursApplyToTheWholeSubtree) {
  stage.clearColor = 0x0000FF;
  auto& group = stage.make<Container>();
  auto& image = group.make<Image>(plain(4, 4, 0x80FF0000));
  auto& plainOne = stage.make<Image>(plain(4, 4, red));
  plainOne.x = 4;
  group.filters = {std::make_shared<ColorFilter>(grey)};
  EXPECT_THAT(at(0, 0), Near(0xFF2020B9)) << "the recoloured 404073 with alpha 0.5 over blue";
  EXPECT_EQ(at(4, 0), red);

  image.texture = plain(4, 4, 0xFF804000);
  group.filters.clear();
  group.color = {0.5, 1, 1};
  group.shine = {0, 0.2f, 1};
  EXPECT_THAT(at(0, 0), Near(0xFF4073FF));
  group.filters = {std::make_shared<ColorFilter>(grey)};  // the filter is applied before `color` and `shine`
  EXPECT_THAT(at(0, 0), Near(0xFF2073FF));
  auto& holder = stage.make<Container>();
  holder.addChild(group);
  holder.color = {1, 0, 1};  // the parent's colour is applied after the filter
  EXPECT_THAT(at(0, 0), Near(0xFF2000FF));
  holder.color = {};
  image.blendMode = BlendMode::add;
  group.color = {}, group.shine = {0, 0, 0};
  image.texture = plain(4, 4, 0xFF400000);
  EXPECT_THAT(at(0, 0), Near(0xFF1010FF));
}

TEST_F(Drawing, ScrolledContainerIsClipped) {
  auto& list = stage.make<Container>();
  list.setPosition({10, 10});
  list.make<Image>(plain(30, 10, red));
  list.make<Image>(plain(30, 10, green)).y = 10;
  list.make<Image>(plain(30, 10, red)).y = 20;
  list.scrollRectangle = {5, 10, 8, 10};
  const auto shown = application.snapshot();
  EXPECT_EQ(shown->pixel(10, 10), green);
  EXPECT_EQ(shown->pixel(17, 19), green);
  for (const Point outside : {Point{9, 10}, {18, 10}, {10, 9}, {10, 20}}) {
    EXPECT_EQ(shown->pixel(outside.x, outside.y), black);
  }
}

TEST_F(Drawing, ShapesAreFilled) {
  auto& shape = stage.make<Shape>();
  shape.rectangle({0, 0, 20, 10}, 0xFF0000, 1, 4).line({30, 5}, {40, 5}, 2, 0x00FF00);
  shape.ellipse({44, 0, 10, 20}, 0x0000FF);
  const auto shown = application.snapshot();
  for (const Point corner : {Point{0, 0}, {19, 0}, {0, 9}, {19, 9}, {44, 0}, {53, 19}, {30, 3}, {30, 6}}) {
    EXPECT_EQ(shown->pixel(corner.x, corner.y), black) << corner.x << " " << corner.y;
  }
  EXPECT_EQ(shown->pixel(0, 5), red);
  EXPECT_EQ(shown->pixel(10, 9), red);
  EXPECT_EQ(shown->pixel(39, 5), green);
  EXPECT_EQ(shown->pixel(44, 10), blue);
}

TEST_F(Drawing, GlowFollowsTheDrawnShape) {
  stage.clearColor = 0x808080;
  auto& image = stage.make<Image>(plain(10, 10, red));
  image.setPosition({20, 10});
  image.setScale(2);
  const auto shadow = std::make_shared<Glow>();
  shadow->color = 0;
  shadow->blurX = shadow->blurY = 4;
  shadow->offset = {0, 3};
  image.filters = {shadow};
  EXPECT_EQ(at(30, 29), red);
  EXPECT_THAT(at(30, 31), Near(black)) << "the offset is scaled with the object";
  const auto fading = at(30, 36) & 255;
  EXPECT_TRUE(fading > 0x20 && fading < 0x70) << fading;
  EXPECT_THAT(at(30, 42), Near(0xFF808080));
  EXPECT_THAT(at(30, 8), Near(0xFF808080));
  // This second filter is applied to the shadow, too.
  image.filters.push_back(std::make_shared<ColorFilter>(grey));
  EXPECT_THAT(at(30, 31), Near(0xFF000033));
}

TEST_F(Drawing, FiltersIgnoreNeighbouringObjects) {
  const auto unseen = std::make_shared<Glow>(), glow = std::make_shared<Glow>();
  unseen->alpha = 0;
  glow->blurX = glow->blurY = 16;
  const auto displacement = std::make_shared<Displacement>();
  displacement->map = plain(10, 10, 0xFF008080);  // takes each pixel from 8 units further to the left
  displacement->scaleX = 16;
  for (const std::shared_ptr<Filter>& filter :
       std::initializer_list<std::shared_ptr<Filter>>{glow, displacement}) {
    stage.removeChildren();
    auto& neighbour = stage.make<Image>(plain(10, 10, red));
    neighbour.setPosition({10, 10});
    neighbour.filters = {unseen};
    auto& image = stage.make<Image>(plain(10, 10, blue));
    image.setPosition({30, 10});
    image.filters = {filter};
    const auto together = application.snapshot();
    neighbour.visible = false;
    const auto alone = application.snapshot();
    for (int x = 20; x < 64; ++x) EXPECT_EQ(together->pixel(x, 15), alone->pixel(x, 15)) << x;
  }
}

TEST_F(Drawing, FiltersIgnoreObjectsScrolledOutOfView) {
  const auto narrow = std::make_shared<Glow>(), wide = std::make_shared<Glow>();
  narrow->blurX = narrow->blurY = 2;
  wide->blurX = wide->blurY = 20;
  auto& list = stage.make<Container>();
  list.y = 20;
  list.scrollRectangle = {0, 20, 40, 20};
  auto& above = list.make<Image>(plain(10, 10, red));
  above.y = 8;
  above.filters = {narrow};
  auto& shown = list.make<Image>(plain(10, 10, blue));
  shown.y = 22;
  shown.filters = {wide};
  const auto together = application.snapshot();
  above.visible = false;
  const auto alone = application.snapshot();
  for (int y = 20; y < 40; ++y) EXPECT_EQ(together->pixel(5, y), alone->pixel(5, y)) << y;
}

TEST_F(Drawing, RecolouredPicturesShareABatchWithSmallPlainOnes) {
  TexturePages pages;
  Canvas canvas(pages);
  const auto picture = plain(4, 4, red);
  const auto numBatches = [&] {
    canvas.collect(stage, {}, stage.stageWidth(), stage.stageHeight());
    return canvas.frame().batches.size();
  };
  for (int i = 0; i < 200; ++i) {
    auto& image = stage.make<Image>(picture);
    image.setPosition({double(i % 16 * 4), double(i / 16 * 3)});
    if (i % 2 == 0) image.shine = {0, (i + 1) / 255.F, 0};
  }
  EXPECT_EQ(numBatches(), 2) << "a batch has at most 64 recolourings";
  EXPECT_THAT(at(8 * 4, 11 * 3), Near(0xFFFFB900)) << "image 184 has its own recolouring";
  EXPECT_THAT(at(9 * 4, 11 * 3), Near(red));
  for (const auto& child : stage.children()) child->setScale(100);
  EXPECT_EQ(numBatches(), 200) << "large plain quads have batches of their own";
}

TEST_F(Drawing, PictureHiddenForALongTimeIsFreedIfMemoryIsShort) {
  int decoded = 0;
  const auto paint = [&](Picture& picture) { picture.fill(++decoded == 1 ? red : green); };
  const auto texture = std::make_shared<Texture>(std::make_shared<Picture>(8, 8, paint, true));
  auto& image = stage.make<Image>(texture);
  stage.make<Image>(plain(8, 8, blue)).x = 8;
  application.window()->pictureMemory = 8 * 8 * 4;
  const auto playFor = [&](int frames) {
    while (--frames >= 0) application.turn();
  };
  playFor(1000);
  EXPECT_EQ(decoded, 1) << "a visible picture isn't freed";
  image.visible = false;
  playFor(100);
  image.visible = true;
  playFor(1);
  EXPECT_EQ(decoded, 1) << "a picture hidden only briefly isn't freed";
  image.visible = false;
  playFor(1000);
  image.visible = true;
  EXPECT_THAT(at(4, 4), Near(green));
  EXPECT_THAT(at(12, 4), Near(blue));
  application.window()->pictureMemory = 1 << 20;
  image.visible = false;
  playFor(1000);
  image.visible = true;
  playFor(1);
  EXPECT_EQ(decoded, 2) << "a hidden picture isn't freed while there is enough memory";
  application.window()->pictureMemory = 0;
  texture->picture()->staysInGraphicsMemory = true;
  image.visible = false;
  playFor(1000);
  image.visible = true;
  playFor(1);
  EXPECT_EQ(decoded, 2) << "a picture with `staysInGraphicsMemory` isn't freed";
}

// For example, the lobby draws views into pictures and then shows the pictures.
TEST_F(Drawing, ObjectIsDrawnIntoAPicture) {
  auto& group = stage.make<Container>();
  group.x = 5;
  group.alpha = 0.5;
  group.make<Image>(plain(4, 4, 0x80FF0000)).setPosition({-2, -2});
  application.turn();
  const auto picture = application.draw(group, 100, 60, {5, 0, 0, 5, 10, 10});
  EXPECT_EQ(picture->width(), 100);
  EXPECT_THAT(picture->pixel(0, 0), Near(0x80FF0000));
  EXPECT_THAT(picture->pixel(19, 19), Near(0x80FF0000));
  EXPECT_EQ(picture->pixel(20, 0), 0u);
  EXPECT_THAT(at(4, 0), Near(0xFF400000)) << "the stage looks the same as before";

  Application blind({.width = 8, .height = 6});
  EXPECT_EQ(blind.draw(group, 7, 5)->pixel(0, 0), 0u);
}

}  // namespace
}  // namespace runtime
