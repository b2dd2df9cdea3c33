// Pictures from a web server on this machine.
#include <gmock/gmock.h>
#include <unistd.h>

#include <fstream>
#include <iterator>

#include "gui/image_loader_cache.h"
#include "http_server.h"
#include "runtime/application.h"

namespace gui {
namespace {

using runtime::Rectangle;
using testing::ElementsAre;

// The server answers every address with a red picture of 30 by 20, except those that begin with "/page": they
// lead to a web page instead.
class RemotePictures : public testing::Test {
 protected:
  RemotePictures() { servePicturesOf(30, 20); }
  void servePicturesOf(int width, int height) {
    const std::string file = testing::TempDir() + "remote_picture" + std::to_string(getpid()) + ".png";
    runtime::Picture(width, height, red).save(file);
    std::ifstream stream(file, std::ios::binary);
    png.assign(std::istreambuf_iterator<char>(stream), {});
    std::filesystem::remove(file);
  }
  // Creates a widget of this size, which loads the picture unless it is cached.
  ImageLoaderCache::Widget makeWidgetFor(const std::string& path, double width = 100, double height = 100) {
    constexpr double outerWheelDiameter = 30, innerWheelDiameter = 20;
    return images.GetInstance(server.url(path), width, height, outerWheelDiameter, innerWheelDiameter);
  }
  // Waits until the widget's picture has loaded or failed.
  void awaitEndOfLoading(const ImageLoaderWidget& widget) {
    for (int i = 0; i < 500 && !widget.ended(); ++i) {
      application.turn();
      application.network.wait(10);
    }
    EXPECT_TRUE(widget.ended());
  }
  static runtime::Image& imageIn(const ImageLoaderWidget& widget) {
    return static_cast<runtime::Image&>(widget.childAt(0));
  }

  static constexpr std::uint32_t red = 0xFFFF0000;
  std::string png;
  std::vector<std::string> requests;  // the requested addresses
  HttpServer server{[this](const std::string& request) {
    const std::size_t begin = std::string("GET ").size();
    requests.push_back(request.substr(begin, request.find(' ', begin) - begin));
    return HttpServer::ok(requests.back().starts_with("/page") ? "<html>" : png);
  }};
  runtime::Application application{{}};
  runtime::HttpClient client{application};
  ImageLoaderCache images{application, client};
};

// All pictures from the server are 30 wide.
TEST_F(RemotePictures, pictureIsLoadedOnceForAllWidgets) {
  const auto first = makeWidgetFor("/a");
  const auto second = makeWidgetFor("/a", /*width=*/60, /*height=*/60);
  std::vector<std::string> reports;  // such as "first 30", with the width of the loaded picture
  const auto reportAs = [&](const std::string& name) {
    return [&, name](const runtime::PicturePtr& picture) {
      const std::string width = picture ? std::to_string(picture->width()) : "none";
      reports.push_back(name + " " + width);
    };
  };
  EXPECT_FALSE(second->onLoad(reportAs("second"))) << "the picture hasn't loaded yet";
  EXPECT_FALSE(first->onLoad(reportAs("first")));
  const auto askAgain = [&](const runtime::PicturePtr&) {
    EXPECT_TRUE(first->onLoad(reportAs("asked again"))) << "the picture has loaded now";
  };
  EXPECT_FALSE(first->onLoad(askAgain));

  awaitEndOfLoading(*second);
  EXPECT_THAT(reports, ElementsAre("first 30", "asked again 30", "second 30"))
      << "the callbacks of the first widget should be called first";

  const auto third = makeWidgetFor("/a");
  EXPECT_TRUE(third->onLoad(reportAs("third"))) << "the picture has already loaded";
  for (const auto& widget : {first, second, third}) {
    ASSERT_EQ(widget->numChildren(), 1);
    EXPECT_EQ(imageIn(*widget).texture->picture()->pixel(0, 0), red);
  }
  EXPECT_EQ(requests.size(), 1u);
}

TEST_F(RemotePictures, progressWheelIsShownInTheMiddleWhileAPictureLoads) {
  const auto widget = makeWidgetFor("/a", /*width=*/100, /*height=*/100);
  EXPECT_EQ(widget->numChildren(), 1);
  const runtime::DisplayObject& wheel = widget->childAt(0);
  EXPECT_EQ(wheel.position(), (runtime::Point{100 / 2, 100 / 2}));
}

// The address leads to a web page instead of a picture, so callbacks get null.
TEST_F(RemotePictures, failedPictureIsNotRequestedAgain) {
  const auto widget = makeWidgetFor("/page");
  int failures = 0;
  const auto countFailure = [&](const runtime::PicturePtr& picture) {
    if (!picture) ++failures;
  };
  widget->onLoad(countFailure);
  awaitEndOfLoading(*widget);
  EXPECT_EQ(widget->numChildren(), 0) << "the progress wheel should have disappeared";

  const auto laterWidget = makeWidgetFor("/page");
  EXPECT_TRUE(laterWidget->onLoad(countFailure)) << "it is already known that the picture can't load";
  EXPECT_EQ(failures, 2) << "both callbacks should get null instead of a picture";
  EXPECT_EQ(requests.size(), 1u);
}

// The address leads to a web page instead of a picture, so callbacks get null.
TEST_F(RemotePictures, callbackMayRemoveItsWidgetBeforeOthersAreCalled) {
  runtime::Container parent;
  parent.addChild(makeWidgetFor("/page"));
  auto& widget = static_cast<ImageLoaderWidget&>(parent.childAt(0));
  int failures = 0;
  widget.onLoad([&](const runtime::PicturePtr&) { parent.removeChildren(); });
  widget.onLoad([&](const runtime::PicturePtr& picture) {
    if (!picture) ++failures;
  });

  const auto otherWidget = makeWidgetFor("/page");  // to wait for, since the first one is removed meanwhile
  awaitEndOfLoading(*otherWidget);
  EXPECT_EQ(parent.numChildren(), 0);
  EXPECT_EQ(failures, 1) << "the second callback should still be called";
}

TEST_F(RemotePictures, remotePictureOfAWidgetCanBeReplaced) {
  const auto widget = makeWidgetFor("/first");
  std::vector<int> loadedWidths;
  widget->onLoad([&](const runtime::PicturePtr& picture) { loadedWidths.push_back(picture->width()); });
  widget->stop();
  awaitEndOfLoading(*makeWidgetFor("/first"));  // another widget for the same picture
  EXPECT_EQ(widget->numChildren(), 0) << "the stopped widget no longer waits for this picture";

  widget->smoothing = false;
  widget->load(std::make_shared<RemotePicture>(application, client, server.url("/second")));
  EXPECT_EQ(widget->numChildren(), 1) << "a progress wheel should be shown again";
  awaitEndOfLoading(*widget);
  EXPECT_THAT(loadedWidths, ElementsAre(30))
      << "callbacks that waited for the first picture get the second, which is 30 wide";
  EXPECT_FALSE(imageIn(*widget).smoothing);
}

TEST_F(RemotePictures, stoppedWidgetKeepsAPictureThatHasLoaded) {
  const auto widget = makeWidgetFor("/a");
  const auto loadedPicture = std::make_shared<runtime::Picture>(/*width=*/7, /*height=*/7);
  widget->load(std::make_shared<RemotePicture>(application, client, loadedPicture));
  widget->stop();
  ASSERT_EQ(widget->numChildren(), 1);
  EXPECT_EQ(imageIn(*widget).texture->width(), 7);
}

TEST_F(RemotePictures, cacheKeepsTheLastThirtyOneRemotePictures) {
  const auto load = [&](int number) { awaitEndOfLoading(*makeWidgetFor("/" + std::to_string(number))); };
  const auto widgetWithOldest = makeWidgetFor("/0");
  awaitEndOfLoading(*widgetWithOldest);
  for (int number = 1; number < 31; ++number) load(number);
  load(0);
  EXPECT_EQ(requests.size(), 31u) << "the oldest picture should still be cached";

  load(31);  // removes the oldest picture from the cache
  EXPECT_EQ(widgetWithOldest->numChildren(), 1) << "visible pictures stay";
  load(0);
  EXPECT_EQ(requests.size(), 31u + 2) << "the oldest picture should have been requested again";
}

// Other players choose these pictures, and up to thirty are visible at a time, so large ones would use too
// much memory. Sides of more than 512 pixels are scaled down; sides of more than 2048 are rejected.
TEST_F(RemotePictures, largePicturesAreScaledDownOrRejected) {
  const struct {
    int width, height, shownWidth, shownHeight;
  } cases[] = {{.width = 2048, .height = 1024, .shownWidth = 512, .shownHeight = 256},
               {.width = 1, .height = 2000, .shownWidth = 1, .shownHeight = 512}};
  for (const auto& [width, height, shownWidth, shownHeight] : cases) {
    servePicturesOf(width, height);
    const auto widget = makeWidgetFor("/" + std::to_string(width));
    awaitEndOfLoading(*widget);
    ASSERT_EQ(widget->numChildren(), 1);
    const runtime::PicturePtr picture = imageIn(*widget).texture->picture();
    EXPECT_EQ(picture->width(), shownWidth);
    EXPECT_EQ(picture->height(), shownHeight);
    EXPECT_EQ(picture->pixel(0, shownHeight - 1), red);
  }

  servePicturesOf(2048 + 1, 1);
  const auto widget = makeWidgetFor("/too-wide");
  awaitEndOfLoading(*widget);
  EXPECT_EQ(widget->numChildren(), 0) << "the picture should be rejected";
}

// The longer side of a picture gets the size of its area. The other side may be larger than the area.
TEST_F(RemotePictures, remotePicturesAreFittedIntoTheirArea) {
  struct Case {
    int width, height;
    runtime::Point area;
    Rectangle place;
    const char* reason;
  };
  const Case cases[] = {
      {300, 200, {100, 100}, {0, 100 / 6.0, 100, 200 / 3.0}, "a wide picture gets the area's width"},
      {200, 200, {100, 50}, {25, 0, 50, 50}, "a square picture gets the height of a wide area"},
      {200, 200, {50, 100}, {0, 25, 50, 50}, "a square picture gets the width of a tall area"},
      {150, 100, {200, 100}, {0, -100 / 6.0, 200, 400 / 3.0}, "a wide picture may be taller than its area"},
      {100, 200, {100, 100}, {25, 0, 50, 100}, "a tall picture gets the area's height"}};
  for (const auto& [width, height, area, place, reason] : cases) {
    SCOPED_TRACE(reason);
    images.PrecacheImage("memory", std::make_shared<runtime::Picture>(width, height));
    const auto widget = images.GetInstance("memory", /*width=*/10, /*height=*/10);

    widget->setTargetSize(area.x, area.y);

    const Rectangle shown = widget->childAt(0).getBounds(widget.get());
    EXPECT_NEAR(shown.x, place.x, 1e-9);
    EXPECT_NEAR(shown.y, place.y, 1e-9);
    EXPECT_NEAR(shown.width, place.width, 1e-9);
    EXPECT_NEAR(shown.height, place.height, 1e-9);
    EXPECT_EQ(widget->width(), area.x);
  }
}

// Each profile has addresses for three sizes of its avatar, but some may be missing.
TEST_F(RemotePictures, missingAvatarIsReplacedByAnotherSizeOrTheDefault) {
  images.default_avatar_url = server.url("/default");
  const struct {
    std::string small, normal, big, requested;
  } cases[] = {{.small = "/small1", .normal = "/normal1", .big = "/big1", .requested = "/normal1"},
               {.small = "/small2", .normal = "", .big = "/big2", .requested = "/small2"},
               {.small = "", .normal = "", .big = "/big3", .requested = "/big3"},
               {.small = "", .normal = "", .big = "", .requested = "/default"}};
  const auto addressOf = [&](const std::string& path) { return path.empty() ? "" : server.url(path); };
  constexpr double size = 10, wheelDiameter = 0;
  for (const auto& [small, normal, big, requested] : cases) {
    const ImageLoaderCache::AvatarAddresses addresses{addressOf(small), addressOf(normal), addressOf(big)};
    const auto avatar = images.GetAvatarInstance(addresses, size, size, wheelDiameter, wheelDiameter,
                                                 ImageLoaderCache::AVATAR_NORMAL_SIZE);
    awaitEndOfLoading(*avatar);
    EXPECT_EQ(requests.back(), requested);
  }
}

TEST_F(RemotePictures, defaultAvatarReplacesABrokenPicture) {
  images.default_avatar_url = server.url("/default");
  awaitEndOfLoading(*makeWidgetFor("/default"));  // as if another profile already showed it

  const std::string page = server.url("/page");  // a web page instead of a picture
  constexpr double size = 10, wheelDiameter = 0;
  const auto avatar = images.GetAvatarInstance({page, page, page}, size, size, wheelDiameter, wheelDiameter,
                                               ImageLoaderCache::AVATAR_BIG_SIZE);
  awaitEndOfLoading(*avatar);
  EXPECT_EQ(avatar->numChildren(), 1) << "without the default, the widget would be empty";
}

}  // namespace
}  // namespace gui
