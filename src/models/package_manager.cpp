#include "models/package_manager.h"

#include <algorithm>
#include <utility>

#include "runtime/application.h"
#include "runtime/file.h"

namespace models {

namespace {

constexpr int maxConnections = 3, maxTries = 3;

// Reports the result of a request for several packages: a success after the last one has loaded, and a
// failure as soon as one of them fails.
struct Request {
  std::size_t num_awaited;
  PackageManager::ResultCallback result_callback;  // null after the call

  void onPackageFinished(bool success) {
    if (success) --num_awaited;
    const bool isDecided = !success || num_awaited == 0;
    if (!isDecided || !result_callback) return;
    const auto callback = std::exchange(result_callback, nullptr);
    callback(success);
  }
};

}  // namespace

// The downloads of one request. If one of them fails, none of the packages is loaded.
struct PackageManager::Transfer {
  struct Download {
    std::string pkg, url;
    int tries = 0;
    std::string bytes = {};
    runtime::HttpCall call = {};
  };
  ProgressCallback progress_callback;
  std::vector<Download> downloads = {};
  std::size_t num_started = 0, num_finished = 0, received_bytes = 0;
};

PackageManager::PackageManager(runtime::Application& application, Registry registry, std::string base_url)
    : application_(application),
      http_(application),
      registry_(std::move(registry)),
      base_url_(std::move(base_url)) {}

PackageManager::~PackageManager() = default;

// Requests

void PackageManager::addWithDependencies(const std::string& pkg, std::vector<std::string>& packages) const {
  if (std::ranges::find(packages, pkg) != packages.end()) return;
  const auto entry = registry_.find(pkg);
  ASSERT(entry != registry_.end(), ("there is no package " + pkg).c_str());
  packages.push_back(pkg);
  for (const std::string& needed : entry->second.depends_on) addWithDependencies(needed, packages);
}

void PackageManager::Require(const std::vector<std::string>& pkgs, ResultCallback result_callback,
                             ProgressCallback progress_callback) {
  std::vector<std::string> awaited;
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

  Transfer transfer{std::move(progress_callback)};
  for (const std::string& pkg : unloaded) {
    const auto* address = std::get_if<Address>(&registry_.at(pkg).source);
    if (!address) {
      loadLocal(pkg);
      continue;
    }
    const bool isAbsolute = address->url.find("://") != std::string::npos;
    transfer.downloads.push_back({pkg, isAbsolute ? address->url : base_url_ + "/" + address->url});
  }
  if (transfer.downloads.empty()) return;
  // No download ends before this function returns, so `started` stays valid.
  Transfer& started = transfers_.emplace_back(std::move(transfer));
  for (int i = 0; i < maxConnections; ++i) startNextDownload(started);
}

void PackageManager::OnLoad(const std::string& pkg, ResultCallback callback) {
  if (PackageStatus(pkg) == ASSET_STATUS_COMPLETE) return callback(true);
  packages_[pkg].callbacks.push_back(std::move(callback));
}

PackageManager::AssetStatus PackageManager::PackageStatus(const std::string& pkg) const {
  const auto state = packages_.find(pkg);
  return state == packages_.end() ? ASSET_STATUS_UNLOADED : state->second.status;
}

// Packages

// Loads a package that doesn't have to be downloaded.
void PackageManager::loadLocal(const std::string& pkg) {
  const auto& source = registry_.at(pkg).source;
  load(pkg, [&](State& state) {
    if (const auto* makers = std::get_if<Makers>(&source)) {
      for (const auto& [name, make] : *makers) {
        const Asset asset = make();
        const bool isNull = std::visit([](const auto& pointer) { return !pointer; }, asset);
        ASSERT(!isNull, name.c_str());
        state.assets[name] = asset;
      }
    } else if (const auto* file = std::get_if<File>(&source)) {
      state.files = unpackArchive(runtime::readFile(application_.file(file->path)));
    } else {
      state.files = unpackArchive(std::get<Bytes>(source).bytes);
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
    loaded.callbacks = std::move(packages_[pkg].callbacks);
    packages_[pkg] = std::move(loaded);
  }
  finishPackage(pkg, success);
}

void PackageManager::finishPackage(const std::string& pkg, bool success) {
  State& state = packages_[pkg];
  state.status = success ? ASSET_STATUS_COMPLETE : ASSET_STATUS_UNLOADED;
  const std::vector<ResultCallback> callbacks = std::exchange(state.callbacks, {});
  for (const ResultCallback& callback : callbacks) {
    application_.errors.guard([&] { callback(success); });
  }
}

// Downloads

void PackageManager::startNextDownload(Transfer& transfer) {
  if (transfer.num_started == transfer.downloads.size()) return;
  const std::size_t index = transfer.num_started;
  ++transfer.num_started;
  download(transfer, index);
}

void PackageManager::download(Transfer& transfer, std::size_t index) {
  Transfer::Download& download = transfer.downloads[index];
  // The transfer owns the call, so it still exists when the answer arrives.
  download.call = http_.send({download.url}, [this, &transfer, index](runtime::HttpAnswer answer) {
    receive(transfer, index, std::move(answer));
  });
}

void PackageManager::receive(Transfer& transfer, std::size_t index, runtime::HttpAnswer answer) {
  Transfer::Download& received = transfer.downloads[index];
  const bool hasFailed = !answer.error.empty() || answer.status != 200;
  if (hasFailed) {
    ++received.tries;
    if (received.tries < maxTries) return download(transfer, index);
    const std::string reason =
        answer.error.empty() ? "status " + std::to_string(answer.status) : answer.error;
    application_.log.write("package " + received.pkg + ": " + reason);
    return finishTransfer(transfer, false);
  }

  received.bytes = std::move(answer.body);
  transfer.received_bytes += received.bytes.size();
  ++transfer.num_finished;
  const std::size_t count = transfer.downloads.size();
  if (transfer.progress_callback) {
    const double fraction = double(transfer.num_finished) / double(count);
    application_.errors.guard([&] { transfer.progress_callback(fraction, transfer.received_bytes); });
  }
  if (transfer.num_finished == count) return finishTransfer(transfer, true);
  startNextDownload(transfer);
}

// Removes the transfer, and loads its packages if all downloads have succeeded.
void PackageManager::finishTransfer(Transfer& transfer, bool success) {
  const Transfer finished = std::move(transfer);
  transfers_.remove_if([&](const Transfer& other) { return &other == &transfer; });
  for (const Transfer::Download& download : finished.downloads) {
    if (success) {
      load(download.pkg, [&](State& state) { state.files = unpackArchive(download.bytes); });
    } else {
      finishPackage(download.pkg, false);
    }
  }
}

// Content

const Files& PackageManager::BinaryFileList(const std::string& pkg) const {
  const auto state = packages_.find(pkg);
  ASSERT(state != packages_.end() && state->second.files, "package was not loaded");
  return *state->second.files;
}

// Returns null if the package has no asset of this kind and name. Files are decoded when they are first
// needed, unless `decode` is null.
template <class Kind>
Kind PackageManager::asset(const std::string& pkg, const std::string& name,
                           Kind (*decode)(std::string, const std::string&)) {
  ASSERT(PackageStatus(pkg) == ASSET_STATUS_COMPLETE, "package was not loaded");
  State& state = packages_[pkg];
  const bool isDecoded = state.assets.contains(name);
  if (!isDecoded && decode && state.files && state.files->contains(name)) {
    state.assets[name] = decode(*state.files->at(name), name);
  }
  const auto entry = state.assets.find(name);
  if (entry == state.assets.end()) return nullptr;
  const Kind* asset = std::get_if<Kind>(&entry->second);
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
