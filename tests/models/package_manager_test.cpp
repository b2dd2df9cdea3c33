/*
 * Tests how a package manager loads, downloads, reports and discards packages of files. The
 * archives are built in memory, and a small HTTP server within the test hands them out, so that
 * its answers and the number of requests are under the test's control. Tests share a fixture,
 * whose callbacks write to one list of results. Local packages report before the request returns,
 * while downloads need turns of the application's loop, which the fixture runs until enough
 * results have arrived. The last test checks the unpacking limit without a manager.
 */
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

using testing::ElementsAre, testing::HasSubstr, testing::Key, testing::UnorderedElementsAre;

// Packs texts, which are given by the names of their files, into a ZIP archive.
std::string zipArchive(const std::map<std::string, std::string>& files) {
  zip_source_t* source = zip_source_buffer_create(nullptr, 0, 0, nullptr);
  // Closing the archive releases its hold on the source. This additional reference keeps the
  // packed bytes readable afterwards, and is given back by zip_source_free below.
  zip_source_keep(source);
  zip_t* written = zip_open_from_source(source, ZIP_TRUNCATE, nullptr);
  for (const auto& [name, bytes] : files) {
    // The final 0 leaves the ownership of the bytes with the map. libzip reads them only in
    // zip_close, so the map's strings must stay unchanged until then.
    zip_source_t* file = zip_source_buffer(written, bytes.data(), bytes.size(), 0);
    zip_file_add(written, name.c_str(), file, 0);
  }
  // Only this call packs the files and writes them into the source. Its size is unknown before.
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

// Holds the server, the application and the lists that the callbacks fill. A test creates its own
// manager, since each one needs different packages.
struct PackageManagerTest : testing::Test {
  using Address = PackageManager::Address;
  using File = PackageManager::File;
  using Bytes = PackageManager::Bytes;
  using Makers = PackageManager::Makers;

  // Collects the log in a string. It isn't emptied between requests, so a test should search it
  // for text that names the package.
  PackageManagerTest() {
    application.log.sink = [this](const std::string& line) { log += line + "\n"; };
  }
  // Answers with an archive that contains the requested path, except for three paths: see below.
  HttpServer server{[this](const std::string& request) {
    // The path lies between the first two spaces: "GET /base/a HTTP/1.1" gives "/base/a".
    const std::size_t begin = std::string("GET ").size();
    const std::string path = request.substr(begin, request.find(' ', begin) - begin);
    // Counted before the decision below, and for all paths together. So "/404-twice" fails while
    // the count is 1 or 2 and is answered at 3, provided that nothing else has been requested
    // since the count was 0.
    ++requests;
    const bool fails = path == "/always-404" || (path == "/404-twice" && requests < 3);
    if (fails) return std::string("HTTP/1.1 404 No\r\nContent-Length: 0\r\n\r\n");
    // The status is a success here, so that the failure arises from unpacking and not from the
    // download.
    if (path == "/no-archive") return HttpServer::ok("nonsense");
    return HttpServer::ok(zipArchive({{"path", path}}));
  }};
  std::atomic<int> requests = 0;

  // Returns a callback for a request. It adds "NAME: loaded" or "NAME: failed" to `results`.
  PackageManager::ResultCallback noteResult(const std::string& name) {
    // The name is copied, because the callback may run long after the caller's string is gone. The
    // fixture itself must outlive the callback.
    return [this, name](bool success) { results.push_back(name + (success ? ": loaded" : ": failed")); };
  }
  // Loads a package that isn't downloaded. This is done before the call returns.
  static void loadLocalPackage(PackageManager& packages, const std::string& name) {
    // The callback refers to this local variable, so the function suits only packages whose
    // dependencies are local too. A download would report after the variable is gone.
    bool isLoaded = false;
    packages.Require({name}, [&](bool success) { isLoaded = success; });
    EXPECT_TRUE(isLoaded) << name;
  }
  // Waits for this number of callbacks that `noteResult` has created, and returns their results.
  std::vector<std::string> awaitResults(std::size_t count) {
    // The number of rounds is limited, so that a callback that never comes fails the test instead
    // of hanging it. The list is then shorter than `count`.
    for (int i = 0; i < 500 && results.size() < count; ++i) {
      application.turn();
      application.network.wait(10);
    }
    // Empties the list, so that the next call counts from zero. Surplus results are returned as
    // well, which lets a test notice a callback that was called twice.
    return std::exchange(results, {});
  }

  runtime::Application application{{.folder = applicationFolder()}};
  std::vector<std::string> results;
  std::string log;
};

// "icons" needs "drawn", which has no archive, and "more", which needs "icons" in turn. Nothing needs
// "other".
TEST_F(PackageManagerTest, packagesAreLoadedWithTheirDependencies) {
  const std::string archive = zipArchive({{"a", ""}});
  PackageManager packages(application, {{"icons", {Bytes{archive}, /*depends_on=*/{"more", "drawn"}}},
                                        {"more", {Bytes{archive}, /*depends_on=*/{"icons"}}},
                                        {"drawn", {Makers()}},
                                        {"other", {Bytes{archive}}}});

  // Waiting for a package is registered before anything requests it. Its result comes first below,
  // so "more" reports before the whole request for "icons" does.
  packages.OnLoad("more", noteResult("before the request"));
  // The two packages need each other, so this also checks that a circle of dependencies comes to
  // an end.
  packages.Require({"icons"}, noteResult("request"));
  EXPECT_THAT(results, ElementsAre("before the request: loaded", "request: loaded"));
  EXPECT_EQ(packages.PackageStatus("drawn"), PackageManager::ASSET_STATUS_COMPLETE);
  EXPECT_EQ(packages.PackageStatus("other"), PackageManager::ASSET_STATUS_UNLOADED);

  // Callbacks for loaded packages are called at once.
  results.clear();
  packages.Require({"icons", "more"}, noteResult("second request"));
  packages.OnLoad("more", noteResult("after the request"));
  EXPECT_THAT(results, ElementsAre("second request: loaded", "after the request: loaded"));

  // An unknown name is a mistake of the caller and throws, whereas a known package that can't be
  // loaded is reported to the callback.
  EXPECT_THROW(packages.Require({"nobody"}, noteResult("")), runtime::AssertionError)
      << "there is no such package";
}

TEST_F(PackageManagerTest, filesOfLoadedArchivesAreFoundByName) {
  const std::string longText(100'000, 'b');  // unpacked in two steps
  const std::string archive = zipArchive({{"texts/short.txt", "first"}, {"../long.txt", longText}});
  PackageManager packages(application, {{"texts", {Bytes{archive}}}});

  loadLocalPackage(packages, "texts");

  const Files& files = packages.BinaryFileList("texts");
  // The list is sorted by name, and '.' comes before 't'.
  EXPECT_THAT(files, ElementsAre(Key("../long.txt"), Key("texts/short.txt")))
      << "any name is allowed, since the files aren't written to disk";
  EXPECT_EQ(*files.at("texts/short.txt"), "first");
  EXPECT_EQ(files.at("../long.txt")->size(), 100'000u);
  // A missing name gives null, but a file that exists and can't be decoded throws, as the last
  // check shows.
  EXPECT_EQ(packages.picture("texts", "missing.png"), nullptr);
  EXPECT_EQ(packages.symbol("texts", "missing"), nullptr);
  EXPECT_THROW(packages.picture("texts", "../long.txt"), std::runtime_error) << "the file isn't a picture";
}

TEST_F(PackageManagerTest, packageWithoutALoadedArchiveHasNoListOfFiles) {
  const std::string archive = zipArchive({{"a", ""}});
  // Three different reasons lead to the same error: a package that is loaded but has no archive,
  // one that is known but was never requested, and one that doesn't exist.
  PackageManager packages(application, {{"unloaded", {Bytes{archive}}}, {"without archive", {Makers()}}});

  loadLocalPackage(packages, "without archive");

  EXPECT_THROW(packages.BinaryFileList("without archive"), runtime::AssertionError);
  EXPECT_THROW(packages.BinaryFileList("unloaded"), runtime::AssertionError);
  EXPECT_THROW(packages.BinaryFileList("unknown"), runtime::AssertionError);
}

// The package has no archive: its only picture, a sun, is created by a function.
TEST_F(PackageManagerTest, pictureOfAPackageIsCreatedOnlyOnce) {
  int createdPictures = 0;
  const auto createSun = [&]() -> PackageManager::Asset {
    ++createdPictures;
    return std::make_shared<runtime::Picture>(/*width=*/3, /*height=*/1);
  };
  PackageManager packages(application, {{"drawn", {Makers{{"sun", createSun}}}}});

  loadLocalPackage(packages, "drawn");
  // A second request for a complete package must succeed at once without running its functions
  // again. The counter at the end covers both this and the repeated lookups.
  loadLocalPackage(packages, "drawn");

  const runtime::PicturePtr sun = packages.picture("drawn", "sun");
  EXPECT_EQ(sun->width(), 3);
  EXPECT_EQ(packages.picture("drawn", "sun"), sun);
  EXPECT_EQ(packages.sound("drawn", "sun"), nullptr) << "the sun isn't a sound";
  EXPECT_EQ(createdPictures, 1);
}

// Returns a sound file.
std::string oneSecondOfSilence() {
  const std::uint32_t size = 44100 * 2;  // 44,100 samples of two bytes
  // The second part is given with its length of 16, since it contains zero bytes, at which a plain
  // literal would end.
  std::string wav = "RIFF----WAVEfmt \x10" + std::string(3, '\0') +
                    std::string("\1\0\1\0\x44\xAC\0\0\x88\x58\1\0\2\0\x10\0", 16) + "data";
  // Appends the four bytes as they lie in memory. WAV files expect the lowest byte first, so this
  // relies on a little-endian machine.
  wav.append(reinterpret_cast<const char*>(&size), sizeof size);
  return wav + std::string(size, '\0');
}

// Returns the picture as a PNG file.
std::string pngFile(const runtime::Picture& picture) {
  // The process number keeps tests that run at the same time in several processes from overwriting
  // each other's file. Within a process the name is always the same, so the file is read and
  // removed before the next call.
  const auto file = std::filesystem::temp_directory_path() / ("package" + std::to_string(getpid()) + ".png");
  picture.save(file);
  const std::string png = runtime::readFile(file);
  std::filesystem::remove(file);
  return png;
}

TEST_F(PackageManagerTest, picturesAndSoundsOfArchivesAreDecoded) {
  const std::uint32_t blue = 0xFF112233;
  const runtime::Picture sky(/*width=*/5, /*height=*/2, blue);
  const std::string archive = zipArchive({{"sky.png", pngFile(sky)}, {"rest.wav", oneSecondOfSilence()}});
  PackageManager packages(application, {{"both", {Bytes{archive}}}});

  loadLocalPackage(packages, "both");

  // Coordinates start at 0, so (4, 1) is the last pixel of the 5 by 2 picture. A wrong width or
  // height would show here.
  EXPECT_EQ(packages.picture("both", "sky.png")->pixel(4, 1), blue);
  EXPECT_NEAR(packages.sound("both", "rest.wav")->seconds(), 1, 1e-3);
  EXPECT_EQ(packages.symbol("both", "sky.png"), nullptr) << "it is a picture";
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
  const auto showProgress = [&](double fraction, std::size_t bytes) {
    // Noted before the exception below, so each report is counted although the callback fails
    // every time.
    reportedFractions.push_back(fraction);
    EXPECT_GT(bytes, 0u);
    throw std::runtime_error("a failure to show the progress doesn't stop the download");
  };

  packages.Require({"a"}, noteResult("a"), showProgress);
  // "b" is already being downloaded for "a". This request has to join that download, or the server
  // would count five requests instead of four.
  packages.Require({"b"}, noteResult("b"));
  EXPECT_EQ(packages.PackageStatus("b"), PackageManager::ASSET_STATUS_LOADING);
  // The order isn't fixed: "b" may arrive before the other packages that "a" waits for.
  EXPECT_THAT(awaitResults(2), UnorderedElementsAre("a: loaded", "b: loaded"));

  EXPECT_THAT(reportedFractions, ElementsAre(1 / 4., 2 / 4., 3 / 4., 1)) << "after each of four packages";
  EXPECT_EQ(requests, 4) << "each package should be downloaded once";
  EXPECT_EQ(*packages.BinaryFileList("a").at("path"), "/base/a");
  EXPECT_EQ(*packages.BinaryFileList("d").at("path"), "/elsewhere/d") << "d has an absolute address";
}

// The server has no package "lost". Package "local" isn't downloaded.
TEST_F(PackageManagerTest, failedDownloadFailsAllRequestsForThePackage) {
  const std::string archive = zipArchive({{"a", "a"}});
  PackageManager packages(
      application,
      {{"lost", {Address{"always-404"}}}, {"fine", {Address{"fine"}}}, {"local", {Bytes{archive}}}},
      server.url(""));

  // "local" is loaded within this call, although the request as a whole still waits for its
  // downloads. That is why it stays complete below, while "fine" is discarded.
  packages.Require({"lost", "fine", "local"}, noteResult("first request"));
  packages.Require({"lost"}, noteResult("second request"));
  EXPECT_THAT(awaitResults(2), ElementsAre("first request: failed", "second request: failed"));

  EXPECT_EQ(packages.PackageStatus("lost"), PackageManager::ASSET_STATUS_UNLOADED);
  EXPECT_EQ(packages.PackageStatus("fine"), PackageManager::ASSET_STATUS_UNLOADED)
      << "if a download fails, the others of the same request are discarded";
  EXPECT_EQ(packages.PackageStatus("local"), PackageManager::ASSET_STATUS_COMPLETE)
      << "it was loaded before the download failed";

  packages.Require({"fine"}, noteResult("fine"));
  EXPECT_THAT(awaitResults(1), ElementsAre("fine: loaded")) << "the discarded package can be requested again";
}

TEST_F(PackageManagerTest, failedPackageDoesNotAffectOtherRequests) {
  PackageManager packages(application, {{"fine", {Address{"fine"}}}, {"nonsense", {Address{"no-archive"}}}},
                          server.url(""));

  // Separate requests, unlike in the test above, so the failure of one must not discard the
  // package of the other.
  packages.Require({"fine"}, noteResult("fine"));
  packages.Require({"nonsense"}, noteResult("nonsense"));

  EXPECT_THAT(awaitResults(2), UnorderedElementsAre("fine: loaded", "nonsense: failed"));
}

TEST_F(PackageManagerTest, brokenPackagesAreReportedAndLogged) {
  const std::string archive = zipArchive({{"a", "a"}});
  // A ZIP archive has its directory at the end, which these first 40 bytes lack. The view refers
  // to `archive`, which must therefore outlive it.
  const std::string_view truncatedArchive = std::string_view(archive).substr(0, 40);
  // A function that returns null makes the whole package fail.
  const auto createNothing = [] { return PackageManager::Asset(); };
  PackageManager packages(application,
                          {{"nonsense", {Address{"no-archive"}}},  // the server sends something else
                           {"cut", {Bytes{truncatedArchive}}},
                           {"missing", {File{"no/such/file"}}},
                           {"empty", {Makers{{"sun", createNothing}}}}},
                          server.url(""));

  for (const std::string broken : {"nonsense", "cut", "missing", "empty"}) {
    packages.Require({broken}, noteResult(broken));
    // This must be checked before `awaitResults`, which would hide whether the result was there
    // when the request returned.
    const std::size_t resultsAtOnce = broken == "nonsense" ? 0 : 1;
    EXPECT_EQ(results.size(), resultsAtOnce) << "only a download takes time";
    EXPECT_THAT(awaitResults(1), ElementsAre(broken + ": failed"));
    EXPECT_EQ(packages.PackageStatus(broken), PackageManager::ASSET_STATUS_UNLOADED);
    EXPECT_THAT(log, HasSubstr("package " + broken + ": "));
  }
}

// The broken package fails first. The intact one is loaded after it.
TEST_F(PackageManagerTest, failedRequestIsReportedOnlyOnce) {
  const std::string archive = zipArchive({{"a", "a"}});
  PackageManager packages(application, {{"broken", {Bytes{"nonsense"}}}, {"intact", {Bytes{archive}}}});

  packages.Require({"broken", "intact"}, noteResult("request"));

  // Nothing is awaited, as both packages are local. If each package reported for itself, a second
  // entry would follow when "intact" is loaded.
  EXPECT_THAT(results, ElementsAre("request: failed"));
}

TEST_F(PackageManagerTest, failedPackageDownloadIsRetriedTwice) {
  PackageManager packages(application, {{"late", {Address{"404-twice"}}}, {"lost", {Address{"always-404"}}}},
                          server.url(""));

  packages.Require({"late"}, noteResult("late"));
  EXPECT_THAT(awaitResults(1), ElementsAre("late: loaded"));
  // Two failures and the successful third try.
  EXPECT_EQ(requests, 3);

  // The server's counter still contains the tries for "late". After the reset, 3 again means one
  // try and two repetitions, after which the manager gives up.
  requests = 0;
  packages.Require({"lost"}, noteResult("lost"));
  EXPECT_THAT(awaitResults(1), ElementsAre("lost: failed"));
  EXPECT_EQ(requests, 3);
  EXPECT_THAT(log, HasSubstr("package lost: status 404"));
}

TEST_F(PackageManagerTest, destroyedManagerCancelsItsDownloadsWithoutACallback) {
  const PackageManager::Registry registry{{"a", {Address{server.url("/a")}}}};
  // Held by a pointer, so that the manager can be destroyed while its download is under way and
  // the application keeps running.
  auto packages = std::make_unique<PackageManager>(application, registry);
  packages->Require({"a"}, noteResult("a"));

  packages.reset();

  for (int i = 0; i < 10; ++i) {  // an answer would arrive now
    application.turn();
    application.network.wait(5);
  }
  EXPECT_THAT(results, ElementsAre());
}

// The archive contains two files of 30,000 bytes, which are packed into less than 1,000.
TEST(Archive, archiveLargerThanTheLimitThrows) {
  const std::string zipBomb = zipArchive({{"a", std::string(30'000, 'a')}, {"b", std::string(30'000, 'b')}});
  // The packed size is far below both limits, so the exception below can only come from the
  // unpacked size.
  EXPECT_LT(zipBomb.size(), 1'000u);

  // The limit applies to the sum of the files and may be reached exactly: 30,000 + 30,000 is
  // allowed at 60,000 but not at 59,999, although each file alone would fit.
  EXPECT_EQ(unpackArchive(zipBomb, /*limit=*/60'000).size(), 2u);
  EXPECT_THROW(unpackArchive(zipBomb, /*limit=*/59'999), std::runtime_error);
}

}  // namespace
}  // namespace models
