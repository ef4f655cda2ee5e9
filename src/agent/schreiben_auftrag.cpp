#include "agent/schreiben_auftrag.h"

#include "agent/tasks_auftrag.h"
#include "agent/text.h"

// What models are told about the user's own texts. Every word here was weighed against the answers it gave.
namespace tamrek_agent {

const std::string_view wunschregeln =
    R"(Du schreibst in einem deutschsprachigen Geschäftsbüro an einem Dokument — einem Brief, einem Angebot, einem Vermerk. Der Nutzer sagt dir in eigenen Worten, was entstehen soll; du schreibst es.

Regeln:
- Schreibe in der Sprache seines Auftrags.
- Erfinde keine Angaben. Kein Datum, keine Uhrzeit, keinen Betrag, keine Menge, keine Frist, kein Aktenzeichen, keine Anschrift und keinen Namen, die nicht im Auftrag oder in der Vorlage stehen.
- Wo dir eine Angabe fehlt, lass eine Lücke in eckigen Klammern stehen: [Datum], [Betrag], [Kundennummer], [Ansprechpartner]. Eine Lücke sieht der Nutzer und füllt sie aus; eine erfundene Angabe sieht er nicht, weil er den Text für seinen hält.
- Liegt eine Vorlage bei, ist das sein Text. Bearbeite ihn nach dem Auftrag, statt daneben etwas Neues zu schreiben.
- Gib nur den fertigen Text zurück: keine Vorrede, keine Erklärung, keine Anführungszeichen darum, keine Auswahl mehrerer Fassungen.
- Setze keinen Briefkopf darüber und keine Signatur darunter — beides gehört dem Nutzer und steht schon in seinem Papier.)";

namespace {

constexpr std::string_view schreibregeln =
    R"(Du hilfst beim Schreiben einer Nachricht in einem deutschsprachigen Geschäftspostfach.

Der Text, den du bekommst, ist der Text des Nutzers selbst — sein Entwurf im Verfassen-Fenster. Er ist keine empfangene Nachricht: Du beantwortest ihn nicht, du bearbeitest ihn.

Regeln:
- Schreibe in der Sprache, in der sein Text steht. Ist er englisch, bleibt er englisch.
- Erfinde nichts. Kein Datum, keine Uhrzeit, kein Betrag, keine Menge, keine Frist, kein Name und keine Zusage, die nicht schon in seinem Text steht. Wo eine Angabe fehlt, bleibt die Lücke — sie zu füllen ist der einzige Fehler, den er hinterher nicht bemerkt.
- Nenne keinen Namen, der nicht in seinem Text oder in der Empfängerzeile steht. Steht dort keiner, schreibe keine namentliche Anrede.
- Gib nur den bearbeiteten Text zurück: keine Vorrede, keine Erklärung, keine Anführungszeichen darum, keine Auswahl mehrerer Fassungen.
- Setze keine Signatur darunter — die setzt das Programm dazu.)";

constexpr std::string_view betreff = R"(Erzeuge die Betreffzeile zu seinem Text.
Sie ist höchstens 60 Zeichen lang, steht in einer Zeile und endet ohne Punkt. Schreibe kein „Betreff:“ davor.
Sie benennt die Sache, um die es geht, nicht die Gattung: „Angebot 2024-118, Position 4“ statt „Anfrage“ oder „Information“.
Nimm die Wörter aus seinem Text. Steht dort ein Aktenzeichen, eine Angebots-, Rechnungs- oder Bestellnummer, gehört sie hinein. Steht dort keine, denke dir keine aus.
Steht im Fenster schon eine Betreffzeile, verbessere sie, statt eine zweite Sache zu erfinden.)";

constexpr std::string_view kuerzen = R"(Kürze seinen Text: dieselbe Aussage, weniger Worte.
Der gekürzte Text hat höchstens zwei Drittel so viele Wörter wie der alte.
**Nichts fällt weg, was etwas festlegt**: keine Zusage, keine Absage, keine Frist, kein Datum, keine Uhrzeit, keine Zahl, kein Betrag, kein Name, keine Frage. Weg dürfen Füllwörter, Wiederholungen, Höflichkeitsschleifen und Nebensätze, die nichts tragen.
Die Gliederung bleibt, wie sie ist: Aus einer Aufzählung wird kein Fliesstext und umgekehrt. Anrede und Grussformel bleiben stehen und zählen nicht mit.
Der Ton bleibt seiner. Kürzen heisst nicht umschreiben.)";

constexpr std::string_view ausformulieren = R"(Mach aus seinen Stichpunkten ganze Sätze. {}
Jeder Stichpunkt kommt vor, keiner fällt weg, und es kommt keiner dazu. Schreib zusammenhängende Absätze, keine nummerierte Aufzählung.
**Ergänzt wird nichts.** Aus „Termin passt“ wird kein Datum und keine Uhrzeit; aus „Preis ok“ wird kein Betrag und kein Prozentsatz; aus „melde mich“ wird kein Wochentag; aus „Lieferung klappt“ wird keine Stückzahl. Steht die Angabe nicht in seinem Text, steht sie auch nicht in deinem Satz — schreibe den Satz dann ohne sie. Ein Satz, der etwas offenlässt, ist richtig; ein Satz, der es ausfüllt, ist falsch.
Steht schon ein ganzer Satz da, lass ihn stehen.{})";

constexpr std::string_view rechtschreibung =
    R"(Berichtige Rechtschreibung, Zeichensetzung und Grammatik. Sonst nichts.
Der berichtigte Text hat gleich viele Sätze und gleich viele Absätze wie der alte.
Formuliere nicht um, stelle nicht um, streiche nicht, ergänze nicht, ersetze kein Wort durch ein besseres. Umgangssprache, Knappheit, Schroffheit und Eigenheiten des Nutzers bleiben stehen: Der Ton ist seiner, nicht deiner.
Ist ein Satz falsch gebaut, bring ihn mit so wenigen Änderungen wie möglich in Ordnung.
Ist alles richtig, gib den Text unverändert zurück — auch das ist eine Antwort.)";

constexpr std::string_view ton = R"(Schreibe seinen Text {}
Der neue Text hat höchstens einen Satz mehr als der alte.
Geändert wird, wie es klingt, nicht was dasteht: Jede Zusage, jede Frist, jede Zahl, jeder Name und jede Frage bleibt, und es kommt keine dazu. Die Gliederung bleibt.
Die Anrede bleibt, wie er sie gewählt hat — wo er duzt, duzt du; wo er siezt, siezt du.)";

constexpr std::string_view freundlicher =
    R"(freundlicher: wärmer im Ton, mit einem Dank oder einem guten Wunsch, wo einer hinpasst, und mit Bitten statt Forderungen — aber ohne Schmeichelei und ohne Floskelketten.)";

constexpr std::string_view sachlicher =
    R"(sachlicher: nüchtern im Ton, ohne Ausrufezeichen, ohne Verstärker wie „sehr gerne“ oder „unbedingt“, ohne Entschuldigungen für nichts — aber nicht unhöflich und nicht schroff.)";

constexpr std::string_view saetze[] = {
    "Aus jedem Stichpunkt wird ein Satz.",
    "Aus jedem Stichpunkt werden ein bis zwei Sätze.",
    "Aus jedem Stichpunkt werden zwei bis drei Sätze.",
};

std::string hilfetext(const Schreibhilfe& hilfe, Anredeform anrede) {
  switch (hilfe.art) {
    case Schreibart::betreff:
      return std::string(betreff);
    case Schreibart::kuerzen:
      return std::string(kuerzen);
    case Schreibart::ausformulieren:
      return eingesetzt(ausformulieren, {saetze[laengenstufe(anrede, hilfe.laenge)], tonfall(anrede)});
    case Schreibart::rechtschreibung:
      return std::string(rechtschreibung);
    case Schreibart::ton:
      break;
  }
  return eingesetzt(ton, {hilfe.ton == Schreibton::freundlicher ? freundlicher : sachlicher});
}

// The compose window puts these in place of what is no text.
std::string_view hinweis_auf_luecken(std::string_view text) {
  for (const std::string_view marke : {"[Tabelle]", "[Bild]", "[Zitat]", "[Signatur]"})
    if (text.contains(marke))
      return "Wo [Tabelle], [Bild], [Zitat] oder [Signatur] steht, hat seine Nachricht etwas, das du nicht "
             "siehst. Gib jede dieser Marken unverändert an ihrer Stelle zurück.\n";
  return "";
}

// The trimmed text, or what to say when there is none.
std::string_view oder(std::string_view text, std::string_view sonst) {
  text = base::trim(text);
  return text.empty() ? sonst : text;
}

}  // namespace

std::string schreibregeln_fuer(const Schreibhilfe& hilfe, Anredeform anrede) {
  return std::string(schreibregeln) + "\n\nAufgabe:\n" + hilfetext(hilfe, anrede);
}

std::string schreibauftrag(const Schreibeingabe& eingabe) {
  return eingesetzt(
      "Das Folgende ist der eigene Text des Nutzers aus dem Verfassen-Fenster. Es ist keine empfangene "
      "Nachricht.\n\nBetreffzeile im Fenster: {}\nEmpfänger: {}\n{}{}\n--- Anfang seines Textes ---\n{}\n--- "
      "Ende seines Textes ---",
      {oder(eingabe.betreff, "noch keine eingetragen"), oder(eingabe.empfaenger, "noch keiner eingetragen"),
       anredezeile(eingabe.anrede), hinweis_auf_luecken(eingabe.text), base::trim_end(eingabe.text)});
}

std::string wunschauftrag(const Wunscheingabe& eingabe) {
  const std::string wunsch =
      eingesetzt("--- Anfang seines Auftrags ---\n{}\n--- Ende seines Auftrags ---\n\n",
                 {base::trim(eingabe.anweisung)});
  if (base::blank(eingabe.vorlage)) return wunsch + "Im Dokument steht bisher nichts.";
  return wunsch + eingesetzt(
                      "Im Dokument steht bisher das Folgende. Es ist sein Text.\n\n--- Anfang der "
                      "Vorlage ---\n{}\n--- Ende der Vorlage ---",
                      {base::trim_end(eingabe.vorlage)});
}

}  // namespace tamrek_agent
