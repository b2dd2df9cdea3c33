// fuzz_models [--seconds 600 | --runs 1000] [--seed 1] [--samples FOLDER]: cuts and changes the models,
// animations and archives of show_model at random, loads them and animates those that load. It stops at a
// failure and prints the seed; --seed SEED --runs 1 repeats it. To look for more than crashes:
//   cmake --preset sanitize && cmake --build build-sanitize --target fuzz_models
//   export ASAN_OPTIONS=max_allocation_size_mb=128:hard_rss_limit_mb=1024 UBSAN_OPTIONS=halt_on_error=1
//   build-sanitize/fuzz_models --seconds 600 --samples build/models
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <random>

#include "gpu/managed_context.h"
#include "models/asset_cache.h"
#include "runtime/file.h"

namespace {

using namespace models;
namespace fs = std::filesystem;
using File = AssetCache::File;

struct Samples {
  explicit Samples(const fs::path& folder) {
    for (const auto& entry : fs::directory_iterator(folder)) {
      const auto file = std::make_shared<const std::string>(runtime::readFile(entry.path()));
      if (entry.path().extension() == ".model") models.push_back(file);
      if (entry.path().extension() == ".animation") animations.push_back(file);
      if (entry.path().extension() == ".zip") archives.push_back(file);
    }
    if (models.empty() || animations.empty() || archives.empty())
      throw std::runtime_error("there are no samples");
  }
  std::vector<File> models, animations, archives;
};

// One test run. The seed determines its files and all changes to them.
class Run {
 public:
  Run(const Samples& samples, std::uint32_t seed) : samples_(samples), random_(seed) {}

  // Loads a changed model twice, and plays changed animations with both. Returns how many files could be
  // loaded.
  int play(runtime::Application& application) {
    int loaded = 0;
    core::GameClock clock;
    clock.setGametime(0);
    gpu::ManagedContext3D context(application);
    const File archive = maybeChanged(samples_.archives);
    PackageManager packages(application, {{"textures", {PackageManager::Bytes{*archive}}}});
    packages.Require({"textures"}, [](bool) {});
    AssetCache cache(clock, context, packages, application.log);

    {  // the models and animations are destroyed at the end of this block
      const File model = maybeChanged(samples_.models);
      const Model3DPtr first = load([&] { return cache.ModelInstance(model, {"textures"}); });
      const Model3DPtr second = first ? cache.ModelInstance(model, {"textures"}) : nullptr;  // a copy
      for (int i = 0; i < 3; ++i) {
        const File file = maybeChanged(samples_.animations);
        const AnimationSetPtr animation = load([&] { return cache.AnimlInstance(file); });
        if (animation) ++loaded;
        for (const Model3DPtr& shown : {first, second}) {
          if (shown) move(*shown, animation.get());
        }
      }
      if (first) ++loaded;
    }
    if (context.numResources() > 0) throw std::logic_error("parts of a file stay in memory");
    return loaded;
  }

 private:
  // Returns a random number from 0 to `limit`.
  std::size_t upTo(std::size_t limit) {
    return std::uniform_int_distribution<std::size_t>(0, limit)(random_);
  }
  // Returns true in one of `of` cases.
  bool chance(int of) { return upTo(of - 1) == 0; }

  // Returns one of the files, which is changed in three of four cases.
  File maybeChanged(const std::vector<File>& files) {
    const File& file = files[upTo(files.size() - 1)];
    if (chance(4)) return file;
    return std::make_shared<const std::string>(change(*file));
  }

  // Changes the file in one to five places.
  std::string change(std::string bytes) {
    for (std::size_t changesLeft = upTo(4) + 1; changesLeft > 0; --changesLeft) {
      const bool isTooShort = bytes.size() <= 8;
      if (isTooShort) break;
      changeOnce(bytes);
    }
    return bytes;
  }

  void changeOnce(std::string& bytes) {
    // Most changes are near the beginning, where a file describes its content.
    const std::size_t place = upTo(upTo(upTo(bytes.size() - 5)));
    const std::uint32_t number = oddNumber(bytes.size());
    const std::size_t length = upTo(std::min<std::size_t>(bytes.size() - place, 200));
    switch (upTo(6)) {
      case 0:  // truncates the file
        bytes.resize(bytes.size() - upTo(upTo(bytes.size() - 5)));
        break;
      case 1:
        bytes.erase(place, length);
        break;
      case 2:  // copies a part to another place
        bytes.insert(upTo(bytes.size()), bytes.substr(place, length));
        break;
      case 3:
        std::memcpy(&bytes[place], &number, 4);
        break;
      case 4:  // overwrites the last four bytes, often an offset or a length
        std::memcpy(&bytes[bytes.size() - 4], &number, 4);
        break;
      default:  // changes a single byte
        bytes[place] = static_cast<char>(chance(2) ? upTo(255) : upTo(40));
    }
  }

  // Returns a number that may be a place in the file, or one that code often doesn't expect.
  std::uint32_t oddNumber(std::size_t fileSize) {
    if (chance(3)) return static_cast<std::uint32_t>(upTo(2 * fileSize));
    constexpr std::uint32_t infinity = 0x7F800000, notANumber = 0x7FC00000;  // as floats
    constexpr std::uint32_t numbers[]{0,          1,          2,   255,      65535,     65536,
                                      0x7FFFFFFF, 0x80000000, ~0u, infinity, notANumber};
    return numbers[upTo(std::size(numbers) - 1)];
  }

  // Returns what the call has loaded; null if it throws.
  template <class Load>
  auto load(const Load& call) -> decltype(call()) {
    try {
      return call();
    } catch (const std::exception&) {
      return nullptr;  // the file was rejected, as it should be
    }
  }

  // Moves the model to a few random moments of the animation, which may be null. Calls what reads the file's
  // data.
  void move(Model3D& model, const AnimationSet* animation) {
    if (animation) play(model, *animation);
    for (int i = 0; i < 5; ++i) {
      const double seconds = 0.3 * static_cast<double>(upTo(20));
      model.update(seconds);
      for (const auto& mesh : model.meshes) mesh->aabb_ws();
      for (const auto& spline : model.splines) {
        const double partOfSpline = 0.1 * static_cast<double>(upTo(10));
        spline->evalTangent(partOfSpline, SplineCurve3D::world_space);
      }
    }
    if (const auto* skinned = dynamic_cast<const SkinnedModel3D*>(&model)) {
      std::vector<float> bones(12 * skinned->bones.size());
      skinned->extractBoneTransforms(bones);
    }
  }

  void play(Model3D& model, const AnimationSet& animation) {
    const auto quality = static_cast<AnimationQuality>(upTo(3));
    const auto controller = static_cast<AnimationController>(upTo(2));
    const bool resetUnaffected = chance(2);
    const auto playbackType = static_cast<unsigned>(upTo(6));
    try {
      model.allNodes.bindAnimation(animation, quality, controller, resetUnaffected);
      model.allNodes.startPlayback(playbackType, /*start_time=*/0);
    } catch (const runtime::AssertionError&) {
      // The animation was made for a different model.
    }
  }

  const Samples& samples_;
  std::mt19937 random_;
};

// Memory that is shared with the process that may crash
struct Progress {
  std::uint32_t seed = 0, loaded = 0;
};

// Tries `count` seeds in a separate process. Returns false if it crashed or hung; `progress.seed` is then the
// seed that caused it.
bool attempt(const Samples& samples, std::uint32_t count, Progress& progress) {
  const std::uint32_t end = progress.seed + count;
  const pid_t child = fork();
  if (child == 0) {
    runtime::Application application({});
    application.log.sink = [](const std::string&) {};
    for (; progress.seed != end; ++progress.seed) {
      alarm(20);  // ends the process if a run takes longer than 20 s
      try {
        progress.loaded += Run(samples, progress.seed).play(application);
      } catch (const std::exception& error) {
        std::fprintf(stderr, "%s\n", error.what());
        _exit(1);
      }
    }
    _exit(0);
  }
  int status = 0;
  waitpid(child, &status, 0);
  return status == 0;
}

}  // namespace

int main(int argc, char** argv) {
  std::uint32_t seed = 1, runs = 1000;
  double seconds = 0;
  fs::path folder = fs::path(argv[0]).parent_path() / "models";
  for (int i = 1; i + 1 < argc; i += 2) {
    const std::string name = argv[i], value = argv[i + 1];
    if (name == "--seed") seed = static_cast<std::uint32_t>(std::stoul(value));
    if (name == "--runs") runs = static_cast<std::uint32_t>(std::stoul(value));
    if (name == "--seconds") seconds = std::stod(value);
    if (name == "--samples") folder = value;
  }
  const Samples samples(folder);
  const auto begin = std::chrono::steady_clock::now();
  const auto passed = [&] {
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - begin).count();
  };
  void* shared = mmap(nullptr, sizeof(Progress), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
  Progress& progress = *new (shared) Progress{seed};
  const std::uint32_t runsAtOnce = seconds > 0 ? 500 : runs;
  do {
    const bool succeeded = attempt(samples, runsAtOnce, progress);
    if (!succeeded) {
      std::printf("failed: --seed %u --runs 1\n", progress.seed);
      return 1;
    }
  } while (passed() < seconds);
  std::printf("%u runs without a failure; %u files could be loaded\n", progress.seed - seed, progress.loaded);
}
