// The lobby grows with the display. Other tests use a display on which each scale is 1, so a missing scale
// changes nothing there.
#include "lobby_fixture.h"
#include "runtime/type_name.h"
#include "tests/shown.h"

namespace lobby {
namespace {

// A text, picture or coloured area that players see
struct Part {
  std::string name;
  std::array<double, 4> place;  // left, top, width and height, as on a display that is 1280 wide
};

std::string nameOf(const runtime::DisplayObject& object) {
  const auto* text = dynamic_cast<const runtime::TextField*>(&object);
  if (text) return "\"" + text->text() + "\"";
  return runtime::nameOf(typeid(object)) + " " + object.name;
}

void addPartsOf(const runtime::Container& container, std::vector<Part>& parts) {
  const double scale = 1280. / container.stage()->stageWidth();
  for (const auto& child : container.children()) {
    if (!isVisible(*child)) continue;
    const auto* innerContainer = dynamic_cast<const runtime::Container*>(child.get());
    if (innerContainer) {
      addPartsOf(*innerContainer, parts);
    } else {
      const auto& [left, top, width, height] = child->globalBounds();
      parts.push_back({nameOf(*child), {left * scale, top * scale, width * scale, height * scale}});
    }
  }
}

struct DisplaySizesTest : LobbyFixture {
  Device* device = nullptr;
  Client* client = nullptr;

  // Starts the game on a large display.
  DisplaySizesTest() {
    dotsPerInch = 400;  // as on a phone; on displays for a desk, dialogs grow less
    device = &startGame("anna");
    client = device->client.get();
    enlargeDisplay();
  }
  void enlargeDisplay() { resizeDisplay(2560, 1440); }
  void reduceDisplay() { resizeDisplay(1280, 720); }
  void resizeDisplay(int width, int height) {
    device->application->stage.resize(width, height);
    runFrame(/*duration=*/0ms);  // nothing else moves meanwhile
  }

  std::vector<Part> shownParts() const {
    std::vector<Part> parts;
    addPartsOf(device->application->stage, parts);
    return parts;
  }
  // Only reports the first difference, since a missing scale can change hundreds of parts.
  void expectShown(const std::vector<Part>& expectedParts) const {
    const std::vector<Part> parts = shownParts();
    ASSERT_EQ(parts.size(), expectedParts.size());
    for (std::size_t i = 0; i < parts.size(); ++i) {
      const auto& [expectedName, expectedPlace] = expectedParts[i];
      ASSERT_EQ(parts[i].name, expectedName);
      const double tolerance = 1;  // some places are rounded to whole pixels
      ASSERT_THAT(parts[i].place, testing::Pointwise(testing::DoubleNear(tolerance), expectedPlace))
          << expectedName;
    }
  }
  // Expects that a small display shows the same as the large one, but smaller.
  void expectSameOnSmallDisplay(const char* view) {
    SCOPED_TRACE(view);
    const std::vector<Part> expectedParts = shownParts();
    reduceDisplay();
    expectShown(expectedParts);
    enlargeDisplay();
    expectShown(expectedParts);
  }
};

TEST_F(DisplaySizesTest, EverythingGrowsWithTheDisplay) {
  ASSERT_TRUE(waitUntil([&] { return client->tutorial.stepRuns(); }));
  expectSameOnSmallDisplay("lesson");
  skipLesson(*device);
  wait(1s);
  expectSameOnSmallDisplay("home screen");

  client->navigator.showShop(ShopItemType::CATEGORY_BOOSTERS, {});
  wait(1s);
  expectSameOnSmallDisplay("shop");

  client->messages.showNoticeBox("ATTENTION", "This is a notice.");
  wait(1s);
  expectSameOnSmallDisplay("dialog");
  closeDialogs(*device);

  pauseServer();
  client->requests.modalServerRequest("time.sync", Record::object(), [](const runtime::RecordPtr&) {});
  wait(2s);
  expectSameOnSmallDisplay("request to wait for the server");
  resumeServer();
  wait(1s);

  // A new achievement is shown for some seconds. Until then, it keeps its size.
  const auto showAchievement = [&] {
    client->session->achievement_popup_queue.push_back(/*bit=*/0);
    wait(1s);
  };
  showAchievement();
  const std::vector<Part> partsOnLargeDisplay = shownParts();
  wait(7s);
  reduceDisplay();
  showAchievement();
  SCOPED_TRACE("achievement");
  expectShown(partsOnLargeDisplay);
}

}  // namespace
}  // namespace lobby
