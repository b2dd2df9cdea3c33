#include "runtime/assets.h"

#include <gmock/gmock.h>

#include <fstream>

#include "runtime/application.h"

namespace runtime {

using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;

struct AssetsTest : testing::Test {
  AssetsTest() {
    std::filesystem::create_directories(folder / "ui/deeper");
    Picture(3, 4).save(folder / "ui/coin_1.png");
    Picture(5, 6).save(folder / "ui/deeper/coin_0.png");
    write("ui/damaged.png", "no picture");
    write("ui/coin_0.xml", "<coin side='heads'/>");
    write("ui/open.xml", "<coin");
    write("ui/click.wav", "RIFF");
    application.log.sink = [this](const std::string& line) { logLines.push_back(line); };
  }
  ~AssetsTest() override { std::filesystem::remove_all(folder); }

  void write(const std::string& name, const std::string& text) { std::ofstream(folder / name) << text; }
  static std::filesystem::path newFolder() {
    std::string name = testing::TempDir() + "assetsXXXXXX";
    return mkdtemp(name.data());
  }
  static Application::Options options(std::shared_ptr<ManualClock> clock, std::filesystem::path folder) {
    Application::Options options;
    options.clock = std::move(clock);
    options.folder = std::move(folder);
    return options;
  }

  // Begins to load the queued files. Each takes 3 ms.
  void startLoading(Assets& assets) {
    const auto onProgress = [this](double share) { progress.push_back(share); };
    const auto onLoaded = [this](const std::string& name) {
      loadedNames.push_back(name);
      clock->advance(3);
    };
    assets.load(onProgress, onLoaded);
  }
  void runTurns(int count) {
    for (int i = 0; i < count; ++i) application.turn();
  }

  const std::filesystem::path folder = newFolder();
  std::shared_ptr<ManualClock> clock = std::make_shared<ManualClock>();
  Application application{options(clock, folder)};
  std::vector<std::string> logLines, loadedNames;
  std::vector<double> progress;  // all reported shares of loaded files
};

// The folder "ui" contains click.wav, coin_0.xml, coin_1.png, damaged.png, deeper/coin_0.png and open.xml.
// click.wav, damaged.png and open.xml are broken.
TEST_F(AssetsTest, LoadingReportsEveryFileEvenIfItIsBroken) {
  Assets assets(application);
  assets.enqueue("ui");

  startLoading(assets);
  EXPECT_THAT(loadedNames, ElementsAre()) << "loading should begin in the next turn";
  runTurns(1);
  EXPECT_THAT(loadedNames, ElementsAre("click", "coin_0"))
      << "a turn should load files for 4 ms, and each file takes 3 ms";
  runTurns(9);
  EXPECT_THAT(loadedNames, ElementsAre("click", "coin_0", "coin_1", "damaged", "coin_0", "open"));
  EXPECT_THAT(progress, ElementsAre(1 / 6., 2 / 6., 3 / 6., 4 / 6., 5 / 6., 1));
  EXPECT_THAT(logLines, ElementsAre(HasSubstr("click.wav"), HasSubstr("damaged.png"), HasSubstr("open.xml")));
}

// The folder "ui" contains six files.
TEST_F(AssetsTest, MissingFolderIsLoggedAndIgnored) {
  Assets assets(application);
  assets.enqueue("ui");
  assets.enqueue("absent");
  EXPECT_EQ(assets.queued(), 6);
  EXPECT_THAT(logLines, ElementsAre(HasSubstr("absent")));
}

// The folder "ui" contains the pictures coin_0 (5 pixels wide), coin_1 (3 pixels wide) and damaged, the XML
// files coin_0 and open, and the sound click. damaged, open and click are broken.
TEST_F(AssetsTest, LoadedAssetsAreFoundByKindAndName) {
  Assets assets(application);
  assets.enqueue("ui");
  startLoading(assets);
  runTurns(10);

  EXPECT_EQ(assets.texture("coin_0")->width(), 5);
  EXPECT_STREQ(assets.xml("coin_0")->child("coin").attribute("side").value(), "heads");
  EXPECT_EQ(assets.texture("open"), nullptr) << "this is the name of an XML file";

  EXPECT_THAT(assets.textureNames("coin_"), ElementsAre("coin_0", "coin_1"));
  const TexturePtr secondCoin = assets.textures("coin_").at(1);
  EXPECT_EQ(secondCoin->width(), 3) << "textures should be sorted by name";

  EXPECT_NE(assets.texture("damaged"), nullptr) << "a placeholder should replace a broken picture";
  EXPECT_NE(assets.xml("open"), nullptr) << "an empty document should replace a broken one";
  EXPECT_EQ(assets.sound("click"), nullptr) << "a broken sound isn't replaced";
}

TEST_F(AssetsTest, LoadingAnEmptyQueueReportsProgressOnce) {
  Assets assets(application);
  assets.load([&](double share) { progress.push_back(share); });
  EXPECT_THAT(progress, ElementsAre()) << "nothing should be reported before the next turn";
  runTurns(2);
  EXPECT_THAT(progress, ElementsAre(1)) << "all of the files are loaded, since there are none";
}

// The folder "ui" contains six files, of which click.wav is loaded first.
TEST_F(AssetsTest, AssetsMayBeDestroyedInTheirOwnCallback) {
  auto assets = std::make_unique<Assets>(application);
  assets->enqueue("ui");
  const auto onProgress = [&](double share) { progress.push_back(share); };
  const auto onLoaded = [&](const std::string& name) {
    loadedNames.push_back(name);
    assets.reset();
  };
  assets->load(onProgress, onLoaded);

  runTurns(2);  // the first turn begins to load, and the second one would continue
  EXPECT_THAT(loadedNames, ElementsAre("click")) << "loading should stop after the first file";
  EXPECT_THAT(progress, ElementsAre()) << "`onProgress` isn't called for destroyed assets";
}

}  // namespace runtime
