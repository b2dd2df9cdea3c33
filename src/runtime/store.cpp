/*
 * Keeps JSON values in memory and mirrors them to one file. The constructor reads the file once;
 * after that, lookups use only the memory, and a change is made there first and then rewrites the
 * whole file. Errors while reading or writing are logged instead of thrown.
 */
#include "runtime/store.h"

#include <nlohmann/json.hpp>
#include <stdexcept>

#include "runtime/application.h"
#include "runtime/encodings.h"
#include "runtime/file.h"

namespace runtime {

// Returns null if the file doesn't exist. Throws if it is damaged.
static Record readValues(const std::filesystem::path& file) {
  if (!exists(file)) return {};
  Record values = runtime::parse(readFile(file));
  const bool isValid = values.is_object() || values.is_null();  // `clear` stores null
  if (!isValid) throw std::runtime_error("not a JSON object");
  return values;
}

Store::Store(Application& application, const std::string& name)
    : application_(application),
      file_(application.files.userPath(encodeUriComponent(name) + ".json")),
      values_(std::make_unique<Record>()) {
  // If reading throws, the assignment is skipped and the values stay null, as for a missing file.
  try {
    *values_ = readValues(file_);
  } catch (const std::exception& error) {
    application_.log.write(file_.string() + " is damaged and treated as empty: " + error.what());
  }
}

Store::~Store() = default;

const Record& Store::get(const std::string& key) const { return member(*values_, key); }

void Store::set(const std::string& key, Record value) {
  if (!value.is_null()) {
    (*values_)[key] = std::move(value);
  } else if (values_->is_object()) {
    // Erasing from a null value would throw, hence the check.
    values_->erase(key);
  }
  save();
}

void Store::clear() {
  *values_ = nullptr;
  save();
}

void Store::copyIfNew(const Store& model) {
  // A cleared store still has its file, so it is not filled again.
  if (exists(file_)) return;
  *values_ = *model.values_;
  save();
}

void Store::save() const {
  try {
    create_directories(file_.parent_path());
    // By default, `dump` throws on invalid UTF-8, and nothing would be saved.
    constexpr auto onInvalidText = Record::error_handler_t::replace;
    const std::string json =
        values_->dump(/*indent=*/2, /*indent_char=*/' ', /*ensure_ascii=*/false, onInvalidText);
    writeFile(file_, json);
  } catch (const std::exception& error) {
    application_.log.once(error.what());
  }
}

}  // namespace runtime
