#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

// The program's log: one line for each thing that took noticeably long or went wrong in the background.
// Failures of the log are silent.
namespace tamrek::leistung {

// Moves a log of 4 MiB or more aside and opens `leistung.log` in the data directory. Once, at start.
void oeffnen(const std::filesystem::path& datenverzeichnis);

void schreiben(std::string_view art, uint64_t millisekunden, std::string_view text);

// What went wrong in the background, where nobody waits for an answer. The user can open and send this log,
// so mail addresses, keys and whatever stands in German quotation marks are left out of it.
void fehler(std::string_view text);

std::optional<std::filesystem::path> pfad();
std::optional<std::string> auszug();  // the whole log, none when it is no readable text
uint64_t zeilen();                    // records of this run, whether they reached the file or not
int64_t laengste_blockade_ms();

// Watches the window's thread until the program ends. `post` runs a task there soon, or answers false when
// the event loop has ended.
void fenster_bewachen(const std::function<bool(std::function<void()>)>& post);

// Measures a stretch of work and records it when it took at least `ab_ms`.
class Messung {
public:
  Messung(std::string_view art, uint64_t ab_ms) : art_(art), ab_ms_(ab_ms) {}
  uint64_t ms() const {
    return static_cast<uint64_t>(
        std::chrono::duration_cast<std::chrono::milliseconds>(std::chrono::steady_clock::now() - beginn_)
            .count());
  }
  void ende(std::string_view text) const {
    if (const uint64_t dauer = ms(); dauer >= ab_ms_) schreiben(art_, dauer, text);
  }

private:
  std::string art_;
  uint64_t ab_ms_;
  std::chrono::steady_clock::time_point beginn_ = std::chrono::steady_clock::now();
};

}  // namespace tamrek::leistung
