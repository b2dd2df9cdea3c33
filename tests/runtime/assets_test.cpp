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
    application.log.sink = [this](const std::string& line) { lines.push_back(line); };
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

  const std::filesystem::path folder = newFolder();
  std::shared_ptr<ManualClock> clock = std::make_shared<ManualClock>();
  Application application{options(clock, folder)};
  std::vector<std::string> lines, names;
  std::vector<double> progress;
};

TEST_F(AssetsTest, LoadingReportsEveryFileEvenIfItIsBroken) {
  Assets assets(application);
  assets.enqueue("ui");
  assets.enqueue("absent");
  EXPECT_EQ(assets.queued(), 6);
  EXPECT_THAT(lines, ElementsAre(HasSubstr("absent")));
  lines.clear();

  assets.load([&](double share) { progress.push_back(share); },
              [&](const std::string& name) {
                names.push_back(name);
                clock->advance(3);
              });
  EXPECT_THAT(names, ElementsAre());
  application.turn();  // each file takes 3 ms, so a turn loads two
  EXPECT_THAT(names, ElementsAre("click", "coin_0"));
  for (int i = 0; i < 9; ++i) application.turn();
  EXPECT_THAT(names, ElementsAre("click", "coin_0", "coin_1", "damaged", "coin_0", "open"));
  EXPECT_THAT(progress, ElementsAre(1 / 6., 2 / 6., 3 / 6., 4 / 6., 5 / 6., 1));
  EXPECT_THAT(lines, ElementsAre(HasSubstr("click.wav"), HasSubstr("damaged.png"), HasSubstr("open.xml")));

  EXPECT_EQ(assets.texture("coin_0")->width(), 5);
  EXPECT_STREQ(assets.xml("coin_0")->child("coin").attribute("side").value(), "heads");
  EXPECT_THAT(assets.textureNames("coin_"), ElementsAre("coin_0", "coin_1"));
  EXPECT_EQ(assets.textures("coin_").at(1)->width(), 3);
  EXPECT_NE(assets.texture("damaged"), nullptr);  // a placeholder
  EXPECT_NE(assets.xml("open"), nullptr);
  EXPECT_EQ(assets.sound("click"), nullptr);
  EXPECT_EQ(assets.texture("open"), nullptr);
}

TEST_F(AssetsTest, LoadingAnEmptyQueueReportsProgressOnce) {
  Assets assets(application);
  assets.load([&](double share) { progress.push_back(share); });
  EXPECT_THAT(progress, ElementsAre());
  application.turn();
  application.turn();
  EXPECT_THAT(progress, ElementsAre(1));
}

TEST_F(AssetsTest, AssetsMayBeDestroyedInTheirOwnCallback) {
  auto assets = std::make_unique<Assets>(application);
  assets->enqueue("ui");
  assets->load([&](double share) { progress.push_back(share); },
               [&](const std::string& name) {
                 names.push_back(name);
                 assets.reset();
               });
  application.turn();
  application.turn();
  EXPECT_THAT(names, ElementsAre("click"));
  EXPECT_THAT(progress, ElementsAre());
}

}  // namespace runtime
