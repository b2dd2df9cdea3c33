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

constexpr double LOUDNESS_OF_MUSIC = 0.12;  // loudness to which the loudest second of each piece is scaled

// Returns the pitch of a note such as "F#3", in hertz.
double pitchOf(const std::string& note) {
  static const std::map<char, int> steps = {{'C', 0}, {'D', 2}, {'E', 4}, {'F', 5},
                                            {'G', 7}, {'A', 9}, {'B', 11}};
  const auto step = steps.find(note.empty() ? ' ' : note[0]);
  const bool isAltered = note.size() == 3 && (note[1] == '#' || note[1] == 'b');
  if (step == steps.end() || (note.size() != 2 && !isAltered) || !std::isdigit(note.back()))
    throw std::runtime_error("'" + note + "' is not a valid note");
  const int half = step->second + (isAltered ? note[1] == '#' ? 1 : -1 : 0);
  return 440 * std::exp2((half - 9) / 12.0 + (note.back() - '4'));
}

struct Part {
  std::map<size_t, std::vector<Score::Note>> voices;  // by instrument
  std::map<size_t, double> ends;

  double length() const {
    double length = 0;
    for (const auto& [_, end] : ends) length = std::max(length, end);
    return length;
  }
};

Score::Instrument readInstrument(std::istringstream& words) {
  Score::Instrument instrument;
  static const std::map<std::string, std::pair<double Score::Instrument::*, double>> values = {
      {"attack", {&Score::Instrument::attack, 0.001}}, {"ring", {&Score::Instrument::ring, 0.001}},
      {"level", {&Score::Instrument::level, 1}},       {"pan", {&Score::Instrument::pan, 1}},
      {"octave", {&Score::Instrument::octave, 1}},     {"breath", {&Score::Instrument::breath, 1}},
      {"pick", {&Score::Instrument::pick, 1}},         {"vibrato", {&Score::Instrument::vibrato, 1}}};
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

using Phrases = std::map<std::string, std::string>;

// Reads notes such as "D4 F4/2 D4+A4 -", in which "-" is a rest and "+" forms a chord. A length in beats,
// such as "/2", also applies to the following notes. The name of a phrase stands for its notes.
void readVoice(const std::string& text, size_t instrument, const Phrases& phrases, Part& part) {
  constexpr double STRUM = 0.025;  // beats between the notes of a chord
  double& at = part.ends[instrument];
  double length = 1;
  std::istringstream words(text);
  for (std::string word; words >> word;) {
    if (word == "|") continue;
    if (const auto phrase = phrases.find(word); phrase != phrases.end()) {
      readVoice(phrase->second, instrument, {}, part);
      continue;
    }
    const size_t slash = word.find('/');
    if (slash != std::string::npos) length = readNumber(word.substr(slash + 1));
    std::istringstream notes(word.substr(0, slash));
    double struck = at;
    for (std::string note; std::getline(notes, note, '+'); struck += STRUM)
      if (note != "-") part.voices[instrument].push_back({instrument, struck, length, pitchOf(note)});
    at += length;
  }
}

// Appends a part to the score. Shorter voices are repeated until the part ends.
void playPart(const std::string& name, const Part& part, Score& score) {
  const double length = part.length();
  for (const auto& [instrument, notes] : part.voices) {
    const double end = part.ends.at(instrument), times = std::round(length / end);
    if (!(std::abs(times * end - length) < 0.001))
      throw std::runtime_error("a voice of part '" + name + "' has another length than the part");
    for (int i = 0; i < times; ++i)
      for (Score::Note note : notes) {
        note.at += score.beats + i * end;
        score.notes.push_back(note);
      }
  }
  score.beats += length;
}

// Plays notes into a ring buffer: what sounds beyond the end continues at the beginning.
class Player {
 public:
  explicit Player(const Score& score) : score_(score), random_(1) {
    for (auto& side : sides_) side.resize(static_cast<size_t>(score.beats * 60 / score.tempo / STEP));
    for (const Score::Note& note : score.notes) play(note);
  }

  std::array<std::vector<double>, 2> sides_;

 private:
  // A random number from -1 to 1, which makes each note a little different.
  double chance() { return random_() / 2147483648.0 - 1; }

  void play(const Score::Note& note) {
    const Score::Instrument& instrument = score_.instruments[note.instrument];
    const double beat = 60 / score_.tempo;
    const double held = instrument.holds ? std::max(0.0, note.length * beat - instrument.attack) : 0;
    const double pitch = note.pitch * std::exp2(instrument.octave + 0.002 * chance());
    const double force = accentOf(note) * (1 + 0.1 * chance());
    rise_ = samplesOf(instrument.attack);
    hold_ = rise_ + samplesOf(held);
    sound_.assign(hold_ + samplesOf(FADE * instrument.ring), 0);

    vibrato_ = {5.2 + 0.4 * chance(), instrument.vibrato * std::log(2) / 1200};
    for (const SoundRecipe::Partial& partial : instrument.partials)
      addPartial(instrument, partial, pitch, force);
    if (instrument.breath > 0) addBreath(instrument, pitch);
    for (size_t i = 0; i < rise_; ++i) sound_[i] *= std::pow(std::sin(TURN / 4 * i / rise_), 2);
    if (instrument.pick > 0) addPick(instrument.pick);

    const double level = instrument.level * (instrument.holds ? std::pow(force, 0.3) : force);
    const double left = level * std::sqrt(0.5 - 0.5 * instrument.pan),
                 right = level * std::sqrt(0.5 + 0.5 * instrument.pan);
    size_t at = static_cast<size_t>((note.at * beat + 0.012 + 0.008 * chance()) / STEP);
    for (const double sample : sound_) {
      if (at >= sides_[0].size()) at -= sides_[0].size();
      sides_[0][at] += left * sample;
      sides_[1][at++] += right * sample;
    }
  }

  // The first note of a bar is the strongest, and notes between beats are soft.
  static double accentOf(const Score::Note& note) {
    const double inBar = std::fmod(note.at, 4), inBeat = std::fmod(note.at, 1);
    return inBar < 0.2 ? 1 : inBeat < 0.2 ? 0.88 : 0.74;
  }

  // Adds a sine wave by rotating a complex number, which shrinks when the note fades.
  void addPartial(const Score::Instrument& instrument, const SoundRecipe::Partial& partial, double pitch,
                  double force) {
    constexpr size_t BLOCK = 64;  // vibrato changes the pitch after this many samples
    const double own = pitch * partial.ratio, ring = instrument.ring * partial.ring;
    if (own > HIGHEST) return;
    const double keep = std::exp(-4.6 * STEP / ring);
    const size_t end = std::min(sound_.size(), hold_ + samplesOf(FADE * ring));
    // Soft notes also sound duller: their overtones are weaker.
    const double strength = partial.strength * std::pow(force, 0.3 * (partial.ratio - 1));
    const std::complex<double> steady = std::polar(1.0, TURN * own * STEP);
    std::complex<double> pointer = std::polar(strength, TURN * chance());
    for (size_t i = 0; i < end;) {
      const bool fades = i >= hold_;
      const size_t until = std::min(fades ? end : hold_, i + BLOCK);
      const std::complex<double> turn =
          (fades ? keep : 1) * (vibrato_.depth > 0 ? vibrating(own, i * STEP) : steady);
      // One complex number for each of the next samples, so that the processor can rotate all of them at once
      // (SIMD).
      double x[LANES], y[LANES];
      std::complex<double> leap = 1;
      for (size_t lane = 0; lane < LANES; ++lane, leap *= turn) {
        x[lane] = (pointer * leap).real();
        y[lane] = (pointer * leap).imag();
      }
      const double c = leap.real(), s = leap.imag();
      for (; i < until; i += LANES)
        for (size_t lane = 0; lane < LANES; ++lane) {
          sound_[i + lane] += y[lane];
          const double before = x[lane];
          x[lane] = c * x[lane] - s * y[lane];
          y[lane] = s * before + c * y[lane];
        }
      pointer = {x[0], y[0]};
    }
  }

  std::complex<double> vibrating(double pitch, double time) const {
    const double settled = std::clamp((time - 0.18) / 0.35, 0.0, 1.0);
    const double bent = pitch * (1 + vibrato_.depth * settled * std::sin(TURN * vibrato_.speed * time));
    return std::polar(1.0, TURN * bent * STEP);
  }

  void addBreath(const Score::Instrument& instrument, double pitch) {
    const double narrow = 1 - std::min(0.5, pitch * STEP * 1.5),
                 keep = std::exp(-4.6 * STEP / instrument.ring);
    const double turn = 2 * narrow * std::cos(TURN * std::min(9000.0, pitch) * STEP);
    double last = 0, before = 0, strength = instrument.breath;
    for (size_t i = 0; i < sound_.size(); ++i) {
      if (i >= hold_) strength *= keep;
      const double now = turn * last - narrow * narrow * before + (1 - narrow) * 2 * chance();
      before = std::exchange(last, now);
      sound_[i] += strength * now;
    }
  }

  void addPick(double strength) {
    const double keep = std::exp(-4.6 * STEP / 0.022);
    double soft = 0;
    for (size_t i = 0; i < std::min(sound_.size(), static_cast<size_t>(0.04 / STEP)); ++i, strength *= keep) {
      const double noise = chance();
      soft += 0.25 * (noise - soft);
      sound_[i] += strength * (noise - soft);
    }
  }

  static constexpr size_t LANES = 4;
  static size_t samplesOf(double seconds) {
    return (static_cast<size_t>(seconds / STEP) / LANES + 1) * LANES;
  }

  static constexpr double HIGHEST = 15000;  // hertz
  static constexpr double FADE = 1.5;       // a note is inaudible after this many times its ringing time

  const Score& score_;
  std::mt19937 random_;
  // The note that is being played
  std::vector<double> sound_;
  size_t rise_ = 0, hold_ = 0;  // samples until the note's attack ends, and until it fades
  struct {
    double speed, depth;
  } vibrato_{};
};

// A delay line, as a ring buffer
class Delay {
 public:
  explicit Delay(size_t length) : samples_(length) {}
  double& operator*() { return samples_[at_]; }  // the oldest sample, until it is overwritten
  void operator++() { at_ = at_ + 1 < samples_.size() ? at_ + 1 : 0; }

 private:
  std::vector<double> samples_;
  size_t at_ = 0;
};

// Adds reverberation: comb filters, whose echoes get duller each time, and all-pass filters that blur them.
// The filters first process the end of the music, whose echoes continue at the beginning, so that the
// repetition has no seam.
void addRoom(std::array<std::vector<double>, 2>& sides, double amount) {
  constexpr size_t WAY = 900, MEMORY = 3 * SAMPLE_RATE, SPREAD = 30;  // samples
  const std::array<std::vector<double>, 2> dry = sides;
  const size_t length = dry[0].size(), before = std::min(length, MEMORY);
  for (size_t side = 0; side < 2; ++side) {
    struct Echo {
      Delay delay;
      double soft = 0;
    };
    std::vector<Echo> echoes;
    std::vector<Delay> blurs;
    // The delays are prime numbers, so that their echoes rarely coincide.
    for (const size_t delay : {1103, 1163, 1231, 1303, 1381, 1459, 1543, 1627})
      echoes.push_back({Delay(delay + SPREAD * side)});
    for (const size_t delay : {557, 389, 271, 191}) blurs.emplace_back(delay + SPREAD * side);
    double deep = 0;
    size_t from = (2 * length - before - WAY) % length;
    for (size_t i = 0; i < before + length; ++i, from = from + 1 < length ? from + 1 : 0) {
      const double heard = 0.7 * dry[side][from] + 0.3 * dry[1 - side][from];
      // Frequencies below 200 Hz get no echo, because they would only drone.
      deep += 0.028 * (heard - deep);
      double wet = 0;
      for (Echo& echo : echoes) {
        wet += *echo.delay;
        echo.soft += 0.65 * (*echo.delay - echo.soft);
        *echo.delay = heard - deep + 0.86 * echo.soft;
        ++echo.delay;
      }
      for (Delay& blur : blurs) {
        const double late = *blur;
        *blur = wet + 0.5 * late;
        wet = late - wet;
        ++blur;
      }
      if (i >= before) sides[side][i - before] += amount * 0.06 * wet;
    }
  }
}

// Returns the loudness of the loudest second. As for sounds, low frequencies that small speakers can't play
// don't count.
double loudestSecond(const std::array<std::vector<double>, 2>& sides) {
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
  for (size_t i = 0; i < squares.size(); ++i) {
    sum += squares[i] - (i >= SAMPLE_RATE ? squares[i - SAMPLE_RATE] : 0);
    loudest = std::max(loudest, sum / SAMPLE_RATE);
  }
  return std::sqrt(loudest);
}

}  // namespace

Score readScore(const std::filesystem::path& file) {
  static const std::map<std::string, double Score::*> values = {
      {"tempo", &Score::tempo}, {"room", &Score::room}, {"loudness", &Score::loudness}};
  Faults faults;
  Score score;
  std::map<std::string, size_t> instruments;
  std::map<std::string, Part> parts;
  Phrases phrases;
  Part* part = nullptr;
  std::istringstream text(readText(file));
  int number = 0;
  for (std::string line; std::getline(text, line);) {
    ++number;
    std::istringstream words(line.substr(0, line.find(" # ")));
    std::string first, word, rest;
    if (!(words >> first) || first[0] == '#') continue;
    try {
      if (const auto value = values.find(first); value != values.end()) {
        words >> word;
        score.*value->second = readNumber(word);
      } else if (first == "instrument") {
        words >> word;
        instruments[word] = score.instruments.size();
        score.instruments.push_back(readInstrument(words));
      } else if (first == "phrase") {
        words >> word;
        std::getline(words, rest);
        phrases[word] += rest;
      } else if (first == "part") {
        words >> word;
        part = &parts[word];
      } else if (first == "play") {
        while (words >> word) {
          const auto played = parts.find(word);
          if (played == parts.end()) throw std::runtime_error("there is no part '" + word + "'");
          playPart(word, played->second, score);
        }
      } else if (const auto instrument = instruments.find(first); instrument != instruments.end() && part) {
        std::getline(words, rest);
        readVoice(rest, instrument->second, phrases, *part);
      } else {
        throw std::runtime_error("'" + first + "' is an unknown instrument");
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
  addRoom(sides, score.room);
  const double gain = LOUDNESS_OF_MUSIC * std::pow(10, score.loudness / 20) / loudestSecond(sides);
  // The music begins where it is almost silent, before the first note. Otherwise it would start with a click.
  size_t cut = 0;
  const auto strength = [&](size_t at) { return std::abs(sides[0][at]) + std::abs(sides[1][at]); };
  for (size_t i = 1; i < 0.004 * SAMPLE_RATE; ++i)
    if (strength(i) < strength(cut)) cut = i;
  for (auto& side : sides) std::ranges::rotate(side, side.begin() + static_cast<std::ptrdiff_t>(cut));
  Stereo music;
  for (size_t side = 0; side < 2; ++side)
    for (const double sample : sides[side])
      music[side].push_back(static_cast<float>(std::tanh(gain * sample)));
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
  // This tag tells music players how much silence the encoder has added at both ends, so that they skip it.
  lame_set_bWriteVbrTag(encoder.get(), 1);
  if (lame_init_params(encoder.get()) < 0) throw std::runtime_error(file.string() + ": can't be encoded");

  const int count = static_cast<int>(music[0].size());
  std::vector<unsigned char> bytes(static_cast<size_t>(count * 1.25) + 7200);
  int size = lame_encode_buffer_ieee_float(encoder.get(), music[0].data(), music[1].data(), count,
                                           bytes.data(), static_cast<int>(bytes.size()));
  if (size < 0) throw std::runtime_error(file.string() + ": can't be encoded");
  size += lame_encode_flush(encoder.get(), bytes.data() + size, static_cast<int>(bytes.size()) - size);
  lame_get_lametag_frame(encoder.get(), bytes.data(), bytes.size());  // overwrites the first frame
  writeText(std::string(reinterpret_cast<const char*>(bytes.data()), size), file);
}
