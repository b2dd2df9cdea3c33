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

std::string zipArchive(const std::map<std::string, std::string>& files) {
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
    return HttpServer::ok(path == "/broken/archive" ? "nonsense" : zipArchive({{"path", path}}));
  }};
  std::atomic<int> requests = 0;

  // Returns a callback that adds "NAME yes" to `results` if the packages were loaded, otherwise "NAME no".
  PackageManager::ResultCallback noteResult(const std::string& name) {
    return [this, name](bool success) { results.push_back(name + (success ? " yes" : " no")); };
  }
  // Waits for this number of callbacks that `noteResult` has created, and returns their results.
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

// "icons" needs "more" and "drawn", and "more" needs "icons" in turn. "drawn" has no archive: its picture is
// created by a function.
TEST_F(PackageManagerTest, packagesAreLoadedOnceWithTheirDependencies) {
  const std::string icons = zipArchive({{"icons/a.txt", "first"}, {"../b", std::string(100'000, 'b')}}),
                    more = zipArchive({{"c", ""}});
  int createdPictures = 0;
  const auto createSun = [&]() -> PackageManager::Asset {
    ++createdPictures;
    return std::make_shared<runtime::Picture>(/*width=*/3, /*height=*/1);
  };
  PackageManager packages(application, {{"icons", {Bytes{icons}, /*depends_on=*/{"more", "drawn"}}},
                                        {"more", {Bytes{more}, /*depends_on=*/{"icons"}}},
                                        {"drawn", {Makers{{"sun", createSun}}}},
                                        {"other", {Bytes{more}}}});
  // Callbacks may wait for a package before it is requested, and are called at once if it is already loaded.
  packages.OnLoad("more", noteResult("waiting"));
  packages.Require({"icons"}, noteResult("icons"));
  packages.Require({"icons", "drawn"}, noteResult("again"));
  packages.OnLoad("more", noteResult("late"));
  EXPECT_THAT(results, ElementsAre("waiting yes", "icons yes", "again yes", "late yes"));
  EXPECT_EQ(packages.PackageStatus("other"), PackageManager::ASSET_STATUS_UNLOADED) << "nothing needs it";

  // The files of an archive
  EXPECT_THAT(packages.BinaryFileList("icons"), ElementsAre(Key("../b"), Key("icons/a.txt")));
  EXPECT_EQ(*packages.BinaryFileList("icons").at("icons/a.txt"), "first");
  EXPECT_EQ(packages.BinaryFileList("icons").at("../b")->size(), 100'000u);

  // Pictures, sounds and symbols
  EXPECT_EQ(packages.picture("drawn", "sun")->width(), 3);
  EXPECT_EQ(packages.picture("drawn", "sun"), packages.picture("drawn", "sun"));
  EXPECT_EQ(packages.sound("drawn", "sun"), nullptr) << "the sun isn't a sound";
  EXPECT_EQ(packages.symbol("icons", "nobody"), nullptr);
  EXPECT_EQ(createdPictures, 1) << "the picture should be created only once";
  EXPECT_THROW(packages.picture("icons", "../b"), std::runtime_error) << "the file isn't a picture";

  for (const char* withoutFiles : {"drawn", "other", "nobody"})  // no archive, not loaded, unknown
    EXPECT_THROW(packages.BinaryFileList(withoutFiles), runtime::AssertionError);
  EXPECT_THROW(packages.Require({"nobody"}, noteResult("")), runtime::AssertionError);
}

TEST_F(PackageManagerTest, picturesAndSoundsOfArchivesAreDecoded) {
  const auto png = std::filesystem::temp_directory_path() / ("package" + std::to_string(getpid()) + ".png");
  const std::uint32_t blue = 0xFF112233;
  runtime::Picture(5, 2, blue).save(png);
  // One second of silence: 44100 samples of two bytes
  std::string wav = "RIFF----WAVEfmt \x10" + std::string(3, '\0') +
                    std::string("\1\0\1\0\x44\xAC\0\0\x88\x58\1\0\2\0\x10\0", 16) + "data";
  const std::uint32_t size = 44100 * 2;
  wav.append(reinterpret_cast<const char*>(&size), 4).append(size, '\0');
  const std::string both = zipArchive({{"sun.png", runtime::readFile(png)}, {"ring.wav", wav}});
  std::filesystem::remove(png);

  PackageManager packages(application, {{"both", {Bytes{both}}}});
  packages.Require({"both"}, noteResult("both"));
  EXPECT_EQ(packages.symbol("both", "sun.png"), nullptr) << "archives contain no symbols";
  EXPECT_EQ(packages.picture("both", "sun.png")->pixel(4, 1), blue);
  EXPECT_NEAR(packages.sound("both", "ring.wav")->seconds(), 1, 1e-3);
}

// Package "a" needs three others. The server answers each request with an archive of a single file, which is
// named "path" and contains the path of the request.
TEST_F(PackageManagerTest, packagesAreDownloadedWithTheirDependencies) {
  PackageManager packages(application,
                          {{"a", {Address{"a"}, /*depends_on=*/{"b", "c", "d"}}},
                           {"b", {Address{"b"}}},
                           {"c", {Address{"c"}}},
                           {"d", {Address{server.url("/elsewhere/d")}}}},
                          /*base_url=*/server.url("/base"));
  std::vector<double> reportedFractions;
  packages.Require({"a"}, noteResult("a"), [&](double fraction, std::size_t bytes) {
    reportedFractions.push_back(fraction);
    EXPECT_GT(bytes, 0u);
    throw std::runtime_error("a failure to show the progress doesn't stop the download");
  });
  packages.Require({"b"}, noteResult("b"));
  EXPECT_EQ(packages.PackageStatus("b"), PackageManager::ASSET_STATUS_LOADING);
  EXPECT_THAT(awaitResults(2), testing::UnorderedElementsAre("a yes", "b yes"));
  EXPECT_THAT(reportedFractions, ElementsAre(1 / 4., 2 / 4., 3 / 4., 1)) << "after each of four packages";
  EXPECT_EQ(requests, 4) << "each package should be downloaded once";
  EXPECT_EQ(*packages.BinaryFileList("a").at("path"), "/base/a");
  EXPECT_EQ(*packages.BinaryFileList("d").at("path"), "/elsewhere/d") << "d has an absolute address";
}

// The server has no package "lost", and sends something for "nonsense" that isn't an archive. Of the packages
// that aren't downloaded, "cut" is a truncated archive, the file of "missing" doesn't exist, and the function
// that should create the sun of "empty" returns null.
TEST_F(PackageManagerTest, failedPackagesAreReportedOnceAndCanBeRequestedAgain) {
  const std::string local = zipArchive({{"a", "a"}});
  PackageManager packages(application,
                          {{"lost", {Address{"broken/status"}}},
                           {"fine", {Address{"fine"}}},
                           {"nonsense", {Address{"broken/archive"}}},
                           {"local", {Bytes{local}}},
                           {"cut", {Bytes{std::string_view(local).substr(0, 40)}}},
                           {"missing", {File{"no/such/file"}}},
                           {"empty", {Makers{{"sun", [] { return PackageManager::Asset(); }}}}}},
                          server.url(""));
  packages.Require({"lost", "fine", "local"}, noteResult("first"));
  packages.Require({"lost"}, noteResult("second"));
  EXPECT_THAT(awaitResults(2), ElementsAre("first no", "second no"));
  EXPECT_EQ(packages.PackageStatus("lost"), PackageManager::ASSET_STATUS_UNLOADED);
  EXPECT_EQ(packages.PackageStatus("fine"), PackageManager::ASSET_STATUS_UNLOADED)
      << "if a download fails, the others of the same request are discarded";
  EXPECT_EQ(packages.PackageStatus("local"), PackageManager::ASSET_STATUS_COMPLETE)
      << "it was loaded before the download failed";
  EXPECT_THAT(log, HasSubstr("package lost: status 404"));
  EXPECT_GE(requests, 3) << "a failed download is tried three times";

  packages.Require({"fine"}, noteResult("fine"));
  packages.Require({"nonsense"}, noteResult("nonsense"));
  EXPECT_THAT(awaitResults(2), testing::UnorderedElementsAre("fine yes", "nonsense no"));

  // Packages that aren't downloaded fail at once.
  for (const std::string broken : {"cut", "missing", "empty"}) {
    packages.Require({broken, "local"}, noteResult(broken));
    EXPECT_THAT(std::exchange(results, {}), ElementsAre(broken + " no"));
    EXPECT_EQ(packages.PackageStatus(broken), PackageManager::ASSET_STATUS_UNLOADED);
    EXPECT_THAT(log, HasSubstr("package " + broken + ": "));
  }
}

// The server rejects the first two requests for the package "late".
TEST_F(PackageManagerTest, failedPackageDownloadIsRetriedTwice) {
  PackageManager packages(application, {{"late", {Address{"late"}}}}, server.url(""));
  packages.Require({"late"}, noteResult("late"));
  EXPECT_THAT(awaitResults(1), ElementsAre("late yes"));
  EXPECT_EQ(requests, 3);
}

TEST_F(PackageManagerTest, destroyedManagerCancelsItsDownloadsWithoutACallback) {
  const PackageManager::Registry registry{{"a", {Address{server.url("/a")}}}};
  auto packages = std::make_unique<PackageManager>(application, registry);
  packages->Require({"a"}, noteResult("a"));
  packages.reset();
  for (int i = 0; i < 10; ++i) application.turn(), application.network.wait(5);
  EXPECT_THAT(results, ElementsAre());
}

// The archive contains two files of 30,000 bytes, which are packed into less than 1,000.
TEST(Archive, archiveLargerThanTheLimitThrows) {
  const std::string zipBomb = zipArchive({{"a", std::string(30'000, 'a')}, {"b", std::string(30'000, 'b')}});
  EXPECT_LT(zipBomb.size(), 1'000u);
  EXPECT_EQ(unpackArchive(zipBomb, /*limit=*/60'000).size(), 2u);
  EXPECT_THROW(unpackArchive(zipBomb, /*limit=*/59'999), std::runtime_error);
}

}  // namespace
}  // namespace models
