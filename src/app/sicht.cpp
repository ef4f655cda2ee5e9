#include "app/sicht.h"

#include <algorithm>
#include <limits>

#include "app/dto/konto.h"
#include "app/konto.h"
#include "app/sicht_dto.h"
#include "base/unicode.h"
#include "core/postfachart.h"

namespace tamrek_app {

namespace {

// Paragraphs end at empty lines. Within them each line stays one: addresses, lists and signatures live by it.
std::vector<std::string> absaetze(std::string_view text) {
  std::vector<std::string> absaetze;
  bool neu = true;
  for (const std::string_view roh : base::split(text, '\n')) {
    const std::string zeile = base::collapse_space(roh);
    if (!zeile.empty() && neu)
      absaetze.push_back(zeile);
    else if (!zeile.empty())
      absaetze.back() += "\n" + zeile;
    neu = zeile.empty();
  }
  return absaetze;
}

// Who reads it must see how it ends.
std::string anhangname(std::string_view name) {
  std::string lesbar;
  for (size_t i = 0; i < name.size();)
    if (const char32_t c = base::next_char(name, i); !base::turns_text(c)) base::append_char(lesbar, c);
  return lesbar;
}

}  // namespace

Result<std::optional<std::string>> Sicht::konto() const {
  return hauptkonto(store);
}

Result<std::vector<KontoDto>> Sicht::konten_uebersicht() const {
  const std::string haupt = TRY(hauptkonto(store)).value_or("");
  std::vector<KontoDto> konten;
  for (tamrek_store::KontoUebersicht& konto : TRY(store.account_uebersicht())) {
    const auto art = tamrek_core::Postfachart::aus(konto.protokoll).value_or(tamrek_core::Postfachart());
    const auto kann =
        base::from_json<tamrek_core::Capabilities>(TRY(store.konto_wert(konto.id, "kann")).value_or(""));
    konten.push_back({.adresse = konto.id,
                      .name = std::move(konto.display_name),
                      .ordner = konto.ordner,
                      .nachrichten = konto.nachrichten,
                      .verbunden = konto.id == haupt,
                      .protokoll = std::move(konto.protokoll),
                      .geteilt = art.geteilt,
                      .notizordner = art.weg != tamrek_core::Postfachweg::graph,
                      .kann = kann ? std::optional(*kann) : std::nullopt});
  }
  return konten;
}

Result<std::vector<FolderDto>> Sicht::folders() const {
  auto zaehler = TRY(store.ordner_zaehler(account));
  auto einstellungen = TRY(store.folder_settings(account));
  auto folders = TRY(store.folders(account));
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
        .name = std::move(folder.name),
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

Result<std::vector<MessageDto>> Sicht::messages(const std::optional<std::string>& folder, uint32_t n) const {
  std::vector<MessageDto> messages;
  TRY(store.liste(account, folder, n,
                  [&](tamrek_store::MessageRow zeile) { messages.push_back(to_dto(std::move(zeile))); }));
  return messages;
}

Result<std::optional<MessageDetailDto>> Sicht::message(std::string_view id) const {
  auto zeile = TRY(store.message_row(account, id));
  if (!zeile) {
    // Whoever asks may have had it before their eyes when it was filed.
    const auto heute = TRY(store.heutige_kennung(account, id));
    if (heute == id || !TRY(store.message_row(account, heute))) return std::nullopt;
    return message(heute);
  }
  auto empfaenger = TRY(store.empfaenger_von(account, id));
  MessageDetailDto dto;
  if (zeile->body_text) dto.body = absaetze(*zeile->body_text);
  dto.html = std::move(zeile->body_html);
  dto.anListe = je(std::move(empfaenger.to), adresse_dto);
  dto.ccListe = je(std::move(empfaenger.cc), adresse_dto);
  dto.bccListe = je(std::move(empfaenger.bcc), adresse_dto);
  dto.anhaenge = je(std::move(zeile->anhaenge), [](tamrek_core::Attachment anhang) {
    return AnhangDto{std::move(anhang.id), anhangname(anhang.filename), anhang.size,
                     std::move(anhang.mime_type)};
  });
  static_cast<MessageDto&>(dto) = to_dto(std::move(*zeile));
  return dto;
}

Result<uint32_t> Sicht::aufbewahrung() const {
  return tamrek_app::aufbewahrung(store, account);
}

}  // namespace tamrek_app
