// What differs between the builds for different stores: hosts, ids, products. Read from a file.
#pragma once

#include <cstdint>
#include <filesystem>
#include <string>
#include <vector>

#include "runtime/record.h"

namespace platform {

struct NativeAppConfig {
  // Throws std::runtime_error that names the file and the key if a key is unknown.
  static NativeAppConfig read(const std::filesystem::path& json);

  // Returns the settings for the native extension. Those that aren't set are null, false or 0.
  runtime::Record record() const;

  bool DEVELOPER_MODE = false, STAGING_APP = false;
  std::string APP_TITLE, VERSION;
  std::string STORE_APP_URL, MARKET_URL, SHORT_URL_FORSHARING, ITUNES_APP_ID;
  std::string PAYMENT_GATEWAY, GP_PUBLIC_KEY;
  std::vector<std::string> IAB_SKU_IDS;
  std::uint32_t STEAM_APP = 0;  // the game's id on Steam; if not 0, achievements are reported there
  std::string FB_APP_ID, FB_APP_INVITE_BANNER_URL, FB_APP_PERMISSIONS_TYPE, FB_BASE_IMAGE_PATH;
  std::vector<std::string> FB_APP_PERMISSIONS;
  std::uint32_t VK_APP_ID = 0;
  std::string VK_GROUP_URL;
  std::vector<std::string> VK_APP_PERMISSIONS;
  std::string OK_DATA, OK_APP_SHARE_URL;
  std::string GA_ID, APPMETRICA_API_KEY;
  std::string FCM_APP_ID, FCM_API_KEY, FCM_DB_URL, FCM_STORAGE_BUCKET;

  // Servers, which the native extension doesn't need to know
  std::string BALANCER_BASE, IMAGE_CACHE_BASE, CDN_BASE;
  std::string FB_GRAPH_HOST, VK_WEB_HOST;
};

}  // namespace platform
