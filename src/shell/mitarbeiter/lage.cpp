#include "shell/mitarbeiter/lage.h"

#include <algorithm>

#include "app/dto/ablage.h"
#include "app/dto/mail.h"
#include "app/konto.h"
#include "app/leser.h"
#include "app/leser/antwortempfaenger.h"
#include "app/leser/mail.h"
#include "app/texte.h"
#include "base/result.h"
#include "base/unicode.h"
#include "core/modell.h"
#include "shell/werkzeuge/argumente.h"
#include "shell/werkzeuge/eintrag.h"
#include "shell/werkzeuge/vorbereiten.h"
#include "shell/werkzeuge/zeiten.h"
#include "store/aufgaben.h"
#include "store/kennungen.h"
#include "store/konten.h"
#include "store/notizen.h"

namespace tamrek::mitarbeiter {

using tamrek_app::Leser;
using werkzeuge::Werkzeug;
using werkzeuge::Ziel;

namespace {

template <class T, class E>
Result<T> gelesen(base::Result<T, E> ergebnis) {
  if (!ergebnis) return std::unexpected(ergebnis.error().text());
  return std::move(*ergebnis);
}

// ---- what the job is about

// An entry as a job, a call or a page has named it.
struct Genannter {
  std::string konto, kennung;
  FIELDS(konto, kennung)
};
Genannter genannter(const Json& eintrag) {
  return {eintrag["konto"].text_or(), eintrag["kennung"].text_or()};
}

// Filing a message may have given it another id.
Result<bool> ist_derselbe(Leser& leser, const Genannter& einer, const Genannter& anderer) {
  if (einer.kennung.empty() || einer.konto != anderer.konto) return false;
  return TRY(heutige_kennung(leser.store(), einer.konto, einer.kennung)) ==
         TRY(heutige_kennung(leser.store(), anderer.konto, anderer.kennung));
}

// Of several messages in one job a hostile one could file the others away.
Result<bool> ist_eigene_mail(const Gang& gang, Leser& leser, const Genannter& mail) {
  const Json& ereignisse = gang.inhalt.ereignisse;
  return ereignisse.is_list() && ereignisse.size() == 1 && ereignisse.at(0)["art"] == Json("mail") &&
         TRY(ist_derselbe(leser, genannter(ereignisse.at(0)), mail));
}

// Filing is no other word for throwing away. What lies in the bin goes with it, folders as well.
Result<bool> bleibt_auffindbar(Leser& leser, const std::string& konto, const std::string& ordner) {
  if (ordner.empty()) return true;
  const auto alle = TRY(gelesen(folders(leser, konto)));
  std::optional<std::string> hier = ordner;
  for (size_t tiefe = 0; hier && tiefe <= alle.size(); ++tiefe) {
    const auto jeder = std::ranges::find(alle, *hier, &tamrek_app::FolderDto::id);
    if (jeder == alle.end()) return tiefe > 0;  // above the first one is the mailbox itself
    const auto rolle = tamrek_core::folder_role_from(jeder->role);
    if (rolle != tamrek_core::FolderRole::other && rolle != tamrek_core::FolderRole::archive &&
        rolle != tamrek_core::FolderRole::inbox)
      return false;
    hier = jeder->parent;
  }
  return true;
}

// Others may share a single list of tasks.
Result<bool> in_geteilter_liste(Leser& leser, const Werkzeug& werkzeug, const std::string& konto,
                                const Json& argumente) {
  const std::string kennung = argumente["kennung"].text_or(), ordner = argumente["ordner"].text_or();
  if (werkzeug.ziel == Ziel::aufgabenordner)
    return TRY(ist_geteilte_liste(leser.store(), konto, kennung, ""));
  return werkzeug.ziel == Ziel::aufgabe && TRY(ist_geteilte_liste(leser.store(), konto, ordner, kennung));
}

Result<bool> nennt_quelle(const Gang& gang, Leser& leser, const Json& argumente) {
  const std::string konto = werkzeuge::konto_der_quelle(argumente);
  for (const char* feld : {"quelle", "antwortAuf", "weiterleitungVon"}) {
    const std::string quelle = argumente[feld].text_or();
    if (quelle.empty()) continue;
    const Json& ereignisse = gang.inhalt.ereignisse;
    if (!ereignisse.is_list()) return TRY(gelesen(message(leser, konto, quelle))).has_value();
    for (size_t i = 0; i < ereignisse.size(); ++i)
      if (TRY(ist_derselbe(leser, genannter(ereignisse.at(i)), {konto, quelle}))) return true;
  }
  return false;
}

// Whoever gets an answer to the mail anyway, and what came with it: all that a draft may have which nobody
// has asked for. A stranger's mail could name others, and the papers of another customer.
Result<bool> mit_fremder_beigabe(Leser& leser, const std::string& konto, const werkzeuge::Argumente& brief) {
  const std::string beantwortete = brief.text("antwortAuf"),
                    bezug = beantwortete.empty() ? brief.text("weiterleitungVon") : beantwortete;
  std::vector<std::string> erlaubte;
  if (!beantwortete.empty())
    for (const auto& jeder :
         TRY(gelesen(tamrek_app::antwort_empfaenger(leser, konto, beantwortete, /*allen=*/false))).an)
      erlaubte.push_back(base::lower(jeder.email));
  for (const char* feld : {"an", "kopie", "blindkopie"})
    for (const std::string& jeder : brief.liste(feld))
      if (std::ranges::count(erlaubte, base::lower(tamrek_app::blanke_adresse(jeder))) == 0) return true;
  const Json& anhaenge = brief["anhaenge"];
  for (size_t i = 0; anhaenge.is_list() && i < anhaenge.size(); ++i) {
    const Json& datei = anhaenge.at(i);
    if (!TRY(
            ist_derselbe(leser, {datei["konto"].text_or(konto), datei["kennung"].text_or()}, {konto, bezug})))
      return true;
  }
  return false;
}

// ---- what would be lost

// Nothing brings back a note's text once another stands in its place. Adding to it needs no yes.
Result<bool> ersetzt_text(Leser& leser, const std::string& konto, const Json& argumente) {
  const auto notiz =
      TRY(notiz_lesen(leser.store(), konto, std::string(base::trim(argumente["kennung"].text_or()))));
  return notiz && werkzeuge::Argumente(argumente).verdraengt_text(notiz->body);
}

Result<bool> ersetzt(Leser& leser, const Werkzeug& werkzeug, const std::string& konto,
                     const Json& argumente) {
  if (werkzeug.ordnet_mail) return !TRY(bleibt_auffindbar(leser, konto, argumente["ordner"].text_or()));
  if (argumente.find(werkzeuge::text_geht)) return true;
  return werkzeug.ziel == Ziel::notiz && werkzeug.legt_an && !werkzeug.macht_neues(argumente) &&
         TRY(ersetzt_text(leser, konto, argumente));
}

}  // namespace

Result<werkzeuge::Lage> lage(const Gang& gang, const Werkzeug& werkzeug, const Json& argumente) {
  werkzeuge::Lage lage{.im_gespraech = gang.im_chat()};
  if (werkzeug.liest() && !werkzeug.fragt_firma) return lage;
  const auto wissen = TRY(gang.speicher.wissen(gang.gespraech));
  lage.dauerauftrag = std::ranges::count(wissen, "regel", &Wissen::art) != 0;
  if (werkzeug.liest()) return lage;
  auto leser = TRY(gelesen(Leser::oeffnen(gang.state.datenverzeichnis)));
  const std::string konto = argumente["konto"].text_or();
  lage.ereignis = gang.art == Auftragsart::ereignis;
  lage.geteilt = TRY(gelesen(werkzeuge::ist_geteilt(leser, konto))) ||
                 TRY(in_geteilter_liste(leser, werkzeug, konto, argumente));
  lage.eigene_mail = werkzeug.ordnet_mail && TRY(ist_eigene_mail(gang, leser, genannter(argumente)));
  lage.quelle = werkzeug.mit_quelle && TRY(nennt_quelle(gang, leser, argumente));
  lage.beigabe = !gang.im_chat() && werkzeug.name == "mail.entwurf" &&
                 TRY(mit_fremder_beigabe(leser, konto, werkzeuge::Argumente(argumente)));
  lage.fraglich = argumente.find(werkzeuge::fremde_worte) || argumente.find(werkzeuge::vorbei) ||
                  TRY(ersetzt(leser, werkzeug, konto, argumente));
  return lage;
}

}  // namespace tamrek::mitarbeiter
