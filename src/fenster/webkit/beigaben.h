#pragma once

#include <filesystem>

namespace fenster {

// What the program carries for its windows and for the process of its pages. Called before either is made.
void beigaben_anmelden();

// Puts a file for that process into this folder, unless it is there. False when that fails.
bool beigabe_ablegen(const char* name, const std::filesystem::path& ordner);

}  // namespace fenster
