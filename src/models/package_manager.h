// Packages of files, pictures, sounds and symbols, each loaded once with all that it depends on.
#pragma once

#include <filesystem>
#include <functional>
#include <list>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "models/archive.h"
#include "models/package_downloads.h"
#include "runtime/display_object.h"
#include "runtime/mixer.h"
#include "runtime/picture.h"

namespace models {

class PackageManager {
 public:
  // Where a package comes from. The first three are ZIP archives.
  struct Address {
    std::string url;  // relative to base_url, unless it is absolute
  };
  struct File {
    std::filesystem::path path;  // in the application's folder
  };
  struct Bytes {
    std::string_view bytes;  // built into the program
  };
  using Symbol = std::shared_ptr<runtime::DisplayObject>;
  using Asset = std::variant<runtime::PicturePtr, runtime::SoundPtr, Symbol>;
  using Makers = std::map<std::string, std::function<Asset()>>;  // functions that create assets, by name

  struct Package {
    std::variant<Address, File, Bytes, Makers> source;
    std::vector<std::string> depends_on = {};
  };
  using Registry = std::map<std::string, Package>;  // all packages, by name
  PackageManager(runtime::Application& application, Registry registry, std::string base_url = {});

  using ResultCallback = std::function<void(bool success)>;
  using ProgressCallback = PackageDownloads::ProgressCallback;
  // Loading. Callbacks may be called before these functions return. Each result is reported once.
  void Require(const std::vector<std::string>& pkgs, ResultCallback result_callback,
               ProgressCallback progress_callback = {});
  void OnLoad(const std::string& pkg, ResultCallback callback);

  enum AssetStatus { ASSET_STATUS_UNLOADED, ASSET_STATUS_LOADING, ASSET_STATUS_COMPLETE };
  AssetStatus PackageStatus(const std::string& pkg) const;

  // The content of loaded packages. Pictures and sounds of archives are decoded when they are first needed.
  const Files& BinaryFileList(const std::string& pkg) const;
  runtime::PicturePtr picture(const std::string& pkg, const std::string& name);  // null for an unknown name
  runtime::SoundPtr sound(const std::string& pkg, const std::string& name);
  Symbol symbol(const std::string& pkg, const std::string& name);

 private:
  struct State {
    AssetStatus status = ASSET_STATUS_UNLOADED;
    std::vector<ResultCallback> callbacks = {};
    std::optional<Files> files = {};  // only set for archives
    std::map<std::string, Asset> assets = {};
  };

  void addWithDependencies(const std::string& pkg, std::vector<std::string>& packages) const;
  std::string absoluteUrl(const Address& address) const;
  void loadLocal(const std::string& pkg);
  void load(const std::string& pkg, const std::function<void(State&)>& fill);
  void finishPackage(const std::string& pkg, bool success);
  void download(std::vector<PackageDownloads::Download> packages, ProgressCallback progress_callback);
  template <class Kind>
  Kind asset(const std::string& pkg, const std::string& name,
             Kind (*decode)(std::string bytes, const std::string& name));

  runtime::Application& application_;
  runtime::HttpClient http_;
  const Registry registry_;
  const std::string base_url_;
  std::map<std::string, State> packages_;
  std::list<PackageDownloads> downloads_;  // those of each request
};

}  // namespace models
