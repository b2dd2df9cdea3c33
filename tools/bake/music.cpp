#include "music.h"

#include <lame/lame.h>

#include <algorithm>
#include <cmath>
#include <complex>
#include <map>
#include <memory>
#include <random>
#include <sstream>

#include "faults.h"
#include "files.h"
#include "sound.h"

namespace {

constexpr double LOUDNESS_OF_MUSIC = 0.12;  // loudness to which the loudest second of each piece is scaled

// Returns the pitch of a note such as "F#3" or "Bb4", in hertz.
double pitchOf(const std::string& note) {
  static const std::map<char, int> semitonesAboveC = {{'C', 0}, {'D', 2}, {'E', 4}, {'F', 5},
                                                      {'G', 7}, {'A', 9}, {'B', 11}};
  const auto letter = semitonesAboveC.find(note.empty() ? ' ' : note[0]);
  const bool isAltered = note.size() == 3 && (note[1] == '#' || note[1] == 'b');
  const bool hasValidLength = note.size() == 2 || isAltered;
  if (letter == semitonesAboveC.end() || !hasValidLength || !std::isdigit(note.back()))
    throw std::runtime_error("'" + note + "' is not a valid note");

  int semitones = letter->second;
  if (isAltered) semitones += note[1] == '#' ? 1 : -1;
  const int octavesAboveA4 = note.back() - '4';
  return 440 * std::exp2((semitones - semitonesAboveC.at('A')) / 12.0 + octavesAboveA4);
}

struct Part {
  std::map<size_t, std::vector<Score::Note>> voices;  // by instrument
  std::map<size_t, double> lengths;                   // of the voices, in beats

  double length() const {
    double longest = 0;
    for (const auto& [_, length] : lengths) longest = std::max(longest, length);
    return longest;
  }
};

// Reads overtones and settings such as "1:1:1 2:0.5:0.7 ring 900 level 0.34 holds". Times are in ms.
Score::Instrument readInstrument(std::istringstream& words) {
  using Instrument = Score::Instrument;
  static const std::map<std::string, double Instrument::*> times = {{"attack", &Instrument::attack},
                                                                    {"ring", &Instrument::ring}};
  static const std::map<std::string, double Instrument::*> amounts = {
      {"level", &Instrument::level},   {"pan", &Instrument::pan},   {"octave", &Instrument::octave},
      {"breath", &Instrument::breath}, {"pick", &Instrument::pick}, {"vibrato", &Instrument::vibrato}};
  Instrument instrument;
  for (std::string word, value; words >> word;) {
    if (word == "holds") {
      instrument.holds = true;
    } else if (const auto time = times.find(word); time != times.end()) {
      words >> value;
      instrument.*time->second = readNumber(value) * 0.001;
    } else if (const auto amount = amounts.find(word); amount != amounts.end()) {
      words >> value;
      instrument.*amount->second = readNumber(value);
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
  constexpr double STRUM = 0.025;                  // beats between the notes of a chord
  double& voiceLength = part.lengths[instrument];  // the next note begins here
  double noteLength = 1;
  std::istringstream words(text);
  for (std::string word; words >> word;) {
    if (word == "|") continue;
    if (const auto phrase = phrases.find(word); phrase != phrases.end()) {
      const Phrases none;  // phrases don't contain others
      readVoice(phrase->second, instrument, none, part);
      continue;
    }
    const size_t slash = word.find('/');
    if (slash != std::string::npos) noteLength = readNumber(word.substr(slash + 1));
    std::istringstream chord(word.substr(0, slash));
    double start = voiceLength;
    for (std::string note; std::getline(chord, note, '+'); start += STRUM)
      if (note != "-") part.voices[instrument].push_back({instrument, start, noteLength, pitchOf(note)});
    voiceLength += noteLength;
  }
}

// Appends a part to the score. Shorter voices are repeated until the part ends.
void playPart(const std::string& name, const Part& part, Score& score) {
  const double partLength = part.length();
  for (const auto& [instrument, notes] : part.voices) {
    const double voiceLength = part.lengths.at(instrument),
                 repetitions = std::round(partLength / voiceLength);
    const bool fits = std::abs(repetitions * voiceLength - partLength) < 0.001;
    if (!fits) throw std::runtime_error("a voice of part '" + name + "' has another length than the part");
    for (int i = 0; i < repetitions; ++i)
      for (Score::Note note : notes) {
        note.at += score.beats + i * voiceLength;
        score.notes.push_back(note);
      }
  }
  score.beats += partLength;
}

// Plays notes into a ring buffer: what sounds beyond the end continues at the beginning.
class Player {
 public:
  explicit Player(const Score& score) : score_(score), random_(1) {
    for (auto& side : sides_) side.resize(static_cast<size_t>(score.beats * 60 / score.tempo / SAMPLE_TIME));
    for (const Score::Note& note : score.notes) play(note);
  }

  std::array<std::vector<double>, 2> sides_;

 private:
  // A sine wave is the imaginary part of a complex number that is rotated from sample to sample.
  using Phasor = std::complex<double>;

  // The sound of one note, to which the functions below add.
  struct Tone {
    const Score::Instrument& instrument;
    double pitch, force;
    double vibratoHertz, vibratoDepth;  // the depth as part of the pitch
    size_t holdEnd;                     // the tone fades from this sample on
    std::vector<double> samples;
  };

  // A random number from -1 to 1, which makes each note a little different.
  double deviation() { return random_() / 2147483648.0 - 1; }

  void play(const Score::Note& note) {
    const Score::Instrument& instrument = score_.instruments[note.instrument];
    const double secondsPerBeat = 60 / score_.tempo, noteSeconds = note.length * secondsPerBeat;
    const double holdSeconds = instrument.holds ? std::max(0.0, noteSeconds - instrument.attack) : 0;
    const double detuning = 0.002 * deviation();  // in octaves
    const double pitch = note.pitch * std::exp2(instrument.octave + detuning);
    const double force = accentOf(note) * (1 + 0.1 * deviation());
    const double vibratoHertz = 5.2 + 0.4 * deviation();
    const double vibratoDepth = instrument.vibrato * std::log(2) / 1200;  // converted from cents
    const size_t attackEnd = samplesOf(instrument.attack), holdEnd = attackEnd + samplesOf(holdSeconds);
    const size_t end = holdEnd + samplesOf(INAUDIBLE_AFTER * instrument.ring);
    Tone tone{instrument, pitch, force, vibratoHertz, vibratoDepth, holdEnd, std::vector<double>(end)};

    for (const SoundRecipe::Partial& partial : instrument.partials) addPartial(tone, partial);
    if (instrument.breath > 0) addBreath(tone);
    for (size_t i = 0; i < attackEnd; ++i) tone.samples[i] *= std::pow(std::sin(TURN / 4 * i / attackEnd), 2);
    if (instrument.pick > 0) addPick(tone);  // after the attack, which would soften it

    // The force of held notes, as of wind instruments, changes their loudness less than that of struck ones.
    const double level = instrument.level * (instrument.holds ? std::pow(force, 0.3) : force);
    // Up to 20 ms late, since nobody plays exactly on the beat
    const double start = note.at * secondsPerBeat + 0.012 + 0.008 * deviation();
    mixIn(tone.samples, static_cast<size_t>(start / SAMPLE_TIME), level, instrument.pan);
  }

  // Adds a note to the music. What sounds beyond the end continues at the beginning.
  void mixIn(const std::vector<double>& samples, size_t start, double level, double pan) {
    const double left = level * std::sqrt(0.5 - 0.5 * pan), right = level * std::sqrt(0.5 + 0.5 * pan);
    const size_t length = sides_[0].size();
    size_t position = start;
    for (const double sample : samples) {
      if (position >= length) position -= length;
      sides_[0][position] += left * sample;
      sides_[1][position] += right * sample;
      ++position;
    }
  }

  // The first note of a bar is the strongest, and notes between beats are soft.
  static double accentOf(const Score::Note& note) {
    const double beatInBar = std::fmod(note.at, 4), partOfBeat = std::fmod(note.at, 1);
    if (beatInBar < 0.2) return 1;
    return partOfBeat < 0.2 ? 0.88 : 0.74;
  }

  // Adds one of the sine waves of which a tone consists.
  void addPartial(Tone& tone, const SoundRecipe::Partial& partial) {
    const double pitch = tone.pitch * partial.pitchRatio, ring = tone.instrument.ring * partial.ringingRatio;
    if (pitch > HIGHEST_PITCH) return;
    // Soft notes also sound duller: their overtones are weaker.
    const double strength = partial.strength * std::pow(tone.force, 0.3 * (partial.pitchRatio - 1));
    const Phasor start = std::polar(strength, TURN * deviation());  // at a random phase
    const size_t end = std::min(tone.samples.size(), tone.holdEnd + samplesOf(INAUDIBLE_AFTER * ring));
    const Phasor atHoldEnd = addWave(tone, 0, tone.holdEnd, start, pitch, /*fading=*/1);
    addWave(tone, tone.holdEnd, end, atHoldEnd, pitch, fadingPerSample(ring));
  }

  // Adds a wave to the samples from `begin` to `end`, and returns its phasor at the end. `fading` is the
  // factor by which the wave gets weaker with each sample.
  Phasor addWave(Tone& tone, size_t begin, size_t end, Phasor wave, double pitch, double fading) {
    constexpr size_t BLOCK = 64;  // vibrato changes the pitch after this many samples
    static_assert(BLOCK % LANES == 0);
    const Phasor steadyRotation = std::polar(1.0, TURN * pitch * SAMPLE_TIME);
    for (size_t i = begin; i < end; i += BLOCK) {
      const Phasor rotation =
          tone.vibratoDepth > 0 ? vibratingRotation(tone, pitch, i * SAMPLE_TIME) : steadyRotation;
      wave = addSteadyWave(tone.samples, i, std::min(end, i + BLOCK), wave, rotation * fading);
    }
    return wave;
  }

  // Adds a wave that is multiplied by `rotation` for each sample. The processor computes LANES samples at the
  // same time (SIMD): the first lane the samples 0, 4, 8 and so on, the second one 1, 5, 9... So `begin` and
  // `end` have to be multiples of LANES, as samplesOf returns them.
  static Phasor addSteadyWave(std::vector<double>& samples, size_t begin, size_t end, Phasor wave,
                              Phasor rotation) {
    std::array<Phasor, LANES + 1> rotations{1};  // by 0, 1, 2... samples
    for (size_t i = 1; i <= LANES; ++i) rotations[i] = rotations[i - 1] * rotation;
    double real[LANES], imaginary[LANES];  // the wave at the next sample of each lane
    for (size_t lane = 0; lane < LANES; ++lane) {
      real[lane] = (wave * rotations[lane]).real();
      imaginary[lane] = (wave * rotations[lane]).imag();
    }
    const double cosine = rotations[LANES].real(), sine = rotations[LANES].imag();
    for (size_t i = begin; i < end; i += LANES)
      for (size_t lane = 0; lane < LANES; ++lane) {
        samples[i + lane] += imaginary[lane];
        const double oldReal = real[lane];
        real[lane] = cosine * real[lane] - sine * imaginary[lane];
        imaginary[lane] = sine * oldReal + cosine * imaginary[lane];
      }
    return {real[0], imaginary[0]};
  }

  // Returns the rotation of a wave from one sample to the next. Vibrato sets in gradually.
  static Phasor vibratingRotation(const Tone& tone, double pitch, double time) {
    const double onset = std::clamp((time - 0.18) / 0.35, 0.0, 1.0);
    const double bend = tone.vibratoDepth * onset * std::sin(TURN * tone.vibratoHertz * time);
    return std::polar(1.0, TURN * (pitch * (1 + bend)) * SAMPLE_TIME);
  }

  // Adds noise around the tone's pitch, as of breath in a flute. It is made by a two-pole resonator, a
  // standard filter that lets only frequencies near its own pass.
  void addBreath(Tone& tone) {
    constexpr double HIGHEST_BREATH = 9000;  // hertz
    const double frequency = std::min(HIGHEST_BREATH, tone.pitch);
    // The closer the radius of the poles is to 1, the narrower is this band, and the stronger the resonance.
    const double radius = 1 - std::min(0.5, tone.pitch * SAMPLE_TIME * 1.5);  // a band of half the pitch
    const double gain = (1 - radius) * 2;                                     // compensates for the resonance
    const double feedback = 2 * radius * std::cos(TURN * frequency * SAMPLE_TIME);
    const double fading = fadingPerSample(tone.instrument.ring);
    double previous = 0, beforePrevious = 0, strength = tone.instrument.breath;
    for (size_t i = 0; i < tone.samples.size(); ++i) {
      if (i >= tone.holdEnd) strength *= fading;
      const double sample = feedback * previous - radius * radius * beforePrevious + gain * deviation();
      beforePrevious = previous;
      previous = sample;
      tone.samples[i] += strength * sample;
    }
  }

  // Adds the knock of a finger or hammer: a very short noise without low frequencies.
  void addPick(Tone& tone) {
    const double fading = fadingPerSample(0.022);
    const size_t end = std::min(tone.samples.size(), static_cast<size_t>(0.04 / SAMPLE_TIME));
    double strength = tone.instrument.pick, lowFrequencies = 0;
    for (size_t i = 0; i < end; ++i) {
      const double noise = deviation();
      lowFrequencies += 0.25 * (noise - lowFrequencies);
      tone.samples[i] += strength * (noise - lowFrequencies);
      strength *= fading;
    }
  }

  // Returns the factor by which a note gets weaker with each sample: to a hundredth in its ringing time.
  static double fadingPerSample(double ring) { return std::exp(-4.6 * SAMPLE_TIME / ring); }

  static constexpr size_t LANES = 4;
  // Returns the number of samples, rounded up to the next multiple of LANES, as addSteadyWave needs it.
  static size_t samplesOf(double seconds) {
    return (static_cast<size_t>(seconds / SAMPLE_TIME) / LANES + 1) * LANES;
  }

  static constexpr double HIGHEST_PITCH = 15000;  // hertz
  static constexpr double INAUDIBLE_AFTER = 1.5;  // times the ringing time of a note

  const Score& score_;
  std::mt19937 random_;
};

// Delays a sound by a number of samples, in a ring buffer.
class Delay {
 public:
  explicit Delay(size_t length) : samples_(length) {}
  double oldest() const { return samples_[at_]; }
  void replaceOldest(double sample) {
    samples_[at_] = sample;
    at_ = at_ + 1 < samples_.size() ? at_ + 1 : 0;
  }

 private:
  std::vector<double> samples_;
  size_t at_ = 0;
};

// Reverberation of one channel: comb filters with ever duller echoes, and all-pass filters that blur them.
class Reverb {
 public:
  explicit Reverb(size_t extraDelay) {
    // The delays are prime numbers, so that their echoes rarely coincide.
    for (const size_t delay : {1103, 1163, 1231, 1303, 1381, 1459, 1543, 1627})
      combs_.push_back({Delay(delay + extraDelay)});
    for (const size_t delay : {557, 389, 271, 191}) allPasses_.emplace_back(delay + extraDelay);
  }

  // Takes the next sample of the music and returns that of its echoes.
  double process(double sample) {
    constexpr double FEEDBACK = 0.86;          // loudness of an echo compared to the one before
    constexpr double ALL_PASS_FEEDBACK = 0.5;  // of the filters that blur the echoes
    // Low-pass filters follow their input by these parts of the difference, and let lower frequencies pass.
    constexpr double BELOW_200_HZ = 0.028, BELOW_7000_HZ = 0.65;

    lowFrequencies_ += BELOW_200_HZ * (sample - lowFrequencies_);
    const double input = sample - lowFrequencies_;  // because low echoes would only drone
    double echoes = 0;
    for (Comb& comb : combs_) {
      const double echo = comb.delay.oldest();
      echoes += echo;
      comb.dulled += BELOW_7000_HZ * (echo - comb.dulled);  // each echo is duller than the one before
      comb.delay.replaceOldest(input + FEEDBACK * comb.dulled);
    }
    for (Delay& delay : allPasses_) {
      const double delayed = delay.oldest();
      delay.replaceOldest(echoes + ALL_PASS_FEEDBACK * delayed);
      echoes = delayed - echoes;
    }
    return echoes;
  }

 private:
  struct Comb {
    Delay delay;
    double dulled = 0;  // the echo without its high frequencies
  };
  std::vector<Comb> combs_;
  std::vector<Delay> allPasses_;
  double lowFrequencies_ = 0;
};

// Adds reverberation to music that repeats: the echoes of its end continue at its beginning.
void addRoom(std::array<std::vector<double>, 2>& sides, double amount) {
  constexpr std::ptrdiff_t PREDELAY = 900, LONGEST_ECHO = 3 * SAMPLE_RATE, SPREAD = 30;  // samples
  const std::array<std::vector<double>, 2> dry = sides;
  const auto length = static_cast<std::ptrdiff_t>(dry[0].size());
  for (size_t side = 0; side < 2; ++side) {
    Reverb reverb(SPREAD * side);  // different echoes on both sides make the room sound wide
    // Negative positions are in the previous repetition, whose echoes are still heard when the music begins.
    for (std::ptrdiff_t i = -std::min(length, LONGEST_ECHO); i < length; ++i) {
      std::ptrdiff_t source = i - PREDELAY;  // the echoes start a little later than the music
      while (source < 0) source += length;
      const double echoes = reverb.process(0.7 * dry[side][source] + 0.3 * dry[1 - side][source]);
      if (i >= 0) sides[side][i] += amount * 0.06 * echoes;
    }
  }
}

// Returns the loudness of the loudest second, without low frequencies that small speakers can't play.
double loudestSecond(const std::array<std::vector<double>, 2>& sides) {
  const double highPass = std::exp(-TURN * 200 * SAMPLE_TIME);  // weakens frequencies below 200 Hz
  std::vector<double> squares(sides[0].size());
  for (const auto& side : sides) {
    double filtered = 0, previousSample = 0;
    for (size_t i = 0; i < side.size(); ++i) {
      filtered = highPass * (filtered + side[i] - previousSample);
      previousSample = side[i];
      squares[i] += filtered * filtered / 2;
    }
  }
  double loudest = 0, sumOfSecond = 0;
  for (size_t i = 0; i < squares.size(); ++i) {
    sumOfSecond += squares[i] - (i >= SAMPLE_RATE ? squares[i - SAMPLE_RATE] : 0);
    loudest = std::max(loudest, sumOfSecond / SAMPLE_RATE);
  }
  return std::sqrt(loudest);
}

}  // namespace

Score readScore(const std::filesystem::path& file) {
  static const std::map<std::string, double Score::*> settings = {
      {"tempo", &Score::tempo}, {"room", &Score::room}, {"loudness", &Score::loudness}};
  Faults faults;
  Score score;
  std::map<std::string, size_t> instruments;
  std::map<std::string, Part> parts;
  Phrases phrases;
  Part* currentPart = nullptr;
  std::istringstream text(readText(file));
  int lineNumber = 0;
  for (std::string line; std::getline(text, line);) {
    ++lineNumber;
    std::istringstream words(line.substr(0, line.find(" # ")));
    std::string first, word, notes;
    if (!(words >> first) || first[0] == '#') continue;
    try {
      if (const auto setting = settings.find(first); setting != settings.end()) {
        words >> word;
        score.*setting->second = readNumber(word);
      } else if (first == "instrument") {
        words >> word;
        instruments[word] = score.instruments.size();
        score.instruments.push_back(readInstrument(words));
      } else if (first == "phrase") {
        words >> word;
        std::getline(words, notes);
        phrases[word] += notes;  // a phrase may have several lines
      } else if (first == "part") {
        words >> word;
        currentPart = &parts[word];
      } else if (first == "play") {
        while (words >> word) {
          const auto part = parts.find(word);
          if (part == parts.end()) throw std::runtime_error("there is no part '" + word + "'");
          playPart(word, part->second, score);
        }
      } else if (currentPart && instruments.contains(first)) {
        std::getline(words, notes);
        readVoice(notes, instruments.at(first), phrases, *currentPart);
      } else {
        throw std::runtime_error("'" + first + "' is an unknown instrument");
      }
    } catch (const std::exception& error) {
      faults.add(file.filename().string() + " line " + std::to_string(lineNumber) + ": " + error.what());
    }
  }
  if (score.notes.empty()) faults.add(file.filename().string() + ": plays nothing");
  faults.throwIfAny();
  return score;
}

Stereo playScore(const Score& score) {
  Player player(score);
  auto& sides = player.sides_;
  addRoom(sides, score.room);
  const double gain = LOUDNESS_OF_MUSIC * std::pow(10, score.loudness / 20) / loudestSecond(sides);
  // Since the music repeats, it can begin at any sample. The quietest one near its start avoids a click
  // there; what came before it is now played at the end.
  size_t quietest = 0;
  const auto strength = [&](size_t at) { return std::abs(sides[0][at]) + std::abs(sides[1][at]); };
  for (size_t i = 1; i < 0.004 * SAMPLE_RATE; ++i)
    if (strength(i) < strength(quietest)) quietest = i;
  for (auto& side : sides) std::ranges::rotate(side, side.begin() + static_cast<std::ptrdiff_t>(quietest));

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
