#include <algorithm>
#include <atomic>

#include "app/dto/mail.h"
#include "app/entwurf.h"
#include "app/kennung.h"
#include "app/konto.h"
#include "app/leser/senden.h"
#include "app/mime.h"
#include "app/texte.h"
#include "base/bytes.h"
#include "base/leistung.h"
#include "base/try.h"
#include "base/unicode.h"
#include "core/auftrag.h"
#include "core/entwurf.h"
#include "core/texte.h"
#include "store/adressen.h"
#include "store/assistent.h"
#include "store/entwuerfe.h"
#include "store/kennungen.h"
#include "store/konten.h"
#include "store/nachrichten.h"
#include "store/nachrichten_lesen.h"
#include "store/postausgang.h"
#include "store/rettung.h"

// Sending and saving drafts: the finished message goes into the outbox.
namespace tamrek_app {

using tamrek_store::Store;

Result<std::string> briefmarke(Store& store, std::string_view kennung, bool senden) {
  using enum tamrek_core::Auftragsart;
  return TRY(tamrek_store::briefmarke(store, kennung, senden ? Send : SaveDraft)).value_or("");
}
Result<bool> eingereiht(Store& store, std::string_view kennung, bool senden) {
  return !TRY(briefmarke(store, kennung, senden)).empty();
}
// Neither the letter nor the draft that it goes on with.
Result<void> noch_ungesendet(Store& store, std::string_view kennung,
                             const std::optional<Vorgaenger>& entwurf) {
  if (TRY(eingereiht(store, kennung, true)))
    return std::unexpected(ApiError::ablage("Diese Nachricht ist schon im Postausgang oder gesendet."));
  if (entwurf) TRY(noch_gueltig(store, *entwurf));
  return {};
}

Result<void> empfaenger_pruefen(const NeueSendung& sendung, bool senden) {
  if (senden && personen(sendung.an).empty())
    return std::unexpected(ApiError::ablage("Es fehlt ein Empfänger."));
  for (const auto* liste : {&sendung.an, &sendung.cc, &sendung.bcc})
    for (const auto& [adresse, name] : personen(*liste))
      if (!ist_mailadresse(adresse))
        return std::unexpected(ApiError::ablage("„" + adresse + "“ ist keine E-Mail-Adresse."));
  return {};
}

namespace {

// The answer that was prepared for a message is gone on with in the first draft that answers it.
Result<void> entwurf_nennen(Store& store, const tamrek_store::Nachrichtenstelle& beantwortet,
                            std::string_view entwurf) {
  const auto& [konto, id] = beantwortet;
  const auto vermerk = TRY(entwurf_vermerk(store, konto, id));
  if (!vermerk || !vermerk->entwurf.empty()) return {};
  return entwurf_vermerken(store, konto, id, vermerk->betreff, vermerk->text, vermerk->wannMs, entwurf);
}

// It stands in lines of a header, so nothing else may look like one.
bool ist_internet_id(std::string_view text) {
  return text.size() > 2 && text.size() < 900 && text.front() == '<' && text.back() == '>' &&
         std::ranges::all_of(text, [](char c) { return c > ' ' && c <= '~'; });
}

// Answers the job's mark.
Result<std::string> auftrag_einreihen(Store& store, const std::string& account, NeueSendung sendung,
                                      int64_t now, bool senden) {
  if (account.empty())
    return std::unexpected(ApiError::ablage("Ohne verbundenes Postfach gibt es keinen Absender."));
  if (!TRY(account_da(store, account)))
    return std::unexpected(
        ApiError::ablage("„" + account + "“ ist hier kein Postfach, von dem gesendet wird."));
  TRY(empfaenger_pruefen(sendung, senden));
  const auto an = personen(sendung.an), cc = personen(sendung.cc), bcc = personen(sendung.bcc);
  static std::atomic<uint64_t> zaehler = 0;
  const std::string marke = auftragsmarke(senden ? "qd" : "qd-entwurf", now, zaehler);
  std::vector<std::string> verweise;
  std::string faden;  // the provider names it once it has the letter
  std::optional<tamrek_store::Nachrichtenstelle> beantwortet;
  const auto fortsetzen = [&](const std::string& postfach, const std::string& id) -> Result<void> {
    verweise = TRY(tamrek_store::verweise(store, postfach, id));
    const auto davor = postfach == account ? TRY(gezeigte_nachricht(store, account, id)) : std::nullopt;
    if (davor) faden = davor->thread;
    return {};
  };
  if (const auto& davor = sendung.antwort_auf) {
    beantwortet = {davor->konto.empty() ? account : davor->konto, davor->id};
    TRY(fortsetzen(beantwortet->konto, beantwortet->id));
  } else if (const auto& entwurf = sendung.ersetzt) {
    beantwortet = TRY(beantwortete(store, entwurf->konto, entwurf->id));
    TRY(fortsetzen(entwurf->konto, entwurf->id));
  }
  // Another device has deleted it meanwhile. Whoever gets the letter has the conversation still.
  if (verweise.empty()) std::ranges::copy_if(sendung.verweise, std::back_inserter(verweise), ist_internet_id);
  std::string nachricht = mime::nachricht({.von = {account, TRY(eigener_name(store, account))},
                                           .an = an,
                                           .cc = cc,
                                           .bcc = bcc,
                                           .betreff = sendung.betreff,
                                           .text = tamrek_core::brieftext(sendung.html),
                                           .html = sendung.html,
                                           .anhaenge = sendung.anhaenge,
                                           .verweise = verweise},
                                          now, marke);
  std::optional<tamrek_core::Message> kopie;
  if (!senden)
    kopie = TRY(
        vorlaeufiger_entwurf(store, account, marke, sendung, tamrek_core::text_aus_html(sendung.html), now));
  // The files and the message are equally large.
  sendung.anhaenge.clear();
  if (kopie && !verweise.empty()) {
    kopie->extensions[tamrek_core::entwurf_bezug] = base::join(verweise, " ");
    kopie->thread = std::move(faden);
    if (beantwortet && beantwortet->konto != account)
      kopie->extensions[tamrek_core::entwurf_antwort] = beantwortet->konto + " " + beantwortet->id;
  }
  const tamrek_store::NeuerAuftrag auftrag{
      .client_token = marke,
      .account = account,
      .art = senden ? tamrek_core::Auftragsart::Send : tamrek_core::Auftragsart::SaveDraft,
      .payload = std::move(nachricht),
      .created_at = now,
      .brief = sendung.kennung};
  std::unique_lock<std::mutex> gesichert;
  if (store.auf_platte()) {
    if (senden) TRY(noch_ungesendet(store, sendung.kennung, sendung.ersetzt));
    auto sicherung = tamrek_store::vorab_sichern(store.datei(), auftrag);
    if (sicherung)
      gesichert = std::move(*sicherung);
    else
      tamrek::leistung::fehler("Sicherheitskopie: " + sicherung.error().text());
  }
  // Looked up and written at once: two windows may hold the same letter.
  Result<void> ungesendet;
  TRY(store.dauerhaft([&]() -> tamrek_store::Result<void> {
    if (senden) ungesendet = noch_ungesendet(store, sendung.kennung, sendung.ersetzt);
    if (!ungesendet) return {};
    TRY(enqueue(store, auftrag));
    if (kopie) TRY(upsert_message(store, *kopie));
    if (sendung.ersetzt) TRY(ersetzen(store, *sendung.ersetzt, marke, now));
    return {};
  }));
  gesichert = {};
  TRY(std::move(ungesendet));
  if (!senden) {
    // The run that sends does so, too.
    (void)ueberholte_fassungen_streichen(store, account);
    if (beantwortet && beantwortet->konto == account)
      if (const auto genannt = entwurf_nennen(store, *beantwortet, marke); !genannt)
        tamrek::leistung::fehler("Vermerk an der Bezugsnachricht: " + genannt.error().text());
    return marke;
  }

  std::vector<tamrek_core::Address> empfaenger;
  for (const auto* liste : {&an, &cc, &bcc})
    empfaenger.insert(empfaenger.end(), liste->begin(), liste->end());
  // The message is on its way. An error now would make the user send it again.
  if (const auto vermerkt = gesendet_vermerken(store, empfaenger, now); !vermerkt)
    tamrek::leistung::fehler("Empfänger nicht gemerkt: " + vermerkt.error().text());
  return marke;
}

}  // namespace

Result<std::string> senden_voll(Store& store, const Kontowahl& konto, NeueSendung sendung, int64_t now) {
  return auftrag_einreihen(store, TRY(heutiges_konto(store, konto)), std::move(sendung), now, true);
}
Result<std::string> entwurf_speichern(Store& store, const Kontowahl& konto, NeueSendung sendung,
                                      int64_t now) {
  return auftrag_einreihen(store, TRY(heutiges_konto(store, konto)), std::move(sendung), now, false);
}

Result<void> abgelehntes_behalten(Store& store, std::string_view marke, int64_t now) {
  const auto brief = TRY(abgelehnter_brief(store, marke));
  if (!brief) return {};
  NeueSendung sendung = mime::sendung(brief->mime);
  sendung.ersetzt = {.konto = brief->konto, .id = std::string(marke), .fassung = ""};
  TRY(entwurf_speichern(store, brief->konto, std::move(sendung), now));
  return {};
}

// ---- the note that a drafted answer exists

Result<void> entwurf_vermerken(Store& store, const Kontowahl& konto, std::string_view id,
                               std::string_view betreff, std::string_view text, int64_t now,
                               std::string_view entwurf) {
  const std::string account = TRY(gemeintes_konto(store, konto));
  const auto nachricht = TRY(gezeigte_nachricht(store, account, id));
  if (!nachricht) return std::unexpected(ApiError::not_found(std::string(id)));
  const EntwurfVermerkDto vermerk{std::string(betreff), std::string(text), now, std::string(entwurf)};
  return assist_ablegen(store, account, nachricht->id,
                        tamrek_store::text_abdruck(nachricht->body_text.value_or("")),
                        {.art = std::string(entwurf_art),
                         .inhalt = base::to_json(vermerk),
                         .modell = "uebernommen",
                         .wann_ms = now});
}

Result<std::optional<EntwurfVermerkDto>> entwurf_vermerk(Store& store, const Kontowahl& konto,
                                                         std::string_view id) {
  const std::string account = TRY(gemeintes_konto(store, konto));
  for (const auto& ergebnis : TRY(assist_alles(store, account, TRY(heutige_kennung(store, account, id))))) {
    if (ergebnis.art != entwurf_art) continue;
    auto vermerk = base::from_json<EntwurfVermerkDto>(ergebnis.inhalt);
    if (!vermerk) continue;
    // Another device may have sent it as it lay among the drafts, and marks no message as answered then.
    const tamrek_core::ItemId entwurf = TRY(heutige_kennung(store, account, vermerk->entwurf));
    if (!TRY(steht_hier(store, tamrek_store::Eintragsart::mail, account, entwurf)) ||
        TRY(ist_entwurf(store, account, entwurf)))
      return std::move(*vermerk);
  }
  return std::nullopt;
}

Result<std::vector<std::string>> entwuerfe_vorhanden(Store& store, const Kontowahl& konto,
                                                     std::string_view folder) {
  std::vector<std::string> da;
  for (std::string& id :
       TRY(assist_nachrichten(store, TRY(gemeintes_konto(store, konto)), folder, entwurf_art)))
    if (TRY(entwurf_vermerk(store, konto, id))) da.push_back(std::move(id));
  return da;
}

}  // namespace tamrek_app
