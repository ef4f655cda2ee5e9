#include "shell/werkzeuge/werkzeuge.h"

#include <algorithm>

#include "base/unicode.h"
#include "shell/postausgang.h"
#include "shell/werkzeuge/ruempfe.h"

namespace tamrek::werkzeuge {

const Werkzeug* finden(std::string_view name) {
  const auto gefunden = std::ranges::find(katalog(), name, &Werkzeug::name);
  return gefunden == katalog().end() ? nullptr : &*gefunden;
}

std::expected<const Werkzeug*, std::string> pruefen(std::string_view name, std::span<const Recht> rechte) {
  const Werkzeug* werkzeug = finden(name);
  const std::string genannt = "„" + std::string(name) + "\"";
  if (!werkzeug)
    return std::unexpected("Das Werkzeug " + genannt + " gibt es in dieser Fassung von QXV Vemra nicht.");
  if (std::ranges::count(rechte, werkzeug->recht) == 0)
    return std::unexpected(genannt + " braucht das Recht „" + std::string(base::text_of(werkzeug->recht)) +
                           "\", und dieses Plugin hat es nicht verlangt. Es steht im Manifest, und du "
                           "müsstest ihm beim Einspielen zustimmen.");
  return werkzeug;
}

std::vector<const Werkzeug*> erreichbar(std::span<const Recht> rechte) {
  std::vector<const Werkzeug*> werkzeuge;
  for (const Werkzeug& jedes : katalog())
    if (std::ranges::count(rechte, jedes.recht) != 0) werkzeuge.push_back(&jedes);
  return werkzeuge;
}

// ---- the question before a call

std::string frage_text(const Werkzeug& werkzeug, const Json& argumente) {
  const auto wert = [&](std::string_view feld) {
    const Json& genannt = argumente[feld];
    std::vector<std::string> teile;
    for (size_t i = 0; genannt.is_list() && i < genannt.size(); ++i)
      if (const std::string* text = genannt.at(i).text()) teile.push_back(*text);
    return genannt.text() ? *genannt.text() : base::join(teile, ", ");
  };
  const std::string konto = argumente["konto"].text_or();
  const std::string aus = konto.empty() ? "" : " aus dem Postfach " + konto;

  if (werkzeug.name == "mail.senden")
    return "Eine Nachricht" + aus + " an " + wert("an") + " senden — Betreff „" + wert("betreff") +
           "“. Sie verlässt damit das Haus.";
  if (werkzeug.name == "mail.verschieben")
    return "Die Nachricht " + wert("kennung") + aus + " in einen anderen Ordner verschieben.";
  if (werkzeug.name == "kalender.anlegen") {
    const std::string termin = "Den Termin „" + wert("titel") + "“ anlegen", gaeste = wert("teilnehmer");
    return gaeste.empty() ? termin + "."
                          : termin + " und " + gaeste + " einladen. Die Einladung geht hinaus.";
  }
  static constexpr std::pair<std::string_view, std::string_view> feste[] = {
      {"kalender.absagen", "Diesen Termin absagen. Die Teilnehmenden werden benachrichtigt."},
      {"quarantaene.freigeben", "Diese Nachricht aus der Quarantäne freigeben?"},
      {"quarantaene.whitelisten", "Den Absender für die Organisation erlauben und die Nachricht freigeben?"},
      {"quarantaene.spam", "Diese Quarantäne-Nachricht als Spam melden und löschen?"},
      {"quarantaene.blockieren",
       "Den Absender dieser Quarantäne-Nachricht für deren Organisation blockieren und die Nachricht "
       "löschen?"}};
  for (const auto& [name, frage] : feste)
    if (name == werkzeug.name) return std::string(frage);
  return "„" + std::string(werkzeug.name) + "“ ausführen.";
}

// ---- the call

namespace {

struct Aufruf {
  AppState& state;
  const Werkzeug& werkzeug;
  const Argumente& argumente;
  const Einspruch& noch_erlaubt;

  // A view of its own: a long search holds up nobody in the window. What it changes waits in the outbox.
  Antwort<Json> operator()(AmLeser rumpf) const {
    auto leser = TRY(Leser::oeffnen(state.datenverzeichnis));
    auto ergebnis = rufen(rumpf, leser);
    if (ergebnis && !ist_lesend(werkzeug.recht)) {
      ++*state.sync_stand;
      postausgang_im_hintergrund(state, /*zaehlen=*/true, /*klagen=*/true);
    }
    return ergebnis;
  }
  Antwort<Json> operator()(AmPostfach rumpf) const {
    auto postfach = TRY(state.postfaecher->oeffnen(argumente.konto()));
    auto ergebnis = rufen(rumpf, postfach);
    if (ergebnis && !ist_lesend(werkzeug.recht)) ++*state.sync_stand;
    return ergebnis;
  }
  Antwort<Json> operator()(AmProgramm rumpf) const { return rufen(rumpf, state); }

  template <class T>
  Antwort<Json> rufen(Antwort<Json> (*rumpf)(T&, const Argumente&), T& womit) const {
    if (noch_erlaubt) TRY(noch_erlaubt());
    return rumpf(womit, argumente);
  }
};

}  // namespace

Antwort<Json> ausfuehren(AppState& state, const Werkzeug& werkzeug, const Json& argumente,
                         const Einspruch& noch_erlaubt) {
  try {
    return std::visit(Aufruf{state, werkzeug, Argumente(argumente), noch_erlaubt}, rumpf_von(werkzeug));
  } catch (const std::exception& ausnahme) {
    return std::unexpected(std::string("Der Aufruf brach ab: ") + ausnahme.what());
  }
}

}  // namespace tamrek::werkzeuge
