#include "recipes.h"

#include <cmath>
#include <map>
#include <set>
#include <sstream>

#include "faults.h"
#include "files.h"

namespace {

using Bodies = std::map<std::string, std::vector<SoundRecipe::Partial>>;

// Reads a layer such as "steel pitch 620..400 ring 190  # comment": a body or "noise", and its settings.
SoundRecipe::Layer readLayer(const std::string& body, std::istringstream& settings, const Bodies& bodies) {
  using Layer = SoundRecipe::Layer;
  static const std::map<std::string, double Layer::*> times = {{"at", &Layer::start},
                                                               {"attack", &Layer::attack},
                                                               {"hold", &Layer::hold},
                                                               {"ring", &Layer::ringingTime},
                                                               {"over", &Layer::period}};
  static const std::map<std::string, double Layer::*> amounts = {
      {"width", &Layer::bandwidth}, {"level", &Layer::level}, {"vary", &Layer::pitchVariation}};
  Layer layer;
  if (body != "noise") {
    const auto partials = bodies.find(body);
    if (partials == bodies.end()) throw std::runtime_error("'" + body + "' is an unknown body");
    layer.partials = partials->second;
  }
  for (std::string key, value; settings >> key && key[0] != '#';) {
    if (!(settings >> value)) throw std::runtime_error("'" + key + "' has no value");
    if (key == "pitch") {
      const size_t dots = value.find("..");
      layer.pitch = readNumber(value.substr(0, dots));
      layer.endPitch = dots == std::string::npos ? layer.pitch : readNumber(value.substr(dots + 2));
    } else if (const auto time = times.find(key); time != times.end()) {
      layer.*time->second = readNumber(value) / 1000;
    } else if (const auto amount = amounts.find(key); amount != amounts.end()) {
      layer.*amount->second = readNumber(value);
    } else if (key == "times") {
      layer.times = static_cast<int>(readNumber(value));
    } else {
      throw std::runtime_error("'" + key + "' is unknown");
    }
  }
  return layer;
}

// Reads what follows a sound's name, such as "200 -7 takes 6  # comment": milliseconds, decibels and takes.
SoundRecipe readSound(std::istringstream& words) {
  SoundRecipe recipe;
  std::string word;
  words >> word;
  recipe.length = readNumber(word) / 1000;
  while (words >> word && word[0] != '#') {
    if (word == "takes") {
      words >> word;
      recipe.takes = static_cast<int>(readNumber(word));
    } else {
      recipe.volume = std::pow(10, readNumber(word) / 20);
    }
  }
  return recipe;
}

}  // namespace

double readNumber(const std::string& word) {
  size_t numRead = 0;
  double value = 0;
  try {
    value = std::stod(word, &numRead);
  } catch (const std::exception&) {  // reported below
  }
  if (numRead == 0 || numRead != word.size()) throw std::runtime_error("'" + word + "' is not a number");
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
  Faults faults;
  Bodies bodies;
  std::string bodyLines, folder = "sounds";
  std::vector<SoundRecipe> recipes;
  std::set<std::string> names;
  std::istringstream text(readText(file));
  int lineNumber = 0;
  for (std::string line; std::getline(text, line);) {
    ++lineNumber;
    std::istringstream words(line);
    std::string first;
    if (!(words >> first) || first[0] == '#') continue;
    const bool isLayer = line[0] == ' ';
    try {
      if (isLayer) {
        if (recipes.empty()) throw std::runtime_error("a layer before the first sound");
        recipes.back().layers.push_back(readLayer(first, words, bodies));
        recipes.back().cacheKey += line + '\n';
      } else if (first == "body") {
        std::string name;
        words >> name;
        auto& partials = bodies[name];
        for (std::string partial; words >> partial;) partials.push_back(readPartial(partial));
        bodyLines += line + '\n';
      } else if (first == "folder") {
        words >> folder;
      } else {
        const bool isNew = names.insert(folder + first).second;
        if (!isNew) throw std::runtime_error("'" + first + "' is defined twice");
        SoundRecipe recipe = readSound(words);
        recipe.name = first;
        recipe.folder = folder;
        recipe.cacheKey = bodyLines + line + '\n';  // its layers, which follow, may use any of the bodies
        recipes.push_back(recipe);
      }
    } catch (const std::exception& error) {
      faults.add(file.filename().string() + " line " + std::to_string(lineNumber) + ": " + error.what());
    }
  }
  faults.throwIfAny();
  return recipes;
}
