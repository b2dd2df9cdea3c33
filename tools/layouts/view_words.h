// Describes in words what players see in the lobby's views.
#pragma once

#include <filesystem>
#include <string>

// Describes all views with their sample data, in English. Buttons are in square brackets, pictures in angle
// brackets:
//
//   screen_matchmaking
//     <room_frost>
//     [<mode_duel> PvP DUEL]
//     [disabled: <mode_arena> ARENA]
//
// The text is the same on each machine and day. For that, the function sets the time zone to UTC.
// `folder` contains the program's files, see runtime::Files.
std::string describeViews(const std::filesystem::path& folder = {});
