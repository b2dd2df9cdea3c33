#include "server/pictures.h"

#include <curl/curl.h>

#include <memory>
#include <nlohmann/json.hpp>

#include "lobby/rules/player_records.h"
#include "runtime/text.h"
#include "server/clean_text.h"
#include "server/rules.h"

using runtime::Record, runtime::toText;

namespace server {

static constexpr const char* defaultPicture = lobby::UserPersonalData::EMPTY;

// The host in lowercase; "" if there is none. Uses the same parser as clients, since others find a different
// host in "http://one\\@two".
static std::string hostOf(const std::string& address) {
  const std::unique_ptr<CURLU, void (*)(CURLU*)> url(curl_url(), curl_url_cleanup);
  const CURLUcode parsing = curl_url_set(url.get(), CURLUPART_URL, address.c_str(), /*flags=*/0);
  if (parsing != CURLUE_OK) return "";  // not a valid URL

  char* found = nullptr;
  const CURLUcode reading = curl_url_get(url.get(), CURLUPART_HOST, &found, /*flags=*/0);
  if (reading != CURLUE_OK) return "";  // the URL has no host

  const std::string host = runtime::toLower(found);
  curl_free(found);
  const std::size_t lengthWithoutDots = host.find_last_not_of('.') + 1;  // "example.org." is the same host
  return host.substr(0, lengthWithoutDots);
}

// Whether the address begins with that of the folder, such as "https://example.org/images"
static bool isInFolder(const std::string& address, std::string folder) {
  if (folder.empty()) return false;
  if (!folder.ends_with('/')) folder += '/';
  return address.starts_with(folder);
}

// Whether the picture is from this server, the image server or a host that the rules list
bool Pictures::isKnown(const std::string& address) const {
  if (isInFolder(address, server)) return true;
  const std::string imageServer = toText(rules_.value("rules.pictures.server"));
  if (isInFolder(address, imageServer)) return true;

  // A known host includes its subdomains. Because of the dots, "example.org" doesn't match "badexample.org".
  const std::string host = "." + hostOf(address);
  for (const Record& knownHost : rules_.value("rules.pictures.hosts")) {
    if (host.ends_with("." + toText(knownHost))) return true;
  }
  return false;
}

// Logs each unknown host once, so that somebody can add it to the rules.
void Pictures::logUnknownHost(const std::string& host) const {
  static constexpr std::size_t mostLoggedHosts = 1000;  // since players can make up any number of hosts
  if (loggedHosts_.size() >= mostLoggedHosts || loggedHosts_.contains(host)) return;
  loggedHosts_.insert(host);
  log_.write("Players' pictures from " + quote(host) + " aren't shown: rules.pictures.hosts doesn't name it");
}

std::string Pictures::allowedOrDefault(const std::string& address) const {
  static constexpr std::size_t longestAddress = 300;
  if (address.size() > longestAddress) return defaultPicture;

  static constexpr std::string_view packaged = "default://";  // for pictures that are part of the game
  if (address.starts_with(packaged)) {
    const bool isInSubfolder = address.find_first_of("/\\", packaged.size()) != std::string::npos;
    return isInSubfolder ? defaultPicture : address;
  }

  const bool isFromWeb = address.starts_with("https://") || address.starts_with("http://");
  if (!isFromWeb) return defaultPicture;
  if (isKnown(address)) return address;
  logUnknownHost(hostOf(address));
  return defaultPicture;
}

}  // namespace server
