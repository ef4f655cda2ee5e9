#pragma once

#include "mitarbeiter/gedaechtnisstand.h"
#include "mitarbeiter/umgebung.h"

namespace tamrek::mitarbeiter {

// A memory that has learned something.
struct Gedaechtnis : MitSpeicher {
  struct Aussage {
    const char *thema, *schluessel, *text;
    bool korrektur = false;
  };

  int64_t sagen(const std::string& text) { return ok(speicher.nachricht(hier, "nutzer", text, jetzt)); }
  int64_t revision() { return ok(speicher.gedaechtnis_revision()); }

  // The user says it, and the model reads just that out of it. Answers the fact's id.
  int64_t lernen(const Aussage& aussage) {
    const int64_t nachricht = sagen(aussage.text);
    ok(speicher.auftrag(hier, Auftragsart::chat, {}, jetzt));
    const int64_t arbeit = ok(speicher.naechster())->id;
    ok(analyse_speichern(speicher, hier,
                         {.nachricht = nachricht, .arbeit = arbeit, .revision = revision(), .modell = "Test"},
                         {.themen = {{aussage.thema, 0.9}},
                          .fakten = {{.thema = aussage.thema,
                                      .schluessel = aussage.schluessel,
                                      .text = aussage.text,
                                      .zitat = aussage.text,
                                      .sicherheit = 0.9,
                                      .begruendung = "anders",
                                      .korrektur = aussage.korrektur}}},
                         jetzt));
    ok(speicher.beenden(arbeit));
    return speicher.db()
        .one<int64_t>("SELECT id FROM gedaechtnis_erinnerungen WHERE schluessel=?", aussage.schluessel)
        .value();
  }
};

}  // namespace tamrek::mitarbeiter
