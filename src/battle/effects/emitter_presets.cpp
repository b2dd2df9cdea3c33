// All particle emitters of the game. A preset has up to four lines: its name, how the particles look, how
// many there are and how long they live, and where they appear and fly. Fields that it doesn't set keep their
// default.
//
// Ranges contain the lowest and the highest value that a particle can get. The units are: frames of 1/60 s
// for `life`, pixels for `spawn` and `radialPosition`, degrees for directions, pixels per frame for `speed`,
// and the change per frame for `speedFade`, `scaleFade` and `fadeInSpeed`. EmitterPreset explains all fields.
#include <algorithm>

#include "battle/effects/particle_emitter.h"

namespace battle {

namespace {

// Describes the particle effects of the battle as constant data and finds one description by its
// name. Four small constexpr functions build the entries that differ from a sibling in only a few
// fields, and the table holds these results next to the entries that are written out. At run time
// only the lookup does work: an effect knows its preset by name, such as "iceBallDust" in the
// trail of the water ball, and `emitterPreset` turns a name into a reference to the table. Nothing
// here changes after compilation, so no order of calls is needed.
constexpr Range anyAngle{0, 359};
// Short names for the two blend modes that the table uses. Both only brighten what lies behind a
// particle, but overlaps build up differently: two layers of brightness 0.5 give 1 with `add`,
// which is already full white, and 0.75 with `screen` (1 - 0.5 * 0.5). That suits `screen` to
// large, overlapping pictures, as in "wellMist" and "kettleFlame". One `auto` declares both, so
// they must have the same type.
constexpr auto add = runtime::BlendMode::add, screen = runtime::BlendMode::screen;

// clang-format off

// Dust that flies away from a destroyed card
constexpr EmitterPreset burstDust(std::string_view name, std::string_view picture) {
  // Serves the dust of ice and earth, so a change here alters both bursts. The dust of air has its
  // own entry, since it also differs in blend mode, count and speed. Speed, fade and life belong
  // together: over a life of 10 to 30 frames, a change of 0.5 to 1 per frame adds up to between 5
  // and 30, which is as large as the starting speed of 8 to 15. Whoever lengthens the life should
  // therefore look at `speedFade` too. No direction is set; the place is given by `radialPosition`
  // instead.
  return {.name = name,
          .picture = picture, .opacity = 0.5, .scale = {1, 2}, .initialRotation = anyAngle,
          .count = 70, .life = {10, 30},
          .spawn = {0, 70}, .radialPosition = {60, 120}, .spray = true, .speed = {8, 15},
          .speedFade = {0.5, 1}, .rotation = {1, 10}};
}

// Green sparks that gather on a unit
constexpr EmitterPreset gatheringSparks(std::string_view name, Range scale) {
  // Shared by "skillSparks" and "healingSparks", which differ only in name and scale. Without the
  // fade, a spark covers between 35 pixels (5 frames * 7) and 150 pixels (15 frames * 10). That is
  // less than 180, the smallest `radialPosition`, so a much longer life or a higher speed could
  // carry sparks across the middle. The fade hardly matters here: it changes the speed by at most
  // 0.3 in a whole life (15 * 0.02).
  return {.name = name,
          .picture = "toxic_spark_image", .blend = add, .scale = scale, .rotateToDirection = true,
          .count = 20, .autoDestroy = false, .life = {5, 15}, .burst = 100,
          .spawn = {0, 90}, .radialPosition = {180, 288}, .magnet = true, .speed = {7, 10},
          .speedFade = {0, 0.02}};
}

// A ring around a unit that can't move
constexpr EmitterPreset flickeringRing(std::string_view name, std::string_view picture) {
  // Equal bounds turn a range into a fixed value: each particle gets a `radialPosition` of exactly
  // 162 pixels, which makes a thin ring instead of a band. The flicker comes from the very short
  // life of 1 to 5 frames, at most a twelfth of a second, after which a particle is gone again. A
  // longer life would make the ring calmer. Neither speed nor direction is set, so both keep the
  // default of EmitterPreset.
  return {.name = name,
          .picture = picture, .blend = add, .scale = {1, 2.5},
          .count = 20, .autoDestroy = false, .life = {1, 5},
          .radialPosition = {162, 162}};
}

// A cloud out of which treasure appears
constexpr EmitterPreset treasureCloud(std::string_view name, std::string_view picture) {
  // Used for "prizeStars" and "treasureDust", which share everything but the picture. The size of
  // the cloud follows from speed and life: a particle flies between 45 pixels (15 frames * 3) and
  // 180 pixels (30 frames * 6), and starts up to 45 pixels from the middle, so the cloud reaches
  // about 225 pixels at most if the speed doesn't fade. The range for `alpha` lets some particles
  // look denser than others.
  return {.name = name,
          .picture = picture, .alpha = {0.35, 0.8}, .scale = {3, 5},
          .count = 20, .life = {15, 30},
          .spawn = {0, 45}, .direction = anyAngle, .speed = {3, 6}};
}

constexpr EmitterPreset presets[] = {
    // Destruction
    {.name = "iceBurst",
     .picture = "ice_piece_", .scale = {0.025, 1.5}, .initialRotation = anyAngle,
     .count = 100, .life = {10, 30},
     .spawn = {10, 70}, .direction = anyAngle, .speed = {10, 25}, .speedFade = {0.5, 1}},
    burstDust("iceBurstDust", /*picture=*/"ice_dust"),
    {.name = "earthBurst",
     .picture = "earth_fragment_", .scale = {0.25, 1.5}, .initialRotation = anyAngle,
     .count = 100, .life = {10, 30},
     .spawn = {10, 70}, .direction = anyAngle, .speed = {10, 25}, .speedFade = {1, 2}},
    burstDust("earthBurstDust", /*picture=*/"earth_dust"),
    {.name = "fireBurst",
     .picture = "flame_", .clipFrames = 20, .blend = add, .scale = {1, 3}, .initialRotation = anyAngle,
     .count = 50, .life = {15, 40},
     .spawn = {0, 150}, .direction = anyAngle, .speed = {10, 15}, .speedFade = {0.2, 0.7}},
    {.name = "airBurstDust",
     .picture = "earth_dust", .blend = add, .opacity = 0.75, .scale = {2, 4}, .initialRotation = anyAngle,
     .count = 50, .life = {10, 30},
     .spawn = {0, 100}, .direction = anyAngle, .speed = {15, 20}},

    // Trails of the balls that carry defeated cards away
    {.name = "iceBallDust",
     .picture = "ice_dust", .scale = {1, 2}, .initialRotation = anyAngle,
     .count = 50, .autoDestroy = false, .life = {10, 20},
     .spawn = {0, 10}, .direction = anyAngle, .speed = {10, 15}, .speedFade = {1, 1.5}},
    {.name = "stoneBallPieces",
     .picture = "earth_fragment_0", .opacity = 0.5, .scale = {0.75, 1.25}, .rotateToDirection = true,
     .autoDestroy = false, .life = {15, 20},
     .spawn = {50, 70}, .direction = anyAngle, .speed = {7, 12}, .speedFade = {0, 0.5}},
    {.name = "stoneBallDirt",
     .picture = "dirt", .opacity = 0.5, .scale = {1.5, 3}, .initialRotation = anyAngle,
     .count = 20, .autoDestroy = false, .life = {10, 20},
     .spawn = {0, 10}, .direction = anyAngle, .speed = {10, 15}, .speedFade = {1, 1.5}},
    {.name = "fireBallSparks",
     .picture = "fire_spark_image", .blend = add, .scale = {0.75, 1.25}, .rotateToDirection = true,
     .count = 30, .autoDestroy = false, .life = {10, 20},
     .spawn = {0, 100}, .direction = anyAngle, .speed = {10, 15}, .speedFade = {0, 0.5}},
    {.name = "airBallSparks",
     .picture = "electric_spark_image", .blend = add, .scale = {0.75, 1.25}, .rotateToDirection = true,
     .count = 30, .autoDestroy = false, .life = {10, 20},
     .direction = anyAngle, .speed = {30, 50}},

    // Hits
    {.name = "hitFlash",
     .picture = "hit", .blend = add, .scale = {0.8, 1.25}, .initialRotation = anyAngle,
     .count = 1, .life = {20, 20}},
    {.name = "smallFlash",
     .picture = "hit", .blend = add, .scale = {0.5, 1}, .initialRotation = anyAngle,
     .count = 1, .life = {20, 20}},
    {.name = "hitSparks",
     .picture = "spark_red", .blend = add, .scale = {0.5, 1},
     .count = 50, .life = {30, 60},
     .spawn = {0, 10}, .direction = anyAngle, .speed = {5, 15}, .speedFade = {0.1, 0.25}},

    // Spells that appear in their cell or leave it
    {.name = "fireSetup",
     .picture = "fire_spark_image", .blend = add, .scale = {0.75, 1.25}, .rotateToDirection = true,
     .count = 30, .life = {20, 60},
     .spawn = {0, 100}, .direction = anyAngle, .speed = {10, 15}, .speedFade = {0, 0.5}},
    {.name = "iceSetup",
     .picture = "ice_piece_", .scale = {1, 1.5}, .initialRotation = anyAngle,
     .count = 20, .flowTime = 50, .life = {10, 40},
     .spawn = {0, 100}, .direction = anyAngle, .speed = {10, 15}, .speedFade = {0.5, 2}, .scaleFade = {0.05, 0.1}},
    {.name = "earthSetup",
     .picture = "earth_fragment_", .scale = {0.75, 1.25}, .rotateToDirection = true,
     .count = 20, .life = {20, 60},
     .spawn = {50, 70}, .direction = anyAngle, .speed = {7, 12}, .speedFade = {0, 0.5}},

    // Skills
    gatheringSparks("skillSparks", /*scale=*/{3, 5}),
    {.name = "beamSparks",
     .picture = "spark_purple", .blend = add, .scale = {2, 3}, .rotateToDirection = true,
     .count = 30, .autoDestroy = false, .life = {3, 5},
     .spawn = {0, 100}, .direction = anyAngle, .speed = {30, 50}, .speedFade = {0, 0.5}},

    // A unit is placed
    {.name = "placementDust",
     .picture = "dust", .opacity = 0.5, .scale = {1, 2}, .initialRotation = anyAngle,
     .count = 70, .life = {10, 30},
     .spawn = {0, 70}, .radialPosition = {120, 160}, .spray = true, .speed = {4, 12}, .speedFade = {0.5, 1}},

    // Surroundings
    {.name = "smoke",
     .picture = "paralax_smoke", .scale = {5, 7},
     .count = 15, .autoDestroy = false, .isBlown = true, .life = {50, 120}, .fadeInSpeed = 0.025,
     .spawnScreens = 1.5, .direction = anyAngle, .speed = {1, 3}, .speedFade = {0, 0.0025}},
    {.name = "embers",
     .picture = "paralax_fire_", .blend = add, .scale = {0.75, 1.25}, .rotateToDirection = true,
     .count = 20, .autoDestroy = false, .life = {30, 100}, .fadeInSpeed = 0.025,
     .spawnScreens = 1.5, .direction = anyAngle, .speed = {2, 5}, .speedFade = {0, 0.01}},
    {.name = "nearEmbers",
     .picture = "paralax_fire_", .blend = add, .scale = {1, 2}, .rotateToDirection = true,
     .count = 20, .autoDestroy = false, .life = {50, 120}, .fadeInSpeed = 0.025,
     .spawnScreens = 1.5, .direction = anyAngle, .speed = {1, 3}, .speedFade = {0, 0.0025}},
    {.name = "snowFog",
     .picture = "paralax_sfog", .scale = {5, 7},
     .count = 15, .autoDestroy = false, .isBlown = true, .life = {50, 100}, .fadeInSpeed = 0.025,
     .spawnScreens = 1.5, .speed = {10, 15}},
    {.name = "snow",
     .picture = "paralax_snow_", .scale = {0.75, 1.25},
     .count = 20, .autoDestroy = false, .life = {30, 100}, .fadeInSpeed = 0.025,
     .spawnScreens = 1.5, .direction = {90, 90}, .speed = {2, 5}, .turbulence = {0, 5}, .directionLimit = {1, 30}},
    {.name = "nearSnow",
     .picture = "paralax_snow_", .scale = {1, 2},
     .count = 20, .autoDestroy = false, .life = {50, 120}, .fadeInSpeed = 0.025,
     .spawnScreens = 1.5, .direction = {90, 90}, .speed = {1, 3}, .turbulence = {0, 5}, .directionLimit = {1, 30}},
    {.name = "dirtyLens",
     .picture = "paralax_bokeh_", .blend = add, .scale = {2, 5}, .initialRotation = anyAngle,
     .count = 5, .autoDestroy = false, .isBlown = true, .life = {50, 120}, .fadeInSpeed = 0.025,
     .spawnScreens = 1},
    {.name = "leaves",
     .picture = "paralax_leaves_", .scale = {0.75, 1.25},
     .count = 20, .autoDestroy = false, .life = {30, 100}, .fadeInSpeed = 0.025,
     .spawnScreens = 1.5, .direction = {60, 120}, .speed = {2, 5}},
    {.name = "nearLeaves",
     .picture = "paralax_leaves_", .scale = {1, 2},
     .count = 20, .autoDestroy = false, .life = {50, 120}, .fadeInSpeed = 0.025,
     .spawnScreens = 1.5, .direction = {60, 120}, .speed = {1, 3}},
    {.name = "wind",
     .picture = "paralax_wind", .scale = {8, 10},
     .count = 15, .autoDestroy = false, .isBlown = true, .life = {50, 100}, .fadeInSpeed = 0.025,
     .spawnScreens = 1.5, .speed = {10, 15}},
    {.name = "sand",
     .picture = "paralax_sand", .scale = {1, 1.5}, .initialRotation = anyAngle,
     .count = 20, .autoDestroy = false, .isBlown = true, .life = {30, 100}, .fadeInSpeed = 0.025,
     .spawnScreens = 1.5, .direction = anyAngle, .speed = {10, 20}},
    {.name = "nearSand",
     .picture = "paralax_sand", .scale = {2, 3}, .initialRotation = anyAngle,
     .count = 20, .autoDestroy = false, .isBlown = true, .life = {50, 120}, .fadeInSpeed = 0.025,
     .spawnScreens = 1.5, .direction = anyAngle, .speed = {10, 20}},

    // Skills of the dungeon, and their lasting effects on a unit
    gatheringSparks("healingSparks", /*scale=*/{1, 2}),
    {.name = "fireDrawnIn",
     .picture = "paralax_fire_1", .blend = add, .scale = {1, 2}, .rotateToDirection = true,
     .count = 20, .autoDestroy = false, .life = {5, 10}, .burst = 100,
     .spawn = {0, 90}, .radialPosition = {180, 180}, .direction = {0, 360}, .magnet = true,
     .speed = {7, 10}, .speedFade = {0, 0.02}},
    {.name = "snowDrawnIn",
     .picture = "paralax_snow_", .scale = {1, 2}, .initialRotation = anyAngle,
     .count = 20, .autoDestroy = false, .life = {10, 20},
     .radialPosition = {250, 400}, .magnet = true, .speed = {10, 18}},
    {.name = "frostShards",
     .picture = "ice_piece_", .scale = {0.6, 1.5}, .initialRotation = anyAngle,
     .count = 10, .autoDestroy = false, .life = {10, 30},
     .spawn = {0, 50}, .direction = {-12, 12}, .speed = {14, 26}},
    {.name = "frostDust",
     .picture = "ice_dust", .opacity = 0.7, .scale = {1.5, 3}, .initialRotation = anyAngle,
     .count = 10, .autoDestroy = false, .life = {10, 30},
     .spawn = {0, 50}, .direction = {-15, 15}, .speed = {12, 22}},
    {.name = "coldRing",
     .picture = "airball0037", .blend = add, .alpha = {0.2, 0.4}, .scale = {1, 2}, .initialRotation = anyAngle,
     .count = 2, .autoDestroy = false, .life = {60, 90}, .fadeInSpeed = 0.05,
     .scaleFade = {-0.08, -0.06}},
    {.name = "evasionDust",
     .picture = "earth_dust", .alpha = {0.05, 0.2}, .scale = {3, 5}, .rotateToDirection = true,
     .count = 20, .autoDestroy = false, .life = {5, 15}, .fadeInSpeed = 0.1, .burst = 100,
     .spawn = {0, 90}, .direction = {0, 360}, .speed = {7, 10}, .speedFade = {0, 0.02}},
    {.name = "pierceSparks",
     .picture = "spark_purple", .blend = add, .scale = {1, 2}, .rotateToDirection = true,
     .count = 10, .autoDestroy = false, .life = {10, 50}, .fadeInSpeed = 0.05,
     .spawn = {0, 10}, .direction = anyAngle, .speed = {0.5, 2}, .speedFade = {0, 0.005}, .turbulence = {2, 3}},
    {.name = "woundDrops",
     .picture = "blood_drop", .alpha = {0.8, 1}, .scale = {1.2, 2}, .randomScale = false,
     .count = 14, .autoDestroy = false, .life = {25, 45}, .fadeInSpeed = 0.2,
     .spawn = {0, 100}, .direction = {85, 95}, .speed = {2, 4}},
    {.name = "poisonCloud",
     .picture = "dust", .opacity = 0.22, .scale = {3, 5}, .initialRotation = anyAngle,
     .count = 10, .autoDestroy = false, .life = {35, 50}, .fadeInSpeed = 0.02,
     .spawn = {0, 126}, .direction = anyAngle, .speed = {0.2, 1}},
    {.name = "burningFlames",
     .picture = "flame_", .clipFrames = 20, .animationSpeed = 5, .blend = add, .alpha = {0.5, 1}, .scale = {1.5, 3},
     .count = 10, .autoDestroy = false, .life = {40, 60},
     .spawn = {0, 100}, .direction = {270, 270}, .speed = {1, 4}},
    flickeringRing("stunRing", /*picture=*/"stun_star"),
    flickeringRing("rootsRing", /*picture=*/"root_tip"),

    {.name = "bossSparks",
     .picture = "spark_red", .blend = add, .scale = {1, 2}, .rotateToDirection = true,
     .count = 20, .autoDestroy = false, .life = {5, 15},
     .radialPosition = {180, 288}, .magnet = true, .speed = {7, 10}},

    // The dungeon: lights, particles that rise from the floor, and treasure
    {.name = "fireLightSparks",
     .picture = "paralax_fire_", .blend = add, .scale = {0.75, 1.25}, .rotateToDirection = true,
     .count = 5, .autoDestroy = false, .life = {50, 100}, .fadeInSpeed = 0.05,
     .spawn = {0, 126}, .direction = anyAngle, .speed = {0.5, 1}, .speedFade = {0, 0.005}, .turbulence = {2, 3}},
    {.name = "fireLightFlames",
     .picture = "flame_", .blend = add, .alpha = {0.25, 0.5}, .scale = {1.5, 2.5},
     .autoDestroy = false, .life = {75, 100}, .fadeInSpeed = 0.01,
     .spawn = {0, 54}, .direction = anyAngle, .speed = {0.5, 1}, .speedFade = {0, 0.005}, .turbulence = {1, 1.5}},
    {.name = "lightSparks",
     .picture = "spark_red", .blend = add, .scale = {0.75, 1.25}, .rotateToDirection = true,
     .count = 5, .autoDestroy = false, .life = {50, 100}, .fadeInSpeed = 0.05,
     .spawn = {0, 10}, .direction = anyAngle, .speed = {0.5, 1}, .speedFade = {0, 0.005}, .turbulence = {1, 1.5}},
    {.name = "wellMist",
     .picture = "dust", .blend = screen, .opacity = 0.15, .alpha = {0.5, 0.8}, .scale = {7, 10},
     .initialRotation = anyAngle,
     .autoDestroy = false, .life = {70, 100}, .fadeInSpeed = 0.005,
     .spawn = {0, 126}, .direction = anyAngle, .speed = {0.2, 0.5}, .speedFade = {0.01, 0.02}},
    {.name = "ventSmoke",
     .picture = "dust", .opacity = 0.5, .alpha = {0.25, 0.5}, .scale = {3, 5}, .initialRotation = anyAngle,
     .autoDestroy = false, .life = {30, 75}, .fadeInSpeed = 0.005,
     .spawn = {0, 126}, .direction = anyAngle, .speed = {1, 1.5}, .speedFade = {0.01, 0.02}},
    {.name = "kettleFlame",
     .picture = "flame_", .clipFrames = 20, .animationSpeed = 5, .blend = screen, .alpha = {0.25, 0.5},
     .scale = {1.5, 3},
     .autoDestroy = false, .life = {25, 50}, .fadeInSpeed = 0.05,
     .spawn = {0, 36}, .direction = {270, 270}, .speed = {1, 2}},
    {.name = "dungeonDust",
     .picture = "dust", .opacity = 0.5, .alpha = {0.15, 0.25}, .scale = {15, 20},
     .count = 15, .autoDestroy = false, .isBlown = true, .life = {150, 260}, .fadeInSpeed = 0.001,
     .spawnScreens = 1.5, .direction = anyAngle, .speed = {0.2, 1}, .speedFade = {0.0001, 0.0015}},
    {.name = "dungeonMotes",
     .picture = "trail", .alpha = {0.1, 0.25}, .scale = {0.75, 1.25}, .rotateToDirection = true,
     .count = 20, .autoDestroy = false, .life = {80, 200}, .fadeInSpeed = 0.01,
     .spawnScreens = 1.5, .direction = anyAngle, .speed = {0.2, 1}, .speedFade = {0, 0.01}, .turbulence = {0, 2}},
    {.name = "dungeonNearMotes",
     .picture = "trail", .alpha = {0.1, 0.25}, .scale = {1, 2}, .rotateToDirection = true,
     .count = 20, .autoDestroy = false, .life = {120, 260}, .fadeInSpeed = 0.01,
     .spawnScreens = 1.5, .direction = anyAngle, .speed = {0.1, 0.5}, .speedFade = {0, 0.0025}, .turbulence = {0, 2}},
    {.name = "treasureSparkle",
     .picture = "star_yellow", .blend = add, .scale = {0.25, 1},
     .autoDestroy = false, .life = {25, 50},
     .spawn = {0, 70}, .direction = {270, 270}, .speed = {1, 2}},
    treasureCloud("prizeStars", /*picture=*/"star_yellow"),
    {.name = "sawSparks",
     .picture = "electric_spark_image", .blend = add, .scale = {0.75, 1.25}, .rotateToDirection = true,
     .count = 50, .autoDestroy = false, .life = {10, 30},
     .spawn = {0, 90}, .direction = anyAngle, .speed = {5, 15}},
    treasureCloud("treasureDust", /*picture=*/"earth_dust"),
    {.name = "chestGlint",
     .picture = "spark_red", .blend = add, .alpha = {0.25, 0.5}, .scale = {1.5, 3},
     .autoDestroy = false, .life = {50, 100}, .fadeInSpeed = 0.05,
     .spawn = {0, 90}, .direction = anyAngle, .speed = {0.5, 1}, .speedFade = {0, 0.005}},
};
// clang-format on

}  // namespace

// Expects the exact name of an entry, including upper and lower case. The compiler doesn't check
// names that are used elsewhere, such as those in the trails of the element balls, so whoever
// renames a preset must also change the places that use it. The name must not be made from a null
// pointer, which a string_view can't hold; CarryingBall::Start, for example, skips the empty
// places of a trail before it emits particles.
const EmitterPreset& emitterPreset(std::string_view name) {
  // Goes through the table from its start and compares the `name` of each entry, which the
  // projection picks out. Whole texts are compared, not pointers or beginnings: "snow" passes over
  // "snowFog", though that stands earlier in the table. The search takes longer the later an entry
  // stands, so code that needs a preset in each frame should keep the reference instead of
  // searching again.
  const auto* found = std::ranges::find(presets, name, &EmitterPreset::name);
  // Without a match, `found` points behind the last entry, where there is nothing to read, so this
  // check has to come before the dereference. Unlike `ballLookOf`, which falls back to the look of
  // fire, this lookup has no substitute: an unknown name such as "fireballSparks" instead of
  // "fireBallSparks" counts as a mistake in the program.
  ASSERT(found != std::end(presets), "no emitter has that name");
  // Refers to the entry itself, not to a copy. The table exists as long as the program runs, so
  // the reference may be kept. It is shared by everyone who asks for that name, and therefore
  // const: values that vary while particles fly must be stored elsewhere, and a variation of a
  // preset needs its own copy.
  return *found;
}

}  // namespace battle
