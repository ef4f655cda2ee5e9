#include "store/rang.h"

#include <sqlite3.h>

#include <cmath>
#include <memory>
#include <vector>

#include "store/auszug.h"

namespace tamrek_store {

namespace {

// What stays the same for all rows of a search.
struct Suchwerte {
  struct Ausdruck {
    double gewicht = 0;  // how rare it is
    double anzahl = 0;   // in the current row, weighted by column
  };
  std::vector<Ausdruck> ausdruecke;
  std::vector<double> spalten;  // weights
  double mittlere_laenge = 0;
};

int suchwerte(const Fts5ExtensionApi& api, Fts5Context* suche, int n, sqlite3_value** werte,
              Suchwerte& daten) {
  sqlite3_int64 zeilen = 0, worte = 0;
  if (const int rc = api.xRowCount(suche, &zeilen); rc != SQLITE_OK) return rc;
  if (const int rc = api.xColumnTotalSize(suche, -1, &worte); rc != SQLITE_OK) return rc;
  daten.mittlere_laenge = static_cast<double>(worte) / static_cast<double>(zeilen);
  for (int i = 1; i < n; ++i) daten.spalten.push_back(sqlite3_value_double(werte[i]));
  daten.spalten.resize(static_cast<size_t>(api.xColumnCount(suche)), 1);

  // A single one weighs the same in every row, so how rare it is need not be counted.
  if (api.xPhraseCount(suche) == 1) {
    daten.ausdruecke.push_back({1});
    return SQLITE_OK;
  }
  for (int i = 0; i < api.xPhraseCount(suche); ++i) {
    sqlite3_int64 treffer = 0;
    const auto zaehlen = [](const Fts5ExtensionApi*, Fts5Context*, void* treffer) {
      ++*static_cast<sqlite3_int64*>(treffer);
      return SQLITE_OK;
    };
    if (const int rc = api.xQueryPhrase(suche, i, &treffer, zaehlen); rc != SQLITE_OK) return rc;
    const double gewicht =
        std::log((static_cast<double>(zeilen - treffer) + 0.5) / (static_cast<double>(treffer) + 0.5));
    daten.ausdruecke.push_back({gewicht > 0 ? gewicht : 1e-6});
  }
  return SQLITE_OK;
}

// The sum of the numbers in the blob: seven bits a byte, the highest first, all but the last byte marked.
double laenge(sqlite3_value* groessen) {
  const auto* bytes = static_cast<const unsigned char*>(sqlite3_value_blob(groessen));
  uint64_t summe = 0, zahl = 0;
  for (int i = 0; i < sqlite3_value_bytes(groessen); ++i) {
    zahl = zahl << 7 | (bytes[i] & 0x7f);
    if (bytes[i] & 0x80) continue;
    summe += zahl;
    zahl = 0;
  }
  return static_cast<double>(summe);
}

void rang(const Fts5ExtensionApi* api, Fts5Context* suche, sqlite3_context* antwort, int n,
          sqlite3_value** werte) noexcept {
  if (n < 1) return sqlite3_result_error(antwort, "rang() needs the sizes", -1);
  auto* daten = static_cast<Suchwerte*>(api->xGetAuxdata(suche, 0));
  if (!daten) {
    auto neu = std::make_unique<Suchwerte>();
    int rc = suchwerte(*api, suche, n, werte, *neu);
    daten = neu.release();
    const int gemerkt =
        api->xSetAuxdata(suche, daten, [](void* alte) { delete static_cast<Suchwerte*>(alte); });
    if (rc == SQLITE_OK) rc = gemerkt;
    if (rc != SQLITE_OK) return sqlite3_result_error_code(antwort, rc);
  }

  constexpr double k1 = 1.2, b = 0.75;
  const double daempfung = k1 * (1 - b + b * laenge(werte[0]) / daten->mittlere_laenge);
  double summe = 0;
  for (int i = 0; Suchwerte::Ausdruck & ausdruck : daten->ausdruecke) {
    ausdruck.anzahl = 0;
    Fts5PhraseIter stelle;
    int spalte = 0, wort = 0;
    if (const int rc = api->xPhraseFirst(suche, i++, &stelle, &spalte, &wort); rc != SQLITE_OK)
      return sqlite3_result_error_code(antwort, rc);
    for (; spalte >= 0; api->xPhraseNext(suche, &stelle, &spalte, &wort))
      ausdruck.anzahl += daten->spalten[static_cast<size_t>(spalte)];
    summe += ausdruck.gewicht * (ausdruck.anzahl * (k1 + 1) / (ausdruck.anzahl + daempfung));
  }
  sqlite3_result_double(antwort, -summe);
}

}  // namespace

int suchfunktionen_einrichten(sqlite3* db) {
  fts5_api* api = nullptr;
  sqlite3_stmt* stmt = nullptr;
  int rc = sqlite3_prepare_v2(db, "SELECT fts5(?1)", -1, &stmt, nullptr);
  if (rc == SQLITE_OK) rc = sqlite3_bind_pointer(stmt, 1, static_cast<void*>(&api), "fts5_api_ptr", nullptr);
  if (rc == SQLITE_OK) sqlite3_step(stmt);
  sqlite3_finalize(stmt);
  if (rc == SQLITE_OK && !api) rc = SQLITE_ERROR;
  if (rc == SQLITE_OK) rc = api->xCreateFunction(api, "auszug", nullptr, auszug, nullptr);
  return rc == SQLITE_OK ? api->xCreateFunction(api, "rang", nullptr, rang, nullptr) : rc;
}

}  // namespace tamrek_store
