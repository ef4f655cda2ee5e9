#include "agent/tasks.h"

#include <algorithm>
#include <array>

#include "agent/belege.h"
#include "agent/schema.h"
#include "agent/tasks_auftrag.h"
#include "agent/text.h"
#include "agent/wortlaut.h"
#include "base/result.h"
#include "base/shortened.h"
#include "base/try.h"
#include "base/unicode.h"
#include "core/texte.h"

namespace tamrek_agent {

using base::blank;
using base::Json;
using base::ReadError;
using tamrek_core::Signaturkontakt;

namespace {

constexpr std::array arten_einer_entscheidung = {"erledigt", "zusage",     "vertagen",
                                                 "absage",   "rueckfrage", "weiterleiten"};

// ---- what is wrong with an answer that has the right form; "" when nothing is

std::string fehlt(const char* was) {
  return std::string(was) + " fehlt in der Antwort";
}

std::string mangel(const Drafts& a) {
  const bool leer = a.drafts.empty() || std::ranges::any_of(a.drafts, [](const Draft& entwurf) {
                      return blank(entwurf.title) || blank(entwurf.preview);
                    });
  return leer ? fehlt("Ein Entwurf") : "";
}
std::string mangel(const Tasks& a) {
  return std::ranges::any_of(a.tasks, blank, &TaskItem::title) ? fehlt("Ein Aufgabentitel") : "";
}
std::string mangel(const Meeting& a) {
  const bool leer = blank(a.title) || a.slots.empty() || std::ranges::any_of(a.slots, blank);
  return leer ? fehlt("Terminname oder Zeitvorschlag") : "";
}
std::string mangel(const Context& a) {
  return blank(a.note) || a.points.empty() ? fehlt("Die Einordnung") : "";
}
std::string mangel(const Translation& a) {
  return blank(a.text) ? fehlt("Die Übersetzung") : "";
}
std::string mangel(const Options& a) {
  if (blank(a.request) || a.options.empty()) return fehlt("Das Anliegen oder die Entscheidungen");
  for (const ReplyOption& jede : a.options)
    if (blank(jede.title) || blank(jede.effect)) return fehlt("Titel oder Wirkung einer Entscheidung");
  for (const ReplyOption& jede : a.options)
    if (std::ranges::find(arten_einer_entscheidung, jede.kind) == arten_einer_entscheidung.end())
      return "„" + base::shortened(jede.kind, 40) + "“ ist keine bekannte Art einer Entscheidung";
  return "";
}
std::string mangel(const Reply& a) {
  return blank(a.subject) || blank(a.text) ? fehlt("Betreff oder Text der Antwort") : "";
}

// Without the words that models write where a field should be empty.
Signaturkontakt bereinigt(Signaturkontakt kontakt) {
  Signaturkontakt::each_field(kontakt, [](std::string_view, std::optional<std::string>& feld) {
    if (!feld) return;
    feld = std::string(base::trim(*feld));
    for (const char* nichts : {"", "-", "--", "n/a", "null", "keine", "unbekannt"})
      if (feld == nichts) return feld.reset();
  });
  return kontakt;
}

// The address book gets them as they are, and nobody calls to see whose number it is.
void ohne_erfundenes(Signaturkontakt& kontakt, std::string_view gesagt) {
  const std::string worte = base::lower(gesagt), ziffern = base::digits_of(gesagt);
  if (kontakt.email && !worte.contains(base::lower(*kontakt.email))) kontakt.email.reset();
  for (auto* nummer : {&kontakt.telefon, &kontakt.mobil, &kontakt.fax}) {
    constexpr size_t anschluss = 6;  // digits; models write what stands before them in their own way
    const std::string seine = base::digits_of(nummer->value_or(""));
    if (!ziffern.contains(seine.substr(seine.size() - std::min(seine.size(), anschluss)))) nummer->reset();
  }
}

template <class Form>
base::Result<AssistResult> lesen(std::string_view antwort) {
  if constexpr (std::same_as<Form, Contact>) {
    return Contact{bereinigt(TRY(antwort_lesen<Signaturkontakt>(antwort)))};
  } else {
    Form form = TRY(antwort_lesen<Form>(antwort));
    if (std::string m = mangel(form); !m.empty()) return std::unexpected(std::move(m));
    return form;
  }
}

// ---- what is particular to each kind of task

Json kontaktform() {
  std::vector<Json::Member> felder;
  const Signaturkontakt kontakt;
  Signaturkontakt::each_field(kontakt, [&](std::string_view name, const auto&) {
    felder.emplace_back(name, Json::object({{"type", Json::list({"string", "null"})}}));
  });
  return schema::objekt(felder);
}

struct Aufgabenart {
  uint32_t max_tokens;
  std::string_view verbrauchsanlass;
  Json antwortform;
  base::Result<AssistResult> (*lesen)(std::string_view antwort);
};

const Aufgabenart& aufgabenart(AssistArt art) {
  using schema::liste, schema::objekt, schema::text;
  static const std::array<Aufgabenart, 8> arten = {{
      {8000, "entwuerfe", objekt({{"drafts", liste(objekt({{"title", text()}, {"preview", text()}}), 1, 3)}}),
       lesen<Drafts>},
      {6000, "aufgaben", objekt({{"tasks", liste(objekt({{"title", text()}, {"due", text()}}), 0, 4)}}),
       lesen<Tasks>},
      {6000, "termin", objekt({{"title", text()}, {"note", text()}, {"slots", liste(text(), 2, 4)}}),
       lesen<Meeting>},
      {6000, "kontext", objekt({{"note", text()}, {"points", liste(text(), 2, 4)}}), lesen<Context>},
      {16000, "uebersetzung", objekt({{"text", text()}}), lesen<Translation>},
      {6000, "optionen",
       objekt({{"request", text()},
               {"options", liste(objekt({{"kind", schema::eines_von(std::vector<base::Json>(
                                                      arten_einer_entscheidung.begin(),
                                                      arten_einer_entscheidung.end()))},
                                         {"title", text()},
                                         {"effect", text()},
                                         {"needs", liste(text(), {}, 3)}}),
                                 5, 5)}}),
       lesen<Options>},
      {8000, "antwort", objekt({{"subject", text()}, {"text", text()}}), lesen<Reply>},
      {6000, "kontakt", kontaktform(), lesen<Contact>},
  }};
  return arten[static_cast<size_t>(art)];
}

uint32_t max_tokens(const AssistTask& task) {
  if (task.art == AssistArt::reply && task.length == ReplyLength::kurz) return 6000;
  if (task.art == AssistArt::reply && task.length == ReplyLength::lang) return 12000;
  return aufgabenart(task.art).max_tokens;
}

JsonRequest frage(const AssistTask& task, Anredeform anrede) {
  return {auftrag_fuer(task, anrede), {}, aufgabenart(task.art).antwortform, max_tokens(task), Lesbar::texte};
}

// ---- translations

// The beginning of a text, up to the last end of a paragraph, else of a line, a sentence or a word.
std::string_view erstes_stueck(std::string_view text, size_t hoechstens) {
  const std::string_view anfang = base::first_chars(text, hoechstens);
  if (anfang.size() == text.size()) return text;
  for (const std::string_view ende : {"\n\n", "\n", ". ", " "})
    if (const size_t stelle = anfang.rfind(ende); stelle != anfang.npos && stelle > anfang.size() / 2)
      return anfang.substr(0, stelle + ende.size());
  return anfang;
}

AgentErgebnis<Translation> auf_einmal_uebersetzt(const LlmProvider& modell, const AssistEingabe& eingabe,
                                                 const AssistTask& task, const Wartender& wartender) {
  JsonRequest auftrag = frage(task, eingabe.anrede);
  auftrag.user = build_prompt(eingabe, eingabe.text.size());
  const auto [text, verbrauch, _] =
      TRY(modell.complete_json_live(auftrag, wartender.vorschau, wartender.stop));
  auto ergebnis = lesen<Translation>(text);
  if (!ergebnis) return std::unexpected(AgentError::form(ergebnis.error(), verbrauch));
  return std::pair(Translation{nur_der_text(std::get<Translation>(*ergebnis).text, eingabe.text)}, verbrauch);
}

std::string hier_endet(std::string_view rest, const AgentError& fehler) {
  return eingesetzt("[Hier endet die Übersetzung, weil {}. Die Nachricht geht weiter mit: „{}“]",
                    {fehler.ausfall() ? "das Modell nicht mehr antwortet"
                                      : "das Modell mit dem nächsten Stück nicht zurechtkam",
                     base::shortened(base::collapse_space(base::first_chars(rest, 200)), 80)});
}

// Models shorten long texts, or stop in the middle of them. So they get one piece after the other, and a
// smaller one where they fail.
AgentErgebnis<AssistResult> uebersetzt(const LlmProvider& modell, const AssistEingabe& eingabe,
                                       const AssistTask& task, const Wartender& wartender) {
  constexpr size_t laengstes = 12'000, kuerzestes = 1'500;  // characters
  size_t hoechstens = laengstes;
  // Question and answer share its window.
  if (const size_t fenster = modell.fenster()) hoechstens = std::clamp(fenster, kuerzestes, laengstes);
  AssistEingabe teil = eingabe;
  teil.faden.clear();
  std::string fertig;
  Wartender zuschauer = wartender;
  if (wartender.vorschau)
    zuschauer.vorschau = [&](const std::string& bisher) { wartender.vorschau(fertig + bisher); };
  Verbrauch verbrauch;
  for (std::string_view rest = eingabe.text;;) {
    const std::string_view stueck = erstes_stueck(rest, hoechstens);
    if (stueck.size() < eingabe.text.size())
      teil.betreff = eingabe.betreff + "\n(Der Text ist ein Stück aus einer langen Nachricht.)";
    teil.text = base::trim_end(stueck);
    auto antwort = auf_einmal_uebersetzt(modell, teil, task, zuschauer);
    verbrauch += antwort ? antwort->second : antwort.error().verbrauch();
    if (antwort) {
      rest.remove_prefix(stueck.size());
      const std::string& text = antwort->first.text;
      if (base::blank(rest)) {
        fertig += text;
        return std::pair(Translation{fertig, anders_uebersetzt(eingabe.text, fertig)}, verbrauch);
      }
      fertig += std::string(base::trim(text)) + std::string(stueck.substr(teil.text.size()));
      continue;
    }
    AgentError& fehler = antwort.error();
    const size_t laenge = base::char_count(stueck);
    if (!fehler.ausfall() && laenge > kuerzestes) {
      hoechstens = std::max(kuerzestes, laenge / 2);
      continue;
    }
    if (!fertig.empty() && !wartender.stop.stop_requested())
      return std::pair(Translation{fertig + "\n\n" + hier_endet(rest, fehler)}, verbrauch);
    fehler.set_verbrauch(verbrauch);
    return std::unexpected(std::move(fehler));
  }
}

}  // namespace

std::string_view verbrauchsanlass(AssistArt art) {
  return aufgabenart(art).verbrauchsanlass;
}

base::Result<AssistTask, ReadError> AssistTask::read_json(const Json& json) {
  AssistTask task;
  task.art = TRY(base::read_field<AssistArt>(json, "art"));
  if (task.art == AssistArt::drafts) task.tone = TRY(base::read_field<std::string>(json, "tone"));
  if (task.art == AssistArt::translation) task.target = TRY(base::read_field<std::string>(json, "target"));
  if (task.art == AssistArt::reply) {
    task.choice = TRY(base::read_field<std::string>(json, "choice"));
    task.details = TRY(base::read_field<std::string>(json, "details"));
    task.length = TRY(base::read_field<ReplyLength>(json, "length", ReplyLength::mittel));
  }
  return task;
}

void AssistResult::write_json(std::string& out) const {
  out += "{\"kind\":";
  base::write_json(out, static_cast<AssistArt>(index()));
  std::visit(
      [&](const auto& ergebnis) {
        out += ',';
        out += std::string_view(base::to_json(ergebnis)).substr(1);
        if constexpr (requires { ergebnis.zuPruefen; })
          if (!ergebnis.zuPruefen.empty()) {
            out.back() = ',';
            out += "\"zuPruefen\":" + base::to_json(ergebnis.zuPruefen) + "}";
          }
      },
      static_cast<const variant&>(*this));
}

AgentErgebnis<AssistResult> run_task(const LlmProvider& modell, const AssistEingabe& eingabe,
                                     const AssistTask& task, const Wartender& wartender) {
  if (task.art == AssistArt::translation) return uebersetzt(modell, eingabe, task, wartender);
  const Aufgabenart& art = aufgabenart(task.art);
  AssistEingabe nachricht = eingabe;
  if (task.art == AssistArt::contact) {  // other people's signatures would only mislead
    nachricht.text = tamrek_core::ohne_zitat(eingabe.text);
    nachricht.faden.clear();
  }
  if (task.art == AssistArt::meeting) nachricht = mit_empfangstag(std::move(nachricht));
  const auto [text, verbrauch] = TRY(ganz_gelesen(modell, frage(task, eingabe.anrede), nachricht, wartender));
  auto ergebnis = art.lesen(text);
  if (!ergebnis) return std::unexpected(AgentError::form(ergebnis.error(), verbrauch));
  if (auto* antwort = std::get_if<Reply>(&*ergebnis)) {
    const std::string gesagt =
        build_prompt(eingabe, eingabe.text.size()) + "\n" + task.choice + "\n" + task.details;
    antwort->text = nur_der_text(antwort->text, gesagt);
    antwort->zuPruefen = unbelegt(gesagt, eingabe.datum, antwort->subject + "\n" + antwort->text);
  }
  if (auto* fund = std::get_if<Contact>(&*ergebnis))
    ohne_erfundenes(fund->kontakt, build_prompt(nachricht, nachricht.text.size()));
  return std::pair(std::move(*ergebnis), verbrauch);
}

}  // namespace tamrek_agent
