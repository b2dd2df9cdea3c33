#include "models/package_manager.h"

#include <gmock/gmock.h>
#include <unistd.h>
#include <zip.h>

#include <atomic>

#include "http_server.h"
#include "runtime/application.h"
#include "runtime/file.h"
#include "tests/folders.h"

namespace models {
namespace {

using testing::ElementsAre, testing::HasSubstr, testing::Key;

std::string archive(const std::map<std::string, std::string>& files) {
  zip_source_t* source = zip_source_buffer_create(nullptr, 0, 0, nullptr);
  zip_source_keep(source);
  zip_t* written = zip_open_from_source(source, ZIP_TRUNCATE, nullptr);
  for (const auto& [name, bytes] : files)
    zip_file_add(written, name.c_str(), zip_source_buffer(written, bytes.data(), bytes.size(), 0), 0);
  EXPECT_EQ(zip_close(written), 0);
  zip_stat_t size;
  zip_source_stat(source, &size);
  std::string packed(size.size, '\0');
  zip_source_open(source);
  zip_source_read(source, packed.data(), packed.size());
  zip_source_close(source);
  zip_source_free(source);
  return packed;
}

struct PackageManagerTest : testing::Test {
  using Address = PackageManager::Address;
  using File = PackageManager::File;
  using Bytes = PackageManager::Bytes;
  using Makers = PackageManager::Makers;

  PackageManagerTest() {
    application.log.sink = [this](const std::string& line) { log += line + "\n"; };
  }
  // Answers with an archive that contains the requested path. "/broken/status" always fails, "/late" fails
  // twice, and "/broken/archive" isn't an archive.
  HttpServer server{[this](const std::string& request) {
    const std::string path = request.substr(4, request.find(' ', 4) - 4);
    ++requests;
    if (path == "/broken/status" || (path == "/late" && requests < 3))
      return std::string("HTTP/1.1 404 No\r\nContent-Length: 0\r\n\r\n");
    return HttpServer::ok(path == "/broken/archive" ? "nonsense" : archive({{"path", path}}));
  }};
  std::atomic<int> requests = 0;

  PackageManager::ResultCallback note(const std::string& who) {
    return [this, who](bool success) { results.push_back(who + (success ? " yes" : " no")); };
  }
  // Waits for this number of callbacks that `note` has created, and returns their results.
  std::vector<std::string> awaitResults(std::size_t count) {
    for (int i = 0; i < 500 && results.size() < count; ++i) {
      application.turn();
      application.network.wait(10);
    }
    return std::exchange(results, {});
  }

  runtime::Application application{{.folder = applicationFolder()}};
  std::vector<std::string> results;
  std::string log;
};

TEST_F(PackageManagerTest, packagesAreLoadedOnceWithTheirDependencies) {
  const std::string icons = archive({{"icons/a.txt", "first"}, {"../b", std::string(100'000, 'b')}}),
                    more = archive({{"c", ""}});
  int made = 0;
  const auto picture = [&]() -> PackageManager::Asset {
    return ++made, std::make_shared<runtime::Picture>(3, 1);
  };
  PackageManager packages(application, {{"icons", {Bytes{icons}, {"more", "drawn"}}},
                                        {"more", {Bytes{more}, {"icons"}}},
                                        {"drawn", {Makers{{"sun", picture}}}},
                                        {"other", {Bytes{more}}}});
  packages.OnLoad("more", note("waiting"));
  packages.Require({"icons"}, note("icons"));
  packages.Require({"icons", "drawn"}, note("again"));
  packages.OnLoad("more", note("late"));
  EXPECT_THAT(results, ElementsAre("waiting yes", "icons yes", "again yes", "late yes"));
  EXPECT_EQ(packages.PackageStatus("other"), PackageManager::ASSET_STATUS_UNLOADED);

  EXPECT_THAT(packages.BinaryFileList("icons"), ElementsAre(Key("../b"), Key("icons/a.txt")));
  EXPECT_EQ(*packages.BinaryFileList("icons").at("icons/a.txt"), "first");
  EXPECT_EQ(packages.BinaryFileList("icons").at("../b")->size(), 100'000u);
  EXPECT_EQ(packages.picture("drawn", "sun")->width(), 3);
  EXPECT_EQ(packages.picture("drawn", "sun"), packages.picture("drawn", "sun"));
  EXPECT_EQ(packages.sound("drawn", "sun"), nullptr);
  EXPECT_EQ(packages.symbol("icons", "nobody"), nullptr);
  EXPECT_EQ(made, 1);
  EXPECT_THROW(packages.picture("icons", "../b"), std::runtime_error);
  for (const char* name : {"drawn", "other", "nobody"})
    EXPECT_THROW(packages.BinaryFileList(name), runtime::AssertionError);
  EXPECT_THROW(packages.Require({"nobody"}, note("")), runtime::AssertionError);
}

TEST_F(PackageManagerTest, picturesAndSoundsOfArchivesAreDecoded) {
  const auto png = std::filesystem::temp_directory_path() / ("package" + std::to_string(getpid()) + ".png");
  runtime::Picture(5, 2, 0xFF112233).save(png);
  std::string wav = "RIFF----WAVEfmt \x10" + std::string(3, '\0') +
                    std::string("\1\0\1\0\x44\xAC\0\0\x88\x58\1\0\2\0\x10\0", 16) + "data";
  const std::uint32_t size = 88200;
  wav.append(reinterpret_cast<const char*>(&size), 4).append(size, '\0');
  const std::string both = archive({{"sun.png", runtime::readFile(png)}, {"ring.wav", wav}});
  std::filesystem::remove(png);
  PackageManager packages(application, {{"both", {Bytes{both}}}});
  packages.Require({"both"}, note("both"));
  EXPECT_EQ(packages.symbol("both", "sun.png"), nullptr);
  EXPECT_EQ(packages.picture("both", "sun.png")->pixel(4, 1), 0xFF112233);
  EXPECT_NEAR(packages.sound("both", "ring.wav")->seconds(), 1, 1e-3);
}

TEST_F(PackageManagerTest, packagesAreDownloadedWithTheirDependencies) {
  PackageManager packages(application,
                          {{"a", {Address{"a"}, {"b", "c", "d"}}},
                           {"b", {Address{"b"}}},
                           {"c", {Address{"c"}}},
                           {"d", {Address{server.url("/elsewhere/d")}}}},
                          server.url("/base"));
  std::vector<double> fractions;
  packages.Require({"a"}, note("a"), [&](double fraction, std::size_t bytes) {
    fractions.push_back(fraction);
    EXPECT_GT(bytes, 0u);
    throw std::runtime_error("whoever shows it fails, and the packages come all the same");
  });
  packages.Require({"b"}, note("b"));
  EXPECT_EQ(packages.PackageStatus("b"), PackageManager::ASSET_STATUS_LOADING);
  EXPECT_THAT(awaitResults(2), testing::UnorderedElementsAre("a yes", "b yes"));
  EXPECT_THAT(fractions, ElementsAre(0.25, 0.5, 0.75, 1));
  EXPECT_EQ(requests, 4);
  EXPECT_EQ(*packages.BinaryFileList("a").at("path"), "/base/a");
  EXPECT_EQ(*packages.BinaryFileList("d").at("path"), "/elsewhere/d");
}

TEST_F(PackageManagerTest, failedPackagesAreReportedOnceAndCanBeRequestedAgain) {
  const std::string good = archive({{"a", "a"}});
  PackageManager packages(application,
                          {{"lost", {Address{"broken/status"}}},
                           {"fine", {Address{"fine"}}},
                           {"nonsense", {Address{"broken/archive"}}},
                           {"local", {Bytes{good}}},
                           {"cut", {Bytes{std::string_view(good).substr(0, 40)}}},
                           {"missing", {File{"no/such/file"}}},
                           {"empty", {Makers{{"sun", [] { return PackageManager::Asset(); }}}}}},
                          server.url(""));
  packages.Require({"lost", "fine", "local"}, note("first"));
  packages.Require({"lost"}, note("second"));
  EXPECT_THAT(awaitResults(2), ElementsAre("first no", "second no"));
  EXPECT_EQ(packages.PackageStatus("lost"), PackageManager::ASSET_STATUS_UNLOADED);
  EXPECT_EQ(packages.PackageStatus("fine"), PackageManager::ASSET_STATUS_UNLOADED)
      << "the package was requested together with one that failed";
  EXPECT_EQ(packages.PackageStatus("local"), PackageManager::ASSET_STATUS_COMPLETE);
  EXPECT_THAT(log, HasSubstr("package lost: status 404"));
  EXPECT_GE(requests, 3);

  packages.Require({"fine"}, note("fine"));
  packages.Require({"nonsense"}, note("nonsense"));
  EXPECT_THAT(awaitResults(2), testing::UnorderedElementsAre("fine yes", "nonsense no"));
  for (const char* broken : {"cut", "missing", "empty"}) {
    packages.Require({broken, "local"}, note(broken));
    EXPECT_THAT(std::exchange(results, {}), ElementsAre(std::string(broken) + " no"));
    EXPECT_EQ(packages.PackageStatus(broken), PackageManager::ASSET_STATUS_UNLOADED);
    EXPECT_THAT(log, HasSubstr("package " + std::string(broken) + ": "));
  }
}

TEST_F(PackageManagerTest, failedPackageDownloadIsRetriedTwice) {
  PackageManager packages(application, {{"late", {Address{"late"}}}}, server.url(""));
  packages.Require({"late"}, note("late"));
  EXPECT_THAT(awaitResults(1), ElementsAre("late yes"));
  EXPECT_EQ(requests, 3);
  // Destroying the manager cancels its downloads without a callback.
  std::make_unique<PackageManager>(application, PackageManager::Registry{{"a", {Address{server.url("/a")}}}})
      ->Require({"a"}, note("a"));
  for (int i = 0; i < 10; ++i) application.turn(), application.network.wait(5);
  EXPECT_THAT(results, ElementsAre());
}

TEST(Archive, archiveLargerThanTheLimitThrows) {
  const std::string bomb = archive({{"a", std::string(30'000, 'a')}, {"b", std::string(30'000, 'b')}});
  EXPECT_LT(bomb.size(), 1'000u);
  EXPECT_EQ(unpackArchive(bomb, 60'000).size(), 2u);
  EXPECT_THROW(unpackArchive(bomb, 59'999), std::runtime_error);
}

}  // namespace
}  // namespace models
