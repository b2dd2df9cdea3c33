#include "models/package_manager.h"

#include <utility>

#include "runtime/application.h"
#include "runtime/file.h"
#include "runtime/lists.h"

namespace models {

namespace {

// Reports the result of a request for several packages: a success after the last one has loaded, and a
// failure as soon as one of them fails.
struct Request {
  std::size_t num_awaited;
  PackageManager::ResultCallback result_callback;  // null after the call

  // Called when one of the packages has been loaded, or has failed.
  void onPackageFinished(bool success) {
    if (success) --num_awaited;
    const bool is_decided = !success || num_awaited == 0;
    const bool is_reported = result_callback == nullptr;  // after a failure, others may still follow
    if (!is_decided || is_reported) return;
    const auto callback = std::exchange(result_callback, nullptr);
    callback(success);
  }
};

}  // namespace

PackageManager::PackageManager(runtime::Application& application, Registry registry, std::string base_url)
    : application_(application),
      http_(application),
      registry_(std::move(registry)),
      base_url_(std::move(base_url)) {}

// Requests

// Adds a package to the list, and all packages that it needs.
void PackageManager::addWithDependencies(const std::string& pkg, std::vector<std::string>& packages) const {
  if (runtime::holds(packages, pkg)) return;
  const auto entry = registry_.find(pkg);
  ASSERT(entry != registry_.end(), ("there is no package " + pkg).c_str());
  packages.push_back(pkg);
  for (const std::string& needed : entry->second.depends_on) addWithDependencies(needed, packages);
}

void PackageManager::Require(const std::vector<std::string>& pkgs, ResultCallback result_callback,
                             ProgressCallback progress_callback) {
  std::vector<std::string> awaited;  // the packages that aren't loaded yet, with those that they need
  for (const std::string& pkg : pkgs) addWithDependencies(pkg, awaited);
  std::erase_if(awaited, [this](const auto& pkg) { return PackageStatus(pkg) == ASSET_STATUS_COMPLETE; });
  if (awaited.empty()) return result_callback(true);

  const auto request = std::make_shared<Request>(awaited.size(), std::move(result_callback));
  std::vector<std::string> unloaded;  // the others are already being loaded
  for (const std::string& pkg : awaited) {
    if (PackageStatus(pkg) == ASSET_STATUS_UNLOADED) unloaded.push_back(pkg);
    packages_[pkg].status = ASSET_STATUS_LOADING;
    OnLoad(pkg, [request](bool success) { request->onPackageFinished(success); });
  }

  std::vector<PackageDownloads::Download> downloads;
  for (const std::string& pkg : unloaded) {
    const auto* address = std::get_if<Address>(&registry_.at(pkg).source);
    const bool is_downloaded = address != nullptr;
    if (is_downloaded) {
      downloads.push_back({pkg, absoluteUrl(*address)});
    } else {
      loadLocal(pkg);
    }
  }
  if (!downloads.empty()) download(std::move(downloads), std::move(progress_callback));
}

std::string PackageManager::absoluteUrl(const Address& address) const {
  const bool is_absolute = address.url.find("://") != std::string::npos;
  return is_absolute ? address.url : base_url_ + "/" + address.url;
}

// Calls `callback` when the package is loaded, or can't be loaded. Doesn't load it.
void PackageManager::OnLoad(const std::string& pkg, ResultCallback callback) {
  if (PackageStatus(pkg) == ASSET_STATUS_COMPLETE) return callback(true);
  packages_[pkg].callbacks.push_back(std::move(callback));
}

PackageManager::AssetStatus PackageManager::PackageStatus(const std::string& pkg) const {
  const auto entry = packages_.find(pkg);
  if (entry == packages_.end()) return ASSET_STATUS_UNLOADED;  // nobody has required it yet
  return entry->second.status;
}

// Packages

// Creates the package's assets with its functions. Throws if one of them returns null.
static std::map<std::string, PackageManager::Asset> makeAssets(const PackageManager::Makers& makers) {
  std::map<std::string, PackageManager::Asset> assets;
  for (const auto& [name, make] : makers) {
    const PackageManager::Asset asset = make();
    const bool is_null = std::visit([](const auto& pointer) { return !pointer; }, asset);
    ASSERT(!is_null, name.c_str());
    assets[name] = asset;
  }
  return assets;
}

// Loads a package that doesn't have to be downloaded.
void PackageManager::loadLocal(const std::string& pkg) {
  const auto& source = registry_.at(pkg).source;
  load(pkg, [&](State& state) {
    if (const auto* makers = std::get_if<Makers>(&source)) {
      state.assets = makeAssets(*makers);
    } else if (const auto* file = std::get_if<File>(&source)) {
      const std::string archive = runtime::readFile(application_.files.path(file->path));
      state.files = unpackArchive(archive);
    } else {
      const std::string_view archive = std::get<Bytes>(source).bytes;
      state.files = unpackArchive(archive);
    }
  });
}

// Loads a package with `fill`, which sets its content. If `fill` throws, the package isn't loaded.
void PackageManager::load(const std::string& pkg, const std::function<void(State&)>& fill) {
  State loaded;
  bool success = true;
  try {
    fill(loaded);
  } catch (const std::exception& error) {
    success = false;
    application_.log.write("package " + pkg + ": " + error.what());
  }
  if (success) {
    loaded.callbacks = std::move(packages_[pkg].callbacks);  // `finishPackage` calls them
    packages_[pkg] = std::move(loaded);
  }
  finishPackage(pkg, success);
}

// Sets the package's status, and reports the result to all who wait for the package.
void PackageManager::finishPackage(const std::string& pkg, bool success) {
  State& state = packages_[pkg];
  state.status = success ? ASSET_STATUS_COMPLETE : ASSET_STATUS_UNLOADED;
  // Takes the callbacks out first, because they may require the package again, which adds new ones.
  const std::vector<ResultCallback> callbacks = std::exchange(state.callbacks, {});
  for (const ResultCallback& callback : callbacks) {
    application_.errors.guard([&] { callback(success); });
  }
}

// Downloads the archives of packages, and then loads these. If a download fails, none of them is loaded.
void PackageManager::download(std::vector<PackageDownloads::Download> packages,
                              ProgressCallback progress_callback) {
  const auto downloads = downloads_.emplace(downloads_.end(), application_, http_, std::move(packages),
                                            std::move(progress_callback));
  downloads->start([this, downloads](bool success) {
    std::list<PackageDownloads> finished;  // keeps the archives until the end of this function
    finished.splice(finished.end(), downloads_, downloads);
    for (const PackageDownloads::Download& download : downloads->downloads()) {
      if (success) {
        load(download.pkg, [&](State& state) { state.files = unpackArchive(download.bytes); });
      } else {
        finishPackage(download.pkg, /*success=*/false);
      }
    }
  });
}

// Content

const Files& PackageManager::BinaryFileList(const std::string& pkg) const {
  const auto entry = packages_.find(pkg);
  ASSERT(entry != packages_.end(), "package was not loaded");
  const std::optional<Files>& files = entry->second.files;
  ASSERT(files, "package was not loaded");
  return *files;
}

// Returns null if the package has no asset of this kind and name. Files are decoded when they are first
// needed, unless `decode` is null.
template <class Kind>
Kind PackageManager::asset(const std::string& pkg, const std::string& name,
                           Kind (*decode)(std::string, const std::string&)) {
  ASSERT(PackageStatus(pkg) == ASSET_STATUS_COMPLETE, "package was not loaded");
  State& state = packages_[pkg];
  const bool is_decoded = state.assets.contains(name);
  const bool has_file = state.files && state.files->contains(name);
  if (!is_decoded && has_file && decode) {
    const std::string& bytes = *state.files->at(name);
    state.assets[name] = decode(bytes, name);
  }

  const auto entry = state.assets.find(name);
  if (entry == state.assets.end()) return nullptr;
  const Kind* asset = std::get_if<Kind>(&entry->second);  // null if it is of another kind
  return asset ? *asset : nullptr;
}

runtime::PicturePtr PackageManager::picture(const std::string& pkg, const std::string& name) {
  return asset<runtime::PicturePtr>(pkg, name, runtime::Picture::decode);
}

runtime::SoundPtr PackageManager::sound(const std::string& pkg, const std::string& name) {
  return asset<runtime::SoundPtr>(pkg, name, runtime::Sound::decode);
}

PackageManager::Symbol PackageManager::symbol(const std::string& pkg, const std::string& name) {
  return asset<Symbol>(pkg, name, /*decode=*/nullptr);
}

}  // namespace models
