#pragma once

#include "app/leser.h"
#include "app/postfaecher.h"
#include "base/try.h"
#include "shell/werkzeuge/argumente.h"
#include "shell/werkzeuge/werkzeuge.h"

// How to add a tool
// =================
//
// Tools stand in the file of their subject, each as its body and a row of the table at the end:
//
//   Ausgang notizen_zaehlen(Leser& leser, const Argumente& argumente) {
//     return Json::object({{"anzahl", TRY(notizen(leser, argumente.konto(), alle)).size()}});
//   }
//
//       {.name = "notizen.zaehlen",
//        .recht = R::notizen_lesen,
//        .wirkung = W::liest,
//        .rumpf = notizen_zaehlen,
//        .argumente = {hauptkonto},
//        .beschreibung = "Zählt die Notizen."},
//
// With that plugins, agents and the assistant have it, as far as the user lets them. Where more is needed,
// the build ends and says so: one that changes something has its name for the user in the pages, and so do
// its arguments (ui/src/ansichten/assistent/werkzeuge.ts); one with a new beginning, such as "notizen." here,
// belongs to a group of the assistant's (mitarbeiter/gruppen.cpp).
//
// The first parameter is what the body works with (Ruempfe in werkzeuge.h). Who is asked before follows from
// the columns, which `struct Werkzeug` explains. The test `Einlass` shows the answers and tells how to put
// them into einlass.txt.
namespace tamrek::werkzeuge {

using base::Json;
using tamrek_app::Leser;
using tamrek_app::Postfach;

// Arguments that many tools take.
namespace haeufig {
inline constexpr Argument konto = text("konto"), kennung = muss(text("kennung")),
                          ordner = muss(text("ordner")), name = muss(text("name")), grenze = zahl("grenze"),
                          ergaenzen = ja_nein(
                              "ergaenzen", "true: kommt zum Bisherigen dazu; sonst ersetzt es das Bisherige"),
                          hauptkonto = text("konto", "Optionales Postfach; ohne Auswahl das Hauptpostfach");
}  // namespace haeufig

}  // namespace tamrek::werkzeuge
