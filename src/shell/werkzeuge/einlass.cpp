#include "shell/werkzeuge/einlass.h"

#include <algorithm>

#include "shell/werkzeuge/vorbereiten.h"

namespace tamrek::werkzeuge {

namespace {

using base::Json;

Urteil nein(std::string grund) {
  return {Entscheid::nein, std::move(grund)};
}

// ---- when the user is asked

bool harmlos(Wirkung wirkung) {
  return wirkung == Wirkung::liest || wirkung == Wirkung::zeigt;
}

bool einmal_erlaubt(const Rufer& rufer, const Werkzeug& werkzeug, const Json& argumente) {
  return !werkzeug.ohne_frage.empty() && std::ranges::count(rufer.ohne_frage, werkzeug.name) != 0 &&
         (!werkzeug.ohne_frage_wenn || werkzeug.ohne_frage_wenn(argumente));
}

// A task is done, and nothing else of it changes. A new time of an appointment is no such thing: who comes at
// the former one, or not at all, notices it too late.
bool hakt_nur_ab(const Werkzeug& werkzeug, const Json& argumente) {
  static constexpr std::string_view ohne_belang[] = {"konto", "kennung", "erledigt"};
  return werkzeug.ziel == Ziel::aufgabe && !werkzeug.macht_neues(argumente) &&
         argumente["erledigt"] == Json(true) &&
         std::ranges::all_of(argumente.members(), [](const auto& jedes) {
           return jedes.first.starts_with("_vemra") || std::ranges::count(ohne_belang, jedes.first) != 0;
         });
}

// Entries that the user finds and throws away one by one. Mail goes to the addresses of a contact, and a
// series fills his calendar for years.
bool macht_einen_eintrag(const Werkzeug& werkzeug, const Json& argumente) {
  return werkzeug.macht_neues(argumente) && werkzeug.ziel != Ziel::kontakt && !argumente.find("serie");
}

// A stranger's words never act for the user. Once the assistant has read some, only what is new in the user's
// own mailbox, or tidies up, happens without him; where others read, nothing ever changes so. How he has
// worded his order plays no part.
bool mitarbeiter_fragt(const Werkzeug& werkzeug, const Json& argumente, const Lage& lage) {
  if (lage.fraglich || lage.geteilt) return true;
  if (werkzeug.ordnet_mail && lage.eigene_mail) return false;
  if (werkzeug.wirkung_von(argumente) == Wirkung::folgenreich) return true;
  if (!lage.fremdes || macht_einen_eintrag(werkzeug, argumente)) return false;
  // What he has to do himself he finds in the morning as he has left it.
  return !lage.im_gespraech || !hakt_nur_ab(werkzeug, argumente);
}

bool fragt(const Rufer& rufer, const Werkzeug& werkzeug, const Json& argumente, const Lage& lage) {
  const Wirkung wirkung = werkzeug.wirkung_von(argumente);
  if (harmlos(wirkung)) return false;
  switch (rufer.art) {
    case Ruferart::mensch:
      return false;  // a click is the user's yes
    case Ruferart::plugin:
      return werkzeug.wirkung == Wirkung::folgenreich;
    case Ruferart::agent:
      return !einmal_erlaubt(rufer, werkzeug, argumente);
    case Ruferart::mitarbeiter:
      return mitarbeiter_fragt(werkzeug, argumente, lage);
  }
  return true;
}

// ---- who may use a tool at all

bool gemacht_fuer(const Rufer& rufer, const Werkzeug& werkzeug) {
  const bool agent = rufer.art == Ruferart::agent, mitarbeiter = rufer.art == Ruferart::mitarbeiter;
  switch (werkzeug.kreis) {
    case Kreis::alle:  // models work with the mailboxes alone, whatever rights they have
      return (!agent && !mitarbeiter) || ist_postfachrecht(werkzeug.recht.value());
    case Kreis::modelle:
      return agent || mitarbeiter;
    case Kreis::agenten:
      return agent;
    case Kreis::mitarbeiter:
      return mitarbeiter;
  }
  return false;
}

bool hat_recht(const Rufer& rufer, const Werkzeug& werkzeug) {
  return rufer.art == Ruferart::mensch || !werkzeug.recht ||
         std::ranges::count(rufer.rechte, *werkzeug.recht) != 0;
}

std::optional<Urteil> von_selbst_unzulaessig(const Werkzeug& werkzeug, const Json& argumente,
                                             const Lage& lage) {
  if (werkzeug.nur_im_gespraech)
    return nein("Nur direkte Nutzeraufträge dürfen Regeln, Gedächtnis und Verhalten ändern.");
  if (werkzeug.liest()) return std::nullopt;
  if (!lage.dauerauftrag)
    return nein("Für selbständige Änderungen fehlt noch ein dauerhafter Arbeitsauftrag im Gedächtnis.");
  if (lage.ereignis && werkzeug.mit_quelle && werkzeug.macht_neues(argumente) && !lage.quelle)
    return nein(
        "Es ist nicht genannt, woraus das entsteht: die Quelle und ihr Postfach. Es wurde nichts angelegt.");
  return std::nullopt;
}

}  // namespace

Urteil urteilen(const Rufer& rufer, const Werkzeug& werkzeug, const Json& argumente, const Lage& lage) {
  const std::string genannt = "„" + std::string(werkzeug.name) + "\"";
  if (!hat_recht(rufer, werkzeug))
    return nein(
        werkzeug.kreis != Kreis::alle
            ? "Das erforderliche MCP-Mailrecht fehlt."
            : genannt + " braucht das Recht „" + std::string(base::text_of(*werkzeug.recht)) +
                  "\", und dieses Plugin hat es nicht verlangt. Es steht im Manifest, und du müsstest "
                  "ihm beim Einspielen zustimmen.");
  if (!gemacht_fuer(rufer, werkzeug))
    return nein(rufer.art == Ruferart::agent ? "Dieses Werkzeug wird nicht über MCP angeboten."
                                             : genannt + " gibt es hier nicht.");
  if (rufer.art == Ruferart::mitarbeiter && !lage.im_gespraech)
    if (auto grund = von_selbst_unzulaessig(werkzeug, argumente, lage)) return std::move(*grund);
  return {fragt(rufer, werkzeug, argumente, lage) ? Entscheid::fragt : Entscheid::ja};
}

Result<Zugang> einlassen(const Rufer& rufer, std::string_view name, const Json& argumente) {
  const Werkzeug* werkzeug = finden(name);
  if (!werkzeug)
    return std::unexpected("Das Werkzeug „" + std::string(name) +
                           "\" gibt es in dieser Fassung von QXV Vemra nicht.");
  auto [entscheid, grund] = urteilen(rufer, *werkzeug, argumente);
  if (entscheid == Entscheid::nein) return std::unexpected(std::move(grund));
  TRY(passend(werkzeug->argumente, argumente));
  return Zugang{werkzeug, entscheid == Entscheid::fragt};
}

Result<Zugang> annehmen(const Ruf& ruf, const Rufer& rufer, std::string_view name, Json& argumente) {
  if (const Werkzeug* werkzeug = finden(name)) TRY(wie_gemeint(ruf, *werkzeug, argumente));
  const Zugang zugang = TRY(einlassen(rufer, name, argumente));
  TRY(vorbereiten(ruf, *zugang.werkzeug, argumente));
  if (zugang.fragt) TRY(benennen(ruf, *zugang.werkzeug, argumente));
  return zugang;
}

std::vector<const Werkzeug*> erreichbar(const Rufer& rufer) {
  std::vector<const Werkzeug*> werkzeuge;
  for (const Werkzeug& jedes : katalog())
    if (hat_recht(rufer, jedes) && gemacht_fuer(rufer, jedes)) werkzeuge.push_back(&jedes);
  return werkzeuge;
}

}  // namespace tamrek::werkzeuge
