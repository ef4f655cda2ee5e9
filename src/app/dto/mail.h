#pragma once

#include "base/grund.h"
#include "base/record.h"
#include "core/modell.h"

// Mail as the user interface and the assistant's tools see it.
namespace tamrek_app {

struct AdresseDto {
  std::optional<std::string> name;
  std::string email;
  FIELDS(name, email)
};

struct AnhangDto {
  std::string id, name;
  uint64_t groesse = 0;  // bytes
  std::string art;       // media type
  FIELDS(id, name, groesse, art)
};

// The appointment or task that a message carries.
struct AnlassDto {
  std::string art;               // "termin", "aufgabe"
  std::optional<int64_t> start;  // of a task: when it is due
  std::optional<int64_t> ende;
  std::optional<std::string> ort;
  std::optional<std::string> einladung;  // "anfrage", "aktualisierung", "absage", "antwort"
  std::optional<std::string> zusage;     // "offen", "zugesagt", "vorbehalt", "abgesagt", "organisator"
  bool beantwortbar = false;             // the user can answer the invitation
  FIELDS(art, start, ende, ort, einladung, zusage, beantwortbar)
};

// A line of a message list.
struct MessageDto : tamrek_core::Listenfelder {
  std::string id, folder;
  std::string fromLabel;  // the sender's name, else the address
  std::string fromEmail, initials;
  std::string an;  // the recipient line
  std::string subject, preview;
  int64_t receivedAt = 0;
  bool isRead = false, isFlagged = false, hasAttachments = false;
  std::string antwort;  // "", "geantwortet", "allen", "weitergeleitet"
  std::optional<AnlassDto> anlass;
  FIELDS_BEFORE(tamrek_core::Listenfelder, id, folder, thread, fromLabel, fromEmail, initials, an, subject,
                preview, receivedAt, isRead, isFlagged, hasAttachments, antwort, anlass, kategorien)
};

// Records that are written as JSON already. A command answers a long list this way, so that it never exists
// as a whole in another form.
struct Jsonliste {
  std::string text;
  std::string json() && { return std::move(text); }
};

// A list for somebody who has most of it: for each row the place where they have it, or -1 for the next of
// the new ones.
struct ListenneuesDto {
  std::vector<int64_t> reihe;
  std::vector<MessageDto> neue;
  std::vector<uint64_t> staende;  // a number for each of the new ones, by which the caller names it later
  FIELDS(reihe, neue, staende)
};

struct MessageDetailDto : MessageDto {
  std::vector<std::string> body;  // the plain text in paragraphs
  std::optional<std::string> html;
  std::vector<AdresseDto> anListe, ccListe, bccListe;
  std::vector<AnhangDto> anhaenge;
  FIELDS_AFTER(MessageDto, body, html, anListe, ccListe, anhaenge, bccListe)
};

struct FolderDto {
  std::string id, name, konto;
  std::optional<std::string> parent;
  std::string role;                            // "inbox", "drafts", …
  uint32_t total = 0, unread = 0;              // in the local store
  uint32_t onlineTotal = 0, onlineUnread = 0;  // as the provider counted last
  bool favorit = false;
  FIELDS(id, name, konto, parent, role, total, unread, onlineTotal, onlineUnread, favorit)
};

// ---- search

struct SuchtrefferDto {
  std::string id, konto, ordner, ordnerName, subject, fromLabel, fromEmail;
  std::string an;  // the recipient line
  int64_t receivedAt = 0;
  bool gelesen = false;
  std::string ausschnitt;  // matches stand between U+000E and U+000F
  std::string quelle;      // "volltext", "bedeutung"
  bool hatAnhang = false;
  std::optional<AnlassDto> anlass;
  FIELDS(id, konto, ordner, ordnerName, subject, fromLabel, fromEmail, an, receivedAt, gelesen, ausschnitt,
         quelle, hatAnhang, anlass)
};

struct SuchergebnisDto {
  std::vector<SuchtrefferDto> treffer;     // newest first
  uint64_t gesamt = 0;                     // all matches, also beyond the bound
  std::string bedeutung = "unverfuegbar";  // what the search by meaning did; the command fills it in
  std::optional<base::Klage> klage;        // why it failed
  uint64_t aufbauOffen = 0;                // messages that the full-text search does not find yet
  std::string bereich;                     // "ordner", "postfach", "alles"
  FIELDS(treffer, gesamt, bedeutung, klage, aufbauOffen, bereich)
};

struct AntwortTrefferDto {
  std::string id, folder, folderName, subject, an;
  int64_t receivedAt = 0;
  std::string woher;  // "gesendet": from the sent folder; "eigen": from the user's address, elsewhere
  FIELDS(id, folder, folderName, subject, an, receivedAt, woher)
};

struct AntwortSucheDto {
  std::vector<AntwortTrefferDto> treffer;  // newest first
  std::string hinweis;                     // why a reply may be missing here; "" when there is nothing to say
  FIELDS(treffer, hinweis)
};

// ---- writing and sending

// An open job of the outbox.
struct PostausgangDto {
  std::string marke, konto, text, betreff, an;
  uint32_t versuche = 0;
  std::optional<std::string> fehler;
  bool haengt = false;    // given up until the user tries again
  std::string nachricht;  // that it changes; "" for a mail or draft
  int64_t eingereihtMs = 0;
  bool vielleichtGesendet = false;  // nobody knows before the provider answers again
  FIELDS(marke, konto, text, betreff, an, versuche, fehler, haengt, nachricht, eingereihtMs,
         vielleichtGesendet)
};

// The note that a draft of a reply was made for a message.
struct EntwurfVermerkDto {
  std::string betreff, text;
  int64_t wannMs = 0;
  std::string entwurf;  // as which it lies in the mailbox, too; "" when it doesn't
  FIELDS(betreff, text, wannMs, entwurf)
  DEFAULTED(entwurf)
};

// An attachment on its way from a received message into one being written.
struct UebernahmeAnhangDto {
  std::string anhang, name;
  uint64_t groesse = 0;
  std::string art;
  std::string zustand;               // "offen", "holt", "bereit", "fehler", "verworfen"
  std::optional<base::Klage> klage;  // why fetching failed
  FIELDS(anhang, name, groesse, art, zustand, klage)
};

struct UebernahmeStandDto {
  std::string marke;
  std::vector<UebernahmeAnhangDto> anhaenge;
  bool laeuft = false, sendbar = false;
  std::string klage;
  FIELDS(marke, anhaenge, laeuft, sendbar, klage)
};

}  // namespace tamrek_app
