#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <string_view>

#include "base/record.h"

namespace tamrek {

// What the pages want to hear of as soon as it happens. A new subject is one word here and in
// ui/src/neues.ts.
enum class Neuigkeit {
  bestand,       // lists that are shown may have changed
  hinweise,      // the program's notices
  abgleich,      // how far a sync is
  erinnerungen,  // which reminders are due
  mitarbeiter,   // anything that the assistant's database holds
  rueckfragen,   // what plugins and agents ask the user
  plugins,       // how far an installation is
  dokumente,     // what the user edits, and files that were put into a folder
};
ENUM_TEXTS(Neuigkeit, bestand, hinweise, abgleich, erinnerungen, mitarbeiter, rueckfragen, plugins, dokumente)

// Counts the changes of each subject, and lets a page wait for the next one: while nothing happens, nobody
// does anything. Any thread may call any operation at any time.
class Neuigkeiten {
public:
  using Antworten = std::function<void(std::string json)>;

  void melden(Neuigkeit was);
  uint64_t stand(Neuigkeit was) const;

  // `gesehen` is what the page was answered last, "{}" at first. Answers all counters as soon as one differs
  // from that. Each window waits once: a new question ends the one before.
  void hoeren(const std::string& fenster, std::string_view gesehen, Antworten antworten);
  void vergessen(const std::string& fenster);  // its page has gone

private:
  std::string staende() const;

  mutable std::mutex mutex_;
  std::array<uint64_t, enum_texts(Neuigkeit{}).size()> staende_{};
  std::map<std::string, Antworten> wartende_;
};

// The counter of one subject, for those who report nothing else.
class Neuigkeitszaehler {
public:
  Neuigkeitszaehler(Neuigkeiten& neuigkeiten, Neuigkeit was) : neuigkeiten_(neuigkeiten), was_(was) {}
  void operator++() { neuigkeiten_.melden(was_); }
  uint64_t load() const { return neuigkeiten_.stand(was_); }

private:
  Neuigkeiten& neuigkeiten_;
  Neuigkeit was_;
};

}  // namespace tamrek
