// Tests of what is drawn, off-screen with the software driver.
#include <GLES3/gl3.h>
#include <gmock/gmock.h>

#include <numbers>

#include "allocations.h"
#include "runtime/application.h"
#include "runtime/canvas.h"
#include "runtime/filter.h"
#include "runtime/image.h"
#include "runtime/pixels.h"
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

  // Runs turns at 60 frames per second, however slow the computer is.
  void runTurns(int count) {
    for (int i = 0; i < count; ++i) {
      clock->advance(1000.0 / 60);
      application.turn();
    }
  }
  // Runs some turns, and returns how many of them have drawn a frame.
  int framesDrawnInTurns(int turns) {
    const int before = application.framesDrawn();
    runTurns(turns);
    return application.framesDrawn() - before;
  }

  const std::shared_ptr<ManualClock> clock = std::make_shared<ManualClock>();
  Application application{
      {.display = Application::Display::offscreen, .width = 64, .height = 48, .clock = clock}};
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
  // A red pixel on the left, and a green one on the right
  auto picture = std::make_shared<Picture>(2, 1);
  picture->fill(0, 0, 1, 1, red);
  picture->fill(1, 0, 1, 1, green);
  auto& group = stage.make<Container>();
  group.x = 10;
  group.scaleX = -4;  // mirrored
  group.scaleY = 4;
  auto& image = group.make<Image>(std::make_shared<Texture>(picture));
  image.y = 2;
  image.smoothing = false;
  stage.clearColor = 0x0000FF;

  // Both pixels are now squares of 4 x 4. The red one is at x = 6 to 9, and the green one at x = 2 to 5,
  // because the image is mirrored. They begin at y = 2 * 4.
  const auto shown = application.snapshot();
  EXPECT_EQ(shown->width(), 64) << "the snapshot should be as wide as the stage";
  EXPECT_EQ(shown->pixel(9, 8), red);
  EXPECT_EQ(shown->pixel(6, 11), red);
  EXPECT_EQ(shown->pixel(5, 8), green);
  EXPECT_EQ(shown->pixel(2, 11), green);
  for (const Point outside : {Point{10, 8}, {1, 8}, {9, 7}, {9, 12}}) {
    EXPECT_EQ(shown->pixel(outside.x, outside.y), blue);
  }

  // A half turn around the image's corner at (10, 8). Now the red square is at x = 10 to 13, and the green
  // one at x = 14 to 17. They end above y = 8.
  image.rotation = std::numbers::pi;
  EXPECT_EQ(colorAt(12, 6), red);
  EXPECT_EQ(colorAt(16, 6), green);
}

// An image of the colour 80FF80 is drawn on a background of 804000. It is in a group, whose blend mode it
// uses unless it has its own.
TEST_F(Drawing, ColoursAreMixedByBlendModeAlphaAndTint) {
  using enum BlendMode;
  struct Case {
    BlendMode groupMode = inherit, imageMode = inherit;
    double alpha = 1;
    Rgb tint = 0xFFFFFF;
    Picture::Pixel result = 0;
    const char* reason;
  };
  const Case cases[] = {
      {.result = 0xFF80FF80, .reason = "the image's own colour"},
      {.alpha = 0.5, .result = 0xFF80A040, .reason = "the average of both colours"},
      {.imageMode = multiply, .result = 0xFF404000, .reason = "multiplied channels, where FF is 1"},
      {.imageMode = multiply, .alpha = 0.5, .result = 0xFF604000, .reason = "half 404000, half background"},
      {.tint = 0xFF0080, .result = 0xFF800040, .reason = "no green, and half of the blue"},
      {.groupMode = add, .result = 0xFFFFFF80, .reason = "the sum of both colours"},
      {.groupMode = add, .alpha = 0.5, .result = 0xFFC0C040, .reason = "half of the image is added"},
      {.groupMode = screen, .result = 0xFFC0FF80, .reason = "inverted, multiplied and inverted again"},
      // The image's own mode counts, not the group's.
      {.groupMode = add, .imageMode = normal, .alpha = 0.5, .result = 0xFF80A040, .reason = "the average"},
  };
  stage.clearColor = 0x804000;
  const auto texture = plain(4, 4, 0xFF80FF80);
  for (const Case& one : cases) {
    stage.removeChildren();
    auto& group = stage.make<Container>();
    group.blendMode = one.groupMode;
    group.alpha = one.alpha;
    auto& image = group.make<Image>(texture);
    image.blendMode = one.imageMode;
    image.tint = one.tint;
    EXPECT_THAT(colorAt(1, 1), Near(one.result)) << one.reason;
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
  // The first row has a pixel for each case. The second one is green, since opaque rows are copied in another
  // way.
  auto picture = std::make_shared<Picture>(6, 2, green);
  for (int x = 0; x < 6; ++x) picture->fill(x, 0, 1, 1, cases[x].pixel);
  auto& image = stage.make<Image>(std::make_shared<Texture>(picture));
  image.smoothing = false;
  stage.clearColor = 0x0000FF;

  const auto shown = application.snapshot();
  for (int x = 0; x < 6; ++x) {
    EXPECT_THAT(shown->pixel(x, 0), Near(cases[x].shownOnBlue)) << "case " << x;
    EXPECT_EQ(shown->pixel(x, 1), green) << "the opaque row should stay as it is";
  }
}

// The renderer copies pictures into shared textures, where a neighbour's colour could appear at the edges of
// pictures that are enlarged or shown much smaller. Here, 24 pictures are shown as four rows of six squares,
// each with its own colour, from blue to red.
TEST_F(Drawing, PicturesDontBleedIntoNeighboursInTheSameTexture) {
  struct Square {
    int left, top;
    Picture::Pixel color;
  };
  std::vector<Square> squares;
  for (int i = 0; i < 24; ++i) {
    const int column = i % 6, row = i / 6;
    const Picture::Pixel redShare = i * 10, blueShare = 255 - i * 10;
    const Square square{column * 10, row * 10, black | redShare << 16 | blueShare};
    squares.push_back(square);

    TexturePtr texture = plain(3, 3, square.color);
    if (i % 3 == 1) texture = plain(600, 8, square.color);
    if (i % 3 == 2) texture = plain(600, 8, square.color, /*mipmaps=*/true);  // has a texture of its own
    auto& image = stage.make<Image>(texture);
    image.setPosition({double(square.left), double(square.top)});
    image.setWidth(10);
    image.setHeight(10);
  }

  const auto shown = application.snapshot();
  for (const Square& square : squares) {
    for (const int inside : {0, 5, 9}) {  // from the top left corner to the bottom right one
      const int x = square.left + inside, y = square.top + inside;
      EXPECT_THAT(shown->pixel(x, y), Near(square.color)) << x << ", " << y;
    }
  }
}

// Pictures that are shown at less than half their size are drawn from a smaller copy. Each of its pixels is
// the average of 2 x 2 pixels, which are here two black and two white ones.
TEST_F(Drawing, ScaledDownPictureAveragesItsPixels) {
  constexpr Picture::Pixel white = 0xFFFFFFFF, grey = 0xFF808080;
  const auto checkerboard = std::make_shared<Picture>(48, 48, black);
  for (int y = 0; y < 48; ++y) {
    for (int x = 0; x < 48; ++x) {
      const bool isWhite = (x + y) % 2 == 1;
      if (isWhite) checkerboard->fill(x, y, 1, 1, white);
    }
  }
  auto& image = stage.make<Image>(std::make_shared<Texture>(checkerboard));
  image.setScale(1 / 3.);

  const auto shown = application.snapshot();
  for (int x = 0; x < 48 / 3; ++x) EXPECT_THAT(shown->pixel(x, 8), Near(grey)) << x;
}

// The renderer compares texture coordinates to find out what has changed.
TEST_F(Drawing, NewPictureIsDrawnEvenAtTheTextureCoordinatesOfTheOldOne) {
  auto& image = stage.make<Image>(plain(4, 4, red));
  EXPECT_EQ(framesDrawnInTurns(2), 1) << "nothing changes before the second turn";

  image.texture = plain(4, 4, green);  // destroys the red picture, whose place in the texture is used again
  EXPECT_EQ(framesDrawnInTurns(2), 1);
  EXPECT_EQ(colorAt(1, 1), green);
}

TEST_F(Drawing, FramesAreOnlyDrawnAfterAChange) {
  auto& group = stage.make<Container>();
  auto& image = group.make<Image>(plain(4, 4, red));
  EXPECT_EQ(framesDrawnInTurns(3), 1) << "only the first frame is new";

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
    EXPECT_EQ(framesDrawnInTurns(3), 1) << "after a change of the " << what;
  }

  application.snapshot();
  EXPECT_EQ(framesDrawnInTurns(1), 0) << "a snapshot doesn't change the stage";
  group.visible = false;  // as it is since the change of the visibility
  image.x = 5;
  EXPECT_EQ(framesDrawnInTurns(1), 0) << "moving an image in a hidden group isn't a visible change";
}

// A scene with all kinds of objects
class RedrawnScene : public Drawing {
 protected:
  RedrawnScene() {
    stage.resize(64 * scale, 48 * scale);
    stage.clearColor = 0x204060;
    world.setScale(scale);

    // Translucent objects, and light that is added to the colours behind it
    lit.make<Image>(plain(20, 20, 0x80FFFFFF)).setPosition({20, 10});
    auto& light = lit.make<Image>(plain(12, 40, 0xFF303000));
    light.blendMode = BlendMode::add;
    light.x = 30;
    auto& bright = lit.make<Image>(plain(24, 24, 0xFFE0E0E0));
    bright.blendMode = BlendMode::add;  // together with the background it would be brighter than white
    lit.make<Image>(plain(24, 24, 0x80000000));

    glowingLeaf.setPosition({50, 6});
    glowingFlower.setPosition({52, 8});
    glowing.filters = {std::make_shared<Glow>()};
    rotated.setPosition({12, 12});
    rotated.rotation = 0.5;
    addSharpPattern();

    for (int i = 0; i < 20; ++i) row.make<Image>(plain(8, 8, 0x40FFFF00)).setPosition({2.0 * i, 20});
    fading.blendMode = BlendMode::add;
    fading.y = 29;
    front.y = 25;
  }

  // Adds columns of sharp pixels, which are between those of the stage.
  void addSharpPattern() {
    const auto pattern = std::make_shared<Picture>(150, 90, black);
    for (int x = 1; x < 150; x += 2) pattern->fill(x, 0, 1, 90, 0xFFFFFFFF);
    auto& sharp = stage.make<Image>(std::make_shared<Texture>(pattern));
    sharp.smoothing = false;
    sharp.setPosition({200.5, 60.5});
  }

  // Runs a turn, and compares what the window shows with a picture that is drawn from scratch.
  void expectWindowShowsWholeFrame(const std::string& situation) {
    runTurns(1);
    const std::vector<Picture::Pixel> shown = windowPixels();
    const PicturePtr drawnFromScratch = application.snapshot();
    const int width = drawnFromScratch->width();
    for (int i = 0; i < static_cast<int>(shown.size()); ++i) {
      const Picture::Pixel expected = drawnFromScratch->pixels()[i];
      if (shown[i] == expected) continue;
      ASSERT_THAT(shown[i], Near(expected)) << situation << " at " << i % width << ", " << i / width;
    }
  }

  // Moves one object and fades another for some frames, so that the renderer treats all others as unchanging.
  void animateForSomeFrames() {
    for (int i = 0; i < 8; ++i) {
      mover.x = mover.x > 50 ? 0 : mover.x + 3;
      mover.y = mover.y > 30 ? 0 : mover.y + 2;
      fading.alpha = 0.3 + 0.05 * i;
      glColorMask(false, false, false, false);  // simulates other code that changes the state of the context
      runTurns(1);
    }
    mover.x += 1;
  }

  // Large enough that the renderer draws groups of objects as a single picture
  static constexpr int scale = 8;

  // From the back to the front
  Container& world = stage.make<Container>();
  Image& ground = world.make<Image>(plain(64, 30, 0xC0406080));
  Image& mover = world.make<Image>(plain(9, 9, red));
  Container& lit = world.make<Container>();
  Container& glowing = world.make<Container>();
  Image& glowingLeaf = glowing.make<Image>(plain(6, 6, green));
  Image& glowingFlower = glowing.make<Image>(plain(2, 2, blue));
  Image& rotated = world.make<Image>(plain(8, 8, 0x80FF00FF));
  Container& row = world.make<Container>();  // many unchanging objects, which are drawn as a single picture
  Image& fading = world.make<Image>(plain(30, 6, 0xFF404040));
  Image& front = world.make<Image>(plain(10, 10, 0x800000FF));
};

// Only changed parts of a frame are redrawn, and groups of unchanging objects are drawn as a single picture.
// The result must look as if everything were drawn in each frame.
TEST_F(RedrawnScene, PartialRedrawsLookLikeWholeFrames) {
  animateForSomeFrames();
  expectWindowShowsWholeFrame("before any change");

  const auto cover = std::make_shared<Image>(plain(64, 48, blue));
  const std::pair<std::string, std::function<void()>> changes[] = {
      {"an object behind the others", [&] { ground.tint = 0xFF8000; }},
      {"an object in front of the others", [&] { front.x = 25; }},
      {"a rotated object", [&] { rotated.x = 16; }},
      {"a group that was drawn as a single picture", [&] { row.x = 20; }},
      {"an object with a filter", [&] { glowing.y = 14; }},
      {"one child less in an object with a filter", [&] { glowingFlower.removeFromParent(); }},
      {"one more object in front",
       [&] {
         world.make<Image>(plain(5, 5, green)).setPosition({3, 40});
       }},
      {"the background colour", [&] { stage.clearColor = 0x606060; }},
      {"one object less behind the others", [&] { ground.removeFromParent(); }},
      {"an object that hides everything behind it",
       [&] { world.addChildAt(cover, world.childIndex(glowing)); }},
      {"a blend mode that needs the pixels behind it", [&] { front.blendMode = BlendMode::multiply; }},
      {"a smaller window", [&] { stage.resize(60 * scale, 45 * scale); }},
  };
  for (const auto& [what, change] : changes) {
    change();
    expectWindowShowsWholeFrame("changed: " + what);
    animateForSomeFrames();
    expectWindowShowsWholeFrame("after a change: " + what);
  }
}

struct FaultyImage : Image {
  void draw(Canvas&) const override { throw std::runtime_error("faulty"); }
};

TEST_F(Drawing, DrawingContinuesAfterAnObjectHasThrown) {
  application.log.sink = [](const std::string&) {};  // hides the logged errors
  auto& image = stage.make<Image>(plain(4, 4, red));
  EXPECT_EQ(framesDrawnInTurns(2), 1) << "a frame is only drawn if something has changed";

  image.x = 10;
  auto& faulty = stage.make<FaultyImage>();
  EXPECT_EQ(framesDrawnInTurns(2), 0) << "the faulty object prevents drawing";

  faulty.removeFromParent();
  EXPECT_EQ(framesDrawnInTurns(2), 1) << "the image has moved since the last frame";
}

// A turn only redraws what has changed, so the red image would be missing if the failed drawing had erased
// it.
TEST_F(Drawing, ErrorWhileDrawingIntoAPictureDoesntAffectTheStage) {
  auto& redImage = stage.make<Image>(plain(4, 4, red));
  redImage.x = 10;
  runTurns(1);
  const FaultyImage faulty;
  EXPECT_THROW(application.draw(faulty, /*width=*/64, /*height=*/48), std::runtime_error);

  stage.make<Image>(plain(4, 4, green));  // a change, so that the next turn draws a frame
  EXPECT_EQ(framesDrawnInTurns(1), 1);
  const Picture::Pixel shownAtRedImage = windowPixels()[10];  // at (10, 0)
  EXPECT_EQ(shownAtRedImage, red) << "the stage should still show the red image";
}

TEST_F(Drawing, DrawingAMovingSceneAllocatesNoMemory) {
  const TexturePtr textures[] = {plain(4, 4, red), plain(8, 8, green), plain(600, 8, blue)};
  for (int i = 0; i < 500; ++i) {
    auto& image = stage.make<Image>(textures[i % 3]);
    image.x = i / 4;  // about half of the images are outside the stage
  }
  const auto rotateAll = [&] {
    for (const auto& child : stage.children()) child->rotation += 0.1;
  };
  for (int i = 0; i < 3; ++i) {  // the first frames may allocate memory
    rotateAll();
    runTurns(1);
  }

  const int allocationsBefore = allocations;
  rotateAll();
  const int framesDrawn = framesDrawnInTurns(1);
  const int newAllocations = allocations - allocationsBefore;
  EXPECT_EQ(framesDrawn, 1);
  EXPECT_EQ(newAllocations, 0);
}

TEST_F(Drawing, ObjectsWithInvalidPositionOrSizeAreSkipped) {
  auto& withoutPosition = stage.make<Image>(plain(4, 4, red));
  withoutPosition.x = std::nan("");
  auto& withoutWidth = stage.make<Image>(plain(4, 4, green));
  withoutWidth.scaleX = 0;
  auto& tooWide = stage.make<Image>(plain(4, 48, red));  // as high as the stage, so it would cover everything
  tooWide.scaleX = 1e300;                                // larger than OpenGL's numbers
  stage.make<Image>(plain(0, 0, red));
  stage.make<Image>();  // without a texture

  EXPECT_EQ(colorAt(0, 0), black) << "only the background should be shown";
}

// An object is red from 0 to 10 and blue from 10 to 20. In its left half, a filter shows pixels from 8 units
// further to the right.
struct DisplacementTest : Drawing {
  DisplacementTest() {
    object.x = 10;
    object.setScale(2);
    object.alpha = 0.5;
    object.make<Image>(plain(10, 10, red));
    auto& rightHalf = object.make<Image>(plain(10, 10, blue));
    rightHalf.x = 10;

    const auto map = std::make_shared<Picture>(20, 10, 0xFF808080);  // 80 shifts nothing
    map->fill(0, 0, 10, 10, 0xFFFF8080);                             // the red FF shifts by half of `scaleX`
    displacement->map = std::make_shared<Texture>(map);
    displacement->scaleX = 2 * 8;
    object.filters = {displacement};
  }
  // Returns the colour that the stage shows at this x of the object.
  Picture::Pixel colorAtUnit(int x) {
    const Point onStage = object.localToGlobal({double(x), 2});
    return colorAt(int(onStage.x), int(onStage.y));
  }

  static constexpr Picture::Pixel halfRed = 0xFF800000, halfBlue = 0xFF000080;  // with alpha 0.5 on black
  Container& object = stage.make<Container>();
  const std::shared_ptr<Displacement> displacement = std::make_shared<Displacement>();
};

// A half transparent object is red from 0 to 10 and blue from 10 to 20. In its left half, the filter's map
// shifts by 8 units: each pixel is taken from further to the right. In the right half, it shifts nothing.
TEST_F(DisplacementTest, DisplacementFilterShiftsPixelsByItsMap) {
  EXPECT_THAT(colorAtUnit(1), Near(halfRed)) << "it shows unit 9, which is red";
  EXPECT_THAT(colorAtUnit(8), Near(halfBlue)) << "it shows unit 16, which is blue";
  EXPECT_THAT(colorAtUnit(15), Near(halfBlue)) << "it isn't shifted";
  EXPECT_EQ(colorAtUnit(21), black) << "this is beside the object";

  displacement->mapOffset.x = -10;  // moves the map's right half to the object's left half
  EXPECT_THAT(colorAtUnit(8), Near(halfRed)) << "it is no longer shifted";

  displacement->mapOffset.x = 0;
  object.filters.clear();
  EXPECT_THAT(colorAtUnit(8), Near(halfRed)) << "without the filter, it should show its own colour";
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
  constexpr Picture::Pixel halfTransparentRed = 0x80FF0000;
  group.make<Image>(plain(4, 4, halfTransparentRed));
  group.filters = {std::make_shared<ColorFilter>(bluishGrey)};
  auto& neighbour = stage.make<Image>(plain(4, 4, red));
  neighbour.x = 4;

  EXPECT_THAT(colorAt(0, 0), Near(0xFF2020B9)) << "the average of 404073 and the blue background";
  EXPECT_EQ(colorAt(4, 0), red) << "the neighbour has no filter";
}

// `color` is multiplied with each channel, then `shine` is added.
TEST_F(Drawing, ColorAndShineAreAppliedAfterAFilter) {
  auto& group = stage.make<Container>();
  group.make<Image>(plain(4, 4, 0xFF404080));
  group.color = {0.5, 1, 1};   // halves red
  group.shine = {0, 0.2f, 1};  // adds 0x33 to green and 0xFF to blue, whose limit is 0xFF
  EXPECT_THAT(colorAt(0, 0), Near(0xFF2073FF));

  constexpr ColorMatrix swapsRedAndBlue{0, 0, 1, 0, 0,   // red
                                        0, 1, 0, 0, 0,   // green
                                        1, 0, 0, 0, 0,   // blue
                                        0, 0, 0, 1, 0};  // alpha
  group.filters = {std::make_shared<ColorFilter>(swapsRedAndBlue)};
  EXPECT_THAT(colorAt(0, 0), Near(0xFF4073FF)) << "the filter turns 404080 into 804040 first";

  auto& parent = stage.make<Container>();
  parent.addChild(group);
  parent.color = {1, 0, 1};
  EXPECT_THAT(colorAt(0, 0), Near(0xFF4000FF))
      << "the parent's colour is applied last, and removes all green";
}

// The filter turns 400000 into 101043.
TEST_F(Drawing, FilteredImageKeepsItsBlendMode) {
  stage.clearColor = 0x0000FF;
  auto& group = stage.make<Container>();
  group.filters = {std::make_shared<ColorFilter>(bluishGrey)};
  auto& image = group.make<Image>(plain(4, 4, 0xFF400000));
  image.blendMode = BlendMode::add;

  EXPECT_THAT(colorAt(0, 0), Near(0xFF1010FF)) << "101043 should be added to the blue background";
}

TEST_F(Drawing, ScrolledContainerIsClipped) {
  // A red, a green and another red image, one below the other
  auto& list = stage.make<Container>();
  list.setPosition({10, 10});
  list.make<Image>(plain(30, 10, red));
  auto& second = list.make<Image>(plain(30, 10, green));
  second.y = 10;
  auto& third = list.make<Image>(plain(30, 10, red));
  third.y = 20;

  // Shows 8 x 10 pixels of the green image, at the list's position
  list.scrollRectangle = {/*x=*/5, /*y=*/10, /*width=*/8, /*height=*/10};
  const auto shown = application.snapshot();
  EXPECT_EQ(shown->pixel(10, 10), green) << "this is the top left corner";
  EXPECT_EQ(shown->pixel(17, 19), green) << "this is the bottom right corner";
  for (const Point outside : {Point{9, 10}, {18, 10}, {10, 9}, {10, 20}}) {
    EXPECT_EQ(shown->pixel(outside.x, outside.y), black);
  }
}

TEST_F(Drawing, ShapesAreFilled) {
  auto& shape = stage.make<Shape>();
  shape.rectangle({0, 0, 20, 10}, /*color=*/0xFF0000, /*alpha=*/1, /*cornerRadius=*/4);
  shape.line({30, 5}, {40, 5}, /*thickness=*/2, /*color=*/0x00FF00);
  shape.ellipse({44, 0, 10, 20}, /*color=*/0x0000FF);

  const auto shown = application.snapshot();
  EXPECT_EQ(shown->pixel(0, 5), red);
  EXPECT_EQ(shown->pixel(10, 9), red);
  EXPECT_EQ(shown->pixel(39, 5), green);
  EXPECT_EQ(shown->pixel(44, 10), blue);

  const Point outside[] = {{0, 0},  {19, 0},  {0, 9}, {19, 9},  // beside the rectangle's rounded corners
                           {44, 0}, {53, 19},                   // beside the ellipse
                           {30, 3}, {30, 6}};                   // above and below the line
  for (const Point point : outside) {
    EXPECT_EQ(shown->pixel(point.x, point.y), black) << point.x << " " << point.y;
  }
}

// A red square has a black shadow, which is 3 units lower and fades out over 4 units. A unit is 2 pixels. So
// the square ends at y = 30, and its shadow at y = 36. Around this edge, the shadow fades out from y = 32
// to 40.
TEST_F(Drawing, GlowFollowsTheDrawnShape) {
  constexpr Picture::Pixel background = 0xFF808080;
  stage.clearColor = 0x808080;
  auto& image = stage.make<Image>(plain(10, 10, red));
  image.setPosition({20, 10});
  image.setScale(2);
  const auto shadow = std::make_shared<Glow>();
  shadow->color = 0;
  shadow->blurX = shadow->blurY = 4;
  shadow->offset = {0, 3};
  image.filters = {shadow};

  EXPECT_THAT(colorAt(30, 8), Near(background)) << "this is above the square";
  EXPECT_EQ(colorAt(30, 29), red);
  EXPECT_THAT(colorAt(30, 31), Near(black)) << "the offset is scaled with the object";
  const int fadingBlue = colorAt(30, 36) & 0xFF;
  EXPECT_NEAR(fadingBlue, 0x80 / 2, 0x10) << "this is halfway between the shadow and the background";
  EXPECT_THAT(colorAt(30, 42), Near(background)) << "this is below the shadow";
}

TEST_F(Drawing, FilterAfterAGlowAlsoChangesTheGlow) {
  auto& image = stage.make<Image>(plain(10, 10, red));
  image.setScale(2);
  const auto shadow = std::make_shared<Glow>();
  shadow->color = 0;
  shadow->offset = {0, 10};
  const auto addingBlue = std::make_shared<ColorFilter>(bluishGrey);  // also makes colours grey
  image.filters = {shadow, addingBlue};

  EXPECT_THAT(colorAt(10, 30), Near(0xFF000033)) << "the second filter adds 0x33 to the black shadow's blue";
}

// Objects with filters are drawn into the same buffer, one after another, and the filters read it. Here, what
// a filter shows begins 8 units beside the blue image, and depends on the pixels up to 8 units farther away.
// The red neighbour is only 10 units away from the image, but mustn't change the result.
TEST_F(Drawing, FiltersIgnoreNeighbouringObjects) {
  const auto wideGlow = std::make_shared<Glow>();
  wideGlow->blurX = wideGlow->blurY = 16;
  const auto displacement = std::make_shared<Displacement>();
  displacement->scaleX = 2 * 8;
  displacement->map = plain(10, 10, 0xFF008080);  // without red, it shifts by half of `scaleX`
  const auto invisibleGlow = std::make_shared<Glow>();
  invisibleGlow->alpha = 0;

  const std::shared_ptr<Filter> filters[] = {wideGlow, displacement};
  for (const auto& filter : filters) {
    stage.removeChildren();
    auto& neighbour = stage.make<Image>(plain(10, 10, red));
    neighbour.setPosition({10, 10});
    neighbour.filters = {invisibleGlow};  // so that it is drawn into the buffer, too
    auto& image = stage.make<Image>(plain(10, 10, blue));
    image.setPosition({30, 10});
    image.filters = {filter};

    const auto together = application.snapshot();
    neighbour.visible = false;
    const auto alone = application.snapshot();
    for (int x = 20; x < 64; ++x) {  // from the neighbour's edge to that of the stage
      EXPECT_EQ(together->pixel(x, 15), alone->pixel(x, 15)) << x;
    }
  }
}

// A list shows its content from y = 20 to 40, which is at the same place of the stage. The glow of a blue
// object in view depends on everything up to 20 units around it. A red object above the visible part mustn't
// change it.
TEST_F(Drawing, FiltersIgnoreObjectsScrolledOutOfView) {
  auto& list = stage.make<Container>();
  list.y = 20;
  list.scrollRectangle = {/*x=*/0, /*y=*/20, /*width=*/40, /*height=*/20};
  auto& outOfView = list.make<Image>(plain(10, 10, red));
  outOfView.y = 8;
  const auto narrowGlow = std::make_shared<Glow>();
  narrowGlow->blurX = narrowGlow->blurY = 2;
  outOfView.filters = {narrowGlow};  // filters need their object to be drawn even if it is out of view
  auto& inView = list.make<Image>(plain(10, 10, blue));
  inView.y = 22;
  const auto wideGlow = std::make_shared<Glow>();
  wideGlow->blurX = wideGlow->blurY = 20;
  inView.filters = {wideGlow};

  const auto together = application.snapshot();
  outOfView.visible = false;
  const auto alone = application.snapshot();
  for (int y = 20; y < 40; ++y) EXPECT_EQ(together->pixel(5, y), alone->pixel(5, y)) << y;
}

// A batch is a group of images that are drawn together. Plain images in a recoloured batch are drawn a little
// more slowly, but small ones more quickly than in a batch of their own.
TEST_F(Drawing, RecolouredPicturesShareABatchWithSmallPlainOnes) {
  // Rows of 16 red images. Every second one is recoloured, by adding its number plus 1 as green.
  const auto picture = plain(4, 3, red);
  for (int i = 0; i < 200; ++i) {
    const int column = i % 16, row = i / 16;
    auto& image = stage.make<Image>(picture);
    image.setPosition({column * 4., row * 3.});
    const bool isRecoloured = i % 2 == 0;
    if (isRecoloured) image.shine = {0, (i + 1) / 255.F, 0};
  }
  TexturePages pages;
  Canvas canvas(pages);  // divides the stage into batches, like that of the renderer
  const auto numBatches = [&] {
    canvas.collect(stage, /*place=*/{}, stage.stageWidth(), stage.stageHeight());
    return canvas.frame().batches().size();
  };
  const auto colorOfImage = [&](int number) {
    const Point corner = stage.childAt(number).position();
    return colorAt(int(corner.x), int(corner.y));
  };

  EXPECT_EQ(numBatches(), 2) << "there are 100 recolourings, and a batch has at most 64";
  EXPECT_THAT(colorOfImage(198), Near(red | 199 << 8)) << "it should have its own green";
  EXPECT_THAT(colorOfImage(199), Near(red)) << "it isn't recoloured";

  for (const auto& child : stage.children()) child->setScale(100);  // now 400 x 300 pixels
  EXPECT_EQ(numBatches(), 200)
      << "large plain images need a batch of their own, and they alternate with recoloured ones";
}

struct HiddenPictureTest : Drawing {
  HiddenPictureTest() { neighbour.x = 8; }
  // Hides the image for some turns, and then shows it again. If its picture was freed, it is decoded again.
  void hideAndShowAgain(int turnsBetween) {
    image.visible = false;
    runTurns(turnsBetween);
    image.visible = true;
    runTurns(1);
  }

  int timesDecoded = 0;
  // A picture that is red when it is decoded for the first time, and green after that
  const std::shared_ptr<Picture> picture = std::make_shared<Picture>(
      8, 8,
      [this](Picture& decoded) {
        ++timesDecoded;
        decoded.fill(timesDecoded == 1 ? red : green);
      },
      /*repaintsAfterFreeing=*/true);
  Image& image = stage.make<Image>(std::make_shared<Texture>(picture));
  Image& neighbour = stage.make<Image>(plain(8, 8, blue));
};

// If memory is short, pictures are freed that haven't been drawn for 600 turns. The image's picture is red
// when it is decoded for the first time, and green after that. Its neighbour is blue.
TEST_F(HiddenPictureTest, PictureHiddenForALongTimeIsFreedIfMemoryIsShort) {
  constexpr int bytesOfOnePicture = 8 * 8 * 4;
  application.window()->pictureMemory = bytesOfOnePicture;  // not enough for both

  runTurns(1000);
  EXPECT_EQ(timesDecoded, 1) << "a visible picture isn't freed";
  hideAndShowAgain(/*turnsBetween=*/100);
  EXPECT_EQ(timesDecoded, 1) << "a picture hidden only briefly isn't freed";
  hideAndShowAgain(/*turnsBetween=*/1000);
  EXPECT_THAT(colorAt(4, 4), Near(green)) << "the hidden picture should have been freed and decoded again";
  EXPECT_EQ(timesDecoded, 2);
  EXPECT_THAT(colorAt(12, 4), Near(blue)) << "the neighbour should look as before";
}

TEST_F(HiddenPictureTest, HiddenPictureIsntFreedWhileThereIsEnoughMemory) {
  constexpr int oneMegabyte = 1 << 20;  // far more than the two pictures of 8 x 8 pixels need
  application.window()->pictureMemory = oneMegabyte;
  // Pictures that no longer exist need no memory. Each of these takes more than a tenth of a megabyte.
  for (int i = 0; i < 10; ++i) {
    Image& formerImage = stage.make<Image>(plain(200, 200, blue));
    runTurns(1);
    formerImage.removeFromParent();
  }
  hideAndShowAgain(/*turnsBetween=*/1000);
  EXPECT_EQ(timesDecoded, 1) << "a freed picture would be decoded a second time";
}

TEST_F(HiddenPictureTest, PictureThatStaysInGraphicsMemoryIsNeverFreed) {
  runTurns(1);
  application.window()->pictureMemory = 0;
  picture->staysInGraphicsMemory = true;
  hideAndShowAgain(/*turnsBetween=*/1000);
  EXPECT_EQ(timesDecoded, 1) << "a freed picture would be decoded a second time";
}

// For example, the lobby draws views into pictures and then shows the pictures.
TEST_F(Drawing, ObjectIsDrawnIntoAPicture) {
  constexpr Picture::Pixel halfTransparentRed = 0x80FF0000, transparent = 0;
  auto& group = stage.make<Container>();
  group.x = 5;
  group.alpha = 0.5;
  auto& image = group.make<Image>(plain(4, 4, halfTransparentRed));
  image.setPosition({-2, -2});
  application.turn();  // draws the stage

  // Five times as large, the image covers 20 x 20 pixels from (-10, -10) on. Then it is moved into the
  // corner.
  const Matrix place{.a = 5, .d = 5, .tx = 10, .ty = 10};
  const auto picture = application.draw(group, /*width=*/100, /*height=*/60, place);
  EXPECT_EQ(picture->width(), 100);
  EXPECT_THAT(picture->pixel(0, 0), Near(halfTransparentRed))
      << "the group's own place and alpha should be ignored";
  EXPECT_THAT(picture->pixel(19, 19), Near(halfTransparentRed));
  EXPECT_EQ(picture->pixel(20, 0), transparent);

  constexpr Picture::Pixel quarterRed = 0xFF400000;  // half transparent, in a group with alpha 0.5
  EXPECT_THAT(colorAt(5, 0), Near(quarterRed)) << "the stage should look the same as before";
}

TEST_F(Drawing, PictureOfAnObjectIsEmptyWithoutADisplay) {
  Application withoutDisplay({.display = Application::Display::none, .width = 8, .height = 6});
  const Image image(plain(4, 4, red));
  const auto picture = withoutDisplay.draw(image, /*width=*/7, /*height=*/5);
  constexpr Picture::Pixel transparent = 0;
  EXPECT_EQ(picture->pixel(0, 0), transparent);
}

}  // namespace
}  // namespace runtime
