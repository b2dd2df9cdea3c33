#include "recipes.h"

#include <cmath>
#include <map>
#include <set>
#include <sstream>

#include "faults.h"
#include "files.h"

namespace {

using Bodies = std::map<std::string, std::vector<SoundRecipe::Partial>>;

using Layer = SoundRecipe::Layer;

// Reads a pitch in hertz, such as "620", or "620..400" for one that glides.
void readPitch(const std::string& value, Layer& layer) {
  const size_t dots = value.find("..");
  const bool glides = dots != std::string::npos;
  layer.pitch = readNumber(value.substr(0, dots));
  layer.endPitch = glides ? readNumber(value.substr(dots + 2)) : layer.pitch;
}

// Reads one setting of a layer, such as "ring 190".
void readSetting(const std::string& key, const std::string& value, Layer& layer) {
  static const std::map<std::string, double Layer::*> times = {{"at", &Layer::start},
                                                               {"attack", &Layer::attack},
                                                               {"hold", &Layer::hold},
                                                               {"ring", &Layer::ringingTime},
                                                               {"over", &Layer::period}};
  static const std::map<std::string, double Layer::*> amounts = {
      {"width", &Layer::bandwidth}, {"level", &Layer::level}, {"vary", &Layer::pitchVariation}};
  if (key == "pitch") {
    readPitch(value, layer);
  } else if (times.contains(key)) {
    double Layer::*const time = times.at(key);  // a pointer such as &Layer::attack
    layer.*time = readNumber(value) / 1000;     // converts milliseconds into seconds
  } else if (amounts.contains(key)) {
    double Layer::*const amount = amounts.at(key);
    layer.*amount = readNumber(value);
  } else if (key == "times") {
    layer.times = static_cast<int>(readNumber(value));
  } else {
    throw std::runtime_error("'" + key + "' is unknown");
  }
}

// Reads a layer such as "steel pitch 620..400 ring 190  # comment". `body` is its first word, such as "steel"
// or "noise", and `settings` is the rest.
Layer readLayer(const std::string& body, std::istringstream& settings, const Bodies& bodies) {
  Layer layer;
  if (body != "noise") {
    const auto partials = bodies.find(body);
    if (partials == bodies.end()) throw std::runtime_error("'" + body + "' is an unknown body");
    layer.partials = partials->second;
  }

  std::string key;
  while (settings >> key) {
    const bool isComment = key[0] == '#';
    if (isComment) break;
    const std::string value = nextWord(settings);
    if (value.empty()) throw std::runtime_error("'" + key + "' has no value");
    readSetting(key, value, layer);
  }
  return layer;
}

// Reads what follows a sound's name, such as "200 -7 takes 6  # comment": milliseconds, decibels and takes.
SoundRecipe readSound(std::istringstream& words) {
  SoundRecipe recipe;
  const double milliseconds = readNumber(nextWord(words));
  recipe.length = milliseconds / 1000;
  std::string word;
  while (words >> word) {
    const bool isComment = word[0] == '#';
    if (isComment) break;
    if (word == "takes") {
      const std::string takes = nextWord(words);
      recipe.takes = static_cast<int>(readNumber(takes));
    } else {
      const double decibels = readNumber(word);
      recipe.volume = std::pow(10, decibels / 20);
    }
  }
  return recipe;
}

// Reads the file line by line.
class RecipeReader {
 public:
  // Throws if the line is faulty.
  void readLine(const std::string& line) {
    std::istringstream words(line);
    const std::string first = nextWord(words);
    const bool isEmpty = first.empty() || first[0] == '#';
    if (isEmpty) return;

    const bool isLayer = line[0] == ' ';  // layers are indented below their sound
    if (isLayer) {
      if (recipes.empty()) throw std::runtime_error("a layer before the first sound");
      SoundRecipe& recipe = recipes.back();
      recipe.layers.push_back(readLayer(first, words, bodies_));
      recipe.cacheKey += line + '\n';
    } else if (first == "body") {
      addBody(words);
      bodyLines_ += line + '\n';
    } else if (first == "folder") {
      words >> folder_;
    } else {
      const std::string& name = first;
      const bool isNew = names_.insert(folder_ + name).second;
      if (!isNew) throw std::runtime_error("'" + name + "' is defined twice");
      SoundRecipe recipe = readSound(words);
      recipe.name = name;
      recipe.folder = folder_;
      recipe.cacheKey = bodyLines_ + line + '\n';  // its layers, which follow, may use any of the bodies
      recipes.push_back(recipe);
    }
  }

  std::vector<SoundRecipe> recipes;

 private:
  // Reads the name and the tones of a body, such as "wood 1:1:1 2.7:0.4:0.5".
  void addBody(std::istringstream& words) {
    const std::string name = nextWord(words);
    std::vector<SoundRecipe::Partial>& partials = bodies_[name];
    std::string partial;
    while (words >> partial) partials.push_back(readPartial(partial));
  }

  Bodies bodies_;
  std::string bodyLines_;          // all lines that define bodies
  std::string folder_ = "sounds";  // of the following sounds
  std::set<std::string> names_;    // of all sounds so far, with their folders
};

}  // namespace

double readNumber(const std::string& word) {
  size_t numRead = 0;
  double value = 0;
  try {
    value = std::stod(word, &numRead);
  } catch (const std::exception&) {  // reported below
  }
  const bool isNumber = numRead > 0 && numRead == word.size();  // "12x" would be read as 12
  if (!isNumber) throw std::runtime_error("'" + word + "' is not a number");
  return value;
}

SoundRecipe::Partial readPartial(const std::string& word) {
  std::istringstream parts(word);
  std::string ratio, strength, ring;
  std::getline(parts, ratio, ':');
  std::getline(parts, strength, ':');
  std::getline(parts, ring);
  return {readNumber(ratio), readNumber(strength), readNumber(ring)};
}

std::vector<SoundRecipe> readRecipes(const std::filesystem::path& file) {
  RecipeReader reader;
  Faults faults;
  std::istringstream text(readText(file));
  int lineNumber = 0;
  std::string line;
  while (std::getline(text, line)) {
    ++lineNumber;
    try {
      reader.readLine(line);
    } catch (const std::exception& error) {
      faults.add(file.filename().string() + " line " + std::to_string(lineNumber) + ": " + error.what());
    }
  }
  faults.throwIfAny();
  return reader.recipes;
}
