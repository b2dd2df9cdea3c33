#include "platform/native_app_config.h"

#include <fstream>
#include <nlohmann/json.hpp>
#include <stdexcept>
#include <utility>
#include <variant>

namespace platform {

namespace {

using Config = NativeAppConfig;
using runtime::Record;

// A setting: its key in the file, and the member of `Config` that contains its value
struct Field {
  const char* key;
  std::variant<bool Config::*, std::uint32_t Config::*, std::string Config::*,
               std::vector<std::string> Config::*>
      member;
  bool isPassedToExtension = true;
};

#define FIELD(name) \
  { #name, &Config::name }
const Field fields[] = {
    FIELD(DEVELOPER_MODE),
    FIELD(APP_TITLE),
    FIELD(STORE_APP_URL),
    FIELD(STAGING_APP),
    FIELD(VERSION),
    FIELD(MARKET_URL),
    FIELD(SHORT_URL_FORSHARING),
    FIELD(FB_APP_ID),
    FIELD(PAYMENT_GATEWAY),
    FIELD(GP_PUBLIC_KEY),
    FIELD(IAB_SKU_IDS),
    FIELD(OK_DATA),
    FIELD(GA_ID),
    FIELD(ITUNES_APP_ID),
    FIELD(OK_APP_SHARE_URL),
    FIELD(STEAM_APP),
    FIELD(VK_APP_ID),
    FIELD(VK_APP_PERMISSIONS),
    FIELD(VK_GROUP_URL),
    FIELD(FB_APP_INVITE_BANNER_URL),
    FIELD(FB_APP_PERMISSIONS_TYPE),
    FIELD(FB_APP_PERMISSIONS),
    FIELD(FB_BASE_IMAGE_PATH),
    FIELD(FCM_APP_ID),
    FIELD(FCM_API_KEY),
    FIELD(FCM_DB_URL),
    FIELD(FCM_STORAGE_BUCKET),
    FIELD(APPMETRICA_API_KEY),
    {"BALANCER_BASE", &Config::BALANCER_BASE, false},
    {"IMAGE_CACHE_BASE", &Config::IMAGE_CACHE_BASE, false},
    {"CDN_BASE", &Config::CDN_BASE, false},
    {"FB_GRAPH_HOST", &Config::FB_GRAPH_HOST, false},
    {"VK_WEB_HOST", &Config::VK_WEB_HOST, false},
};
#undef FIELD

// Paths that are appended to settings that contain only a host
const std::pair<std::string Config::*, const char*> fixedPaths[] = {
    {&Config::PAYMENT_GATEWAY, "/payments/gp.php"},
    {&Config::OK_APP_SHARE_URL, "/marketing/mobile/googleplay/ok/movies.html"},
    {&Config::FB_APP_INVITE_BANNER_URL, "/pavlyte/fb/images/mobile_appinvite_en.png"},
    {&Config::FB_BASE_IMAGE_PATH, "/pavlyte/fb/images/"},
};

const Field* findField(const std::string& key) {
  for (const Field& field : fields) {
    if (key == field.key) return &field;
  }
  return nullptr;
}

// Appends the path to an address such as "https://example.com", unless the address has a path already.
void addPathToHost(std::string& url, const char* path) {
  const std::string_view separator = "://";
  const std::size_t protocolEnd = url.find(separator);
  if (protocolEnd == url.npos) return;  // no web address
  const std::size_t hostStart = protocolEnd + separator.size();
  const bool hasPath = url.find('/', hostStart) != url.npos;
  if (!hasPath) url += path;
}

}  // namespace

NativeAppConfig NativeAppConfig::read(const std::filesystem::path& json) {
  std::ifstream stream(json);
  const Record record = Record::parse(stream, nullptr, /*allow_exceptions=*/false);
  if (!record.is_object()) throw std::runtime_error(json.string() + ": not a JSON object");

  NativeAppConfig config;
  for (const auto& [key, value] : record.items()) {
    const Field* field = findField(key);
    if (!field) throw std::runtime_error(json.string() + ": \"" + key + "\" is unknown");
    // `member` is a pointer such as &Config::VERSION. The value is converted to its type.
    const auto readMember = [&](auto member) { value.get_to(config.*member); };
    try {
      std::visit(readMember, field->member);
    } catch (const Record::exception&) {
      throw std::runtime_error(json.string() + ": \"" + key + "\" has a wrong type");
    }
  }
  // For example, adds "/payments/gp.php" to `config.PAYMENT_GATEWAY`.
  for (const auto& [urlMember, path] : fixedPaths) addPathToHost(config.*urlMember, path);
  return config;
}

Record NativeAppConfig::record() const {
  Record record = Record::object();
  for (const Field& field : fields) {
    if (!field.isPassedToExtension) continue;
    Record setting;  // a flag, number, text or list
    const auto copyMember = [&](auto member) { setting = this->*member; };
    std::visit(copyMember, field.member);

    const bool isEmptyTextOrList = setting == "" || setting == Record::array();
    if (isEmptyTextOrList) setting = nullptr;
    record[field.key] = setting;
  }
  return record;
}

}  // namespace platform
