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

// The user is asked about what he couldn't take back himself: what is lost, leaves the house, is read by
// others, or says where mail goes and how the assistant works. Nobody has asked for the work on the side, and
// a stranger's words may be behind it: there only new entries that name their source come about without him,
// and the very message that it is about is marked and filed.
bool mitarbeiter_fragt(const Werkzeug& werkzeug, const Json& argumente, const Lage& lage) {
  if (lage.fraglich || lage.geteilt) return true;
  if (werkzeug.ordnet_mail) return !lage.im_gespraech && !lage.eigene_mail;
  if (werkzeug.wirkung_von(argumente) == Wirkung::folgenreich) return true;
  return !lage.im_gespraech && !(werkzeug.mit_quelle && werkzeug.macht_neues(argumente));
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
  if (werkzeug.liest() && !werkzeug.fragt_firma) return std::nullopt;
  if (!lage.dauerauftrag)
    return nein(
        werkzeug.liest()
            ? "Ohne dauerhaften Arbeitsauftrag im Gedächtnis fragst du von selbst kein Unternehmenssystem."
            : "Für selbständige Änderungen fehlt noch ein dauerhafter Arbeitsauftrag im Gedächtnis.");
  if (lage.ereignis && werkzeug.mit_quelle && werkzeug.macht_neues(argumente) && !lage.quelle)
    return nein(
        "Es ist nicht genannt, woraus das entsteht: die Quelle und ihr Postfach. Es wurde nichts angelegt.");
  if (lage.beigabe)
    return nein(
        "Ein Entwurf, den niemand bestellt hat, geht nur an den Absender der beantworteten Mail und hat nur "
        "deren "
        "Anhänge. Lass „an\", „kopie\", „blindkopie\" und andere Anhänge weg.");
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
