// Pictures from a web server on this machine.
#include <gmock/gmock.h>
#include <unistd.h>

#include <array>
#include <fstream>
#include <iterator>

#include "gui/image_loader_cache.h"
#include "http_server.h"
#include "runtime/application.h"

namespace gui {
namespace {

using runtime::Rectangle;
using testing::ElementsAre;

class RemotePictures : public testing::Test {
 protected:
  RemotePictures() { offer(30, 20); }
  void offer(int width, int height) {  // serves a red picture of this size at every address
    const std::string file = testing::TempDir() + "remote_picture" + std::to_string(getpid()) + ".png";
    runtime::Picture(width, height, 0xFFFF0000).save(file);
    std::ifstream stream(file, std::ios::binary);
    png.assign(std::istreambuf_iterator<char>(stream), {});
    std::filesystem::remove(file);
  }
  ImageLoaderCache::Widget get(const std::string& path, double width = 100, double height = 100) {
    return images.GetInstance(server.url(path), width, height, 30, 20);
  }
  void settle(const ImageLoaderWidget& widget) {
    for (int i = 0; i < 500 && !widget.ended(); ++i) {
      application.turn();
      application.network.wait(10);
    }
    EXPECT_TRUE(widget.ended());
  }

  std::string png;
  std::vector<std::string> requests;  // the requested addresses
  HttpServer server{[this](const std::string& request) {
    requests.push_back(request.substr(4, request.find(' ', 4) - 4));
    return HttpServer::ok(requests.back().starts_with("/page") ? "<html>" : png);
  }};
  runtime::Application application{{}};
  runtime::HttpClient client{application};
  ImageLoaderCache images{application, client};
};

TEST_F(RemotePictures, pictureIsLoadedOnceForAllWidgets) {
  const auto first = get("/a"), second = get("/a", 60, 60);
  std::vector<std::string> heard;
  const auto note = [&](const std::string& name) {
    return [&, name](const runtime::PicturePtr& picture) {
      heard.push_back(name + (picture ? " " + std::to_string(picture->width()) : " none"));
    };
  };
  EXPECT_FALSE(second->onLoad(note("second")));
  EXPECT_FALSE(first->onLoad(note("first")));
  EXPECT_FALSE(first->onLoad([&](const auto&) { EXPECT_TRUE(first->onLoad(note("asked again"))); }));
  EXPECT_EQ(first->numChildren(), 1) << "a progress wheel is shown";
  EXPECT_EQ(first->childAt(0).position(), (runtime::Point{50, 50}));
  settle(*second);
  EXPECT_THAT(heard, ElementsAre("first 30", "asked again 30", "second 30"));
  const auto third = get("/a");
  EXPECT_TRUE(third->onLoad(note("third")));
  for (const auto& widget : {first, second, third}) {
    ASSERT_EQ(widget->numChildren(), 1);
    EXPECT_EQ(static_cast<runtime::Image&>(widget->childAt(0)).texture->picture()->pixel(0, 0), 0xFFFF0000);
  }
  EXPECT_EQ(requests.size(), 1u);
}

TEST_F(RemotePictures, failedPictureIsNotRequestedAgain) {
  const auto widget = get("/page");
  int failures = 0;
  const auto count = [&](const runtime::PicturePtr& picture) { failures += !picture; };
  widget->onLoad(count);
  settle(*widget);
  EXPECT_EQ(widget->numChildren(), 0);
  EXPECT_TRUE(get("/page")->onLoad(count));
  EXPECT_EQ(failures, 2);
  EXPECT_EQ(requests.size(), 1u);

  runtime::Container place;
  place.addChild(get("/page?again"));
  auto& replaced = static_cast<ImageLoaderWidget&>(place.childAt(0));
  replaced.onLoad([&](const auto&) { place.removeChildren(); });
  replaced.onLoad(count);
  settle(*get("/page?again"));
  EXPECT_EQ(place.numChildren(), 0);
  EXPECT_EQ(failures, 3);
}

TEST_F(RemotePictures, remotePictureOfAWidgetCanBeReplaced) {
  const auto widget = get("/first");
  std::vector<int> heard;
  widget->onLoad([&](const runtime::PicturePtr& picture) { heard.push_back(picture->width()); });
  widget->stop();
  settle(*get("/first"));
  EXPECT_EQ(widget->numChildren(), 0);
  widget->smoothing = false;
  widget->load(std::make_shared<RemotePicture>(application, client, server.url("/second")));
  EXPECT_EQ(widget->numChildren(), 1) << "a progress wheel is shown again";
  settle(*widget);
  EXPECT_THAT(heard, ElementsAre(30)) << "callbacks that waited for the first picture get the second";
  EXPECT_FALSE(static_cast<runtime::Image&>(widget->childAt(0)).smoothing);
  widget->load(
      std::make_shared<RemotePicture>(application, client, std::make_shared<runtime::Picture>(7, 7)));
  widget->stop();
  ASSERT_EQ(widget->numChildren(), 1) << "the picture had already loaded";
  EXPECT_EQ(static_cast<runtime::Image&>(widget->childAt(0)).texture->width(), 7);
}

TEST_F(RemotePictures, cacheKeepsTheLastThirtyOneRemotePictures) {
  const auto shown = get("/0");
  settle(*shown);
  for (int i = 1; i < 31; ++i) settle(*get("/" + std::to_string(i)));
  settle(*get("/0"));
  EXPECT_EQ(requests.size(), 31u);
  settle(*get("/31"));
  EXPECT_EQ(shown->numChildren(), 1) << "visible pictures stay";
  settle(*get("/0"));
  EXPECT_EQ(requests.size(), 33u);
}

// Other players choose these pictures, and up to thirty are visible at a time, so large ones would use too
// much memory.
TEST_F(RemotePictures, largePicturesAreScaledDownOrRejected) {
  for (const auto& [width, height, shownWidth, shownHeight] :
       {std::array{2048, 1024, 512, 256}, std::array{1, 2000, 1, 512}}) {
    offer(width, height);
    const auto widget = get("/" + std::to_string(width));
    settle(*widget);
    ASSERT_EQ(widget->numChildren(), 1);
    const runtime::PicturePtr picture = static_cast<runtime::Image&>(widget->childAt(0)).texture->picture();
    EXPECT_EQ(picture->width(), shownWidth);
    EXPECT_EQ(picture->height(), shownHeight);
    EXPECT_EQ(picture->pixel(0, shownHeight - 1), 0xFFFF0000);
  }
  offer(2049, 1);
  const auto widget = get("/endless");
  settle(*widget);
  EXPECT_EQ(widget->numChildren(), 0);
}

TEST_F(RemotePictures, remotePicturesAreFittedIntoTheirArea) {
  struct Case {
    int width, height;
    runtime::Point area;
    Rectangle place;
  };
  const Case cases[] = {{300, 200, {100, 100}, {0, 100 / 6.0, 100, 200 / 3.0}},
                        {200, 200, {100, 50}, {25, 0, 50, 50}},
                        {200, 200, {50, 100}, {0, 25, 50, 50}},
                        {150, 100, {200, 100}, {0, -100 / 6.0, 200, 400 / 3.0}},
                        {100, 200, {100, 100}, {25, 0, 50, 100}}};
  for (const auto& [width, height, area, place] : cases) {
    images.PrecacheImage("memory", std::make_shared<runtime::Picture>(width, height));
    const auto widget = images.GetInstance("memory", 10, 10);
    widget->setTargetSize(area.x, area.y);
    const Rectangle shown = widget->childAt(0).getBounds(widget.get());
    EXPECT_NEAR(shown.x, place.x, 1e-9);
    EXPECT_NEAR(shown.y, place.y, 1e-9);
    EXPECT_NEAR(shown.width, place.width, 1e-9);
    EXPECT_NEAR(shown.height, place.height, 1e-9);
    EXPECT_EQ(widget->width(), area.x);
  }
}

TEST_F(RemotePictures, missingAvatarIsReplacedByAnotherSizeOrTheDefault) {
  images.default_avatar_url = server.url("/default");
  struct Case {
    std::array<const char*, 3> sizes;
    const char* expected;
  };
  constexpr Case cases[] = {{{"/small1", "/normal1", "/big1"}, "/normal1"},
                            {{"/small2", "", "/big2"}, "/small2"},
                            {{"", "", "/big3"}, "/big3"},
                            {{"", "", ""}, "/default"}};
  for (const auto& [sizes, expected] : cases) {
    ImageLoaderCache::AvatarAddresses addresses;
    for (std::size_t i = 0; i < sizes.size(); ++i) addresses[i] = *sizes[i] ? server.url(sizes[i]) : "";
    settle(*images.GetAvatarInstance(addresses, 10, 10, 0, 0, ImageLoaderCache::AVATAR_NORMAL_SIZE));
    EXPECT_EQ(requests.back(), expected);
  }
  const std::string page = server.url("/page");
  const auto broken =
      images.GetAvatarInstance({page, page, page}, 10, 10, 0, 0, ImageLoaderCache::AVATAR_BIG_SIZE);
  settle(*broken);
  EXPECT_EQ(broken->numChildren(), 1) << "the default avatar replaces a broken picture";
}

}  // namespace
}  // namespace gui
