#include "store/nachrichten.h"
#include "core/modell.h"
#include "core/namen.h"
#include "store/datenbank.h"
#include "store/kennungen.h"
#include "store/loeschen.h"
#include "store/packen.h"
#include "store/spalten.h"

namespace tamrek_store {

using tamrek_core::AnlassAufgabe;
using tamrek_core::AnlassTermin;
using tamrek_core::Antwort;
using tamrek_core::Message;

namespace {

constexpr std::string_view antwort_texte[] = {"", "geantwortet", "allen", "weitergeleitet"};
constexpr std::string_view einladung_texte[] = {"anfrage", "aktualisierung", "absage", "antwort"};

struct AnlassSpalten {
  std::optional<std::string_view> art, ort, einladung;
  std::optional<int64_t> start, ende;
  int64_t zusage = 0;

  explicit AnlassSpalten(const std::optional<tamrek_core::Anlass>& anlass) {
    if (!anlass) return;
    if (const auto* aufgabe = std::get_if<AnlassAufgabe>(&*anlass)) {
      art = "aufgabe";
      start = aufgabe->faellig;
      return;
    }
    const auto& termin = std::get<AnlassTermin>(*anlass);
    art = "termin";
    start = termin.start;
    ende = termin.ende;
    if (termin.ort) ort = *termin.ort;
    if (termin.einladung) einladung = einladung_texte[static_cast<size_t>(*termin.einladung)];
    zusage = static_cast<int64_t>(termin.zusage);
  }
};

}  // namespace

// Twice as much as the longest preview.
std::optional<std::string> vorschau(const std::optional<std::string>& text) {
  if (!text) return std::nullopt;
  return std::string(base::first_chars(base::collapse_space(base::first_chars(*text, 4000)), 320));
}

void read_row(Row& row, std::optional<tamrek_core::Anlass>& anlass) {
  std::optional<std::string> art, ort, einladung;
  std::optional<int64_t> start, ende;
  int64_t zusage = 0;
  row.read(art, start, ende, ort, einladung, zusage);
  if (!art) return;
  if (*art == "aufgabe") {
    anlass = AnlassAufgabe{start};
    return;
  }
  AnlassTermin termin{start.value_or(0), ende, std::move(ort), std::nullopt, tamrek_core::Zusage::offen};
  for (size_t i = 0; einladung && i < std::size(einladung_texte); ++i)
    if (*einladung == einladung_texte[i]) termin.einladung = static_cast<tamrek_core::Einladungsart>(i);
  if (zusage >= 0 && zusage <= static_cast<int64_t>(tamrek_core::Zusage::organisator))
    termin.zusage = static_cast<tamrek_core::Zusage>(zusage);
  anlass = std::move(termin);
}

void read_row(Row& row, Antwort& antwort) {
  std::string text;
  row.read(text);
  for (size_t i = 0; i < std::size(antwort_texte); ++i)
    if (text == antwort_texte[i]) antwort = static_cast<Antwort>(i);
}

// Takes account, id, antwort, einladung_zusage and extensions, and then a parameter for each of these
// columns.
static std::string aufnahme() {
  const std::string namen =
      spalten<tamrek_core::Listenfelder>() +
      ", folder, received_at, is_read, is_flagged, has_attachments, from_email, from_name, subject, "
      "anlass_art, anlass_start, anlass_ende, anlass_ort, einladung_art, vorschau, empfaenger, anhaenge, "
      "an_liste, cc_liste, bcc_liste, body_text, body_html, internet_id, wiederkennung, fassung";
  std::string werte, uebernahmen;
  for (const std::string_view jeder : base::split(namen, ',')) {
    const std::string name(base::trim(jeder));
    werte += ", ?";
    uebernahmen += ", " + name + " = excluded." + name;
  }
  // No provider delivers the answered state always, and nobody can take it back: "none" keeps the stored one.
  // So it is with the answer to an invitation, which providers forget with a declined appointment, and with
  // what a draft answers.
  return "INSERT INTO messages (account, id, antwort, einladung_zusage, extensions, " + namen +
         ") VALUES (?, ?, ?, ?, ?" + werte +
         ") ON CONFLICT(account, id) DO UPDATE SET "
         "antwort = CASE excluded.antwort WHEN '' THEN antwort ELSE excluded.antwort END, "
         "einladung_zusage = CASE excluded.einladung_zusage WHEN 0 THEN einladung_zusage "
         "ELSE excluded.einladung_zusage END, "
         "extensions = CASE excluded.extensions WHEN '{}' THEN extensions ELSE excluded.extensions END" +
         uebernahmen;
}

Result<void> upsert_message(Store& store, const Message& message) {
  TRY(nachricht_aufnehmen(store, message));
  return {};
}

Result<bool> nachricht_aufnehmen(Store& store, const Message& message) {
  const std::string extensions = TRY(json_spalte("Erweiterungen", message.extensions));
  const std::string an = TRY(json_spalte("Empfängerliste", message.to));
  const std::string cc = TRY(json_spalte("Kopie-Liste", message.cc));
  const std::string bcc = TRY(json_spalte("Blindkopie-Liste", message.bcc));
  TRY(json_spalte("Kategorien", message.kategorien));
  const std::string anhaenge = TRY(json_spalte("Anhänge", message.attachments));
  const AnlassSpalten anlass(message.anlass);
  tamrek_core::Listenfelder liste = message;
  if (liste.thread.empty()) liste.thread = message.id;  // those without a conversation must not form one
  const std::string html = message.body_html ? gepackt(*message.body_html) : "";
  bool neuer_text = true;
  TRY(store.gebuendelt([&]() -> Result<void> {
    // What comes out of the bin is in no index any more.
    const auto gleich = TRY(store.db().first<bool>(
        "SELECT subject = ?3 AND body_text IS ?4 AND folder NOT IN (SELECT f.id FROM folders f WHERE "
        "f.account = ?1 AND f.role IN ('trash', 'junk')) FROM messages WHERE account = ?1 AND id = ?2",
        message.account, message.id, message.subject, message.body_text));
    const bool bekannt = gleich.has_value();
    TRY(store.db().run(
        Sql::aus<aufnahme>(), message.account, message.id,
        antwort_texte[static_cast<size_t>(message.antwort)], anlass.zusage, extensions, liste, message.folder,
        message.received_at, message.is_read, message.is_flagged, message.has_attachments, message.from.email,
        message.from.name, message.subject, anlass.art, anlass.start, anlass.ende, anlass.ort,
        anlass.einladung, vorschau(message.body_text), tamrek_core::empfaengerzeile(message.to), anhaenge, an,
        cc, bcc, message.body_text, message.body_html ? std::optional(Bytes{html}) : std::nullopt,
        message.internet_id, message.wiederkennung, message.fassung));
    if (!bekannt) TRY(steht_fuer_sich(store, message.account, message.id));
    TRY(korrespondenten_merken(store.db(), message, !bekannt));
    TRY(kategorien_merken(store.db(), message.kategorien, store.jetzt()));
    neuer_text = !gleich.value_or(false);
    return {};
  }));
  return neuer_text;
}

Result<std::vector<ItemId>> delete_messages_older_than(Store& store, std::string_view account,
                                                       int64_t cutoff) {
  constexpr Loeschmenge menge = LOESCHMENGE("account = ?2 AND received_at < ?3", "received_at");
  auto ids = TRY(nachrichten_vorab_loeschen(store.db(), menge, account, cutoff));
  TRY(nachrichten_loeschen(store.db(), menge, ids, account, cutoff));
  return ids;
}

Result<void> set_read(Store& store, std::string_view account, std::string_view id, bool read) {
  return store.db().run("UPDATE messages SET is_read = ?3 WHERE account = ?1 AND id = ?2", account, id, read);
}

Result<void> set_flagged(Store& store, std::string_view account, std::string_view id, bool flagged) {
  return store.db().run("UPDATE messages SET is_flagged = ?3 WHERE account = ?1 AND id = ?2", account, id,
                        flagged);
}

Result<void> set_antwort(Store& store, std::string_view account, std::string_view id, Antwort antwort) {
  return store.db().run("UPDATE messages SET antwort = ?3 WHERE account = ?1 AND id = ?2", account, id,
                        antwort_texte[static_cast<size_t>(antwort)]);
}

Result<std::vector<std::string>> kategorien_von(Store& store, std::string_view account, std::string_view id) {
  const auto liste = TRY(store.db().first<std::string>(
      "SELECT kategorien FROM messages WHERE account = ?1 AND id = ?2", account, id));
  return base::from_json<std::vector<std::string>>(liste.value_or("[]")).value_or(std::vector<std::string>());
}

Result<void> set_kategorien(Store& store, std::string_view account, std::string_view id,
                            const std::vector<std::string>& namen) {
  const std::string liste = TRY(json_spalte("Kategorien", namen));
  return store.db().transaction([&]() -> Result<void> {
    TRY(store.db().run("UPDATE messages SET kategorien = ?3 WHERE account = ?1 AND id = ?2", account, id,
                       liste));
    return kategorien_merken(store.db(), namen, store.jetzt());
  });
}

Result<void> set_zusage(Store& store, std::string_view account, std::string_view id,
                        tamrek_core::Zusage zusage) {
  return store.db().run(
      "UPDATE messages SET einladung_zusage = ?3 "
      "WHERE account = ?1 AND id = ?2 AND einladung_art IS NOT NULL",
      account, id, static_cast<int>(zusage));
}

}  // namespace tamrek_store
