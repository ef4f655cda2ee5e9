#pragma once

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <future>
#include <memory>
#include <optional>
#include <string_view>
#include <vector>

#include "search/index.h"

namespace tamrek_search {

// The answer of a task that may have been dropped, because the index was closed.
template <class T>
Result<T> abgeholt(std::future<Result<T>>& antwort) {
  try {
    return antwort.get();
  } catch (const std::future_error&) {
    return std::unexpected(SearchError::vector("geschlossen"));
  }
}

// The vector half of the index. Any thread may use it.
//
// The library that holds the vectors is called on a thread of its own. Changes return at once and are done in
// order; only who wants an answer waits for it. So whoever holds the kernel never waits for the library.
class Vektorindex {
public:
  // Without a folder everything stays in memory. Reads its files at once and waits for that as long as
  // `geduld` says; without any, they are read when they are first needed.
  Vektorindex(const std::optional<std::filesystem::path>& ordner, const IndexSettings& settings);
  ~Vektorindex();
  Vektorindex(const Vektorindex&) = delete;

  void laden();  // soon needed: begins to read the files

  // What the changes so far lead to, whether they are done already or not. Before the files are read, that is
  // all they know.
  uint64_t breite() const;
  uint64_t anzahl() const;
  bool hat(std::string_view key) const;
  bool geladen() const;
  Vektorstand stand() const;

  Result<void> ablegen(std::string_view key, std::vector<float> vektor);  // replaces an older one
  void entfernen(std::string_view key);
  // Writes the changes when they are many, or any at all with `force`; answers whether it does.
  bool sichern(bool force);
  // All vectors of an account, whether anybody still knows its mail or not; the files keep nothing of them.
  // With many others that takes its time, and fails when the program ends before.
  std::future<Result<void>> konto_entfernen(std::string_view konto);
  // Starts over without vectors when the width is another one, or in any case; answers whether it does.
  bool breite_setzen(uint64_t breite, bool auf_jeden_fall = false);

  // Waits for the library.
  Result<std::vector<Hit>> suchen(const std::vector<float>& query, uint64_t k) const;
  // Until all changes so far are done. Answers the first failure since the last call.
  Result<void> abwarten(std::chrono::milliseconds hoechstens = std::chrono::minutes(5)) const;
  // Take no more changes, and let go of the folder once those so far are done. The second doesn't wait for
  // that, as the end otherwise does.
  void schliessen();
  void loslassen();

private:
  struct Werkstatt;
  std::shared_ptr<Werkstatt> werkstatt_;
};

}  // namespace tamrek_search
