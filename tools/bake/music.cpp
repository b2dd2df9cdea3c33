#include "music.h"

#include <lame/lame.h>

#include <algorithm>
#include <cmath>
#include <complex>
#include <fstream>
#include <map>
#include <memory>
#include <numbers>
#include <random>
#include <sstream>
#include <utility>

#include "faults.h"
#include "files.h"
#include "sound.h"

namespace {

constexpr double LOUDNESS_OF_MUSIC = 0.135;  // of the loudest second

// "F#3" in hertz.
double pitchOf(const std::string& note) {
  static const std::map<char, int> steps = {{'C', 0}, {'D', 2}, {'E', 4}, {'F', 5},
                                            {'G', 7}, {'A', 9}, {'B', 11}};
  const auto step = steps.find(note.empty() ? ' ' : note[0]);
  const bool isAltered = note.size() == 3 && (note[1] == '#' || note[1] == 'b');
  if (step == steps.end() || (note.size() != 2 && !isAltered) || !std::isdigit(note.back()))
    throw std::runtime_error("'" + note + "' is no note");
  const int half = step->second + (isAltered ? note[1] == '#' ? 1 : -1 : 0);
  return 440 * std::exp2((half - 9) / 12.0 + (note.back() - '4'));
}

struct Part {
  std::vector<Score::Note> notes;
  std::map<size_t, double> ends;  // of each instrument

  double length() const {
    double length = 0;
    for (const auto& [_, end] : ends) length = std::max(length, end);
    return length;
  }
};

Score::Instrument readInstrument(std::istringstream& words) {
  Score::Instrument instrument;
  static const std::map<std::string, std::pair<double Score::Instrument::*, double>> values = {
      {"attack", {&Score::Instrument::attack, 0.001}},
      {"ring", {&Score::Instrument::ring, 0.001}},
      {"level", {&Score::Instrument::level, 1}},
      {"pan", {&Score::Instrument::pan, 1}},
      {"breath", {&Score::Instrument::breath, 1}}};
  for (std::string word, value; words >> word;) {
    if (word == "holds") {
      instrument.holds = true;
    } else if (const auto known = values.find(word); known != values.end()) {
      words >> value;
      instrument.*known->second.first = readNumber(value) * known->second.second;
    } else {
      instrument.partials.push_back(readPartial(word));
    }
  }
  return instrument;
}

// "D4 F4/2 D4+A4 -": a length in beats holds for the notes after it, too.
void readVoice(std::istringstream& words, size_t instrument, Part& part) {
  double& at = part.ends[instrument];
  double length = 1;
  for (std::string word; words >> word;) {
    if (word == "|") continue;
    const size_t slash = word.find('/');
    if (slash != std::string::npos) length = readNumber(word.substr(slash + 1));
    std::istringstream notes(word.substr(0, slash));
    for (std::string note; std::getline(notes, note, '+');)
      if (note != "-") part.notes.push_back({instrument, at, length, pitchOf(note)});
    at += length;
  }
}

class Player {
 public:
  explicit Player(const Score& score) : score_(score), random_(1) {
    const double seconds = std::ceil(score.beats + score.tail * score.tempo / 60) * 60 / score.tempo;
    for (auto& side : sides_) side.resize(static_cast<size_t>(seconds / STEP));
    for (const Score::Note& note : score.notes) play(note);
  }

  std::array<std::vector<double>, 2> sides_;

 private:
  // From -1 to 1: no two notes of a player are quite alike.
  double chance() { return random_() / 2147483648.0 - 1; }

  void play(const Score::Note& note) {
    const Score::Instrument& instrument = score_.instruments[note.instrument];
    const double beat = 60 / score_.tempo;
    const size_t first = static_cast<size_t>((note.at * beat + 0.012 + 0.008 * chance()) / STEP);
    const double level = instrument.level * (1 + 0.12 * chance());
    const double held = instrument.holds ? std::max(0.0, note.length * beat - instrument.attack) : 0;
    const auto fade = [&](double ring, auto&& next) {
      const size_t attack = static_cast<size_t>(instrument.attack / STEP) + 1;
      const size_t hold = attack + static_cast<size_t>(held / STEP);
      const size_t end = std::min(sides_[0].size() - first, hold + static_cast<size_t>(1.8 * ring / STEP));
      const double keep = std::exp(-4.6 * STEP / ring);
      double strength = level;
      for (size_t i = 0; i < end; ++i) {
        const double rise = i < attack ? std::pow(std::sin(TURN / 4 * i / attack), 2) : 1;
        if (i >= hold) strength *= keep;
        const double sample = rise * strength * next();
        sides_[0][first + i] += sample * std::sqrt(0.5 - 0.5 * instrument.pan);
        sides_[1][first + i] += sample * std::sqrt(0.5 + 0.5 * instrument.pan);
      }
    };
    for (const SoundRecipe::Partial& partial : instrument.partials) {
      const double pitch = note.pitch * partial.ratio;
      if (pitch > 7000) continue;
      std::complex<double> turning = std::polar(partial.strength, TURN * chance());
      const std::complex<double> turn = std::polar(1.0, TURN * pitch * STEP);
      fade(instrument.ring * partial.ring, [&] { return (turning *= turn).imag(); });
    }
    if (instrument.breath > 0) {
      const double narrow = 1 - std::min(0.5, note.pitch * STEP * 1.5);
      const double turn = 2 * narrow * std::cos(TURN * std::min(6000.0, note.pitch) * STEP);
      double last = 0, before = 0;
      fade(instrument.ring, [&] {
        const double now = turn * last - narrow * narrow * before + (1 - narrow) * 2 * chance();
        before = std::exchange(last, now);
        return instrument.breath * now;
      });
    }
  }

  const Score& score_;
  std::mt19937 random_;
};

// The tavern's room: combs that answer one another from side to side.
void addRoom(std::array<std::vector<double>, 2>& sides) {
  for (size_t side = 0; side < 2; ++side) {
    std::vector<double> wet(sides[side].size());
    for (const double delay : {0.0297, 0.0371, 0.0411, 0.0437}) {
      const size_t distance = static_cast<size_t>((delay + 0.0011 * side) / STEP);
      std::vector<double> line = sides[side];
      double soft = 0;
      for (size_t i = distance; i < line.size(); ++i) {
        soft += 0.3 * (line[i - distance] - soft);
        line[i] += 0.78 * soft;
        wet[i] += soft;
      }
    }
    for (size_t i = 0; i < wet.size(); ++i) sides[side][i] += 0.16 * wet[i];
  }
}

}  // namespace

Score readScore(const std::filesystem::path& file) {
  Faults faults;
  Score score;
  std::map<std::string, size_t> instruments;
  std::map<std::string, Part> parts;
  Part* part = nullptr;
  std::istringstream text(readText(file));
  int number = 0;
  const auto check = [&](const std::string& name, const Part& part) {
    for (const auto& [_, end] : part.ends)
      if (std::abs(end - part.length()) > 0.001)
        throw std::runtime_error("the voices of part '" + name + "' end apart");
  };
  for (std::string line; std::getline(text, line);) {
    ++number;
    std::istringstream words(line.substr(0, line.find(" # ")));
    std::string first, word;
    if (!(words >> first) || first[0] == '#') continue;
    try {
      if (first == "tempo") {
        words >> word;
        score.tempo = readNumber(word);
      } else if (first == "tail") {
        words >> word;
        score.tail = readNumber(word);
      } else if (first == "instrument") {
        words >> word;
        instruments[word] = score.instruments.size();
        score.instruments.push_back(readInstrument(words));
      } else if (first == "part") {
        words >> word;
        part = &parts[word];
      } else if (first == "play") {
        while (words >> word) {
          const auto played = parts.find(word);
          if (played == parts.end()) throw std::runtime_error("there is no part '" + word + "'");
          check(word, played->second);
          for (Score::Note note : played->second.notes) {
            note.at += score.beats;
            score.notes.push_back(note);
          }
          score.beats += played->second.length();
        }
      } else if (const auto instrument = instruments.find(first); instrument != instruments.end() && part) {
        readVoice(words, instrument->second, *part);
      } else {
        throw std::runtime_error("'" + first + "' is no instrument");
      }
    } catch (const std::exception& error) {
      faults.add(file.filename().string() + " line " + std::to_string(number) + ": " + error.what());
    }
  }
  if (score.notes.empty()) faults.add(file.filename().string() + ": plays nothing");
  faults.raise();
  return score;
}

Stereo playScore(const Score& score) {
  Player player(score);
  auto& sides = player.sides_;
  addRoom(sides);

  // Measured as that of sounds: small speakers pass over deep tones.
  const double keep = std::exp(-TURN * 200 * STEP);
  std::vector<double> squares(sides[0].size());
  for (const auto& side : sides) {
    double high = 0, before = 0;
    for (size_t i = 0; i < side.size(); ++i) {
      high = keep * (high + side[i] - before);
      before = side[i];
      squares[i] += high * high / 2;
    }
  }
  double loudest = 0, sum = 0;
  const size_t second = SAMPLE_RATE;
  for (size_t i = 0; i < squares.size(); ++i) {
    sum += squares[i] - (i >= second ? squares[i - second] : 0);
    loudest = std::max(loudest, sum / second);
  }
  const double gain = LOUDNESS_OF_MUSIC / std::sqrt(loudest);
  Stereo music;
  for (size_t side = 0; side < 2; ++side)
    for (size_t i = 0; i < sides[side].size(); ++i) {
      const double out = std::min(1.0, (sides[side].size() - i) * STEP / 0.5);
      music[side].push_back(static_cast<float>(std::tanh(gain * sides[side][i]) * out));
    }
  return music;
}

void writeMusic(const Stereo& music, const std::filesystem::path& file) {
  const std::unique_ptr<lame_global_flags, int (*)(lame_global_flags*)> encoder(lame_init(), lame_close);
  lame_set_num_channels(encoder.get(), 2);
  lame_set_in_samplerate(encoder.get(), SAMPLE_RATE);
  lame_set_out_samplerate(encoder.get(), SAMPLE_RATE);
  lame_set_VBR(encoder.get(), vbr_abr);
  lame_set_VBR_mean_bitrate_kbps(encoder.get(), 80);
  lame_set_mode(encoder.get(), JOINT_STEREO);
  lame_set_bWriteVbrTag(encoder.get(), 1);  // players cut what the encoder adds at both ends
  if (lame_init_params(encoder.get()) < 0) throw std::runtime_error(file.string() + ": can't be encoded");

  const int count = static_cast<int>(music[0].size());
  std::vector<unsigned char> bytes(static_cast<size_t>(count * 1.25) + 7200);
  int size = lame_encode_buffer_ieee_float(encoder.get(), music[0].data(), music[1].data(), count,
                                           bytes.data(), static_cast<int>(bytes.size()));
  if (size < 0) throw std::runtime_error(file.string() + ": can't be encoded");
  size += lame_encode_flush(encoder.get(), bytes.data() + size, static_cast<int>(bytes.size()) - size);
  lame_get_lametag_frame(encoder.get(), bytes.data(), bytes.size());  // takes the place of the first frame
  writeText(std::string(reinterpret_cast<const char*>(bytes.data()), size), file);
}
