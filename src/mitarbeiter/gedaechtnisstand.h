#pragma once

#include "mitarbeiter/aufbewahrung.h"
#include "mitarbeiter/gedaechtnis.h"

// What the settings show of the memory, and what the user can do there without changing what a fact says.
namespace tamrek::mitarbeiter {

struct Abschnitt {
  int64_t id = 0, gespraech = 0, von = 0, bis = 0;
  base::Json inhalt;  // a Verdichtung; null when it is damaged
  int64_t zeit = 0;
  bool gesperrt = false;
  FIELDS(id, gespraech, von, bis, inhalt, zeit, gesperrt)
};
struct Gedaechtniszeile {
  int64_t id = 0;
  std::string schluessel;
  int64_t aktuell = 0;  // the version in force
  bool gesperrt = false;
  std::string thema;  // title of the thread
  int64_t offeneKonflikte = 0, faden = 0;
  std::string text;  // of the version in force
  Pflege pflege;
  std::optional<std::string> hinweis;  // when it should not be relied on
  FIELDS(id, schluessel, aktuell, gesperrt, thema, offeneKonflikte, faden, text, pflege, hinweis)
};
struct Wissensstand {  // a rule or memory as it was once
  int64_t id = 0, version = 0;
  std::string art, text, quelle;
  int64_t zeit = 0;
  std::string vorgang;  // "übernommen", "angelegt", "geändert"
  FIELDS(id, version, art, text, quelle, zeit, vorgang)
};
struct Protokollzeile {
  int64_t id = 0;
  std::string art;
  int64_t zeit = 0;
  bool rueckgaengigMoeglich = false;
  FIELDS(id, art, zeit, rueckgaengigMoeglich)
};
struct Intelligenz {
  int64_t revision = 0;
  std::vector<Faden> faeden;
  std::vector<Gedaechtniszeile> erinnerungen;  // those with open contradictions first
  std::vector<Wissensstand> manuell;
  std::vector<Protokollzeile> pflegeProtokoll;
  std::optional<std::string> hinweis;  // how the last analysis went
  FIELDS(revision, faeden, erinnerungen, manuell, pflegeProtokoll, hinweis)
};
struct Gedaechtnisstand {
  KontextEinstellungen einstellungen;
  Thema thema;
  std::vector<Thema> themen;
  std::vector<Abschnitt> abschnitte;
  base::Json kontext;  // what the last request contained
  Intelligenz intelligenz;
  Aufbewahrung aufbewahrung;
  FIELDS(einstellungen, thema, themen, abschnitte, kontext, intelligenz, aufbewahrung)
};

// With `erste` only as many facts, for a page that shall stand at once.
Result<Gedaechtnisstand> gedaechtnis_stand(Speicher& speicher, int64_t gespraech, int64_t jetzt,
                                           std::optional<uint32_t> erste = {});
// Keeps a compacted section and its messages out of the memory, or takes them back.
Result<void> abschnitt_sperren(Speicher& speicher, int64_t gespraech, int64_t id, bool gesperrt,
                               int64_t jetzt);

}  // namespace tamrek::mitarbeiter
