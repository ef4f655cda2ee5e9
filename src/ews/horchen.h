#pragma once

#include <chrono>
#include <optional>
#include <string>
#include <string_view>

namespace tamrek_ews {

// What the backend keeps between two calls of watch(): Exchange collects events while the caller syncs.
struct Abo {
  std::string kennung, ordner;  // no subscription without an id
  std::string wasserstand;      // without streaming: up to where the events are known
  bool strom = true;
  bool nachsehen = false;  // the last stream was cut off, and what it was to tell may be lost with it
  std::chrono::steady_clock::time_point gemacht{};

  bool nur_abfragen = false;  // for the rest of the backend's life
  int stumm = 0;              // connections in a row that brought no byte
};

// Cuts a stream of answers without separators into single ones.
class Umschlaege {
public:
  void anfuegen(std::string_view stueck) { text_ += stueck; }
  std::optional<std::string> naechster();
  bool zu_gross() const { return text_.size() > 16 << 20; }

private:
  std::string text_;
  size_t gesucht_ = 0;  // up to here there is no end of an answer
};

}  // namespace tamrek_ews
