#include "store/auszug.h"

#include <algorithm>
#include <set>
#include <string>
#include <string_view>
#include <tuple>
#include <vector>

namespace tamrek_store {

namespace {

constexpr size_t laenge = 12;  // words

struct Stelle {
  int ausdruck = 0, spalte = 0, wort = 0;
};

// The part that holds most of what was sought. The subject is shown anyway, so the text comes first, which is
// the last column.
struct Teil {
  size_t erste = 0, letzte = 0, ausdruecke = 0;
  int spalte = 0;
  auto rang(int text) const { return std::tuple(ausdruecke, spalte == text, letzte - erste); }
};

Teil bester_teil(const std::vector<Stelle>& stellen, int text) {
  Teil bester;
  for (size_t i = 0; i < stellen.size(); ++i) {
    Teil teil{.erste = i, .spalte = stellen[i].spalte};
    std::set<int> ausdruecke;
    for (size_t j = i; j < stellen.size() && stellen[j].spalte == teil.spalte &&
                       stellen[j].wort < stellen[i].wort + static_cast<int>(laenge);
         ++j) {
      ausdruecke.insert(stellen[j].ausdruck);
      teil.letzte = j;
    }
    teil.ausdruecke = ausdruecke.size();
    if (teil.rang(text) > bester.rang(text)) bester = teil;
  }
  return bester;
}

// The words of a text up to a certain one.
struct Worte {
  struct Wort {
    size_t von, bis;  // bytes
  };
  std::string_view text;
  size_t genug;
  std::vector<Wort> alle;

  static int eines(void* ziel, int, const char*, int, int von, int bis) noexcept {
    auto& worte = *static_cast<Worte*>(ziel);
    worte.alle.push_back({static_cast<size_t>(von), static_cast<size_t>(bis)});
    return worte.alle.size() < worte.genug ? SQLITE_OK : SQLITE_DONE;
  }
  bool beginnt_satz(size_t wort) const {
    const size_t davor = text.substr(0, alle[wort].von).find_last_not_of(" \t\r\n");
    return davor == text.npos || text[davor] == '.' || text[davor] == ':';
  }
};

}  // namespace

void auszug(const Fts5ExtensionApi* api, Fts5Context* suche, sqlite3_context* antwort, int,
            sqlite3_value**) noexcept {
  int anzahl = 0;
  int rc = api->xInstCount(suche, &anzahl);
  std::vector<Stelle> stellen(static_cast<size_t>(rc == SQLITE_OK ? anzahl : 0));
  for (int i = 0; Stelle & stelle : stellen)
    if (rc == SQLITE_OK) rc = api->xInst(suche, i++, &stelle.ausdruck, &stelle.spalte, &stelle.wort);
  if (rc != SQLITE_OK) return sqlite3_result_error_code(antwort, rc);
  if (stellen.empty()) return sqlite3_result_text(antwort, "", 0, SQLITE_STATIC);

  const Teil teil = bester_teil(stellen, api->xColumnCount(suche) - 1);
  const auto erstes = static_cast<size_t>(stellen[teil.erste].wort),
             letztes = static_cast<size_t>(stellen[teil.letzte].wort);
  const char* zeichen = nullptr;
  int bytes = 0;
  rc = api->xColumnText(suche, teil.spalte, &zeichen, &bytes);
  Worte worte{.text = {zeichen, static_cast<size_t>(rc == SQLITE_OK ? bytes : 0)},
              .genug = erstes + laenge + 1};
  if (rc == SQLITE_OK) rc = api->xTokenize(suche, zeichen, bytes, &worte, Worte::eines);
  if (rc != SQLITE_OK && rc != SQLITE_DONE) return sqlite3_result_error_code(antwort, rc);
  if (worte.alle.size() <= letztes) return sqlite3_result_error_code(antwort, SQLITE_CORRUPT_VTAB);

  // From the beginning of its sentence, if that is near enough, or else in the middle.
  const size_t rand = (laenge - 1 - (letztes - erstes)) / 2;
  size_t von =
      std::min(erstes - std::min(erstes, rand), worte.alle.size() - std::min(worte.alle.size(), laenge));
  for (size_t wort = erstes + 1; wort-- > 0 && wort + laenge > letztes;)
    if (worte.beginnt_satz(wort)) {
      von = wort;
      break;
    }
  const size_t bis = std::min(von + laenge, worte.alle.size());

  std::string ergebnis = von ? "…" : "";
  size_t steht = von ? worte.alle[von].von : 0;
  const auto weiter = [&](size_t ende) {
    ergebnis += worte.text.substr(steht, ende - steht);
    steht = ende;
  };
  for (size_t i = teil.erste; i <= teil.letzte; ++i) {
    const auto wort = static_cast<size_t>(stellen[i].wort);
    const size_t ende = wort + static_cast<size_t>(api->xPhraseSize(suche, stellen[i].ausdruck));
    if (ende > bis || worte.alle[wort].von < steht) continue;
    weiter(worte.alle[wort].von);
    ergebnis += '\x0e';
    weiter(worte.alle[ende - 1].bis);
    ergebnis += '\x0f';
  }
  const bool geht_weiter = bis < worte.alle.size();
  weiter(geht_weiter ? worte.alle[bis - 1].bis : worte.text.size());
  if (geht_weiter) ergebnis += "…";
  sqlite3_result_text(antwort, ergebnis.data(), static_cast<int>(ergebnis.size()), SQLITE_TRANSIENT);
}

}  // namespace tamrek_store
