#include "recipes.h"

#include <cmath>
#include <map>
#include <set>
#include <sstream>

#include "faults.h"
#include "files.h"

namespace {

using Bodies = std::map<std::string, std::vector<SoundRecipe::Partial>>;

SoundRecipe::Layer readLayer(std::istringstream& words, const Bodies& bodies) {
  SoundRecipe::Layer layer;
  std::string body, key, value;
  words >> body;
  if (body != "noise") {
    const auto known = bodies.find(body);
    if (known == bodies.end()) throw std::runtime_error("'" + body + "' is an unknown body");
    layer.partials = known->second;
  }
  while (words >> key && key[0] != '#') {
    if (!(words >> value)) throw std::runtime_error("'" + key + "' has no value");
    if (key == "pitch") {
      const size_t dots = value.find("..");
      layer.pitch = readNumber(value.substr(0, dots));
      layer.endPitch = dots == std::string::npos ? layer.pitch : readNumber(value.substr(dots + 2));
      continue;
    }
    static const std::map<std::string, double SoundRecipe::Layer::*> times = {
        {"at", &SoundRecipe::Layer::at},     {"attack", &SoundRecipe::Layer::attack},
        {"hold", &SoundRecipe::Layer::hold}, {"ring", &SoundRecipe::Layer::ring},
        {"over", &SoundRecipe::Layer::over},
    };
    static const std::map<std::string, double SoundRecipe::Layer::*> amounts = {
        {"width", &SoundRecipe::Layer::width},
        {"level", &SoundRecipe::Layer::level},
        {"vary", &SoundRecipe::Layer::vary}};
    if (const auto time = times.find(key); time != times.end())
      layer.*time->second = readNumber(value) / 1000;
    else if (const auto amount = amounts.find(key); amount != amounts.end())
      layer.*amount->second = readNumber(value);
    else if (key == "times")
      layer.times = static_cast<int>(readNumber(value));
    else
      throw std::runtime_error("'" + key + "' is unknown");
  }
  return layer;
}

}  // namespace

double readNumber(const std::string& word) {
  size_t end = 0;
  double value = 0;
  try {
    value = std::stod(word, &end);
  } catch (const std::exception&) {
  }
  if (end == 0 || end != word.size()) throw std::runtime_error("'" + word + "' is not a number");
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
    std::string first, word;
    if (!(words >> first) || first[0] == '#') continue;
    try {
      words.seekg(0);
      if (line[0] == ' ') {
        if (recipes.empty()) throw std::runtime_error("a layer before the first sound");
        recipes.back().layers.push_back(readLayer(words, bodies));
        recipes.back().text += line + '\n';
      } else if (words >> word; word == "body") {
        words >> word;
        auto& partials = bodies[word];
        for (std::string partial; words >> partial;) partials.push_back(readPartial(partial));
        bodyLines += line + '\n';
      } else if (word == "folder") {
        words >> folder;
      } else {
        SoundRecipe recipe;
        recipe.name = word;
        recipe.folder = folder;
        recipe.text = bodyLines + line + '\n';
        if (!names.insert(folder + word).second) throw std::runtime_error("'" + word + "' is defined twice");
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
        recipes.push_back(recipe);
      }
    } catch (const std::exception& error) {
      faults.add(file.filename().string() + " line " + std::to_string(lineNumber) + ": " + error.what());
    }
  }
  faults.raise();
  return recipes;
}
