#pragma once

#include <array>
#include <cstdint>
#include <string_view>
#include <utility>

namespace tamrek_app {

// What the user can allow plugins and outside agents. A tool needs exactly one of these.
enum class Recht : uint8_t {
  quarantaene_lesen,
  quarantaene_schreiben,
  mail_lesen,
  mail_schreiben,
  kalender_lesen,
  kalender_schreiben,
  kontakte_lesen,
  kontakte_schreiben,
  aufgaben_lesen,
  aufgaben_schreiben,
  notizen_lesen,
  notizen_schreiben,
  dateien_lesen,
  dokumente_bearbeiten  // of the document editor alone, and no tool's
};

constexpr auto enum_texts(Recht) {
  using enum Recht;
  using Zeile = std::pair<Recht, std::string_view>;
  return std::array{Zeile{quarantaene_lesen, "quarantaene-lesen"},
                    Zeile{quarantaene_schreiben, "quarantaene-schreiben"},
                    Zeile{mail_lesen, "mail-lesen"},
                    Zeile{mail_schreiben, "mail-schreiben"},
                    Zeile{kalender_lesen, "kalender-lesen"},
                    Zeile{kalender_schreiben, "kalender-schreiben"},
                    Zeile{kontakte_lesen, "kontakte-lesen"},
                    Zeile{kontakte_schreiben, "kontakte-schreiben"},
                    Zeile{aufgaben_lesen, "aufgaben-lesen"},
                    Zeile{aufgaben_schreiben, "aufgaben-schreiben"},
                    Zeile{notizen_lesen, "notizen-lesen"},
                    Zeile{notizen_schreiben, "notizen-schreiben"},
                    Zeile{dateien_lesen, "dateien-lesen"},
                    Zeile{dokumente_bearbeiten, "dokumente-bearbeiten"}};
}

// What the user is told before they allow it.
constexpr std::string_view beschreibung(Recht recht) {
  using enum Recht;
  switch (recht) {
    case quarantaene_lesen:
      return "Mit Sperrwerk verbinden und die Quarantäne des freigegebenen Postfachs lesen.";
    case quarantaene_schreiben:
      return "Quarantäne-Nachrichten als Spam melden oder deren Absender blockieren.";
    case mail_lesen:
      return "Deine Nachrichten lesen — Betreff, Text, Absender, Anhänge und Ordner.";
    case mail_schreiben:
      return "Nachrichten verfassen, senden, verschieben und löschen. Senden geht nach aussen.";
    case kalender_lesen:
      return "Deine Termine lesen, mit Zeit, Ort und Teilnehmenden.";
    case kalender_schreiben:
      return "Termine anlegen, ändern und absagen. Einladungen gehen an die Teilnehmenden.";
    case kontakte_lesen:
      return "Dein Adressbuch lesen — Namen, Adressen, Rufnummern.";
    case kontakte_schreiben:
      return "Kontakte anlegen, ändern und löschen.";
    case aufgaben_lesen:
      return "Deine Aufgaben lesen, mit Fälligkeit und Stand.";
    case aufgaben_schreiben:
      return "Aufgaben anlegen, ändern, abhaken und löschen.";
    case notizen_lesen:
      return "Deine Notizen lesen.";
    case notizen_schreiben:
      return "Notizen anlegen, ändern und löschen.";
    case dateien_lesen:
      return "Ordner und Dokumente auf diesem Rechner lesen — nur lesen, nichts ändern.";
    case dokumente_bearbeiten:
      return "Die Dokumente lesen und ändern, die du bearbeitest, auch Anhänge.";
  }
  return "";
}

// Mail, calendar, contacts, tasks and notes: what the assistant and outside agents can have at all.
constexpr bool ist_postfachrecht(Recht recht) {
  return recht >= Recht::mail_lesen && recht <= Recht::notizen_schreiben;
}

}  // namespace tamrek_app
