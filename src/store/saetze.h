#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "core/auftrag.h"
#include "core/modell.h"

// The store's own records. FIELDS names the columns of the selection that fills a record, in their order.
namespace tamrek_store {

using tamrek_core::AccountId;
using tamrek_core::CollectionId;
using tamrek_core::FolderId;
using tamrek_core::ItemId;

// ---- accounts and folders

struct KontoUebersicht {
  AccountId id;
  std::string display_name;
  uint32_t ordner = 0, nachrichten = 0;
  std::string protokoll;  // "graph" when unset
  FIELDS(id, display_name, ordner, nachrichten, protokoll)
};

struct NotizenUndAufgaben {
  uint32_t notizen = 0, aufgaben = 0;
  FIELDS(notizen, aufgaben)
};

struct Bestand {
  uint64_t kontakte = 0, termine = 0, aufgaben_offen = 0, aufgaben_ueberfaellig = 0, notizen = 0;
  FIELDS(kontakte, termine, aufgaben_offen, aufgaben_ueberfaellig, notizen)
};

struct OrdnerZaehler {
  uint32_t gesamt = 0, ungelesen = 0;
  FIELDS(gesamt, ungelesen)
};

struct OrdnerEinstellung {
  bool favorit = false;
  std::optional<int64_t> rang;
  FIELDS(favorit, rang)
};

// ---- messages

// One stored message. Lists have neither body_html nor anhaenge, and of body_text only the beginning, its
// white space joined.
#define KOPFFELDER                                                                                        \
  id, folder, received_at, is_read, is_flagged, has_attachments, antwort, from_email, from_name, subject, \
      empfaenger
struct MessageRow : tamrek_core::Listenfelder {
  ItemId id;
  FolderId folder;
  int64_t received_at = 0;
  bool is_read = false, is_flagged = false, has_attachments = false;
  tamrek_core::Antwort antwort = tamrek_core::Antwort::keine;
  std::string from_email;
  std::optional<std::string> from_name;
  std::string subject;
  std::string empfaenger;  // the recipient line
  FIELDS_AFTER(tamrek_core::Listenfelder, KOPFFELDER)
  // These take more than their column.
  std::optional<tamrek_core::Anlass> anlass;
  std::vector<tamrek_core::Attachment> anhaenge;
  std::optional<std::string> body_text, body_html;
  bool operator==(const MessageRow&) const = default;
};

struct Empfaenger {
  std::vector<tamrek_core::Address> to, cc, bcc;
};

struct Nachrichtenkopf {
  ItemId id;
  FolderId folder;
  std::string subject;
  int64_t received_at = 0;
  FIELDS(id, folder, subject, received_at)
};

// What the search indexes take of a message.
struct Indexzeile {
  ItemId id;
  FolderId folder;
  std::string subject, body_text;
  std::string sender;  // the name, else the address
  int64_t received_at = 0;
  FIELDS(id, folder, subject, body_text, sender, received_at)
};

struct Textindexzeile {
  int64_t lauf = 0;
  AccountId account;
  std::optional<Indexzeile> nachricht;  // none: not there any more, or in the trash or the junk folder
  ItemId id;
};

struct Suchfilter {
  std::optional<int64_t> von_ms, bis_ms;  // received from, and before
  std::string von_adresse;                // empty: any sender
  bool nur_anhang = false;
  bool nur_betreff = false;
};

struct Suchtreffer {
  AccountId account;
  ItemId id;
  FolderId folder;
  std::string folder_name;  // empty when the folder is unknown
  std::string subject;
  std::optional<std::string> from_name;
  std::string from_email;
  std::string empfaenger;  // the recipient line
  int64_t received_at = 0;
  bool is_read = false;
  std::string auszug;  // matches stand between U+000E and U+000F
  std::optional<tamrek_core::Anlass> anlass;
  bool has_attachments = false;
};

struct Suchfunde {
  std::vector<Suchtreffer> treffer;
  uint64_t gesamt = 0;  // all matches, also beyond the bound
};

// ---- salutations

enum class Anrede { du, sie };
ENUM_TEXTS(Anrede, du, sie)
enum class AnredeHerkunft { gesetzt, erschlossen };  // by the user; from the mail exchanged
ENUM_TEXTS(AnredeHerkunft, gesetzt, erschlossen)

struct AnredeEintrag {
  std::string adresse;  // the address key
  Anrede anrede = Anrede::sie;
  AnredeHerkunft herkunft = AnredeHerkunft::erschlossen;
  int64_t wann_ms = 0;
  FIELDS(adresse, anrede, herkunft, wann_ms)
};

// ---- outbox and embedding queue

inline constexpr uint32_t haengt_ab = 5;  // attempts after which a job or text is given up

// A job that is to be queued.
struct NeuerAuftrag {
  std::string client_token;
  AccountId account;
  tamrek_core::Auftragsart art = tamrek_core::Auftragsart::Send;
  ItemId nachricht{};     // that it changes; "" for mail that is yet to be made
  FolderId ziel{};        // where it moves the message
  std::string payload{};  // see core's auftragsinhalt()
  int64_t created_at = 0;

  static NeuerAuftrag aus(std::string client_token, AccountId account, tamrek_core::Mutation mutation,
                          int64_t created_at);
};

struct Auftrag {
  std::string client_token;
  uint32_t attempts = 0;
  tamrek_core::Auftragsart art = tamrek_core::Auftragsart::Send;
  FIELDS(client_token, attempts, art)
};

struct Auftragsinhalt {
  ItemId nachricht;  // its present id: an earlier job may have moved it
  std::string internet_id;
  FolderId herkunft, ziel;
  std::string payload;
  FIELDS(nachricht, internet_id, herkunft, ziel, payload)
};

// The message that a job changes.
struct Betroffene {
  AccountId konto;
  ItemId id;
  FolderId ordner;  // where it stood when the job was queued, "" when not known
  FIELDS(konto, id, ordner)
};

// A message that the user has moved and the provider hasn't yet.
struct Umziehende {
  ItemId id;
  std::string internet_id;
  FolderId ziel;
  FIELDS(id, internet_id, ziel)
};

struct OffenerAuftrag {
  std::string client_token;
  tamrek_core::Auftragsart art = tamrek_core::Auftragsart::Send;
  ItemId nachricht;
  std::string betreff;  // of the message that it changes
  FolderId ziel;
  std::string anfang;  // of mail that is yet to be made: the first characters of its MIME text
  uint32_t attempts = 0;
  std::optional<std::string> last_error;
  int64_t created_at = 0;
  FIELDS(client_token, art, nachricht, betreff, ziel, anfang, attempts, last_error, created_at)
};

struct OutboxStand {
  uint64_t offen = 0, haengend = 0;
  FIELDS(offen, haengend)
};

struct AuftragStand {
  bool erledigt = false;
  std::optional<ItemId> new_id;
  FIELDS(erledigt, new_id)
};

struct EinbettAuftrag {
  std::string key;
  AccountId account;
  std::string text;
  uint32_t attempts = 0;
  FIELDS(key, account, text, attempts)
};

struct EinbettKopf {
  std::string key, erste_zeile;
  FIELDS(key, erste_zeile)
};

// ---- folders of tasks and notes, assistant

struct OrdnerAnzahl {
  CollectionId ordner;
  uint64_t anzahl = 0;
  FIELDS(ordner, anzahl)
};

struct AssistAblage {
  std::string art, inhalt, modell;
  int64_t wann_ms = 0;
  FIELDS(art, inhalt, modell, wann_ms)
};

struct AssistInhalt {
  ItemId id;
  std::string inhalt;
  FIELDS(id, inhalt)
};

struct VerbrauchSumme {
  uint64_t eingabe = 0, ausgabe = 0, anfragen = 0;
  bool geschaetzt = false;  // at least in part
  FIELDS(eingabe, ausgabe, anfragen, geschaetzt)
};

struct VerbrauchZeile {
  std::string konto, anlass;
  uint64_t eingabe = 0, ausgabe = 0, anfragen = 0;
  bool geschaetzt = false;
  FIELDS(konto, anlass, eingabe, ausgabe, anfragen, geschaetzt)
};

}  // namespace tamrek_store
