#include <algorithm>
#include <array>
#include <chrono>
#include <ranges>

#include "agent/anrede.h"
#include "agent/schreiben.h"
#include "agent/vorpruefung.h"
#include "app/ausgenommen.h"
#include "app/konto.h"
#include "app/leser/dto.h"
#include "app/leser/ki.h"
#include "base/shortened.h"
#include "base/unicode.h"
#include "core/namen.h"
#include "core/texte.h"
#include "core/zeitzone.h"
#include "store/adressen.h"
#include "store/assistent.h"
#include "store/konten.h"
#include "store/nachrichten_lesen.h"
#include "store/ordner.h"

// What language models are allowed to do, what they are given, and what became of it.
namespace tamrek_app {

using tamrek_agent::Anredeform;
using tamrek_agent::ReplyLength;
using tamrek_store::Store;

namespace {

constexpr const char* einschaetzung = "einschaetzung/2";  // the kind of stored result

// The account that is meant; an empty one counts as none.
Result<std::string> account(tamrek_store::Store& store, const Kontowahl& konto) {
  return konto_oder_verbundenes(konto, TRY(hauptkonto(store)).value_or(""));
}

Result<Anredeform> gemerkte_anrede(tamrek_store::Store& store, std::string_view konto,
                                   std::string_view adresse) {
  const auto eintrag = TRY(anrede_lesen(store, konto, adresse));
  if (!eintrag) return Anredeform::offen;
  return eintrag->anrede == tamrek_store::Anrede::du ? Anredeform::du : Anredeform::sie;
}

Anredeform anrede_im_text(std::string_view text) {
  const auto befund = tamrek_agent::anrede::anrede(text);
  if (befund.urteil != tamrek_agent::anrede::Anredebefund::Urteil::sicher) return Anredeform::offen;
  return befund.sie ? Anredeform::sie : Anredeform::du;
}

// "14.11.2023 22:13", UTC
std::string zeitpunkt(int64_t ms) {
  using namespace std::chrono;
  const sys_seconds zeit = floor<seconds>(sys_time<milliseconds>(milliseconds(ms)));
  const year_month_day tag(floor<days>(zeit));
  const hh_mm_ss uhrzeit(zeit - floor<days>(zeit));
  std::array<char, 64> text{};
  std::snprintf(text.data(), text.size(), "%02u.%02u.%d %02d:%02d", static_cast<unsigned>(tag.day()),
                static_cast<unsigned>(tag.month()), static_cast<int>(tag.year()),
                static_cast<int>(uhrzeit.hours().count()), static_cast<int>(uhrzeit.minutes().count()));
  return text.data();
}

}  // namespace

// ---- what they are allowed to do

Result<void> ki_gesperrt_setzen(Store& store, const std::vector<std::string>& liste) {
  std::vector<std::string> zeilen;
  for (const std::string& eintrag : liste)
    if (!base::blank(eintrag)) zeilen.push_back(base::lower(base::trim(eintrag)));
  return set_meta(store, "ki_gesperrt", base::join(zeilen, "\n"));
}

Result<bool> ki_automatisch(Store& store) {
  return TRY(meta(store, "ki_automatisch")) != "0";
}
Result<void> ki_automatisch_setzen(Store& store, bool an) {
  return set_meta(store, "ki_automatisch", an ? "1" : "0");
}

Result<ReplyLength> ki_laenge(Store& store) {
  return base::enum_from<ReplyLength>(TRY(meta(store, "ki_laenge")).value_or(""))
      .value_or(ReplyLength::mittel);
}
Result<void> ki_laenge_setzen(Store& store, ReplyLength laenge) {
  return set_meta(store, "ki_laenge", base::text_of(laenge));
}

Result<void> ki_umfang_setzen(Store& store, std::string_view konto, std::optional<KiUmfang> umfang) {
  return set_konto_wert(store, konto, "ki_umfang", umfang ? base::text_of(*umfang) : "");
}
Result<KiUmfang> ki_umfang_wirksam(Store& store, std::string_view konto) {
  if (const auto eigener = TRY(ki_umfang(store, konto))) return *eigener;
  return TRY(ki_automatisch(store)) ? KiUmfang::voll : KiUmfang::knopf;
}

// ---- assessments

Result<std::optional<std::string>> assist_uebergehen(Store& store, const Kontowahl& konto,
                                                     std::string_view id) {
  const auto nachricht = TRY(gezeigte_nachricht(store, TRY(account(store, konto)), id));
  if (!nachricht) return std::nullopt;
  tamrek_agent::vorpruefung::Eingang eingang{
      .absender = nachricht->from_email, .betreff = nachricht->subject, .text = {}, .besprechung = {}};
  if (nachricht->body_text) eingang.text = *nachricht->body_text;
  if (nachricht->anlass)
    if (const auto* termin = std::get_if<tamrek_core::AnlassTermin>(&*nachricht->anlass))
      eingang.besprechung = termin->einladung;
  return tamrek_agent::vorpruefung::ausschluss(eingang, TRY(ki_gesperrt(store)), TRY(eigene_adressen(store)));
}

Result<void> assist_merken(Store& store, const Kontowahl& konto, std::string_view id, const AssistDto& inhalt,
                           std::string_view modell, int64_t now) {
  const std::string wessen = TRY(account(store, konto));
  const auto nachricht = TRY(gezeigte_nachricht(store, wessen, id));
  if (!nachricht) return {};
  return assist_ablegen(store, wessen, nachricht->id,
                        tamrek_store::text_abdruck(nachricht->body_text.value_or("")),
                        {.art = std::string(einschaetzung),
                         .inhalt = base::to_json(inhalt),
                         .modell = std::string(modell),
                         .wann_ms = now});
}

Result<std::optional<AssistDto>> assist_gemerkt(Store& store, const Kontowahl& konto, std::string_view id) {
  const std::string wessen = TRY(account(store, konto));
  const auto nachricht = TRY(gezeigte_nachricht(store, wessen, id));
  if (!nachricht) return std::nullopt;
  const auto ablage = TRY(assist_lesen(store, wessen, nachricht->id, einschaetzung,
                                       tamrek_store::text_abdruck(nachricht->body_text.value_or(""))));
  if (!ablage) return std::nullopt;
  auto inhalt = base::from_json<AssistDto>(ablage->inhalt);
  if (!inhalt) return std::nullopt;  // of another version; the next one takes its place
  inhalt->ausAblage = true;
  return std::move(*inhalt);
}

Result<std::vector<tamrek_core::ItemId>> assist_vorhanden(Store& store, const Kontowahl& konto,
                                                          std::string_view ordner) {
  return TRY(assist_nachrichten(store, TRY(gemeintes_konto(store, konto)), ordner, einschaetzung));
}

Result<std::vector<AssistMarkeDto>> assist_marken(Store& store, const Kontowahl& konto,
                                                  std::string_view ordner) {
  std::vector<AssistMarkeDto> marken;
  for (const auto& [id, inhalt] :
       TRY(assist_inhalte(store, TRY(gemeintes_konto(store, konto)), ordner, einschaetzung)))
    if (auto gelesen = base::from_json<AssistDto>(inhalt))
      marken.push_back({id, std::move(gelesen->priority), gelesen->needsReply});
  return marken;
}

Result<ModellreichweiteDto> modell_reichweite(Store& store) {
  ModellreichweiteDto weite;
  const Ausgenommene ausgenommene = TRY(Ausgenommene::lesen(store));
  for (const std::string& konto : TRY(accounts(store)))
    if (!ausgenommene.postfach(konto)) weite.alle += TRY(message_count(store, konto));
  const std::string konto = TRY(gemeintes_konto(store));
  weite.vonSelbst = TRY(ki_umfang_wirksam(store, konto)) == KiUmfang::voll;
  for (const auto& ordner : TRY(mail_folders(store, konto)))
    if (ordner.role == tamrek_core::FolderRole::inbox)
      weite.posteingang += TRY(assist_offen_anzahl(store, konto, ordner.id, einschaetzung));
  return weite;
}

Result<std::vector<tamrek_core::ItemId>> assist_warteschlange(Store& store, uint32_t limit) {
  const std::string konto = TRY(gemeintes_konto(store));
  if (TRY(ki_umfang_wirksam(store, konto)) != KiUmfang::voll) return std::vector<tamrek_core::ItemId>{};
  for (const auto& ordner : TRY(mail_folders(store, konto)))
    if (ordner.role == tamrek_core::FolderRole::inbox)
      return TRY(assist_offen(store, konto, ordner.id, einschaetzung, limit));
  return std::vector<tamrek_core::ItemId>{};
}

Result<uint64_t> assist_ausmisten(Store& store) {
  return TRY(assist_verwaiste_ausmisten(store));
}

// ---- what they are given

Result<Modellauftrag<tamrek_agent::AssistEingabe>> assist_eingabe(Store& store, const Kontowahl& konto,
                                                                  std::string_view id) {
  constexpr uint32_t laengster_faden = 20;
  constexpr size_t laengster_verlauf = 8'000, laengster_fadenteil = 2'000;  // characters
  const std::string wessen = TRY(gemeintes_konto(store, konto));
  TRY(ki_erlaubt(store, wessen));
  auto nachricht = TRY(gezeigte_nachricht(store, wessen, id));
  if (!nachricht) return std::unexpected(ApiError::not_found(std::string(id)));
  static const tamrek_core::Zeitzone hier("");
  const auto absender = [](const tamrek_store::MessageRow& zeile) {
    return tamrek_core::name_oder_adresse({zeile.from_email, zeile.from_name});
  };
  tamrek_agent::AssistEingabe eingabe{.von = absender(*nachricht),
                                      .betreff = nachricht->subject,
                                      .text = nachricht->body_html
                                                  ? tamrek_core::text_mit_tabellen(*nachricht->body_html)
                                                  : nachricht->body_text.value_or(""),
                                      .faden = {},
                                      .anrede = TRY(gemerkte_anrede(store, wessen, nachricht->from_email)),
                                      .datum = hier.datum(nachricht->received_at).lesbar()};
  if (eingabe.anrede == Anredeform::offen) eingabe.anrede = anrede_im_text(eingabe.text);
  // Without the conversation a model still knows most of what it needs. The newest messages say most, and
  // what they quote stands in the others.
  const Ausgenommene ausgenommene = TRY(Ausgenommene::lesen(store));
  size_t platz = laengster_verlauf;
  bool hat_ausgenommene = false;
  std::vector<std::string> ganz_dabei;
  if (const auto faden =
          tamrek_store::faden(store, wessen, nachricht->thread, laengster_faden, nachricht->received_at))
    for (const auto& zeile : std::views::reverse(*faden)) {
      if (zeile.id == nachricht->id) continue;
      if (ausgenommene.absender(zeile.from_email)) {
        hat_ausgenommene = true;
        continue;
      }
      if (platz == 0) continue;
      std::string eigenes(base::trim(tamrek_core::ohne_zitat(zeile.body_text.value_or(""))));
      if (eigenes.empty()) continue;
      const size_t hoechstens = std::min(platz, laengster_fadenteil);
      std::string text = base::shortened(eigenes, hoechstens);
      if (text == eigenes) ganz_dabei.push_back(std::move(eigenes));
      platz -= std::min(platz, base::char_count(text));
      eingabe.faden.push_back({.zeit = zeitpunkt(zeile.received_at),
                               .von = absender(zeile),
                               .text = std::move(text),
                               .ich = base::equal_ignoring_ascii_case(zeile.from_email, wessen)});
    }
  std::ranges::reverse(eingabe.faden);
  if (!tamrek_core::weitergeleitet(eingabe.betreff))
    eingabe.text = hat_ausgenommene ? tamrek_core::ohne_zitat(eingabe.text)
                                    : tamrek_core::ohne_bekanntes_zitat(eingabe.text, ganz_dabei);
  return Modellauftrag<tamrek_agent::AssistEingabe>{wessen, std::move(eingabe)};
}

Result<Modellauftrag<tamrek_agent::Schreibeingabe>> schreibeingabe(Store& store, const Kontowahl& konto,
                                                                   std::string_view text,
                                                                   std::string_view betreff,
                                                                   std::string_view empfaenger) {
  const std::string wessen = TRY(gemeintes_konto(store, konto));
  TRY(ki_erlaubt(store, wessen));
  std::vector<std::string_view> adressen;
  for (const std::string_view teil : base::split(empfaenger, ','))
    for (const std::string_view eine : base::split(teil, ';'))
      if (!base::blank(eine)) adressen.push_back(base::trim(eine));
  const Anredeform anrede =
      adressen.size() == 1 ? TRY(gemerkte_anrede(store, wessen, adressen.front())) : Anredeform::offen;
  return Modellauftrag<tamrek_agent::Schreibeingabe>{
      wessen, {std::string(text), std::string(betreff), std::string(empfaenger), anrede}};
}

// ---- what it cost

Result<void> verbrauch_buchen(Store& store, std::string_view konto, std::string_view anlass,
                              std::string_view modell, const tamrek_agent::Verbrauch& verbrauch,
                              int64_t now) {
  return verbrauch_eintragen(store, {.konto = std::string(konto),
                                     .anlass = std::string(anlass),
                                     .modell = std::string(modell),
                                     .eingabe_token = verbrauch.eingabe_token,
                                     .ausgabe_token = verbrauch.ausgabe_token,
                                     .geschaetzt = verbrauch.geschaetzt,
                                     .wann_ms = now});
}

Result<VerbrauchDto> verbrauch(Store& store, int64_t ab_ms) {
  const auto summe = TRY(verbrauch_summe(store, ab_ms));
  return VerbrauchDto{summe.eingabe, summe.ausgabe, summe.anfragen,
                      je(TRY(verbrauch_seit(store, ab_ms)),
                         [](tamrek_store::VerbrauchZeile zeile) {
                           return VerbrauchZeileDto{std::move(zeile.konto), std::move(zeile.anlass),
                                                    zeile.eingabe,          zeile.ausgabe,
                                                    zeile.anfragen,         zeile.geschaetzt};
                         }),
                      summe.geschaetzt};
}

}  // namespace tamrek_app
