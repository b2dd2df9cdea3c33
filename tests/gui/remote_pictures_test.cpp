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
  // Creates a widget for the picture of a player, in the normal size.
  ImageLoaderCache::Widget makeAvatar(const ImageLoaderCache::AvatarAddresses& addresses) {
    constexpr double width = 10, height = 10, outerWheelDiameter = 0, innerWheelDiameter = 0;
    return images.GetAvatarInstance(addresses, width, height, outerWheelDiameter, innerWheelDiameter,
                                    ImageLoaderCache::AVATAR_NORMAL_SIZE);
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

TEST_F(RemotePictures, pictureIsLoadedOnceForAllWidgets) {
  const auto first = makeWidgetFor("/a");
  const auto second = makeWidgetFor("/a", /*width=*/60, /*height=*/60);
  awaitEndOfLoading(*second);
  const auto third = makeWidgetFor("/a");

  for (const auto& widget : {first, second, third}) {
    ASSERT_EQ(widget->numChildren(), 1);
    EXPECT_EQ(imageIn(*widget).texture->picture()->pixel(0, 0), red);
  }
  EXPECT_EQ(requests.size(), 1u);
}

// `onLoad` calls back when the picture has loaded. If it already has, it calls back at once and returns true.
TEST_F(RemotePictures, widgetsCallBackWithTheLoadedPicture) {
  servePicturesOf(/*width=*/30, /*height=*/20);
  std::vector<std::string> calls;
  const auto recordCallOf = [&](const std::string& widget) {
    return [&, widget](const runtime::PicturePtr& picture) {
      calls.push_back(widget + ": " + std::to_string(picture->width()) + " wide");
    };
  };
  const auto first = makeWidgetFor("/a");
  const auto second = makeWidgetFor("/a");
  EXPECT_FALSE(second->onLoad(recordCallOf("second")));
  EXPECT_FALSE(first->onLoad(recordCallOf("first")));
  EXPECT_FALSE(first->onLoad(recordCallOf("first again")));

  awaitEndOfLoading(*second);
  EXPECT_THAT(calls, ElementsAre("first: 30 wide", "first again: 30 wide", "second: 30 wide"))
      << "the widget that was created first should make all its calls first";

  const auto third = makeWidgetFor("/a");
  EXPECT_TRUE(third->onLoad(recordCallOf("third")));
  EXPECT_EQ(calls.back(), "third: 30 wide");
}

TEST_F(RemotePictures, callbackMayAskForThePictureAgain) {
  servePicturesOf(/*width=*/30, /*height=*/20);
  const auto widget = makeWidgetFor("/a");
  std::vector<int> loadedWidths;
  const auto recordWidth = [&](const runtime::PicturePtr& picture) {
    loadedWidths.push_back(picture->width());
  };
  const auto askAgain = [&](const runtime::PicturePtr& /*picture*/) {
    EXPECT_TRUE(widget->onLoad(recordWidth)) << "the picture has loaded";
    EXPECT_THAT(loadedWidths, ElementsAre(30)) << "the new callback should be called at once";
  };
  widget->onLoad(askAgain);
  awaitEndOfLoading(*widget);
  EXPECT_THAT(loadedWidths, ElementsAre(30));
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

TEST_F(RemotePictures, callbackMayRemoveItsWidgetBeforeOthersAreCalled) {
  for (const bool isPicture : {true, false}) {
    const char* path = isPicture ? "/a" : "/page";  // a web page can't be shown, so callbacks get null
    SCOPED_TRACE(path);
    runtime::Container parent;
    parent.addChild(makeWidgetFor(path));
    auto& widget = static_cast<ImageLoaderWidget&>(parent.childAt(0));
    int callsAfterRemoval = 0;
    widget.onLoad([&](const runtime::PicturePtr& /*picture*/) { parent.removeChildren(); });
    widget.onLoad([&](const runtime::PicturePtr& picture) {
      ++callsAfterRemoval;
      EXPECT_EQ(picture != nullptr, isPicture);
    });

    const auto remainingWidget = makeWidgetFor(path);  // waits for the same address
    awaitEndOfLoading(*remainingWidget);
    EXPECT_EQ(parent.numChildren(), 0);
    EXPECT_EQ(callsAfterRemoval, 1);
  }
}

TEST_F(RemotePictures, stoppedWidgetCanLoadAnotherPicture) {
  const auto widget = makeWidgetFor("/first");
  std::vector<int> loadedWidths;
  widget->onLoad([&](const runtime::PicturePtr& picture) { loadedWidths.push_back(picture->width()); });
  widget->stop();
  const auto otherWidget = makeWidgetFor("/first");  // still waits for the same picture
  awaitEndOfLoading(*otherWidget);
  EXPECT_EQ(widget->numChildren(), 0) << "the stopped widget shouldn't show the picture";

  servePicturesOf(/*width=*/50, /*height=*/50);
  widget->load(std::make_shared<RemotePicture>(application, client, server.url("/second")));
  EXPECT_EQ(widget->numChildren(), 1) << "a progress wheel should be shown again";
  awaitEndOfLoading(*widget);
  EXPECT_THAT(loadedWidths, ElementsAre(50))
      << "the callback that waited for the first picture should only get the second one";
}

TEST_F(RemotePictures, loadedPictureIsReplacedAtOnceByAnotherLoadedOne) {
  const auto widget = makeWidgetFor("/a");
  awaitEndOfLoading(*widget);
  const auto newPicture = std::make_shared<runtime::Picture>(/*width=*/7, /*height=*/7);
  widget->load(std::make_shared<RemotePicture>(newPicture));
  ASSERT_EQ(widget->numChildren(), 1);
  EXPECT_EQ(imageIn(*widget).texture->width(), 7);
}

TEST_F(RemotePictures, stoppedWidgetKeepsAPictureThatHasLoaded) {
  const auto widget = makeWidgetFor("/a");
  awaitEndOfLoading(*widget);
  widget->stop();
  ASSERT_EQ(widget->numChildren(), 1);
  EXPECT_EQ(imageIn(*widget).texture->picture()->pixel(0, 0), red);
}

TEST_F(RemotePictures, widgetCanShowItsPictureWithoutSmoothing) {
  const auto widget = makeWidgetFor("/a");
  widget->smoothing = false;
  awaitEndOfLoading(*widget);
  EXPECT_FALSE(imageIn(*widget).smoothing);
}

// The picture that was loaded first is removed first, even if it has been used since.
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

// The longer side of a picture gets the size of its area. The other side is centred, and may be larger than
// the area. Only square pictures always fit into it.
TEST_F(RemotePictures, remotePicturesAreFittedIntoTheirArea) {
  struct Case {
    runtime::Point picture, area;  // width and height
    Rectangle place;               // x, y, width and height
    const char* reason;
  };
  const runtime::Point wide{200, 100}, tall{100, 200}, square{200, 200};
  const Case cases[] = {
      {wide, /*area=*/{100, 100}, {0, 25, 100, 50}, "a wide picture gets the area's width"},
      {wide, /*area=*/{25, 25}, {0, (25 - 12.5) / 2, 25, 12.5}, "places and sizes may be fractions"},
      {wide, /*area=*/{200, 50}, {0, -25, 200, 100}, "a wide picture may be taller than its area"},
      {tall, /*area=*/{100, 100}, {25, 0, 50, 100}, "a tall picture gets the area's height"},
      {square, /*area=*/{100, 50}, {25, 0, 50, 50}, "a square picture gets the height of a wide area"},
      {square, /*area=*/{50, 100}, {0, 25, 50, 50}, "a square picture gets the width of a tall area"}};
  for (const auto& [size, area, place, reason] : cases) {
    SCOPED_TRACE(reason);
    const auto picture = std::make_shared<runtime::Picture>(int(size.x), int(size.y));
    images.PrecacheImage("picture", picture);  // replaces that of the previous case
    const auto widget = images.GetInstance("picture", /*width=*/10, /*height=*/10);

    widget->setTargetSize(area.x, area.y);

    EXPECT_EQ(widget->childAt(0).getBounds(widget.get()), place);
    EXPECT_EQ(widget->width(), area.x) << "the widget itself should be as large as the area";
    EXPECT_EQ(widget->height(), area.y);
  }
}

// Each profile has addresses for three sizes of its avatar, but some may be missing. Here, the normal size is
// requested. If it is missing, it is replaced by the smallest one that exists.
TEST_F(RemotePictures, missingAvatarIsReplacedByAnotherSizeOrTheDefault) {
  images.defaultAvatarUrl = server.url("/default");
  const struct {
    std::string small, normal, big, requested;
  } cases[] = {{.small = "/small1", .normal = "/normal1", .big = "/big1", .requested = "/normal1"},
               {.small = "/small2", .normal = "", .big = "/big2", .requested = "/small2"},
               {.small = "", .normal = "", .big = "/big3", .requested = "/big3"},
               {.small = "", .normal = "", .big = "", .requested = "/default"}};
  const auto addressOf = [&](const std::string& path) { return path.empty() ? "" : server.url(path); };
  for (const auto& [small, normal, big, requested] : cases) {
    awaitEndOfLoading(*makeAvatar({addressOf(small), addressOf(normal), addressOf(big)}));
    EXPECT_EQ(requests.back(), requested);
  }
}

TEST_F(RemotePictures, defaultAvatarReplacesABrokenPicture) {
  images.defaultAvatarUrl = server.url("/default");
  // Two profiles with the addresses of web pages instead of pictures. For the second one, the default avatar
  // is already cached.
  for (const char* path : {"/page1", "/page2"}) {
    SCOPED_TRACE(path);
    const std::string webPage = server.url(path);
    const auto avatar = makeAvatar({/*small=*/webPage, /*normal=*/webPage, /*big=*/webPage});
    awaitEndOfLoading(*avatar);
    EXPECT_EQ(avatar->numChildren(), 1) << "without the default, the widget would be empty";
  }
}

}  // namespace
}  // namespace gui
