#include <algorithm>
#include <limits>
#include <map>
#include <unordered_map>

#include "app/dto/abgleich.h"
#include "app/dto/konto.h"
#include "app/dto/mail.h"
#include "app/konto.h"
#include "app/leser/dto.h"
#include "app/leser/mail.h"
#include "base/bytes.h"
#include "base/unicode.h"
#include "core/grenzen.h"
#include "core/namen.h"
#include "core/postfachart.h"
#include "store/einbettung.h"
#include "store/einblick.h"
#include "store/kennungen.h"
#include "store/konten.h"
#include "store/nachrichten_lesen.h"
#include "store/ordner.h"
#include "store/postausgang.h"
#include "store/suche.h"

// Accounts, mail lists, and the folder tree as the user arranged it.
namespace tamrek_app {

using tamrek_store::Store;

Result<std::vector<KontoDto>> konten_uebersicht(Store& store) {
  const std::string haupt = TRY(hauptkonto(store)).value_or("");
  std::vector<KontoDto> konten;
  for (tamrek_store::KontoUebersicht& konto : TRY(account_uebersicht(store))) {
    const auto art = tamrek_core::Postfachart::aus(konto.protokoll).value_or(tamrek_core::Postfachart());
    const auto kann =
        base::from_json<tamrek_core::Capabilities>(TRY(konto_wert(store, konto.id, "kann")).value_or(""));
    konten.push_back({.adresse = konto.id,
                      .name = std::move(konto.display_name),
                      .ordner = konto.ordner,
                      .nachrichten = konto.nachrichten,
                      .verbunden = konto.id == haupt,
                      .protokoll = std::move(konto.protokoll),
                      .geteilt = art.geteilt,
                      .haupt = art.geteilt ? TRY(konto_wert(store, konto.id, "eas_haupt")) : std::nullopt,
                      .notizordner = art.weg != tamrek_core::Postfachweg::graph,
                      .kann = kann ? std::optional(*kann) : std::nullopt});
  }
  return konten;
}

Result<std::string> postfacharten(Store& store) {
  std::map<std::string, size_t> arten;
  for (const auto& konto : TRY(account_uebersicht(store))) {
    const auto art = tamrek_core::Postfachart::aus(konto.protokoll);
    ++arten[konto.protokoll.empty()                       ? "unbekannt"
            : !art || art->geteilt                        ? "anderes"
            : art->weg == tamrek_core::Postfachweg::graph ? "Microsoft 365"
                                                          : "Exchange"];
  }
  std::string text;
  for (const auto& [art, anzahl] : arten)
    text += (text.empty() ? "" : ", ") + std::to_string(anzahl) + "× " + art;
  return text.empty() ? "keins verbunden" : text;
}

Result<StatusDto> status_ohne_index(Store& store) {
  StatusDto status;
  status.account = TRY(hauptkonto(store)).value_or("");
  status.messageCount = TRY(message_count(store, status.account));
  status.embedBacklog = TRY(embed_backlog(store));
  status.volltextOffen = TRY(volltext_offen(store));
  status.storage = store.auf_platte() ? "Platte" : "Arbeitsspeicher";
  status.vectorStart = "unbekannt";
  status.encrypted = store.verschluesselt();
  return status;
}

// ---- lists

namespace {

// Paragraphs end at empty lines. Within them each line stays one, with its blanks: addresses, signatures and
// the columns of a statement live by it.
std::vector<std::string> absaetze(std::string_view text) {
  std::vector<std::string> absaetze;
  bool neu = true;
  for (const std::string_view roh : base::split(text, '\n')) {
    const std::string_view zeile = base::trim_end(roh);
    if (!zeile.empty() && neu)
      absaetze.emplace_back(zeile);
    else if (!zeile.empty())
      (absaetze.back() += '\n') += zeile;
    neu = zeile.empty();
  }
  return absaetze;
}

}  // namespace

Result<std::vector<FolderDto>> folders(Store& store, const Kontowahl& konto) {
  const std::string account = TRY(gemeintes_konto(store, konto));
  auto zaehler = TRY(ordner_zaehler(store, account));
  auto einstellungen = TRY(folder_settings(store, account));
  auto folders = TRY(mail_folders(store, account));
  std::ranges::stable_sort(folders, {}, [&](const tamrek_core::Folder& folder) {
    const auto eigene = einstellungen.find(folder.id);
    return (eigene == einstellungen.end() ? std::nullopt : eigene->second.rang)
        .value_or(std::numeric_limits<int64_t>::max());
  });
  return je(std::move(folders), [&](tamrek_core::Folder folder) {
    const tamrek_store::OrdnerZaehler hier = zaehler[folder.id];
    const bool favorit = einstellungen[folder.id].favorit;
    return FolderDto{
        .id = std::move(folder.id),
        // In a shared mailbox somebody else has named it.
        .name = tamrek_core::zeigbarer_name({.email = "", .name = std::move(folder.name)})
                    .value_or("Ordner ohne Namen"),
        .konto = account,
        .parent = std::move(folder.parent),
        .role = std::string(tamrek_core::folder_role_text(folder.role)),
        .total = hier.gesamt,
        .unread = hier.ungelesen,
        .onlineTotal = folder.total,
        .onlineUnread = folder.unread,
        .favorit = favorit,
    };
  });
}

Result<std::vector<MessageDto>> messages(Store& store, const Kontowahl& konto,
                                         const std::optional<std::string>& folder, uint32_t n, uint32_t ab) {
  std::vector<MessageDto> messages;
  TRY(nachrichtenliste(
      store, TRY(gemeintes_konto(store, konto)), {.folder = folder, .n = n, .ab = ab},
      [&](tamrek_store::MessageRow zeile) { messages.push_back(to_dto(std::move(zeile))); }));
  return messages;
}

// A text that grows is copied each time. What isn't written to takes no memory.
constexpr size_t anfangs_frei = 16 << 20;

Result<Jsonliste> listenneues_json(Store& store, const Kontowahl& konto,
                                   const std::optional<std::string>& folder, uint32_t n, uint32_t ab,
                                   const std::vector<uint64_t>& kennt) {
  std::unordered_map<uint64_t, size_t> plaetze;
  for (size_t i = 0; i < kennt.size(); ++i) plaetze.emplace(kennt[i], i);
  std::string text = R"({"neue":[)", reihe, staende;
  text.reserve(anfangs_frei);
  const auto anhaengen = [](std::string& liste, std::string_view zahl) {
    if (!liste.empty()) liste += ',';
    liste += zahl;
  };
  const auto unbekannt = [&](uint64_t abdruck) {
    abdruck >>= 11;  // all its digits fit into a number of the page
    const auto bekannt = plaetze.find(abdruck);
    anhaengen(reihe, bekannt == plaetze.end() ? "-1" : std::to_string(bekannt->second));
    if (bekannt == plaetze.end()) anhaengen(staende, std::to_string(abdruck));
    return bekannt == plaetze.end();
  };
  const auto schreiben = [&](tamrek_store::MessageRow zeile) {
    if (text.back() == '}') text += ',';
    base::write_json(text, to_dto(std::move(zeile)));
  };
  TRY(nachrichtenliste(store, TRY(gemeintes_konto(store, konto)),
                       {.folder = folder, .n = n, .ab = ab, .gewollt = unbekannt}, schreiben));
  return Jsonliste{std::move(text) + R"(],"reihe":[)" + reihe + R"(],"staende":[)" + staende + "]}"};
}

Result<std::optional<std::string>> nachricht_hier(Store& store, const Kontowahl& konto, std::string_view id) {
  const std::string account = TRY(heutiges_konto(store, konto));
  std::string heute = TRY(heutige_kennung(store, account, id));
  if (!TRY(steht_hier(store, tamrek_store::Eintragsart::mail, account, heute))) return std::nullopt;
  return heute;
}

Result<std::optional<MessageDetailDto>> message(Store& store, const Kontowahl& konto, std::string_view id) {
  const std::string account = TRY(gemeintes_konto(store, konto));
  auto zeile = TRY(gezeigte_nachricht(store, account, id));
  if (!zeile) return std::nullopt;
  auto empfaenger = TRY(empfaenger_von(store, account, zeile->id));
  MessageDetailDto dto;
  if (zeile->body_text) dto.body = absaetze(*zeile->body_text);
  dto.html = std::move(zeile->body_html);
  dto.anListe = je(std::move(empfaenger.to), adresse_dto);
  dto.ccListe = je(std::move(empfaenger.cc), adresse_dto);
  dto.bccListe = je(std::move(empfaenger.bcc), adresse_dto);
  dto.anhaenge = je(std::move(zeile->anhaenge), [](tamrek_core::Attachment anhang) {
    return AnhangDto{std::move(anhang.id), tamrek_core::ohne_umkehr(anhang.filename), anhang.size,
                     std::move(anhang.mime_type)};
  });
  static_cast<MessageDto&>(dto) = to_dto(std::move(*zeile));
  return dto;
}

Result<BestandDto> bestand(Store& store, const Kontowahl& konto, int64_t now) {
  const auto bestand = TRY(kontobestand(store, TRY(gemeintes_konto(store, konto)), now));
  return BestandDto{
      .kontakte = bestand.kontakte,
      .termine = bestand.termine,
      .aufgabenOffen = bestand.aufgaben_offen,
      .aufgabenUeberfaellig = bestand.aufgaben_ueberfaellig,
      .notizen = bestand.notizen,
  };
}

// ---- the folder tree

Result<bool> eingeklappt(Store& store) {
  return TRY(konto_wert(store, TRY(gemeintes_konto(store)), "postfach_eingeklappt")) == "ja";
}
Result<void> set_eingeklappt(Store& store, bool ja) {
  return set_konto_wert(store, TRY(gemeintes_konto(store)), "postfach_eingeklappt", ja ? "ja" : "nein");
}

Result<void> folder_favorit(Store& store, const Kontowahl& konto, std::string_view folder, bool favorit) {
  return set_folder_favorit(store, TRY(gemeintes_konto(store, konto)), folder, favorit);
}

Result<void> folder_reihenfolge(Store& store, const std::vector<std::string>& folders) {
  const std::string account = TRY(gemeintes_konto(store));
  for (int64_t rang = 0; const std::string& folder : folders)
    TRY(set_folder_rang(store, account, folder, rang++));
  return {};
}

Result<std::vector<std::string>> favoriten_reihe(Store& store) {
  const auto text = TRY(meta(store, "favoriten_reihe"));
  return base::from_json<std::vector<std::string>>(text.value_or("[]")).value_or(std::vector<std::string>());
}

Result<void> favoriten_reihe_setzen(Store& store, const std::vector<std::string>& folders) {
  if (folders.size() > tamrek_core::grenzen::favoriten)
    return std::unexpected(ApiError::ablage("Mehr als 200 Favoriten sind keine Favoriten mehr."));
  for (const std::string& folder : folders)
    if (folder.size() > 400) return std::unexpected(ApiError::ablage("Eine Ordnerkennung ist zu lang."));
  return set_meta(store, "favoriten_reihe", base::to_json(folders));
}

}  // namespace tamrek_app
