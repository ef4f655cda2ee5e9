#include "agent/schreiben.h"

#include <algorithm>

#include "agent/schema.h"
#include "agent/schreiben_auftrag.h"
#include "agent/text.h"
#include "agent/wortlaut.h"
#include "agent/zahlen.h"
#include "base/result.h"
#include "base/try.h"
#include "base/unicode.h"
#include "core/grenzen.h"

namespace tamrek_agent {

using base::Json;

namespace {

struct Textantwort {
  std::string text;
  FIELDS(text)
};
struct Betreffantwort {
  std::string betreff;
  FIELDS(betreff)
};

base::Result<std::string> ergebnistext(const Schreibhilfe& hilfe, std::string_view antwort) {
  if (hilfe.art != Schreibart::betreff) return TRY(antwort_lesen<Textantwort>(antwort)).text;
  return std::string(base::trim(TRY(antwort_lesen<Betreffantwort>(antwort)).betreff));
}

base::Result<Schreibergebnis, AgentError> geprueft(const Schreibhilfe& hilfe, std::string_view antwort,
                                                   const Schreibeingabe& eingabe,
                                                   const Verbrauch& verbrauch) {
  const auto mangel = [&](std::string text, base::Grund grund = base::Grund::modell_unlesbar) {
    return std::unexpected(AgentError::form(std::move(text), verbrauch, grund));
  };
  const bool ist_betreff = hilfe.art == Schreibart::betreff;
  auto text = ergebnistext(hilfe, antwort);
  if (!text) return mangel(std::move(text).error());
  *text = nur_der_text(*text, eingabe.text);
  if (!ist_betreff) *text = ohne_neuen_gruss(std::move(*text), eingabe.text);
  if (base::blank(*text))
    return mangel(ist_betreff ? "Die Betreffzeile kam leer zurück" : "Der bearbeitete Text kam leer zurück");
  const std::string_view art = base::text_of(hilfe.art);
  const auto erfunden = [&](std::string_view was) {
    return mangel(eingesetzt("„{}“ steht nicht im eigenen Text — „{}“ erfindet keine Angaben", {was, art}),
                  base::Grund::modell_erfindet);
  };
  const auto verloren = [&](std::string_view was) {
    return mangel(eingesetzt("„{}“ aus dem eigenen Text fehlt im Ergebnis von „{}“", {was, art}),
                  base::Grund::modell_vergisst);
  };
  const std::string quelle = eingabe.text + "\n" + eingabe.betreff;
  if (const auto zahlen = fremde_zahlen(quelle, *text, 1); !zahlen.empty()) return erfunden(zahlen[0]);
  if (ist_betreff || hilfe.art == Schreibart::ausformulieren)
    return Schreibergebnis{ist_betreff, std::move(*text)};
  // One "drei" more may only count what is there. In the place of a "zwei" it is another number.
  if (const auto neue = fremde_zahlen(quelle, *text, 1, Zahlenwahl::auch_worte);
      !neue.empty() && !fremde_zahlen(*text, eingabe.text, 1, Zahlenwahl::auch_worte).empty())
    return erfunden(neue[0]);
  if (const auto zahlen = fremde_zahlen(*text, eingabe.text, 1); !zahlen.empty()) return verloren(zahlen[0]);
  return Schreibergebnis{ist_betreff, std::move(*text)};
}

uint32_t max_tokens(Schreibart art) {
  static constexpr uint32_t je_art[] = {6000, 8000, 10000, 14000, 12000};
  return je_art[static_cast<size_t>(art)];
}

}  // namespace

base::Result<Schreibhilfe, base::ReadError> Schreibhilfe::read_json(const Json& json) {
  Schreibhilfe hilfe;
  hilfe.art = TRY(base::read_field<Schreibart>(json, "art"));
  if (hilfe.art == Schreibart::ausformulieren)
    hilfe.laenge = TRY(base::read_field<ReplyLength>(json, "laenge", ReplyLength::mittel));
  if (hilfe.art == Schreibart::ton) hilfe.ton = TRY(base::read_field<Schreibton>(json, "ton"));
  return hilfe;
}

void Schreibergebnis::write_json(std::string& out) const {
  out += ist_betreff ? R"({"kind":"betreff","betreff":)" : R"({"kind":"text","text":)";
  base::write_json_text(out, text);
  out += '}';
}

AgentErgebnis<Schreibergebnis> run_schreibhilfe(const LlmProvider& modell, const Schreibhilfe& hilfe,
                                                const Schreibeingabe& eingabe, const Wartender& wartender) {
  if (base::blank(eingabe.text))
    return std::unexpected(AgentError::form(
        eingesetzt("„{}“ braucht einen Text: im Verfassen-Fenster steht nichts, woran der Schreibhelfer "
                   "arbeiten könnte",
                   {base::text_of(hilfe.art)})));
  const char* feld = hilfe.art == Schreibart::betreff ? "betreff" : "text";
  const auto [text, verbrauch, _] = TRY(modell.complete_json_live(
      {schreibregeln_fuer(hilfe, eingabe.anrede), schreibauftrag(eingabe),
       schema::objekt({{feld, schema::text()}}), max_tokens(hilfe.art), Lesbar::texte},
      wartender.vorschau, wartender.stop));
  return std::pair(TRY(geprueft(hilfe, text, eingabe, verbrauch)), verbrauch);
}

AgentErgebnis<Wunschergebnis> run_schreibwunsch(const LlmProvider& modell, const Wunscheingabe& eingabe,
                                                const Wartender& wartender) {
  constexpr size_t laengste_vorlage = tamrek_core::grenzen::schreibvorlage;
  constexpr size_t meiste_zahlen = 8;
  if (base::blank(eingabe.anweisung))
    return std::unexpected(AgentError::form(
        "Der Auftrag ist leer: Ohne einen Satz, was entstehen soll, hat der Assistent nichts zu tun"));
  if (const size_t laenge = base::char_count(eingabe.vorlage); laenge > laengste_vorlage)
    return std::unexpected(AgentError::form(
        eingesetzt("Das Dokument ist zu lang für den Assistenten ({} Zeichen, höchstens {}). Markiere den "
                   "Abschnitt, um den es geht.",
                   {std::to_string(laenge), std::to_string(laengste_vorlage)})));
  const auto [antwort, verbrauch, _] = TRY(modell.complete_json_live(
      {std::string(wunschregeln), wunschauftrag(eingabe), schema::objekt({{"text", schema::text()}}),
       /*max_tokens=*/16000, Lesbar::texte},
      wartender.vorschau, wartender.stop));
  auto gelesen = antwort_lesen<Textantwort>(antwort);
  if (!gelesen) return std::unexpected(AgentError::form(gelesen.error(), verbrauch));
  if (base::blank(gelesen->text))
    return std::unexpected(AgentError::form("Der Assistent hat nichts geschrieben", verbrauch));
  Wunschergebnis ergebnis{nur_der_text(gelesen->text, eingabe.vorlage), {}};
  const std::string quelle = eingabe.anweisung + "\n" + eingabe.vorlage;
  for (const std::string_view zahl : fremde_zahlen(quelle, ergebnis.text, meiste_zahlen))
    ergebnis.ungedeckteZahlen.emplace_back(zahl);
  for (std::string& wort : fremde_worte(quelle, ergebnis.text))
    if (ergebnis.ungedeckteZahlen.size() < meiste_zahlen)
      ergebnis.ungedeckteZahlen.push_back(std::move(wort));
  return std::pair(std::move(ergebnis), verbrauch);
}

}  // namespace tamrek_agent
