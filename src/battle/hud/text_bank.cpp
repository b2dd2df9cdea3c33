#include "battle/hud/text_bank.h"

#include <cstdlib>
#include <nlohmann/json.hpp>

#include "runtime/record.h"

namespace battle {

// Loads the texts. If the file is broken, this is logged, and texts are missing.
TextBank::TextBank(runtime::Application& application) : log_(application.log) {
  constexpr const char* file = "assets/data/battle_texts.json";
  try {
    const auto bank = runtime::parse(application.files.readText(file));
    for (const auto& [key, entry] : bank.items()) {  // an entry is a text or a list of texts
      if (!entry.is_array()) {
        texts_[key] = entry;
        continue;
      }
      for (std::size_t i = 0; i < entry.size(); ++i) {
        const std::string numberedKey = key + "_" + std::to_string(i);  // such as "CARD_TYPES_0"
        texts_[numberedKey] = entry[i];
      }
    }
  } catch (const std::exception& error) {
    log_.write(std::string("The battle's texts can't be loaded: ") + file + ": " + error.what());
  }
}

const std::string& TextBank::find(const std::string& key) const {
  static const std::string empty;
  const auto text = texts_.find(key);
  if (text != texts_.end()) return text->second;
  log_.once("There is no text " + key);  // only once for each key
  return empty;
}

// The last digit decides, except from 11 to 19, which are like 5.
std::string GetWordDecline(int value, const std::string& form1, const std::string& form2,
                           const std::string& form3) {
  const int lastTwoDigits = std::abs(value) % 100;
  const int lastDigit = lastTwoDigits % 10;
  const bool isTeen = lastTwoDigits > 10 && lastTwoDigits < 20;
  if (isTeen || lastDigit == 0 || lastDigit > 4) return form3;
  if (lastDigit == 1) return form1;
  return form2;
}

}  // namespace battle
