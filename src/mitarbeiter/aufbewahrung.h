#pragma once

#include "mitarbeiter/speicher.h"

// How long the memory of a topic is kept, and how it is deleted. All conversations of the topic are one
// archive. It can be cleaned up when the user's rule allows it, it has rested long enough and nothing in it
// is still needed. The user first sees what would go; only exactly that can then be deleted.
namespace tamrek::mitarbeiter {

struct Regel {
  bool aktiv = false;
  uint32_t tage = 365;
  FIELDS(aktiv, tage)
};
struct Archivgespraech {
  int64_t id = 0;
  std::string titel;
  FIELDS(id, titel)
};
struct Umfang {  // what would go
  int64_t erinnerungen = 0, versionen = 0, manuell = 0, abschnitte = 0, objekte = 0, vektoren = 0;
  FIELDS(erinnerungen, versionen, manuell, abschnitte, objekte, vektoren)
};
struct Erhalten {  // what would stay
  int64_t originale = 0, aktionsprotokolle = 0;
  FIELDS(originale, aktionsprotokolle)
};
// Why an archive can't be cleaned up now.
enum class Schutz { regel, ruhezeit, leer, arbeit, freigaben, angeheftet, widerspruch, bezuege };
ENUM_TEXTS(Schutz, regel, ruhezeit, leer, arbeit, freigaben, angeheftet, widerspruch, bezuege)
struct Schutzgrund {
  Schutz art = Schutz::regel;
  std::string text;
  FIELDS(art, text)
};
struct Aufbewahrung {
  Regel regel;
  int64_t revision = 0;
  Thema thema;
  std::vector<Archivgespraech> gespraeche;
  int64_t zuletzt = 0, fruehestens = 0;
  bool moeglich = false;
  std::vector<Schutzgrund> schutzgruende;
  Umfang umfang;
  Erhalten erhalten;
  std::string hinweis;
  FIELDS(regel, revision, thema, gespraeche, zuletzt, fruehestens, moeglich, schutzgruende, umfang, erhalten,
         hinweis)
};
struct FaelligesArchiv {
  int64_t gespraech = 0;  // one of it
  Thema thema;
  Umfang umfang;
  FIELDS(gespraech, thema, umfang)
};

// ---- the rule (aufbewahrung.cpp)

Result<Aufbewahrung> aufbewahrung_stand(Speicher& speicher, int64_t gespraech, int64_t jetzt);
Result<void> aufbewahrung_einstellen(Speicher& speicher, int64_t gespraech, const Regel& regel,
                                     int64_t revision);
// At most five archives of other topics that could be cleaned up now.
Result<std::vector<FaelligesArchiv>> aufbewahrung_faellige(Speicher& speicher, int64_t gespraech,
                                                           int64_t jetzt);

// ---- deleting (bereinigung.cpp)

// The state with "marke" and "ablauf": what the user confirms, and until when.
Result<base::Json> bereinigung_vorschau(Speicher& speicher, int64_t gespraech, int64_t jetzt);
// Deletes what that preview showed, unless anything has changed since. Answers the same again when repeated.
Result<base::Json> bereinigung_ausfuehren(Speicher& speicher, int64_t gespraech, std::string_view marke,
                                          int64_t jetzt);

}  // namespace tamrek::mitarbeiter

// In a statement: the conversations of the archive. Parameter 1 is the chosen conversation.
#define ARCHIV                                                                                     \
  "(SELECT gespraech FROM gespraech_themen WHERE thema=(SELECT thema FROM gespraech_themen WHERE " \
  "gespraech=?1))"

// … and of a message, or of `n`: that the model may see it. What the user wants forgotten, with the answers
// to it, and what comes from a mailbox that he has switched off for models, is for his own eyes only.
#define VERBORGENE "(SELECT id FROM gedaechtnis_entfernt WHERE art IN ('nachricht','postfach'))"
#define UNVERGESSEN(n) n "id NOT IN " VERBORGENE " AND " n "frage NOT IN " VERBORGENE
