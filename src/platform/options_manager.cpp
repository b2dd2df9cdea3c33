#include "platform/options_manager.h"

#include <nlohmann/json.hpp>

#include "platform/static_config.h"
#include "runtime/log.h"

namespace platform {

using runtime::Record;

// These convert a stored value to the type of its setting. Flags are stored as numbers.
static void read(const Record& value, bool& into) { into = runtime::toNumber(value) != 0; }
static void read(const Record& value, int& into) { into = runtime::toInteger(value); }
static void read(const Record& value, std::string& into) { into = runtime::toText(value); }
static void read(const Record& value, std::optional<double>& into) { into = runtime::toNumber(value); }
static void read(const Record& value, std::vector<std::uint32_t>& into) {
  into.clear();
  for (const Record& number : value) into.push_back(runtime::toUnsigned(number));
}

// These convert a setting to the value that is stored.
static Record toRecord(bool value) { return value ? 1 : 0; }
static Record toRecord(const std::optional<double>& value) {
  if (!value) return Record();
  return *value;
}
static Record toRecord(const auto& value) { return value; }

template <class Value>
runtime::Store& Setting<Value>::store() const {
  ASSERT(store_, "nobody is logged in");
  return *store_;
}

// Returns the stored value, or the default if none is stored.
template <class Value>
Value Setting<Value>::get() const {
  const Record& stored = store().get(key_);  // null if the setting isn't stored
  if (stored.is_null()) return fallback_;
  Value value{};
  read(stored, value);
  return value;
}

template <class Value>
bool Setting<Value>::isSet() const {
  return !store().get(key_).is_null();
}

// Stores a new value.
template <class Value>
Setting<Value>& Setting<Value>::operator=(const Value& value) {
  store().set(key_, toRecord(value));
  return *this;
}

template class Setting<bool>;
template class Setting<int>;
template class Setting<std::string>;
template class Setting<std::optional<double>>;
template class Setting<std::vector<std::uint32_t>>;

OptionsManager::OptionsManager(runtime::Application& application)
    : device_(std::make_unique<runtime::Store>(application, std::string(StaticConfig::PROJECT_ID))),
      application_(application) {}

// Opens the settings of this player on this server.
void OptionsManager::setAccountId(const std::string& uid, const std::string& serverId) {
  // Older versions of the game have used this store for all servers. It is still used for older servers.
  const std::string name = std::string(StaticConfig::PROJECT_ID) + "/" + uid;
  auto commonStore = std::make_unique<runtime::Store>(application_, name);
  const bool isOlderServer = serverId.empty();
  if (isOlderServer) {
    player_ = std::move(commonStore);
    return;
  }

  player_ = std::make_unique<runtime::Store>(application_, name + "/" + serverId);
  player_->copyIfNew(*commonStore);  // so that players keep their settings after an update of the game
}

void OptionsManager::clear() {
  device_->clear();
  if (player_) player_->clear();
}

}  // namespace platform
