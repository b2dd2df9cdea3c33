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

// A texture of one colour
TexturePtr plain(int width, int height, Picture::Pixel color, bool mipmaps = false) {
  return std::make_shared<Texture>(std::make_shared<Picture>(width, height, color), 1, mipmaps);
}

class Drawing : public testing::Test {
 protected:
  // The colour at a point of the stage.
  Picture::Pixel colorAt(int x, int y) { return application.snapshot()->pixel(x, y); }
  // Returns what a window would show, row by row. The last turn must have drawn a frame.
  std::vector<Picture::Pixel> windowPixels() {
    const int width = stage.stageWidth(), height = stage.stageHeight();
    std::vector<Picture::Pixel> pixels(static_cast<std::size_t>(width) * height);
    glReadPixels(0, 0, width, height, GL_RGBA, GL_UNSIGNED_BYTE, pixels.data());
    for (Picture::Pixel& pixel : pixels) pixel = black | swapRedAndBlue(pixel);
    return pixels;
  }

  // Runs some turns, and returns how many of them have drawn a frame.
  int framesDrawnInTurns(int turns) {
    const int before = application.framesDrawn();
    for (int i = 0; i < turns; ++i) application.turn();
    return application.framesDrawn() - before;
  }

  Application application{{.display = Application::Display::offscreen, .width = 64, .height = 48}};
  Stage& stage = application.stage;
};

// Whether each channel differs by 2 at most
MATCHER_P(Near, color, "") {
  for (int shift = 0; shift < 32; shift += 8) {
    if (std::abs(static_cast<int>(arg >> shift & 255) - static_cast<int>(color >> shift & 255)) > 2)
      return false;
  }
  return true;
}

TEST_F(Drawing, ImagesAreDrawnMirroredScaledAndRotated) {
  // A red and a green pixel, drawn as squares of 4 x 4 pixels to the left of x = 10: first red, then green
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

  // A half turn around the image's corner at (10, 8). It is now above and to the right of that point.
  image.rotation = std::numbers::pi;
  EXPECT_EQ(colorAt(12, 6), red);
  EXPECT_EQ(colorAt(16, 6), green);
}

TEST_F(Drawing, ColoursAreMixedByBlendModeAlphaAndTint) {
  using enum BlendMode;
  // An image in a group. Without a mode of its own, the image uses the group's.
  struct Case {
    BlendMode groupMode = inherit, imageMode = inherit;
    double alpha = 1;
    Rgb tint = 0xFFFFFF;
    Picture::Pixel result = 0;
  };
  stage.clearColor = 0x804000;
  const auto texture = plain(4, 4, 0xFF80FF80);
  for (const auto& [groupMode, imageMode, alpha, tint, result] : {
           Case{.result = 0xFF80FF80},                // the image's own colour
           Case{.alpha = 0.5, .result = 0xFF80A040},  // the average of both colours
           Case{.imageMode = multiply, .result = 0xFF404000},
           Case{.imageMode = multiply, .alpha = 0.5, .result = 0xFF604000},
           Case{.tint = 0xFF0080, .result = 0xFF800040},  // no green, and half of the blue
           Case{.groupMode = add, .result = 0xFFFFFF80},
           Case{.groupMode = add, .alpha = 0.5, .result = 0xFFC0C040},
           Case{.groupMode = screen, .result = 0xFFC0FF80},
           // The image's own mode counts, not the group's.
           Case{.groupMode = add, .imageMode = normal, .alpha = 0.5, .result = 0xFF80A040},
       }) {
    stage.removeChildren();
    auto& group = stage.make<Container>();
    group.blendMode = groupMode;
    group.alpha = alpha;
    auto& image = group.make<Image>(texture);
    image.blendMode = imageMode;
    image.tint = tint;
    EXPECT_THAT(colorAt(1, 1), Near(result))
        << int(groupMode) << ' ' << int(imageMode) << ' ' << alpha << ' ' << tint;
  }
}

TEST_F(Drawing, BackgroundShinesThroughTransparentPixels) {
  struct Case {
    Picture::Pixel pixel, shownOnBlue;
  };
  constexpr Case cases[] = {
      {0x80FF0000, 0xFF80007F},  // half red, half blue
      {0x0000FF00, blue},        // completely transparent
      {0xFF123456, 0xFF123456},  // opaque
      {0x40FFFFFF, 0xFF4040FF},  // a quarter white
      {0x8000FF00, 0xFF00807F},  // half green, half blue
      {0xC00000FF, blue},        // blue on blue
  };
  auto picture = std::make_shared<Picture>(6, 2, green);  // the second row stays green
  for (int x = 0; x < 6; ++x) picture->pixels()[x] = cases[x].pixel;
  stage.make<Image>(std::make_shared<Texture>(picture)).smoothing = false;
  stage.clearColor = 0x0000FF;
  const auto shown = application.snapshot();
  for (int x = 0; x < 6; ++x) {
    EXPECT_THAT(shown->pixel(x, 0), Near(cases[x].shownOnBlue)) << x;
    EXPECT_EQ(shown->pixel(x, 1), green) << x;
  }
}

TEST_F(Drawing, PicturesDontBleedIntoNeighboursInTheSameTexture) {
  // Large and small pictures on more pages than fit in one batch, shown as four rows of six squares. Each has
  // its own colour, from blue to red.
  constexpr int numPictures = 24;
  const auto colorOf = [](int i) { return black | (i * 10) << 16 | (255 - i * 10); };
  const auto leftOf = [](int i) { return i % 6 * 10; };
  const auto topOf = [](int i) { return i / 6 * 10; };
  for (int i = 0; i < numPictures; ++i) {
    const bool isLarge = i % 2, hasMipmaps = i % 3 == 0;
    auto& image =
        stage.make<Image>(isLarge ? plain(600, 8, colorOf(i), hasMipmaps) : plain(3, 3, colorOf(i)));
    image.x = leftOf(i);
    image.y = topOf(i);
    image.setWidth(9.5);
    image.setHeight(9.5);
  }
  const auto shown = application.snapshot();
  for (int i = 0; i < numPictures; ++i) {
    for (const int inside : {0, 4, 8}) {  // from the top left corner to the bottom right one
      EXPECT_THAT(shown->pixel(leftOf(i) + inside, topOf(i) + inside), Near(colorOf(i))) << i;
    }
  }
}

TEST_F(Drawing, ScaledDownPictureAveragesItsPixels) {
  constexpr Picture::Pixel white = 0xFFFFFFFF, grey = 0xFF808080;
  const auto checkerboard = std::make_shared<Picture>(48, 48, black);
  for (int i = 0; i < 48 * 48; ++i) {
    const int x = i % 48, y = i / 48;
    if ((x + y) % 2) checkerboard->pixels()[i] = white;
  }
  auto& image = stage.make<Image>(std::make_shared<Texture>(checkerboard));
  image.setScale(1 / 3.);
  const auto shown = application.snapshot();
  for (int x = 0; x < 48 / 3; ++x) EXPECT_THAT(shown->pixel(x, 8), Near(grey)) << x;
}

TEST_F(Drawing, NewPictureIsDrawnEvenAtTheTextureCoordinatesOfTheOldOne) {
  auto& image = stage.make<Image>(plain(4, 4, red));
  EXPECT_EQ(framesDrawnInTurns(2), 1);
  image.texture = plain(4, 4, green);  // the new picture is copied to the same place on the texture page
  EXPECT_EQ(framesDrawnInTurns(2), 1);
  EXPECT_EQ(colorAt(1, 1), green);
}

TEST_F(Drawing, FramesAreOnlyDrawnAfterAChange) {
  auto& group = stage.make<Container>();
  auto& image = group.make<Image>(plain(4, 4, red));
  EXPECT_EQ(framesDrawnInTurns(3), 1);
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
    EXPECT_EQ(framesDrawnInTurns(3), 1) << what;
  }
  application.snapshot();
  image.x = 5;  // the image is hidden, so moving it isn't a visible change
  EXPECT_EQ(framesDrawnInTurns(1), 0);
}

// Only changed parts of a frame are redrawn, and groups of unchanging objects are drawn as a single picture.
// The result must look as if everything were drawn in each frame. So this test changes a scene with all kinds
// of objects, and compares what the window shows with a picture that is drawn from scratch.
TEST_F(Drawing, PartialRedrawsLookLikeWholeFrames) {
  constexpr int scale = 8;  // large enough that the renderer draws groups of objects as a single picture
  stage.resize(64 * scale, 48 * scale);
  stage.clearColor = 0x204060;
  auto& world = stage.make<Container>();
  world.setScale(scale);
  auto& ground = world.make<Image>(plain(64, 30, 0xC0406080));  // behind all others
  auto& mover = world.make<Image>(plain(9, 9, red));            // moves in each frame

  // Translucent objects, and light that is added to the colours behind it
  auto& lit = world.make<Container>();
  lit.make<Image>(plain(20, 20, 0x80FFFFFF)).setPosition({20, 10});
  auto& light = lit.make<Image>(plain(12, 40, 0xFF303000));
  light.blendMode = BlendMode::add;
  light.x = 30;
  auto& bright = lit.make<Image>(plain(24, 24, 0xFFE0E0E0));
  bright.blendMode = BlendMode::add;  // together with the background it would be brighter than white
  lit.make<Image>(plain(24, 24, 0x80000000));

  // Objects with a filter, a rotation, and sharp pixels between those of the stage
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

  // Many unchanging objects, which are drawn as a single picture; then one that fades, and one in front
  auto& row = world.make<Container>();
  for (int i = 0; i < 20; ++i) row.make<Image>(plain(8, 8, 0x40FFFF00)).setPosition({2.0 * i, 20});
  auto& pulsing = world.make<Image>(plain(30, 6, 0xFF404040));
  pulsing.blendMode = BlendMode::add;
  pulsing.y = 29;
  auto& top = world.make<Image>(plain(10, 10, 0x800000FF));
  top.y = 25;

  const auto expectWholeFrame = [&](const std::string& situation) {
    application.turn();
    const auto shown = windowPixels();
    const auto drawnFromScratch = application.snapshot();
    for (std::size_t i = 0; i < shown.size(); ++i) {
      const Picture::Pixel expected = drawnFromScratch->pixels()[i];
      if (shown[i] == expected) continue;
      const std::size_t width = drawnFromScratch->width();
      ASSERT_THAT(shown[i], Near(expected)) << situation << " at " << i % width << ", " << i / width;
    }
  };
  // Moves one object and fades another for some frames, so that the renderer treats all others as unchanging.
  const auto animateAndExpectWholeFrame = [&](const std::string& situation) {
    for (int i = 0; i < 8; ++i) {
      mover.setPosition({mover.x > 50 ? 0 : mover.x + 3, mover.y > 30 ? 0 : mover.y + 2});
      pulsing.alpha = 0.3 + 0.05 * i;
      glColorMask(false, false, false, false);  // simulates other code that changes the state of the context
      application.turn();
    }
    mover.x += 1;
    expectWholeFrame(situation);
  };

  animateAndExpectWholeFrame("before any change");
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
    expectWholeFrame(std::string("changed: ") + what);
    animateAndExpectWholeFrame(std::string("after a change: ") + what);
  }
}

TEST_F(Drawing, DrawingContinuesAfterAnObjectHasThrown) {
  struct Faulty : Image {
    void draw(Canvas&) const override { throw std::runtime_error("faulty"); }
  };
  application.log.sink = [](const std::string&) {};  // hides the logged errors
  auto& image = stage.make<Image>(plain(4, 4, red));
  EXPECT_EQ(framesDrawnInTurns(2), 1) << "a frame is only drawn if something has changed";
  image.x = 10;
  auto& faulty = stage.make<Faulty>();
  EXPECT_EQ(framesDrawnInTurns(2), 0) << "the faulty object prevents drawing";
  faulty.removeFromParent();
  EXPECT_EQ(framesDrawnInTurns(2), 1) << "the image has moved since the last frame";

  // An error while drawing into a picture must not affect the stage.
  EXPECT_THROW(application.draw(Faulty{}, 64, 48), std::runtime_error);
  stage.make<Image>(plain(4, 4, green));
  EXPECT_EQ(framesDrawnInTurns(1), 1);
  const Picture::Pixel shownOnMovedImage = windowPixels()[10];  // at (10, 0)
  EXPECT_EQ(shownOnMovedImage, red) << "the stage still shows the rest";
}

TEST_F(Drawing, DrawingAMovingSceneAllocatesNoMemory) {
  const TexturePtr textures[] = {plain(4, 4, red), plain(8, 8, green), plain(600, 8, blue)};
  for (int i = 0; i < 500; ++i) stage.make<Image>(textures[i % 3]).x = i;
  const auto rotateAllAndDraw = [&] {
    for (const auto& child : stage.children()) child->rotation += 0.1;
    return framesDrawnInTurns(1);
  };
  for (int i = 0; i < 3; ++i) rotateAllAndDraw();  // the first frames may allocate memory

  const int allocationsBefore = allocations;
  const int framesDrawn = rotateAllAndDraw();
  EXPECT_EQ(framesDrawn, 1);
  EXPECT_EQ(allocations - allocationsBefore, 0);
}

TEST_F(Drawing, ObjectsWithoutSizeOrValidPositionAreSkipped) {
  auto& image = stage.make<Image>(plain(4, 4, red));
  image.x = std::nan("");
  stage.make<Image>(plain(0, 0, red));
  stage.make<Image>(plain(4, 4, green)).scaleX = 0;
  stage.make<Image>();                                  // without a texture
  stage.make<Image>(plain(4, 48, red)).scaleX = 1e300;  // larger than OpenGL's numbers
  EXPECT_EQ(colorAt(0, 0), black) << "only the background should be shown";
}

TEST_F(Drawing, DisplacementFilterShiftsPixelsByItsMap) {
  // The left half of the object is red, the right half blue. Where the map's left half is, pixels are taken
  // from 8 units further to the right. On the stage, a unit is 2 pixels, and the object begins at x = 10.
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
  displacement->scaleX = 16;  // red 0x80 in the map shifts nothing, and 0xFF by half of this: 8 units
  group.filters = {displacement};
  constexpr Picture::Pixel halfRed = 0xFF800000, halfBlue = 0xFF000080;  // with alpha 0.5 on black
  EXPECT_THAT(colorAt(12, 5), Near(halfRed)) << "unit 1 shows unit 9, which is red";
  EXPECT_THAT(colorAt(26, 5), Near(halfBlue)) << "unit 8 shows unit 16, which is blue";
  EXPECT_THAT(colorAt(40, 5), Near(halfBlue)) << "unit 15 isn't shifted";
  EXPECT_EQ(colorAt(52, 5), black) << "unit 21 is beside the object";

  displacement->mapOffset.x = -8;  // now the map's grey half, which shifts nothing, is at (26, 5)
  EXPECT_THAT(colorAt(26, 5), Near(halfRed));
  group.filters.clear();
  EXPECT_THAT(colorAt(26, 5), Near(halfRed));
}

// Makes colours grey: a quarter of red, half of green and a quarter of blue. Then adds 51 (0x33) to blue.
constexpr ColorMatrix bluishGrey{0.25, 0.5, 0.25, 0, 0,   // red
                                 0.25, 0.5, 0.25, 0, 0,   // green
                                 0.25, 0.5, 0.25, 0, 51,  // blue
                                 0,    0,   0,    1, 0};  // alpha

// The filter turns FF0000 into 404073.
TEST_F(Drawing, ColorFilterAppliesToItsSubtreeOnly) {
  stage.clearColor = 0x0000FF;
  auto& group = stage.make<Container>();
  group.make<Image>(plain(4, 4, 0x80FF0000));
  auto& neighbour = stage.make<Image>(plain(4, 4, red));
  neighbour.x = 4;
  group.filters = {std::make_shared<ColorFilter>(bluishGrey)};
  EXPECT_THAT(colorAt(0, 0), Near(0xFF2020B9)) << "the recoloured 404073 with alpha 0.5 over blue";
  EXPECT_EQ(colorAt(4, 0), red);
}

// `color` is multiplied with each channel, then `shine` is added.
TEST_F(Drawing, ColorAndShineAreAppliedAfterAFilter) {
  stage.clearColor = 0x0000FF;
  auto& group = stage.make<Container>();
  group.make<Image>(plain(4, 4, 0xFF804000));
  group.color = {0.5, 1, 1};
  group.shine = {0, 0.2f, 1};  // adds 0x33 to green and 0xFF to blue
  EXPECT_THAT(colorAt(0, 0), Near(0xFF4073FF));
  group.filters = {std::make_shared<ColorFilter>(bluishGrey)};
  EXPECT_THAT(colorAt(0, 0), Near(0xFF2073FF)) << "the filter turns 804000 into 404073 first";

  auto& parent = stage.make<Container>();
  parent.addChild(group);
  parent.color = {1, 0, 1};
  EXPECT_THAT(colorAt(0, 0), Near(0xFF2000FF))
      << "the parent's colour is applied last, and removes all green";
}

// The filter turns 400000 into 101043.
TEST_F(Drawing, FilteredImageKeepsItsBlendMode) {
  stage.clearColor = 0x0000FF;
  auto& group = stage.make<Container>();
  auto& image = group.make<Image>(plain(4, 4, 0xFF400000));
  image.blendMode = BlendMode::add;
  group.filters = {std::make_shared<ColorFilter>(bluishGrey)};
  EXPECT_THAT(colorAt(0, 0), Near(0xFF1010FF)) << "101043 should be added to the blue background";
}

TEST_F(Drawing, ScrolledContainerIsClipped) {
  auto& list = stage.make<Container>();
  list.setPosition({10, 10});
  list.make<Image>(plain(30, 10, red));
  list.make<Image>(plain(30, 10, green)).y = 10;
  list.make<Image>(plain(30, 10, red)).y = 20;
  list.scrollRectangle = {5, 10, 8, 10};  // shows 8 x 10 pixels of the green image, at the list's position
  const auto shown = application.snapshot();
  EXPECT_EQ(shown->pixel(10, 10), green);
  EXPECT_EQ(shown->pixel(17, 19), green);
  for (const Point outside : {Point{9, 10}, {18, 10}, {10, 9}, {10, 20}}) {
    EXPECT_EQ(shown->pixel(outside.x, outside.y), black);
  }
}

TEST_F(Drawing, ShapesAreFilled) {
  auto& shape = stage.make<Shape>();
  shape.rectangle({0, 0, 20, 10}, 0xFF0000, /*alpha=*/1, /*cornerRadius=*/4);
  shape.line({30, 5}, {40, 5}, /*thickness=*/2, 0x00FF00);
  shape.ellipse({44, 0, 10, 20}, 0x0000FF);
  const auto shown = application.snapshot();
  const Point outside[] = {{0, 0},  {19, 0},  {0, 9}, {19, 9},  // beside the rectangle's rounded corners
                           {44, 0}, {53, 19},                   // beside the ellipse
                           {30, 3}, {30, 6}};                   // above and below the line
  for (const Point point : outside) {
    EXPECT_EQ(shown->pixel(point.x, point.y), black) << point.x << " " << point.y;
  }
  EXPECT_EQ(shown->pixel(0, 5), red);
  EXPECT_EQ(shown->pixel(10, 9), red);
  EXPECT_EQ(shown->pixel(39, 5), green);
  EXPECT_EQ(shown->pixel(44, 10), blue);
}

// A red square with a black shadow 3 units below it, which fades out over 4 units. A unit is 2 pixels, so the
// square ends at y = 30 and its shadow at about y = 36.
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
  EXPECT_EQ(colorAt(30, 29), red);
  EXPECT_THAT(colorAt(30, 31), Near(black)) << "the offset is scaled with the object";
  const auto fading = colorAt(30, 36) & 255;  // one channel, between the shadow's 0 and the background's 0x80
  EXPECT_TRUE(fading > 0x20 && fading < 0x70) << fading;
  constexpr Picture::Pixel background = 0xFF808080;
  EXPECT_THAT(colorAt(30, 42), Near(background)) << "this is below the shadow";
  EXPECT_THAT(colorAt(30, 8), Near(background)) << "this is above the square";

  // This second filter is applied to the shadow, too.
  image.filters.push_back(std::make_shared<ColorFilter>(bluishGrey));
  EXPECT_THAT(colorAt(30, 31), Near(0xFF000033)) << "the filter adds 0x33 to the black shadow's blue";
}

// So an object with a filter looks the same with and without a neighbour that has a filter, too.
TEST_F(Drawing, FiltersIgnoreNeighbouringObjects) {
  const auto invisibleGlow = std::make_shared<Glow>(), glow = std::make_shared<Glow>();
  invisibleGlow->alpha = 0;
  glow->blurX = glow->blurY = 16;
  const auto displacement = std::make_shared<Displacement>();
  displacement->map = plain(10, 10, 0xFF008080);  // takes each pixel from 8 units further to the left
  displacement->scaleX = 16;
  for (const std::shared_ptr<Filter>& filter :
       std::initializer_list<std::shared_ptr<Filter>>{glow, displacement}) {
    stage.removeChildren();
    auto& neighbour = stage.make<Image>(plain(10, 10, red));
    neighbour.setPosition({10, 10});
    neighbour.filters = {invisibleGlow};
    auto& image = stage.make<Image>(plain(10, 10, blue));
    image.setPosition({30, 10});
    image.filters = {filter};
    const auto together = application.snapshot();
    neighbour.visible = false;
    const auto alone = application.snapshot();
    for (int x = 20; x < 64; ++x) EXPECT_EQ(together->pixel(x, 15), alone->pixel(x, 15)) << x;
  }
}

// A list shows its content from y = 20 on. A red object just above that must not affect the glow of a blue
// one just below it.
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
  auto& inView = list.make<Image>(plain(10, 10, blue));
  inView.y = 22;
  inView.filters = {wide};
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
  // Rows of 16 red images. Every second one is recoloured: its green is its number plus 1.
  const auto leftOf = [](int i) { return i % 16 * 4; };
  const auto topOf = [](int i) { return i / 16 * 3; };
  for (int i = 0; i < 200; ++i) {
    auto& image = stage.make<Image>(picture);
    image.setPosition({double(leftOf(i)), double(topOf(i))});
    if (i % 2 == 0) image.shine = {0, (i + 1) / 255.F, 0};
  }
  EXPECT_EQ(numBatches(), 2) << "there are 100 recolourings, and a batch has at most 64";
  EXPECT_THAT(colorAt(leftOf(184), topOf(184)), Near(red | 185 << 8)) << "image 184 has its own recolouring";
  EXPECT_THAT(colorAt(leftOf(185), topOf(185)), Near(red)) << "image 185 isn't recoloured";
  for (const auto& child : stage.children()) child->setScale(100);
  EXPECT_EQ(numBatches(), 200)
      << "large plain quads don't share a batch with recoloured ones, and here they alternate";
}

TEST_F(Drawing, PictureHiddenForALongTimeIsFreedIfMemoryIsShort) {
  // The picture is red when it is decoded for the first time, and green after that.
  int timesDecoded = 0;
  const auto decode = [&](Picture& picture) {
    ++timesDecoded;
    picture.fill(timesDecoded == 1 ? red : green);
  };
  const auto texture =
      std::make_shared<Texture>(std::make_shared<Picture>(8, 8, decode, /*repaintsAfterFreeing=*/true));
  auto& image = stage.make<Image>(texture);
  stage.make<Image>(plain(8, 8, blue)).x = 8;
  application.window()->pictureMemory = 8 * 8 * 4;  // bytes: enough for one of the two pictures
  const auto runTurns = [&](int count) {
    for (int i = 0; i < count; ++i) application.turn();
  };

  runTurns(1000);
  EXPECT_EQ(timesDecoded, 1) << "a visible picture isn't freed";
  image.visible = false;
  runTurns(100);
  image.visible = true;
  runTurns(1);
  EXPECT_EQ(timesDecoded, 1) << "a picture hidden only briefly isn't freed";
  image.visible = false;
  runTurns(1000);
  image.visible = true;
  EXPECT_THAT(colorAt(4, 4), Near(green)) << "the hidden picture should have been freed and decoded again";
  EXPECT_THAT(colorAt(12, 4), Near(blue));

  application.window()->pictureMemory = 1 << 20;
  image.visible = false;
  runTurns(1000);
  image.visible = true;
  runTurns(1);
  EXPECT_EQ(timesDecoded, 2) << "a hidden picture isn't freed while there is enough memory";

  application.window()->pictureMemory = 0;
  texture->picture()->staysInGraphicsMemory = true;
  image.visible = false;
  runTurns(1000);
  image.visible = true;
  runTurns(1);
  EXPECT_EQ(timesDecoded, 2) << "a picture with `staysInGraphicsMemory` isn't freed";
}

// For example, the lobby draws views into pictures and then shows the pictures.
TEST_F(Drawing, ObjectIsDrawnIntoAPicture) {
  auto& group = stage.make<Container>();
  group.x = 5;
  group.alpha = 0.5;
  constexpr Picture::Pixel halfTransparentRed = 0x80FF0000, transparent = 0;
  group.make<Image>(plain(4, 4, halfTransparentRed)).setPosition({-2, -2});
  application.turn();

  // Five times as large, the image covers 20 x 20 pixels. Moving it by 10 pixels puts it into the corner.
  const Matrix place{.a = 5, .d = 5, .tx = 10, .ty = 10};
  const auto picture = application.draw(group, 100, 60, place);
  EXPECT_EQ(picture->width(), 100);
  EXPECT_THAT(picture->pixel(0, 0), Near(halfTransparentRed)) << "the group's own alpha should be ignored";
  EXPECT_THAT(picture->pixel(19, 19), Near(halfTransparentRed));
  EXPECT_EQ(picture->pixel(20, 0), transparent);
  EXPECT_THAT(colorAt(4, 0), Near(0xFF400000)) << "the stage looks the same as before";

  Application withoutDisplay({.width = 8, .height = 6});
  EXPECT_EQ(withoutDisplay.draw(group, 7, 5)->pixel(0, 0), transparent)
      << "nothing is drawn without a display";
}

}  // namespace
}  // namespace runtime
