#include "shell/werkzeuge/ruempfe.h"
#include "shell/werkzeuge/werkzeuge.h"

namespace tamrek::werkzeuge {
namespace {

// ---- arguments: a name and what the schema says about the value

struct Argument {
  std::string_view name, schema;
  std::string_view beschreibung = "";
  std::string_view standard = "";  // as JSON
  bool muss = false;
};

constexpr std::string_view text_schema = R"("type":"string")", zahl_schema = R"("type":"integer")",
                           ja_nein_schema = R"("type":"boolean")",
                           texte_schema = R"("type":"array","items":{"type":"string"})";

constexpr Argument text(std::string_view name, std::string_view beschreibung = "") {
  return {name, text_schema, beschreibung};
}
constexpr Argument zahl(std::string_view name, std::string_view beschreibung = "") {
  return {name, zahl_schema, beschreibung};
}
constexpr Argument ja_nein(std::string_view name, std::string_view beschreibung = "") {
  return {name, ja_nein_schema, beschreibung};
}
constexpr Argument texte(std::string_view name, std::string_view beschreibung = "") {
  return {name, texte_schema, beschreibung};
}
constexpr Argument muss(Argument argument) {
  argument.muss = true;
  return argument;
}
constexpr Argument sonst(Argument argument, std::string_view standard) {
  argument.standard = standard;
  return argument;
}

constexpr Argument konto = text("konto"), kennung = muss(text("kennung")), ordner = muss(text("ordner")),
                   name = muss(text("name")), grenze = zahl("grenze"),
                   hauptkonto = text("konto", "Optionales Postfach; ohne Auswahl das Hauptpostfach"),
                   neu_ohne = text("kennung", "Leer heisst: eine neue");
constexpr Argument anhaenge = {
    "anhaenge",
    R"("type":"array","maxItems":12,"items":{"type":"object","properties":{"konto":{"type":"string"},)"
    R"("kennung":{"type":"string"},"anhang":{"type":"string"}},"required":["kennung","anhang"],)"
    R"("additionalProperties":false})"};
constexpr Argument anschrift = {"anschrift", R"("type":["object","null"])"};
constexpr std::string_view ab_eins = R"("type":"integer","minimum":1)";
constexpr Argument quarantaene_id = {"id", ab_eins, "", "", true}, verbindung = muss(zahl("verbindung"));
constexpr Argument einladungsantwort = {"antwort",
                                        R"("type":"string","enum":["zusagen","vorlaeufig","absagen"])"};

std::string schema_aus(const std::vector<Argument>& argumente) {
  std::string schema = R"({"type":"object","properties":{)", noetig;
  for (const Argument& jedes : argumente) {
    if (!schema.ends_with('{')) schema += ',';
    schema += base::to_json(jedes.name) + ":{" + std::string(jedes.schema);
    if (!jedes.beschreibung.empty()) schema += R"(,"description":)" + base::to_json(jedes.beschreibung);
    if (!jedes.standard.empty()) schema += R"(,"default":)" + std::string(jedes.standard);
    schema += '}';
    if (jedes.muss) noetig += (noetig.empty() ? "" : ",") + base::to_json(jedes.name);
  }
  return schema + "}" + (noetig.empty() ? "" : R"(,"required":[)" + noetig + "]") + "}";
}

// ---- the tools

struct Zeile {
  std::string_view name;
  Recht recht;
  std::string_view frage;
  Rumpf rumpf;
  std::vector<Argument> argumente;
  std::string_view beschreibung;
};

constexpr std::string_view ohne_frage = "", mit_frage = "„{werkzeug}“ ausführen.";

const std::vector<Zeile>& zeilen() {
  using R = Recht;
  using tamrek_app::sperrwerk::Aktion;
  static const std::vector<Zeile> alle = {
      {"zeit.umrechnen",
       R::mail_lesen,
       ohne_frage,
       zeit_umrechnen,
       {text("ortszeit"), zahl("zeitMs"), text("zeitzone")},
       "Rechnet eine Ortszeit (JJJJ-MM-TTTHH:MM) oder zeitMs korrekt mit einer IANA-Zeitzone um. Standard "
       "Europe/Berlin. Mehrdeutige Sommerzeitwechsel werden nicht geraten. Vor Kalenderänderungen für "
       "Zeitangaben nutzen."},
      {"mail.aktionsstand",
       R::mail_lesen,
       ohne_frage,
       mail_aktionsstand,
       {muss(text("marke"))},
       "Prüft den tatsächlichen Ausgang eines Postausgangsauftrags anhand seiner Marke, einschließlich neuer "
       "Kennung nach Verschieben. Keine Zustellbestätigung des Empfängers."},
      {"mail.postausgang",
       R::mail_lesen,
       ohne_frage,
       mail_postausgang,
       {},
       "Zeigt wartende oder fehlgeschlagene lokale Postausgangsaufträge."},
      {"mail.gespraech",
       R::mail_lesen,
       ohne_frage,
       mail_gespraech,
       {konto, kennung, grenze},
       "Liest den lokal verfügbaren Gesprächsverlauf einer Nachricht anhand ihrer Kennung."},
      {"kontakte.lesen",
       R::kontakte_lesen,
       ohne_frage,
       kontakte_lesen,
       {konto, kennung},
       "Liest alle gespeicherten Felder eines Kontakts anhand seiner Kennung."},
      {"aufgaben.lesen",
       R::aufgaben_lesen,
       ohne_frage,
       aufgaben_lesen,
       {konto, kennung},
       "Liest eine Aufgabe einschließlich Quellenbezug und Ordner."},
      {"notizen.lesen",
       R::notizen_lesen,
       ohne_frage,
       notizen_lesen,
       {konto, kennung},
       "Liest eine vollständige Notiz anhand ihrer Kennung."},
      {"buero.funktionen",
       R::mail_lesen,
       ohne_frage,
       buero_funktionen,
       {konto},
       "Zeigt die tatsächlich unterstützten Bürofunktionen je verbundenem Postfach."},
      {"mail.kategorien",
       R::mail_schreiben,
       ohne_frage,
       mail_kategorien,
       {konto, kennung, muss(texte("kategorien"))},
       "Ersetzt die Kategorien einer vorhandenen Nachricht durch die angegebene Liste."},
      {"mail.entfernen",
       R::mail_schreiben,
       mit_frage,
       mail_entfernen,
       {konto, kennung},
       "Entfernt eine Nachricht, wenn möglich in den Papierkorb. Vorschau und Freigabe erforderlich."},
      {"mail.ordner_anlegen",
       R::mail_schreiben,
       ohne_frage,
       mail_ordner_anlegen,
       {konto, name, text("eltern")},
       "Legt einen Mailordner im angegebenen Postfach an."},
      {"kalender.lesen",
       R::kalender_lesen,
       ohne_frage,
       kalender_lesen,
       {konto, kennung},
       "Liest einen Termin einschließlich Text, Teilnehmenden und Serienangaben beim Anbieter."},
      {"kalender.speichern",
       R::kalender_schreiben,
       mit_frage,
       kalender_speichern,
       {konto, kennung, text("titel"), zahl("beginnMs"), zahl("endeMs"), ja_nein("ganztaegig"), text("ort"),
        text("text")},
       "Ändert einen bestehenden Termin. Nicht genannte Felder bleiben bestehen; Teilnehmer können hier "
       "nicht geändert werden. Änderungen können Benachrichtigungen auslösen und benötigen Freigabe."},
      {"kalender.konflikte",
       R::kalender_lesen,
       ohne_frage,
       kalender_konflikte,
       {konto, muss(zahl("vonMs")), muss(zahl("bisMs")), text("ausser")},
       "Prüft bekannte lokale Kalenderkonflikte im Zeitraum. Keine Aussage über die Verfügbarkeit externer "
       "Teilnehmer oder nicht synchronisierter Kalender."},
      {"kalender.einladung_beantworten",
       R::kalender_schreiben,
       mit_frage,
       kalender_einladung_beantworten,
       {konto, kennung, muss(einladungsantwort), text("kommentar"), ja_nein("senden")},
       "Beantwortet eine Besprechungsanfrage anhand ihrer Mailkennung: zusagen, vorlaeufig oder absagen. "
       "Kann eine Antwort versenden; Freigabe erforderlich."},
      {"kontakte.liste",
       R::kontakte_lesen,
       ohne_frage,
       kontakte_liste,
       {konto, text("ordner"), grenze},
       "Listet Kontakte im ausgewählten Postfach, optional in einem Kontaktordner."},
      {"kontakte.entfernen",
       R::kontakte_schreiben,
       mit_frage,
       entfernen<&Postfach::kontakt_entfernen>,
       {konto, kennung},
       "Löscht einen Kontakt. Freigabe erforderlich."},
      {"kontakte.ordner",
       R::kontakte_lesen,
       ohne_frage,
       ordnerliste<&Leser::kontaktordner>,
       {konto},
       "Listet die Kontaktordner des Postfachs."},
      {"kontakte.verschieben",
       R::kontakte_schreiben,
       ohne_frage,
       verschieben<&Postfach::kontakt_verschieben>,
       {konto, kennung, ordner},
       "Verschiebt einen Kontakt in einen bestehenden Kontaktordner; die neue Kennung wird zurückgegeben."},
      {"aufgaben.entfernen",
       R::aufgaben_schreiben,
       mit_frage,
       entfernen<&Postfach::aufgabe_entfernen>,
       {konto, kennung},
       "Löscht eine Aufgabe. Freigabe erforderlich."},
      {"aufgaben.ordner",
       R::aufgaben_lesen,
       ohne_frage,
       ordnerliste<&Leser::aufgabenordner>,
       {konto},
       "Listet Aufgabenordner des Postfachs."},
      {"aufgaben.ordner_anlegen",
       R::aufgaben_schreiben,
       ohne_frage,
       ordner_anlegen<&Postfach::aufgabenordner_anlegen>,
       {konto, name},
       "Legt einen Aufgabenordner an, sofern der Anbieter dies unterstützt."},
      {"aufgaben.verschieben",
       R::aufgaben_schreiben,
       ohne_frage,
       verschieben<&Postfach::aufgabe_ablegen>,
       {konto, kennung, ordner},
       "Verschiebt eine Aufgabe in einen vorhandenen Aufgabenordner."},
      {"aufgaben.ordner_entfernen",
       R::aufgaben_schreiben,
       mit_frage,
       entfernen<&Postfach::aufgabenordner_entfernen>,
       {konto, kennung},
       "Entfernt einen leeren Aufgabenordner. Freigabe erforderlich."},
      {"notizen.entfernen",
       R::notizen_schreiben,
       mit_frage,
       entfernen<&Postfach::notiz_entfernen>,
       {konto, kennung},
       "Löscht eine Notiz. Freigabe erforderlich."},
      {"notizen.ordner",
       R::notizen_lesen,
       ohne_frage,
       ordnerliste<&Leser::notizordner>,
       {konto},
       "Listet Notizordner des Postfachs."},
      {"notizen.ordner_anlegen",
       R::notizen_schreiben,
       ohne_frage,
       ordner_anlegen<&Postfach::notizordner_anlegen>,
       {konto, name},
       "Legt einen Notizordner an, sofern der Anbieter dies unterstützt."},
      {"notizen.verschieben",
       R::notizen_schreiben,
       ohne_frage,
       verschieben<&Postfach::notiz_ablegen>,
       {konto, kennung, ordner},
       "Verschiebt eine Notiz in einen vorhandenen Notizordner."},
      {"notizen.ordner_entfernen",
       R::notizen_schreiben,
       mit_frage,
       entfernen<&Postfach::notizordner_entfernen>,
       {konto, kennung},
       "Entfernt einen leeren Notizordner. Freigabe erforderlich."},
      {"quarantaene.anmelden",
       R::quarantaene_lesen,
       ohne_frage,
       quarantaene_anmelden,
       {muss(text("server"))},
       "Verbindet das eigene Postfach nach Browser-Bestätigung für 30 Tage."},
      {"quarantaene.verbinden",
       R::quarantaene_lesen,
       ohne_frage,
       quarantaene_verbinden,
       {muss(text("server")), muss(text("token"))},
       "Verbindet das eigene Postfach mit Sperrwerk. Schlüssel nur im Sitzungsspeicher."},
      {"quarantaene.trennen",
       R::quarantaene_lesen,
       ohne_frage,
       quarantaene_trennen,
       {},
       "Entfernt die Sperrwerk-Verbindung aus dem Sitzungsspeicher."},
      {"quarantaene.liste",
       R::quarantaene_lesen,
       ohne_frage,
       quarantaene_liste,
       {{"seite", ab_eins}},
       "Liest maximal 50 zurückgehaltene Nachrichten des verbundenen Postfachs."},
      {"quarantaene.freigeben",
       R::quarantaene_schreiben,
       "Diese Nachricht aus der Quarantäne freigeben?",
       quarantaene<Aktion::freigeben>,
       {quarantaene_id, verbindung},
       "Gibt eine eigene Quarantäne-Nachricht frei."},
      {"quarantaene.whitelisten",
       R::quarantaene_schreiben,
       "Den Absender für die Organisation erlauben und die Nachricht freigeben?",
       quarantaene<Aktion::absender_erlauben>,
       {quarantaene_id, verbindung},
       "Erlaubt den Absender in der Organisation und gibt die Nachricht frei."},
      {"quarantaene.spam",
       R::quarantaene_schreiben,
       "Diese Quarantäne-Nachricht als Spam melden und löschen?",
       quarantaene<Aktion::spam_melden>,
       {quarantaene_id, verbindung},
       "Meldet eine eigene Quarantäne-Nachricht als Spam und löscht sie."},
      {"quarantaene.blockieren",
       R::quarantaene_schreiben,
       "Den Absender dieser Quarantäne-Nachricht für deren Organisation blockieren und die Nachricht "
       "löschen?",
       quarantaene<Aktion::absender_blockieren>,
       {quarantaene_id, verbindung},
       "Blockiert den Absender einer eigenen Quarantäne-Nachricht in deren Organisation und löscht die "
       "Nachricht."},
      {"mail.suchen",
       R::mail_lesen,
       ohne_frage,
       mail_suchen,
       {muss(text("frage", "Suchwörter")),
        text("konto", "Optional: nur in diesem Postfach suchen; ohne Auswahl in allen"),
        sonst(zahl("grenze", "Höchstens so viele Treffer"), "20")},
       "Sucht Nachrichten im Volltext und gibt die Treffer mit Absender, Betreff, Datum und Kennung zurück."},
      {"mail.lesen",
       R::mail_lesen,
       ohne_frage,
       mail_lesen,
       {muss(text("kennung", "Die Kennung aus mail.suchen oder mail.liste")),
        text("konto",
             "Postfach aus mail.suchen, mail.liste oder mail.ordner; ohne Auswahl das Hauptpostfach")},
       "Liest eine Nachricht ganz — Text, Empfänger, Anhänge, Kategorien."},
      {"mail.liste",
       R::mail_lesen,
       ohne_frage,
       mail_liste,
       {text("konto", "Postfach aus mail.ordner; ohne Auswahl das Hauptpostfach"),
        text("ordner", "Ordnerkennung; fehlt sie, gilt der Posteingang"), sonst(grenze, "25")},
       "Zählt die Nachrichten eines Ordners auf, neueste zuerst."},
      {"mail.ordner",
       R::mail_lesen,
       ohne_frage,
       mail_ordner,
       {text("konto", "Optionales Postfach; ohne Auswahl alle Postfächer samt Ordnern")},
       "Nennt die Ordner der angebundenen Postfächer mit Kennung und Anzahl."},
      {"mail.entwurf",
       R::mail_schreiben,
       ohne_frage,
       mail_entwurf,
       {hauptkonto, texte("an", "Optional; ohne Empfänger bleibt der Entwurf offen"), muss(text("betreff")),
        muss(text("text")), text("antwortAuf"), texte("kopie"), texte("blindkopie"), text("weiterleitungVon"),
        anhaenge},
       "Speichert einen E-Mail-Entwurf. Empfänger optional; sendet nichts."},
      {"mail.senden",
       R::mail_schreiben,
       "Eine Nachricht[ aus dem Postfach {konto}] an {an} senden — Betreff „{betreff}“. Sie verlässt damit "
       "das Haus.",
       mail_senden,
       {hauptkonto, muss(texte("an")), texte("kopie"), muss(text("betreff")), muss(text("text")),
        texte("blindkopie"), text("antwortAuf"), text("weiterleitungVon"), anhaenge},
       "Sendet eine Nachricht. Sie verlässt damit das Haus."},
      {"mail.verschieben",
       R::mail_schreiben,
       "Die Nachricht {kennung}[ aus dem Postfach {konto}] in einen anderen Ordner verschieben.",
       mail_verschieben,
       {hauptkonto, kennung, ordner},
       "Verschiebt eine Nachricht in einen anderen Ordner."},
      {"mail.markieren",
       R::mail_schreiben,
       ohne_frage,
       mail_markieren,
       {hauptkonto, kennung, ja_nein("gelesen"), ja_nein("markiert")},
       "Setzt Gelesen oder Markiert an einer Nachricht."},
      {"kalender.termine",
       R::kalender_lesen,
       ohne_frage,
       kalender_termine,
       {hauptkonto, muss(zahl("vonMs", "Beginn in Millisekunden seit 1970")), muss(zahl("bisMs"))},
       "Nennt die Termine in einem Zeitraum, mit Zeit, Ort und Teilnehmenden."},
      {"kalender.anlegen",
       R::kalender_schreiben,
       "Den Termin „{titel}“ anlegen[ und {teilnehmer} einladen. Die Einladung geht hinaus].",
       kalender_anlegen,
       {hauptkonto, muss(text("titel")), muss(zahl("beginnMs")), muss(zahl("endeMs")), text("ort"),
        texte("teilnehmer"), text("text"), ja_nein("ganztaegig"), text("serie")},
       "Legt einen Termin an. Mit Teilnehmenden geht eine Einladung hinaus."},
      {"kalender.absagen",
       R::kalender_schreiben,
       "Diesen Termin absagen. Die Teilnehmenden werden benachrichtigt.",
       kalender_absagen,
       {hauptkonto, kennung},
       "Sagt einen Termin ab und benachrichtigt die Teilnehmenden."},
      {"kontakte.suchen",
       R::kontakte_lesen,
       ohne_frage,
       kontakte_suchen,
       {hauptkonto, muss(text("frage")), sonst(grenze, "20")},
       "Sucht im Adressbuch nach Name, Firma oder Adresse."},
      {"kontakte.speichern",
       R::kontakte_schreiben,
       ohne_frage,
       kontakte_speichern,
       {hauptkonto, text("kennung", "Leer heisst: ein neuer"), name, texte("adressen"), texte("telefone"),
        text("firma"), text("ordner"), anschrift},
       "Legt einen Kontakt an oder ändert einen bestehenden."},
      {"aufgaben.liste",
       R::aufgaben_lesen,
       ohne_frage,
       aufgaben_liste,
       {hauptkonto, sonst(ja_nein("offen", "Nur die unerledigten"), "true")},
       "Zählt die Aufgaben auf, mit Fälligkeit und Stand."},
      {"aufgaben.speichern",
       R::aufgaben_schreiben,
       ohne_frage,
       aufgaben_speichern,
       {hauptkonto, neu_ohne, muss(text("titel")), zahl("faelligMs"), ja_nein("erledigt"),
        text("quelle", "Optionale Kennung der Quellnachricht"), text("ordner")},
       "Legt eine Aufgabe an, ändert sie oder hakt sie ab."},
      {"notizen.suchen",
       R::notizen_lesen,
       ohne_frage,
       notizen_suchen,
       {hauptkonto, text("frage"), sonst(grenze, "20")},
       "Sucht in Titel und Text der Notizen."},
      {"notizen.speichern",
       R::notizen_schreiben,
       ohne_frage,
       notizen_speichern,
       {hauptkonto, neu_ohne, muss(text("titel")), muss(text("text")), ja_nein("nurLokal")},
       "Legt eine Notiz an oder ändert eine bestehende."},
      {"dateien.ordner",
       R::dateien_lesen,
       ohne_frage,
       dateien_ordner,
       {muss(text("pfad"))},
       "Liest einen Ordner auf diesem Rechner — Namen, Grössen, Daten."},
      {"dateien.lesen",
       R::dateien_lesen,
       ohne_frage,
       dateien_lesen,
       {muss(text("pfad"))},
       "Liest ein Dokument als Text — DOCX, XLSX, PDF, TXT."},
  };
  return alle;
}

}  // namespace

const std::vector<Werkzeug>& katalog() {
  static const std::vector<Werkzeug> alle = [] {
    std::vector<Werkzeug> werkzeuge;
    for (const Zeile& jede : zeilen())
      werkzeuge.push_back({jede.name, jede.recht, jede.frage, jede.beschreibung, schema_aus(jede.argumente)});
    return werkzeuge;
  }();
  return alle;
}

const Rumpf& rumpf_von(const Werkzeug& werkzeug) {
  return zeilen().at(static_cast<size_t>(&werkzeug - katalog().data())).rumpf;
}

}  // namespace tamrek::werkzeuge
