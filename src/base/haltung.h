#pragma once

#include <chrono>
#include <string_view>

// Who keeps all others from what everybody needs, and for how long: for the performance log.
namespace tamrek::leistung {

// What the calling thread does as long as this lives: a command or a task of the background. The name
// outlives it.
class Taetigkeit {
public:
  explicit Taetigkeit(std::string_view name);
  ~Taetigkeit();
  Taetigkeit(const Taetigkeit&) = delete;

private:
  std::string_view vorher_;
};

// How long the calling thread kept all others from something that everybody needs. The log gets the longest
// hold of each activity: the last line for one is its record.
inline constexpr std::chrono::milliseconds kurz_gehalten{20};  // less is not worth a line
void gehalten(std::string_view was, std::chrono::nanoseconds dauer);

}  // namespace tamrek::leistung
