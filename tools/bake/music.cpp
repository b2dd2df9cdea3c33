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
  const char letter = note.empty() ? ' ' : note[0];
  const bool isSharp = note.size() == 3 && note[1] == '#';
  const bool isFlat = note.size() == 3 && note[1] == 'b';
  const bool hasValidLength = note.size() == 2 || isSharp || isFlat;
  if (!semitonesAboveC.contains(letter) || !hasValidLength || !std::isdigit(note.back()))
    throw std::runtime_error("'" + note + "' is not a valid note");

  int semitones = semitonesAboveC.at(letter);
  if (isSharp) semitones += 1;
  if (isFlat) semitones -= 1;
  const int semitonesAboveA = semitones - semitonesAboveC.at('A');
  const int octavesAboveA4 = note.back() - '4';
  return 440 * std::exp2(semitonesAboveA / 12.0 + octavesAboveA4);  // A4 is 440 Hz
}

// A part of the music, in which several instruments play at the same time
struct Part {
  std::map<size_t, std::vector<Score::Note>> voices;  // by instrument
  std::map<size_t, double> lengths;                   // of the voices, in beats

  // Returns the length of the longest voice.
  double length() const {
    double longest = 0;
    for (const auto& [instrument, length] : lengths) longest = std::max(longest, length);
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
  std::string word;
  while (words >> word) {
    if (word == "holds") {
      instrument.holds = true;
    } else if (times.contains(word)) {
      double Instrument::*const time = times.at(word);         // a pointer such as &Instrument::attack
      instrument.*time = readNumber(nextWord(words)) * 0.001;  // converts milliseconds into seconds
    } else if (amounts.contains(word)) {
      double Instrument::*const amount = amounts.at(word);
      instrument.*amount = readNumber(nextWord(words));
    } else {
      instrument.partials.push_back(readPartial(word));
    }
  }
  return instrument;
}

using Phrases = std::map<std::string, std::string>;  // the notes of each phrase, by its name

// Reads notes such as "D4 F4/2 D4+A4 -", in which "-" is a rest and "+" forms a chord. A length in beats,
// such as "/2", also applies to the following notes. The name of a phrase stands for its notes.
void readVoice(const std::string& text, size_t instrument, const Phrases& phrases, Part& part) {
  constexpr double STRUM = 0.025;                  // beats between the notes of a chord
  double& voiceLength = part.lengths[instrument];  // the next note begins here
  double noteLength = 1;
  std::istringstream words(text);
  std::string word;
  while (words >> word) {
    if (word == "|") continue;  // separates bars for readers of the file
    if (phrases.contains(word)) {
      const std::string& notes = phrases.at(word);
      readVoice(notes, instrument, /*phrases=*/{}, part);  // phrases don't contain others
      continue;
    }

    const size_t slash = word.find('/');
    const bool hasLength = slash != std::string::npos;
    if (hasLength) noteLength = readNumber(word.substr(slash + 1));
    std::istringstream chord(word.substr(0, slash));  // a single note, or several such as "D4+A4"
    double start = voiceLength;
    std::string note;
    while (std::getline(chord, note, '+')) {
      const bool isRest = note == "-";
      if (!isRest) part.voices[instrument].push_back({instrument, start, noteLength, pitchOf(note)});
      start += STRUM;
    }
    voiceLength += noteLength;
  }
}

// Appends a part to the score. Shorter voices are repeated until the part ends.
void playPart(const std::string& name, const Part& part, Score& score) {
  const double partLength = part.length();
  for (const auto& [instrument, notes] : part.voices) {
    const double voiceLength = part.lengths.at(instrument);
    const double repetitions = std::round(partLength / voiceLength);
    const double playedLength = repetitions * voiceLength;
    const bool fits = std::abs(playedLength - partLength) < 0.001;  // allows for rounding
    if (!fits) throw std::runtime_error("a voice of part '" + name + "' has another length than the part");

    for (int i = 0; i < repetitions; ++i) {
      const double start = score.beats + i * voiceLength;
      for (Score::Note note : notes) {
        note.at += start;
        score.notes.push_back(note);
      }
    }
  }
  score.beats += partLength;
}

// Plays notes into a ring buffer: what sounds beyond the end continues at the beginning.
class Player {
 public:
  // Plays all notes of the score.
  explicit Player(const Score& score) : score_(score), random_(/*seed=*/1) {
    const double seconds = score.beats * 60 / score.tempo;
    const auto numSamples = static_cast<size_t>(seconds / SAMPLE_TIME);
    for (auto& side : sides_) side.resize(numSamples);
    for (const Score::Note& note : score.notes) play(note);
  }

  std::array<std::vector<double>, 2> sides_;  // the samples of the left and the right channel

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
  double deviation() { return random_() / 2147483648.0 - 1; }  // the generator returns 0 to 2^32 - 1

  // Computes the sound of a note, and adds it to the music.
  void play(const Score::Note& note) {
    const Score::Instrument& instrument = score_.instruments[note.instrument];
    const double secondsPerBeat = 60 / score_.tempo;
    const double noteSeconds = note.length * secondsPerBeat;
    const double holdSeconds = instrument.holds ? std::max(0.0, noteSeconds - instrument.attack) : 0;

    const double detuning = 0.002 * deviation();  // in octaves
    const double pitch = note.pitch * std::exp2(instrument.octave + detuning);
    const double force = accentOf(note) * (1 + 0.1 * deviation());
    const double vibratoHertz = 5.2 + 0.4 * deviation();
    const double vibratoDepth = instrument.vibrato * std::log(2) / 1200;  // converted from cents
    const size_t attackEnd = samplesOf(instrument.attack);
    const size_t holdEnd = attackEnd + samplesOf(holdSeconds);
    const size_t end = holdEnd + samplesOf(INAUDIBLE_AFTER * instrument.ring);
    Tone tone{instrument, pitch, force, vibratoHertz, vibratoDepth, holdEnd, std::vector<double>(end)};

    for (const SoundRecipe::Partial& partial : instrument.partials) addPartial(tone, partial);
    if (instrument.breath > 0) addBreath(tone);
    for (size_t i = 0; i < attackEnd; ++i) {  // the tone begins softly
      const double angle = TURN / 4 * i / attackEnd;
      tone.samples[i] *= std::pow(std::sin(angle), 2);
    }
    if (instrument.pick > 0) addPick(tone);  // after the attack, which would soften it

    // The force of held notes, as of wind instruments, changes their loudness less than that of struck ones.
    const double loudnessOfForce = instrument.holds ? std::pow(force, 0.3) : force;
    const double level = instrument.level * loudnessOfForce;
    // Up to 20 ms late, since nobody plays exactly on the beat
    const double start = note.at * secondsPerBeat + 0.012 + 0.008 * deviation();
    const auto firstSample = static_cast<size_t>(start / SAMPLE_TIME);
    mixIn(tone.samples, firstSample, level, instrument.pan);
  }

  // Adds a note to the music. What sounds beyond the end continues at the beginning.
  void mixIn(const std::vector<double>& samples, size_t start, double level, double pan) {
    // With square roots, a note is equally loud at each position between left and right.
    const double left = level * std::sqrt(0.5 - 0.5 * pan);
    const double right = level * std::sqrt(0.5 + 0.5 * pan);
    const size_t length = sides_[0].size();
    size_t position = start;
    for (const double sample : samples) {
      if (position >= length) position -= length;
      sides_[0][position] += left * sample;
      sides_[1][position] += right * sample;
      ++position;
    }
  }

  // Returns how strongly a note is played. The first one of a bar is the strongest, and those between beats
  // are soft.
  static double accentOf(const Score::Note& note) {
    constexpr double TOLERANCE = 0.2;  // in beats; the notes of a chord begin slightly after each other
    const double beatInBar = std::fmod(note.at, 4);
    const double partOfBeat = std::fmod(note.at, 1);
    if (beatInBar < TOLERANCE) return 1;
    if (partOfBeat < TOLERANCE) return 0.88;
    return 0.74;
  }

  // Adds one of the sine waves of which a tone consists. It keeps its strength until `holdEnd`, and then
  // fades.
  void addPartial(Tone& tone, const SoundRecipe::Partial& partial) {
    const double pitch = tone.pitch * partial.pitchRatio;
    const double ring = tone.instrument.ring * partial.ringingRatio;
    if (pitch > HIGHEST_PITCH) return;

    // Soft notes also sound duller: their overtones are weaker.
    const double strength = partial.strength * std::pow(tone.force, 0.3 * (partial.pitchRatio - 1));
    const Phasor start = std::polar(strength, TURN * deviation());  // at a random phase
    const size_t inaudibleFrom = tone.holdEnd + samplesOf(INAUDIBLE_AFTER * ring);
    const size_t end = std::min(tone.samples.size(), inaudibleFrom);
    const Phasor atHoldEnd = addWave(tone, /*begin=*/0, tone.holdEnd, start, pitch, /*fading=*/1);
    addWave(tone, tone.holdEnd, end, atHoldEnd, pitch, fadingPerSample(ring));
  }

  // Adds a wave to the samples from `begin` to `end`, and returns its phasor at the end. `fading` is the
  // factor by which the wave gets weaker with each sample.
  Phasor addWave(Tone& tone, size_t begin, size_t end, Phasor wave, double pitch, double fading) {
    constexpr size_t BLOCK = 64;  // vibrato changes the pitch after this many samples
    static_assert(BLOCK % LANES == 0);
    const bool vibrates = tone.vibratoDepth > 0;
    const Phasor steadyRotation = std::polar(1.0, TURN * pitch * SAMPLE_TIME);
    for (size_t i = begin; i < end; i += BLOCK) {
      const Phasor rotation = vibrates ? vibratingRotation(tone, pitch, i * SAMPLE_TIME) : steadyRotation;
      const size_t blockEnd = std::min(end, i + BLOCK);
      wave = addSteadyWave(tone.samples, i, blockEnd, wave, rotation * fading);
    }
    return wave;
  }

  // Adds a wave that is multiplied by `rotation` for each sample, and returns its phasor at the end. The
  // processor computes LANES samples at the same time (SIMD): the first lane the samples 0, 4, 8 and so on,
  // the second one 1, 5, 9... So `begin` and `end` have to be multiples of LANES, as samplesOf returns them.
  static Phasor addSteadyWave(std::vector<double>& samples, size_t begin, size_t end, Phasor wave,
                              Phasor rotation) {
    std::array<Phasor, LANES + 1> rotations{1};  // by 0, 1, 2... samples
    for (size_t i = 1; i <= LANES; ++i) rotations[i] = rotations[i - 1] * rotation;
    double real[LANES], imaginary[LANES];  // the wave at the next sample of each lane
    for (size_t lane = 0; lane < LANES; ++lane) {
      const Phasor atFirstSample = wave * rotations[lane];
      real[lane] = atFirstSample.real();
      imaginary[lane] = atFirstSample.imag();
    }

    // From here on, complex numbers are multiplied by hand, because the compiler can then use SIMD.
    const double cosine = rotations[LANES].real();  // each lane moves on by LANES samples
    const double sine = rotations[LANES].imag();
    for (size_t i = begin; i < end; i += LANES)
      for (size_t lane = 0; lane < LANES; ++lane) {
        samples[i + lane] += imaginary[lane];
        const double oldReal = real[lane];
        real[lane] = cosine * real[lane] - sine * imaginary[lane];
        imaginary[lane] = sine * oldReal + cosine * imaginary[lane];
      }
    return {real[0], imaginary[0]};  // the first lane has arrived at the sample `end`
  }

  // Returns the rotation of a wave from one sample to the next. Vibrato sets in gradually.
  static Phasor vibratingRotation(const Tone& tone, double pitch, double time) {
    const double onset = std::clamp((time - 0.18) / 0.35, 0.0, 1.0);  // rises from 0.18 to 0.53 seconds
    const double bend = tone.vibratoDepth * onset * std::sin(TURN * tone.vibratoHertz * time);
    const double bentPitch = pitch * (1 + bend);
    return std::polar(1.0, TURN * bentPitch * SAMPLE_TIME);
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
    double previous = 0;
    double beforePrevious = 0;
    double strength = tone.instrument.breath;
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
    const double fading = fadingPerSample(/*ring=*/0.022);
    const auto inaudibleFrom = static_cast<size_t>(0.04 / SAMPLE_TIME);
    const size_t end = std::min(tone.samples.size(), inaudibleFrom);
    double strength = tone.instrument.pick;
    double lowFrequencies = 0;  // of the noise
    for (size_t i = 0; i < end; ++i) {
      const double noise = deviation();
      lowFrequencies += 0.25 * (noise - lowFrequencies);  // follows the noise slowly (a low-pass filter)
      tone.samples[i] += strength * (noise - lowFrequencies);
      strength *= fading;
    }
  }

  // Returns the factor by which a note gets weaker with each sample: to a hundredth in its ringing time,
  // which is given in seconds.
  static double fadingPerSample(double ring) { return std::exp(-4.6 * SAMPLE_TIME / ring); }

  static constexpr size_t LANES = 4;
  // Returns the number of samples, rounded up to the next multiple of LANES, as addSteadyWave needs it.
  static size_t samplesOf(double seconds) {
    const auto numSamples = static_cast<size_t>(seconds / SAMPLE_TIME);
    return (numSamples / LANES + 1) * LANES;
  }

  static constexpr double HIGHEST_PITCH = 15000;  // hertz
  static constexpr double INAUDIBLE_AFTER = 1.5;  // times the ringing time of a note

  const Score& score_;
  std::mt19937 random_;
};

// Delays a sound by a number of samples. `samples_` is a ring buffer.
class Delay {
 public:
  explicit Delay(size_t length) : samples_(length) {}
  double oldest() const { return samples_[oldestIndex_]; }
  void replaceOldest(double sample) {
    samples_[oldestIndex_] = sample;
    ++oldestIndex_;
    if (oldestIndex_ == samples_.size()) oldestIndex_ = 0;
  }

 private:
  std::vector<double> samples_;
  size_t oldestIndex_ = 0;
};

// Reverberation of one channel: comb filters with ever duller echoes, and all-pass filters that blur them.
class Reverb {
 public:
  // `extraDelay` is added to each delay, in samples.
  explicit Reverb(size_t extraDelay) {
    // The delays are prime numbers, so that their echoes rarely coincide.
    for (const size_t delay : {1103, 1163, 1231, 1303, 1381, 1459, 1543, 1627}) {
      combs_.push_back({Delay(delay + extraDelay)});
    }
    for (const size_t delay : {557, 389, 271, 191}) allPasses_.emplace_back(delay + extraDelay);
  }

  // Takes the next sample of the music and returns that of its echoes.
  double process(double sample) {
    constexpr double FEEDBACK = 0.86;          // loudness of an echo compared to the one before
    constexpr double ALL_PASS_FEEDBACK = 0.5;  // of the filters that blur the echoes
    // Low-pass filters follow their input by these parts of the difference, and let lower frequencies pass.
    constexpr double BELOW_200_HZ = 0.028;
    constexpr double BELOW_7000_HZ = 0.65;

    lowFrequencies_ += BELOW_200_HZ * (sample - lowFrequencies_);
    const double input = sample - lowFrequencies_;  // because low echoes would only drone
    double echoes = 0;
    for (Comb& comb : combs_) {
      const double echo = comb.delay.oldest();
      echoes += echo;
      comb.dulled += BELOW_7000_HZ * (echo - comb.dulled);  // each echo is duller than the one before
      comb.delay.replaceOldest(input + FEEDBACK * comb.dulled);
    }

    // The all-pass filters
    for (Delay& delay : allPasses_) {
      const double delayed = delay.oldest();
      delay.replaceOldest(echoes + ALL_PASS_FEEDBACK * delayed);
      echoes = delayed - echoes;
    }
    return echoes;
  }

 private:
  // A filter whose echo is repeated, duller each time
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
  // In samples
  constexpr std::ptrdiff_t PREDELAY = 900;  // the echoes start a little later than the music
  constexpr std::ptrdiff_t LONGEST_ECHO = 3 * SAMPLE_RATE;
  constexpr std::ptrdiff_t SPREAD = 30;  // different echoes on both sides make the room sound wide

  const std::array<std::vector<double>, 2> dry = sides;  // without echoes
  const auto length = static_cast<std::ptrdiff_t>(dry[0].size());
  for (size_t side = 0; side < 2; ++side) {
    Reverb reverb(/*extraDelay=*/SPREAD * side);
    const std::vector<double>& thisSide = dry[side];
    const std::vector<double>& otherSide = dry[1 - side];
    // Negative positions are in the previous repetition, whose echoes are still heard when the music begins.
    const std::ptrdiff_t start = -std::min(length, LONGEST_ECHO);
    for (std::ptrdiff_t i = start; i < length; ++i) {
      std::ptrdiff_t source = i - PREDELAY;
      while (source < 0) source += length;
      const double echoes = reverb.process(0.7 * thisSide[source] + 0.3 * otherSide[source]);
      if (i >= 0) sides[side][i] += amount * 0.06 * echoes;
    }
  }
}

// Returns the loudness of the loudest second, without low frequencies that small speakers can't play.
double loudestSecond(const std::array<std::vector<double>, 2>& sides) {
  const double highPass = std::exp(-TURN * 200 * SAMPLE_TIME);  // weakens frequencies below 200 Hz
  std::vector<double> squares(sides[0].size());                 // the mean of both sides
  for (const auto& side : sides) {
    double filtered = 0;  // the current sample without low frequencies
    double previousSample = 0;
    for (size_t i = 0; i < side.size(); ++i) {
      filtered = highPass * (filtered + side[i] - previousSample);
      previousSample = side[i];
      squares[i] += filtered * filtered / 2;
    }
  }

  double loudest = 0;
  double sumOfSecond = 0;  // of the second that ends at the current sample
  for (size_t i = 0; i < squares.size(); ++i) {
    const double squareBeforeSecond = i >= SAMPLE_RATE ? squares[i - SAMPLE_RATE] : 0;
    sumOfSecond += squares[i] - squareBeforeSecond;
    loudest = std::max(loudest, sumOfSecond / SAMPLE_RATE);
  }
  return std::sqrt(loudest);
}

// Reads a score line by line.
class ScoreReader {
 public:
  // Throws if the line is faulty.
  void readLine(const std::string& line) {
    const std::string withoutComment = line.substr(0, line.find(" # "));
    std::istringstream words(withoutComment);
    const std::string first = nextWord(words);
    const bool isEmpty = first.empty() || first[0] == '#';
    if (isEmpty) return;

    if (first == "tempo") {
      score.tempo = readNumber(nextWord(words));
    } else if (first == "room") {
      score.room = readNumber(nextWord(words));
    } else if (first == "loudness") {
      score.loudness = readNumber(nextWord(words));
    } else if (first == "instrument") {
      const std::string name = nextWord(words);
      instruments_[name] = score.instruments.size();
      score.instruments.push_back(readInstrument(words));
    } else if (first == "phrase") {
      const std::string name = nextWord(words);
      phrases_[name] += restOfLine(words);  // a phrase may have several lines
    } else if (first == "part") {
      const std::string name = nextWord(words);
      currentPart_ = &parts_[name];
    } else if (first == "play") {
      playParts(words);
    } else if (currentPart_ && instruments_.contains(first)) {  // a voice of this instrument
      readVoice(restOfLine(words), instruments_.at(first), phrases_, *currentPart_);
    } else {
      throw std::runtime_error("'" + first + "' is an unknown instrument");
    }
  }

  Score score;

 private:
  static std::string restOfLine(std::istringstream& words) {
    std::string rest;
    std::getline(words, rest);
    return rest;
  }

  // `names` are the names of parts, such as "spark fire fire".
  void playParts(std::istringstream& names) {
    std::string name;
    while (names >> name) {
      if (!parts_.contains(name)) throw std::runtime_error("there is no part '" + name + "'");
      playPart(name, parts_.at(name), score);
    }
  }

  std::map<std::string, size_t> instruments_;  // their indexes in the score
  std::map<std::string, Part> parts_;
  Phrases phrases_;
  Part* currentPart_ = nullptr;  // null before the first part
};

}  // namespace

Score readScore(const std::filesystem::path& file) {
  ScoreReader reader;
  Faults faults;
  const std::string fileName = file.filename().string();
  std::istringstream text(readText(file));
  int lineNumber = 0;
  std::string line;
  while (std::getline(text, line)) {
    ++lineNumber;
    try {
      reader.readLine(line);
    } catch (const std::exception& error) {
      faults.add(fileName + " line " + std::to_string(lineNumber) + ": " + error.what());
    }
  }
  if (reader.score.notes.empty()) faults.add(fileName + ": plays nothing");
  faults.throwIfAny();
  return reader.score;
}

// Since the music repeats, it can begin at any sample. Returns the quietest one near its start, which avoids
// a click there.
static size_t quietestStart(const std::array<std::vector<double>, 2>& sides) {
  const auto strength = [&](size_t sample) {
    return std::abs(sides[0][sample]) + std::abs(sides[1][sample]);
  };
  constexpr double SEARCHED_SECONDS = 0.004;
  size_t quietest = 0;
  for (size_t i = 1; i < SEARCHED_SECONDS * SAMPLE_RATE; ++i) {
    if (strength(i) < strength(quietest)) quietest = i;
  }
  return quietest;
}

// Returns the sound of a score. It can be repeated without a gap.
Stereo playScore(const Score& score) {
  Player player(score);
  auto& sides = player.sides_;
  addRoom(sides, score.room);
  const double relativeLoudness = std::pow(10, score.loudness / 20);  // converted from decibels
  const double gain = LOUDNESS_OF_MUSIC * relativeLoudness / loudestSecond(sides);

  // What came before the new start is now played at the end.
  const auto start = static_cast<std::ptrdiff_t>(quietestStart(sides));
  for (auto& side : sides) std::ranges::rotate(side, side.begin() + start);

  Stereo music;
  for (size_t side = 0; side < 2; ++side) {
    for (const double sample : sides[side]) {
      const double limited = std::tanh(gain * sample);  // from -1 to 1
      music[side].push_back(static_cast<float>(limited));
    }
  }
  return music;
}

// Writes an MP3 file.
void writeMusic(const Stereo& music, const std::filesystem::path& file) {
  const std::unique_ptr<lame_global_flags, int (*)(lame_global_flags*)> encoder(lame_init(), lame_close);
  lame_set_num_channels(encoder.get(), 2);
  lame_set_in_samplerate(encoder.get(), SAMPLE_RATE);
  lame_set_out_samplerate(encoder.get(), SAMPLE_RATE);
  lame_set_VBR(encoder.get(), vbr_abr);  // a variable bit rate, with this average
  lame_set_VBR_mean_bitrate_kbps(encoder.get(), 80);
  lame_set_mode(encoder.get(), JOINT_STEREO);
  // This tag tells music players how much silence the encoder has added at both ends, so that they skip it.
  lame_set_bWriteVbrTag(encoder.get(), 1);
  if (lame_init_params(encoder.get()) < 0) throw std::runtime_error(file.string() + ": can't be encoded");

  const int count = static_cast<int>(music[0].size());
  // The encoder needs a buffer of this size in the worst case, as its documentation says.
  std::vector<unsigned char> bytes(static_cast<size_t>(count * 1.25) + 7200);
  const int bufferSize = static_cast<int>(bytes.size());
  int size = lame_encode_buffer_ieee_float(encoder.get(), music[0].data(), music[1].data(), count,
                                           bytes.data(), bufferSize);
  if (size < 0) throw std::runtime_error(file.string() + ": can't be encoded");
  size += lame_encode_flush(encoder.get(), bytes.data() + size, bufferSize - size);
  lame_get_lametag_frame(encoder.get(), bytes.data(), bytes.size());  // overwrites the first frame
  const std::string encoded(reinterpret_cast<const char*>(bytes.data()), size);
  writeText(encoded, file);
}
