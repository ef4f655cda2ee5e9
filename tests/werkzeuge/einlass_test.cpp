// Who may do what, and what the user is asked about: the whole of it stands in einlass.txt. A change that
// shows there is read before it is made.
#include <gtest/gtest.h>

#include <algorithm>

#include "base/datei.h"
#include "base/unicode.h"
#include "shell/mitarbeiter/katalog.h"
#include "shell/werkzeuge/einlass.h"

namespace tamrek::werkzeuge {
namespace {

using base::Json;

constexpr std::string_view kopf = R"(Was darf wer, und wann wird der Nutzer gefragt?

  ja      geschieht sofort
  fragt   geschieht erst, wenn der Nutzer es gesehen und erlaubt hat
  .       geht nicht

Der Nutzer selbst wird nie gefragt: Sein Klick ist ein Ja. Ein Plugin und ein Agent haben nur Werkzeuge, für die
der Nutzer ihnen das Recht gab; hier haben sie alle.

  Plugin     die Seite eines Plugins
  Agent      ein fremdes Programm
  erlaubt    … dem der Nutzer erlaubt hat, was sich ohne Rückfrage erlauben lässt
  Auftrag    der Mitarbeiter, wenn der Nutzer ihn darum bittet, was immer er vorher gelesen hat
  geteilt    … in einem Postfach, in dem auch andere lesen
  allein     … nebenher, wegen einer neuen Mail, mit einer Dauerregel des Nutzers

)";

constexpr size_t breite = 58;

struct Aufruf {
  std::string name;
  const char* art = "";
  Json argumente = Json::object();
  Lage lage = {};  // beside what the column says
};

std::vector<Aufruf> aufrufe(const Werkzeug& werkzeug) {
  const std::string name(werkzeug.name);
  if (name == "kalender.anlegen")
    return {{name, "ohne Teilnehmende"},
            {name, "ohne Teilnehmende, die Zeit ist vorbei", Json::object(), {.fraglich = true}},
            {name, "ohne Teilnehmende, als Serie", Json::object({{"serie", "FREQ=DAILY"}})},
            {name, "mit Teilnehmenden", Json::object({{"teilnehmer", "a@b.example"}})}};
  if (name == "kalender.erinnern")
    return {{name}, {name, "die Zeit ist vorbei", Json::object(), {.fraglich = true}}};
  if (name == "kalender.speichern")
    return {{name, "andere nehmen teil"},
            {name, "nur seiner", Json::object({{"_vemraNurSeiner", true}, {"ort", "x"}})},
            {name, "nur seiner, andere Zeit", Json::object({{"_vemraNurSeiner", true}, {"beginnMs", 1}})},
            {name,
             "nur seiner, Text ginge verloren",
             Json::object({{"_vemraNurSeiner", true}, {"text", "x"}}),
             {.fraglich = true}}};
  if (name == "gedaechtnis.merken")
    return {{name, "in Worten des Nutzers"}, {name, "in anderen", Json::object(), {.fraglich = true}}};
  std::vector<Aufruf> alle = {{name}};
  if (werkzeug.ordnet_mail) {
    const Json wie = name == "mail.kategorien" ? Json::object({{"kategorien", "Kunde"}})
                                               : Json::object({{"markiert", true}});
    alle[0] = {name, "andere Mail", wie};
    alle.push_back({name, "Mail des Auftrags", wie, {.eigene_mail = true}});
    if (name == "mail.verschieben") alle.push_back({name, "in den Papierkorb", wie, {.fraglich = true}});
  }
  if (werkzeug.mit_quelle) {
    alle[0].art = "neu";
    alle.push_back({name, "neu, nennt Quelle", Json::object(), {.quelle = true}});
    if (werkzeug.ziel == Ziel::mail)
      alle.push_back(
          {name, "neu, an andere als den Absender", Json::object(), {.quelle = true, .beigabe = true}});
  }
  const bool aendert = std::ranges::count(werkzeug.argumente, "kennung", &Argument::name) != 0;
  if (werkzeug.legt_an && aendert) {
    const Json vorhandenes = Json::object({{"kennung", "x"}});
    alle[0].art = "neu";
    alle.push_back({name, "ändern", vorhandenes});
    if (werkzeug.ziel == Ziel::aufgabe)
      alle.push_back({name, "abhaken", Json::object({{"kennung", "x"}, {"erledigt", true}})});
    if (werkzeug.ziel == Ziel::notiz)
      alle.push_back({name, "ändern, Text ginge verloren", vorhandenes, {.fraglich = true}});
  }
  return alle;
}

std::string_view bereich(std::string_view name) {
  return name.substr(0, name.find('.'));
}

// The answers to one call, in the order of the columns.
std::vector<std::string_view> antworten(const Werkzeug& werkzeug, const Aufruf& aufruf) {
  static const Rufer agent = [] {
    Rufer agent{Ruferart::agent};
    for (const auto& [recht, text] : enum_texts(Recht{})) agent.rechte.push_back(recht);
    return agent;
  }();
  Rufer plugin = agent, erlaubt = agent;
  plugin.art = Ruferart::plugin;
  erlaubt.ohne_frage = {std::string(werkzeug.name)};
  Lage geteilt = aufruf.lage, allein = aufruf.lage;
  geteilt.geteilt = werkzeug.recht.has_value();  // the assistant's own tools change no mailbox
  allein.im_gespraech = false;
  allein.dauerauftrag = allein.ereignis = true;
  const auto antwort = [&](const Rufer& rufer, const Lage& lage) {
    constexpr std::string_view worte[] = {".", "fragt", "ja"};
    return worte[static_cast<size_t>(urteilen(rufer, werkzeug, aufruf.argumente, lage).entscheid)];
  };
  const Rufer& vemra = mitarbeiter::rufer();
  return {antwort(plugin, {}),         antwort(agent, {}),      antwort(erlaubt, {}),
          antwort(vemra, aufruf.lage), antwort(vemra, geteilt), antwort(vemra, allein)};
}

std::string zeile(std::string_view was, const std::vector<std::string_view>& spalten) {
  std::string text(was);
  text.append(breite - base::char_count(was), ' ');
  for (const std::string_view jede : spalten) text.append(jede).append(9 - jede.size(), ' ');
  return std::string(base::trim_end(text)) + "\n";
}

// Tools of a kind that get the same answers share a line.
std::string tabelle() {
  std::vector<const Werkzeug*> alle;
  for (const auto* liste : {&katalog(), &anbindungswerkzeuge()})
    for (const Werkzeug& jedes : *liste) alle.push_back(&jedes);
  std::ranges::stable_sort(
      alle, {}, [](const Werkzeug* jedes) { return std::pair(bereich(jedes->name), !jedes->liest()); });

  std::string text(kopf), was;
  text += zeile("", {"Plugin", "Agent", "erlaubt", "Auftrag", "geteilt", "allein"});
  std::vector<std::string_view> bisher;
  const auto schreiben = [&] {
    if (!was.empty()) text += zeile(was, bisher);
    was.clear();
  };
  std::string_view letzter;
  for (const Werkzeug* jedes : alle) {
    const std::string_view dieser = bereich(jedes->name);
    const auto einzelne = aufrufe(*jedes);
    for (const Aufruf& jeder : einzelne) {
      const auto jetzt = antworten(*jedes, jeder);
      const std::string kurz = ", " + jeder.name.substr(dieser.size() + 1);
      if (dieser == letzter && jetzt == bisher && !*jeder.art && !was.empty() && !was.ends_with(')') &&
          was.size() + kurz.size() < breite) {
        was += kurz;
        continue;
      }
      schreiben();
      if (dieser != letzter) text += "\n";
      letzter = dieser;
      was = jeder.name + (*jeder.art ? " (" + std::string(jeder.art) + ")" : "");
      bisher = jetzt;
    }
  }
  schreiben();
  return text;
}

TEST(Einlass, AnswersAsItIsWrittenDown) {
  const std::string jetzt = tabelle(), neu = testing::TempDir() + "einlass.txt";
  if (base::datei_lesen(EINLASS) == jetzt) return;
  ASSERT_TRUE(base::datei_ersetzen(neu, jetzt, 0644));
  ADD_FAILURE()
      << "What the callers may do has changed. Look at the difference, and if it is meant to be:\n  diff "
      << EINLASS << " " << neu << "\n  cp " << neu << " " << EINLASS;
}

}  // namespace
}  // namespace tamrek::werkzeuge
