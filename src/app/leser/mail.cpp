#include <algorithm>
#include <map>

#include "app/dto/abgleich.h"
#include "app/dto/konto.h"
#include "app/dto/mail.h"
#include "app/leser.h"
#include "app/sicht_dto.h"
#include "core/grenzen.h"
#include "core/postfachart.h"

// Accounts, mail lists, and the folder tree as the user arranged it.
namespace tamrek_app {

Result<std::vector<KontoDto>> Leser::konten_uebersicht() {
  return TRY(sicht()).konten_uebersicht();
}

Result<std::string> Leser::postfacharten() {
  std::map<std::string, size_t> arten;
  for (const auto& konto : TRY(store_.account_uebersicht())) {
    const auto art = tamrek_core::Postfachart::aus(konto.protokoll);
    ++arten[!art || art->geteilt                          ? "anderes"
            : art->weg == tamrek_core::Postfachweg::graph ? "Microsoft 365"
                                                          : "Exchange"];
  }
  std::string text;
  for (const auto& [art, anzahl] : arten)
    text += (text.empty() ? "" : ", ") + std::to_string(anzahl) + "× " + art;
  return text.empty() ? "keins verbunden" : text;
}

Result<StatusDto> Leser::status_ohne_index() {
  StatusDto status;
  status.account = TRY(konto()).value_or("");
  status.messageCount = TRY(store_.message_count(status.account));
  status.embedBacklog = TRY(store_.embed_backlog());
  status.volltextOffen = TRY(store_.volltext_offen());
  status.storage = store_.auf_platte() ? "Platte" : "Arbeitsspeicher";
  status.vectorStart = "unbekannt";
  status.encrypted = store_.verschluesselt();
  return status;
}

// ---- lists

Result<std::vector<FolderDto>> Leser::folders(const Kontowahl& konto) {
  return TRY(sicht(konto)).folders();
}

Result<std::vector<MessageDto>> Leser::messages(const Kontowahl& konto,
                                                const std::optional<std::string>& folder, uint32_t n) {
  return TRY(sicht(konto)).messages(folder, n);
}

Result<Jsonliste> Leser::messages_json(const Kontowahl& konto, const std::optional<std::string>& folder,
                                       uint32_t n, uint32_t ab) {
  Jsonliste liste{"["};
  liste.text.reserve(std::min<size_t>(n, 10'000) * 1000);  // memory that isn't written to costs nothing
  const auto anhaengen = [&](tamrek_store::MessageRow zeile) {
    if (liste.text.size() > 1) liste.text += ',';
    base::write_json(liste.text, to_dto(std::move(zeile)));
  };
  TRY(store_.liste(TRY(sicht(konto)).account, folder, n, anhaengen, ab));
  liste.text += ']';
  return liste;
}

Result<std::optional<MessageDetailDto>> Leser::message(const Kontowahl& konto, std::string_view id) {
  return TRY(sicht(konto)).message(id);
}

Result<BestandDto> Leser::bestand(const Kontowahl& konto, int64_t now) {
  const auto bestand = TRY(store_.bestand(TRY(sicht(konto)).account, now));
  return BestandDto{
      .kontakte = bestand.kontakte,
      .termine = bestand.termine,
      .aufgabenOffen = bestand.aufgaben_offen,
      .aufgabenUeberfaellig = bestand.aufgaben_ueberfaellig,
      .notizen = bestand.notizen,
  };
}

// ---- the folder tree

Result<bool> Leser::eingeklappt() {
  return TRY(store_.konto_wert(TRY(sicht()).account, "postfach_eingeklappt")) == "ja";
}
Result<void> Leser::set_eingeklappt(bool ja) {
  return store_.set_konto_wert(TRY(sicht()).account, "postfach_eingeklappt", ja ? "ja" : "nein");
}

Result<void> Leser::folder_favorit(const Kontowahl& konto, std::string_view folder, bool favorit) {
  return store_.set_folder_favorit(TRY(sicht(konto)).account, folder, favorit);
}

Result<void> Leser::folder_reihenfolge(const std::vector<std::string>& folders) {
  const std::string account = TRY(sicht()).account;
  for (int64_t rang = 0; const std::string& folder : folders)
    TRY(store_.set_folder_rang(account, folder, rang++));
  return {};
}

Result<std::vector<std::string>> Leser::favoriten_reihe() {
  const auto text = TRY(store_.meta("favoriten_reihe"));
  return base::from_json<std::vector<std::string>>(text.value_or("[]")).value_or(std::vector<std::string>());
}

Result<void> Leser::favoriten_reihe_setzen(const std::vector<std::string>& folders) {
  if (folders.size() > tamrek_core::grenzen::favoriten)
    return std::unexpected(ApiError::ablage("Mehr als 200 Favoriten sind keine Favoriten mehr."));
  for (const std::string& folder : folders)
    if (folder.size() > 400) return std::unexpected(ApiError::ablage("Eine Ordnerkennung ist zu lang."));
  return store_.set_meta("favoriten_reihe", base::to_json(folders));
}

}  // namespace tamrek_app
