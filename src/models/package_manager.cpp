#include "models/package_manager.h"

#include <algorithm>
#include <utility>

#include "runtime/application.h"
#include "runtime/file.h"

namespace models {

namespace {

constexpr int connections = 3, tries = 3;

// A request that waits for packages
struct Request {
  std::size_t awaited;
  PackageManager::ResultCallback result;

  void end(bool success) {  // called when one of the packages has loaded or failed
    if (success && --awaited > 0) return;
    if (const auto call = std::exchange(result, nullptr)) call(success);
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
  ProgressCallback progress;
  std::vector<Download> downloads = {};
  std::size_t begun = 0, finished = 0, bytes = 0;
};

PackageManager::PackageManager(runtime::Application& application, Registry registry, std::string base_url)
    : application_(application),
      http_(application),
      registry_(std::move(registry)),
      base_url_(std::move(base_url)) {}

PackageManager::~PackageManager() = default;

// Requests

void PackageManager::collect(const std::string& pkg, std::vector<std::string>& packages) const {
  if (std::ranges::find(packages, pkg) != packages.end()) return;
  const auto known = registry_.find(pkg);
  ASSERT(known != registry_.end(), ("there is no package " + pkg).c_str());
  packages.push_back(pkg);
  for (const std::string& needed : known->second.depends_on) collect(needed, packages);
}

void PackageManager::Require(const std::vector<std::string>& pkgs, ResultCallback result_callback,
                             ProgressCallback progress_callback) {
  std::vector<std::string> packages;
  for (const std::string& pkg : pkgs) collect(pkg, packages);
  std::erase_if(packages, [this](const auto& pkg) { return PackageStatus(pkg) == ASSET_STATUS_COMPLETE; });
  if (packages.empty()) return result_callback(true);

  const auto request = std::make_shared<Request>(packages.size(), std::move(result_callback));
  Transfer transfer{std::move(progress_callback)};
  std::vector<std::string> fresh;
  for (const std::string& pkg : packages) {
    if (PackageStatus(pkg) == ASSET_STATUS_UNLOADED) fresh.push_back(pkg);
    packages_[pkg].status = ASSET_STATUS_LOADING;
    OnLoad(pkg, [request](bool success) { request->end(success); });
  }
  for (const std::string& pkg : fresh) {
    const auto& source = registry_.at(pkg).source;
    if (const auto* address = std::get_if<Address>(&source)) {
      const bool whole = address->url.find("://") != std::string::npos;
      transfer.downloads.push_back({pkg, whole ? address->url : base_url_ + "/" + address->url});
      continue;
    }
    load(pkg, [&](State& state) {
      if (const auto* makers = std::get_if<Makers>(&source)) {
        for (const auto& [name, make] : *makers) {
          const Asset asset = make();
          ASSERT(std::visit([](const auto& made) { return made != nullptr; }, asset), name.c_str());
          state.assets[name] = asset;
        }
      } else {
        const auto* file = std::get_if<File>(&source);
        state.files = file ? unpackArchive(runtime::readFile(application_.file(file->path)))
                           : unpackArchive(std::get<Bytes>(source).bytes);
      }
    });
  }
  if (transfer.downloads.empty()) return;
  Transfer& begun = transfers_.emplace_back(std::move(transfer));
  for (int i = 0; i < connections; ++i) download(begun);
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

void PackageManager::load(const std::string& pkg, const std::function<void(State&)>& bind) {
  State loaded;
  bool success = true;
  try {
    bind(loaded);
  } catch (const std::exception& error) {
    success = false;
    application_.log.write("package " + pkg + ": " + error.what());
  }
  if (success) {
    loaded.callbacks = std::move(packages_[pkg].callbacks);
    packages_[pkg] = std::move(loaded);
  }
  end(pkg, success);
}

void PackageManager::end(const std::string& pkg, bool success) {
  State& state = packages_[pkg];
  state.status = success ? ASSET_STATUS_COMPLETE : ASSET_STATUS_UNLOADED;
  for (const ResultCallback& call : std::exchange(state.callbacks, {}))
    application_.errors.guard([&] { call(success); });
}

// Downloads

void PackageManager::download(Transfer& transfer) {
  if (transfer.begun < transfer.downloads.size()) fetch(transfer, transfer.begun++);
}

void PackageManager::fetch(Transfer& transfer, std::size_t index) {
  const auto answered = [this, &transfer, index](runtime::HttpAnswer answer) {
    Transfer::Download& download = transfer.downloads[index];
    if (!answer.error.empty() || answer.status != 200) {
      if (++download.tries < tries) return fetch(transfer, index);
      const std::string reason =
          answer.error.empty() ? "status " + std::to_string(answer.status) : answer.error;
      application_.log.write("package " + download.pkg + ": " + reason);
      return end(transfer, false);
    }
    download.bytes = std::move(answer.body);
    transfer.bytes += download.bytes.size();
    ++transfer.finished;
    const std::size_t count = transfer.downloads.size();
    const double fraction = double(transfer.finished) / double(count);
    if (transfer.progress) application_.errors.guard([&] { transfer.progress(fraction, transfer.bytes); });
    if (transfer.finished == count) return end(transfer, true);
    this->download(transfer);
  };
  transfer.downloads[index].call = http_.send({transfer.downloads[index].url}, answered);
}

void PackageManager::end(Transfer& transfer, bool success) {
  const Transfer ended = std::move(transfer);
  transfers_.remove_if([&](const Transfer& other) { return &other == &transfer; });
  for (const Transfer::Download& download : ended.downloads) {
    if (!success) {
      end(download.pkg, false);
      continue;
    }
    load(download.pkg, [&](State& state) { state.files = unpackArchive(download.bytes); });
  }
}

// Content

const Files& PackageManager::BinaryFileList(const std::string& pkg) const {
  const auto state = packages_.find(pkg);
  ASSERT(state != packages_.end() && state->second.files, "package was not loaded");
  return *state->second.files;
}

template <class Kind>
Kind PackageManager::asset(const std::string& pkg, const std::string& name,
                           Kind (*decode)(std::string, const std::string&)) {
  ASSERT(PackageStatus(pkg) == ASSET_STATUS_COMPLETE, "package was not loaded");
  State& state = packages_[pkg];
  if (decode && state.files && state.files->contains(name) && !state.assets.contains(name))
    state.assets[name] = decode(*state.files->at(name), name);
  const auto made = state.assets.find(name);
  const Kind* asset = made == state.assets.end() ? nullptr : std::get_if<Kind>(&made->second);
  return asset ? *asset : nullptr;
}

runtime::PicturePtr PackageManager::picture(const std::string& pkg, const std::string& name) {
  return asset<runtime::PicturePtr>(pkg, name, runtime::Picture::decode);
}

runtime::SoundPtr PackageManager::sound(const std::string& pkg, const std::string& name) {
  return asset<runtime::SoundPtr>(pkg, name, runtime::Sound::decode);
}

PackageManager::Symbol PackageManager::symbol(const std::string& pkg, const std::string& name) {
  return asset<Symbol>(pkg, name, nullptr);
}

}  // namespace models
