#include "shell/mitarbeiter/lage.h"

#include <algorithm>

#include "app/dto/ablage.h"
#include "app/dto/mail.h"
#include "app/konto.h"
#include "app/leser.h"
#include "app/leser/ablage.h"
#include "app/leser/mail.h"
#include "base/result.h"
#include "base/unicode.h"
#include "core/modell.h"
#include "mitarbeiter/aufbewahrung.h"
#include "shell/mitarbeiter/personenname.h"
#include "shell/werkzeuge/argumente.h"
#include "shell/werkzeuge/eintrag.h"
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

// ---- whose words

// Earlier jobs count, too: the model sees their answers, and what they remembered in any conversation of the
// topic. What a company system has answered may be anybody's words.
Result<bool> fremdes_gelesen(const Gang& gang) {
  if (!gang.im_chat() || !gang.inhalt.kontext.is_null() || gang.inhalt.fremdes) return true;
  return TRY(gang.speicher.db().one<bool>(
      "SELECT EXISTS(SELECT 1 FROM arbeit WHERE gespraech IN " ARCHIV
      " AND id<=?2 AND CASE WHEN json_valid(inhalt) THEN art IN ('ereignis','impuls') OR "
      "json_extract(inhalt,'$.kontext') IS NOT NULL OR json_extract(inhalt,'$.fremdes') OR "
      "inhalt LIKE '%\"werkzeug\":\"anbindung.%' END)",
      gang.gespraech, gang.id));
}

// Whether there is an appointment among it that somebody else has written.
bool mit_einladung(const Json& gelesenes) {
  for (size_t i = 0; gelesenes.is_list() && i < gelesenes.size(); ++i)
    if (mit_einladung(gelesenes.at(i))) return true;
  if (!gelesenes.is_object()) return false;
  const std::string zusage = gelesenes["zusage"].text_or();
  return (!zusage.empty() && zusage != base::text_of(tamrek_core::Zusage::organisator)) ||
         std::ranges::any_of(gelesenes.members(),
                             [](const auto& teil) { return mit_einladung(teil.second); });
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

// What the user has pointed at: the mail that he chose last in this conversation, since "and mark it" is
// about that one, too, and what he has said yes to for this order.
Result<std::vector<Genannter>> gezeigte(const Gang& gang) {
  return gang.speicher.db().all<Genannter>(
      "SELECT * FROM (SELECT json_extract(inhalt,'$.kontext.konto') konto,json_extract(inhalt,"
      "'$.kontext.kennung') kennung FROM arbeit WHERE gespraech=?1 AND id<=?2 AND CASE WHEN "
      "json_valid(inhalt) THEN json_extract(inhalt,'$.kontext.art')='mail' END ORDER BY id DESC LIMIT 1) "
      "UNION ALL SELECT coalesce(json_extract(argumente,'$.konto'),''),json_extract(argumente,'$.kennung') "
      "FROM aktionen WHERE arbeit=?2 AND gefragt>0 AND status='erledigt' AND CASE WHEN json_valid(argumente) "
      "THEN json_type(argumente,'$.kennung')='text' END",
      gang.gespraech, gang.id);
}

// Of several messages in one job a hostile one could file the others away.
Result<bool> ist_eigene_mail(const Gang& gang, Leser& leser, const Genannter& mail) {
  std::vector<Genannter> eigene;
  const Json& ereignisse = gang.inhalt.ereignisse;
  if (gang.im_chat())
    eigene = TRY(gezeigte(gang));
  else if (ereignisse.is_list() && ereignisse.size() == 1 && ereignisse.at(0)["art"] == Json("mail"))
    eigene.push_back(genannter(ereignisse.at(0)));
  for (const Genannter& jede : eigene)
    if (TRY(ist_derselbe(leser, jede, mail))) return true;
  return false;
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

Result<bool> nennt_quelle(const Gang& gang, Leser& leser, const std::string& konto, const Json& argumente) {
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

// ---- what would be lost

// Mail goes to whatever address stands behind a known name, in any mailbox.
Result<bool> kennt_namen(const Gang& gang, Leser& leser, const std::string& name) {
  const Personenname gesucht(name);
  auto einblick = TRY(tamrek_store::Einblick::oeffnen(gang.state.datenverzeichnis));
  for (const std::string& konto : TRY(einblick.konten()))
    for (const auto& jeder : TRY(gelesen(kontakte(leser, konto, std::nullopt))))
      if (gesucht.gilt_als(Personenname(jeder.name))) return true;
  return false;
}

// Nothing brings back a note's text once another stands in its place. Adding to it needs no yes.
Result<bool> ersetzt_text(Leser& leser, const std::string& konto, const Json& argumente) {
  const auto notiz =
      TRY(notiz_lesen(leser.store(), konto, std::string(base::trim(argumente["kennung"].text_or()))));
  return notiz && werkzeuge::Argumente(argumente).verdraengt_text(notiz->body);
}

// … nor the categories that a message had, by which it may have been found.
Result<bool> ersetzt_kategorien(Leser& leser, const std::string& konto, const Json& argumente) {
  const auto mail = TRY(gelesen(message(leser, konto, argumente["kennung"].text_or())));
  if (!mail) return false;
  const auto danach = werkzeuge::Argumente(argumente).danach("kategorien", mail->kategorien);
  return std::ranges::any_of(mail->kategorien,
                             [&](const std::string& jede) { return std::ranges::count(danach, jede) == 0; });
}

Result<bool> ersetzt(const Gang& gang, Leser& leser, const Werkzeug& werkzeug, const std::string& konto,
                     const Json& argumente) {
  const werkzeuge::Argumente genannt(argumente);
  if (werkzeug.ordnet_mail && genannt.hat("kategorien")) return ersetzt_kategorien(leser, konto, argumente);
  if (argumente.find(werkzeuge::text_geht)) return true;
  if (!werkzeug.legt_an) return false;
  const bool neu = werkzeug.macht_neues(argumente);
  if (werkzeug.ziel == Ziel::kontakt)
    return neu && TRY(kennt_namen(gang, leser, argumente["name"].text_or()));
  return !neu && werkzeug.ziel == Ziel::notiz && TRY(ersetzt_text(leser, konto, argumente));
}

}  // namespace

Result<bool> liest_fremdes(const Gang& gang, const Werkzeug& werkzeug, const Json& argumente,
                           const Json& ergebnis) {
  if (!werkzeug.nur_eigenes || mit_einladung(ergebnis)) return true;
  auto leser = TRY(gelesen(Leser::oeffnen(gang.state.datenverzeichnis)));
  const std::string alles = argumente.write() + ergebnis.write();
  for (const std::string& konto : TRY(accounts(leser.store())))
    if (alles.contains(konto) && TRY(gelesen(werkzeuge::ist_geteilt(leser, konto)))) return true;
  if (TRY(nennt_fremde_aufgabe(leser.store(), alles))) return true;
  return TRY(nennt_eintrag(leser.store(), alles, TRY(gang.speicher.mit_fremden_worten())));
}

Result<werkzeuge::Lage> lage(const Gang& gang, const Werkzeug& werkzeug, const Json& argumente) {
  werkzeuge::Lage lage{.im_gespraech = gang.im_chat()};
  if (werkzeug.liest()) return lage;
  auto leser = TRY(gelesen(Leser::oeffnen(gang.state.datenverzeichnis)));
  const std::string konto = argumente["konto"].text_or();
  const auto wissen = TRY(gang.speicher.wissen(gang.gespraech));
  lage.dauerauftrag = std::ranges::count(wissen, "regel", &Wissen::art) != 0;
  lage.ereignis = gang.art == Auftragsart::ereignis;
  lage.fremdes = TRY(fremdes_gelesen(gang));
  lage.geteilt = TRY(gelesen(werkzeuge::ist_geteilt(leser, konto))) ||
                 TRY(in_geteilter_liste(leser, werkzeug, konto, argumente));
  lage.eigene_mail = werkzeug.ordnet_mail && TRY(ist_eigene_mail(gang, leser, genannter(argumente))) &&
                     TRY(bleibt_auffindbar(leser, konto, argumente["ordner"].text_or()));
  lage.quelle = werkzeug.mit_quelle && TRY(nennt_quelle(gang, leser, konto, argumente));
  const bool in_anderen_worten =
      !werkzeug.zitat.empty() && (!gang.getippt() || argumente[werkzeug.zitat] != Json(gang.inhalt.text));
  lage.fraglich = in_anderen_worten || argumente.find(werkzeuge::vorbei) ||
                  TRY(ersetzt(gang, leser, werkzeug, konto, argumente));
  return lage;
}

}  // namespace tamrek::mitarbeiter
