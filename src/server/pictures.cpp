#include "server/pictures.h"

#include <curl/curl.h>

#include <algorithm>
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
  const std::unique_ptr<CURLU, void (*)(CURLU*)> parts(curl_url(), curl_url_cleanup);
  char* found = nullptr;
  if (curl_url_set(parts.get(), CURLUPART_URL, address.c_str(), 0) != CURLUE_OK ||
      curl_url_get(parts.get(), CURLUPART_HOST, &found, 0) != CURLUE_OK) {
    return "";
  }
  const std::unique_ptr<char, void (*)(void*)> host(found, curl_free);
  const std::string name = runtime::toLower(host.get());
  const std::size_t length = name.find_last_not_of('.') + 1;  // "example.org." is the same host
  return name.substr(0, length);
}

static bool isInFolder(const std::string& address, const std::string& folder) {
  return !folder.empty() && address.starts_with(folder.ends_with('/') ? folder : folder + "/");
}

// Hosts of networks are listed in the rules, and include their subdomains.
bool Pictures::isKnown(const std::string& address) const {
  if (isInFolder(address, server)) return true;
  if (isInFolder(address, toText(rules_.value("rules.pictures.server")))) return true;
  const std::string host = "." + hostOf(address);  // the dot lets a known host match itself, too
  return std::ranges::any_of(rules_.value("rules.pictures.hosts"),
                             [&](const Record& known) { return host.ends_with("." + toText(known)); });
}

void Pictures::logUnknownHost(const std::string& host) const {
  static constexpr std::size_t mostLogged = 1000;
  if (loggedHosts_.size() >= mostLogged || loggedHosts_.contains(host)) return;
  loggedHosts_.insert(host);
  log_.write("Players' pictures from " + quote(host) + " aren't shown: rules.pictures.hosts doesn't name it");
}

std::string Pictures::allowedOrDefault(const std::string& address) const {
  static constexpr std::size_t longest = 300;
  if (address.size() > longest) return defaultPicture;

  static constexpr std::string_view packaged = "default://";  // pictures that are part of the game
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
