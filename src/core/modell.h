#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/record.h"

// The records that providers, store and views share. Text is valid UTF-8; times are epoch milliseconds in
// UTC; an all-day event lies on UTC midnights.
namespace tamrek_core {

// Taken over from the provider unchanged and compared byte for byte. Empty: no account, an item the provider
// does not know yet, the default folder.
using AccountId = std::string;
using FolderId = std::string;
using ItemId = std::string;
using CollectionId = std::string;
using TaskId = std::string;
// By this the provider knows an entry again that it calls something else since it was moved. A copy has the
// same one. "" where ids survive every move, and for the dates of a series, which share one.
using Wiederkennung = std::string;

// What a provider needs to find again in its own records, under keys such as "graph.terminart". Whoever
// changes a record keeps them all.
using Extensions = std::map<std::string, std::string>;

struct Address {
  std::string email;
  std::optional<std::string> name;
  FIELDS(name, email)
  bool operator==(const Address&) const = default;
};

// The type of an attachment that is only a link to a file elsewhere.
inline constexpr std::string_view verweis_art = "text/uri-list";

struct Attachment {
  std::string id, filename, mime_type;
  uint64_t size = 0;  // bytes, 0 = unknown
  FIELDS(id, filename, mime_type, size)
  bool operator==(const Attachment&) const = default;
};

enum class Antwort { keine, geantwortet, allen_geantwortet, weitergeleitet };
ENUM_TEXTS(Antwort, keine, geantwortet, allen_geantwortet, weitergeleitet)

enum class FolderRole { inbox, drafts, sent, trash, junk, archive, other };
ENUM_TEXTS(FolderRole, inbox, drafts, sent, trash, junk, archive, other)
std::string_view folder_role_text(FolderRole role);
FolderRole folder_role_from(std::string_view text);  // other for anything unknown

enum class Anschriftsart { geschaeftlich, privat, sonstige };
ENUM_TEXTS(Anschriftsart, geschaeftlich, privat, sonstige)

struct Anschrift {
  Anschriftsart art = Anschriftsart::geschaeftlich;
  std::string strasse, plz, ort, region, land;
  FIELDS(art, strasse, plz, ort, region, land)

  bool ist_leer() const;                      // all five texts blank
  std::optional<Anschrift> gefuellt() const;  // the unchanged record unless ist_leer()
  bool operator==(const Anschrift&) const = default;
};

// A folder of contacts, tasks or notes.
struct Sammelordner {
  CollectionId id;
  AccountId account;
  std::string name;
  bool standard = false;  // the provider's default folder of that kind
  bool geteilt = false;   // others read and write there, too
  bool operator==(const Sammelordner&) const = default;
};

enum class Einladungsart { anfrage, aktualisierung, absage, antwort };
ENUM_TEXTS(Einladungsart, anfrage, aktualisierung, absage, antwort)
enum class Zusage { offen, zugesagt, vorbehalt, abgesagt, organisator };
ENUM_TEXTS(Zusage, offen, zugesagt, vorbehalt, abgesagt, organisator)

struct AnlassTermin {
  int64_t start = 0;
  std::optional<int64_t> ende;
  std::optional<std::string> ort;
  std::optional<Einladungsart> einladung;
  Zusage zusage = Zusage::offen;
  bool operator==(const AnlassTermin&) const = default;
};
struct AnlassAufgabe {
  std::optional<int64_t> faellig;
  bool operator==(const AnlassAufgabe&) const = default;
};
// The occasion a message carries.
using Anlass = std::variant<AnlassTermin, AnlassAufgabe>;

// What a line of the mail list shows just as the provider gives it. A new one is named here, and read in
// graph/modell_mail.cpp and ews/nachrichten.cpp: its column in the store, the view's record and the page's
// type follow from that. Mail that is stored already has the initial value until it changes.
#define LISTENFELDER thread, kategorien
struct Listenfelder {
  std::string thread;  // conversation key
  std::vector<std::string> kategorien;
  FIELDS(LISTENFELDER)
  bool operator==(const Listenfelder&) const = default;
};

struct Message : Listenfelder {
  ItemId id;
  AccountId account;
  FolderId folder;
  Address from;
  std::vector<Address> to, cc, bcc;  // bcc only of drafts and own mail
  std::string subject;
  std::optional<std::string> body_text, body_html;
  int64_t received_at = 0;  // 0 in a placeholder row
  bool is_read = false, is_flagged = false, has_attachments = false;
  Antwort antwort = Antwort::keine;
  std::vector<Attachment> attachments;
  Extensions extensions;
  std::optional<Anlass> anlass;
  std::string internet_id;  // its Message-ID; "" where not known
  Wiederkennung wiederkennung;
  std::string fassung;  // of a draft alone, the provider's mark of this version: it changes with the draft
  bool operator==(const Message&) const = default;
};

struct Folder {
  FolderId id;
  AccountId account;
  std::string name;
  std::optional<FolderId> parent;
  FolderRole role = FolderRole::other;
  uint32_t total = 0, unread = 0;      // 0 where the provider gives none
  bool unterordner_unbekannt = false;  // the provider failed to list them: those known from before remain
  Extensions extensions;
  bool operator==(const Folder&) const = default;
};

struct CalendarEvent {
  ItemId id;
  AccountId account;
  CollectionId collection;  // the calendar
  std::string titel;
  int64_t beginn_ms = 0, ende_ms = 0;
  bool ganztaegig = false;
  std::optional<std::string> ort;
  std::optional<Address> organisator;
  std::vector<Address> teilnehmer;
  std::optional<std::string> wiederholung;  // RRULE text, see core/wiederholung.h
  Extensions extensions;
  std::optional<std::string> nachricht;  // the event's own text, plain
  std::string html;                      // its source or ""; only from the provider, the store has none
  Wiederkennung wiederkennung;
  std::string fassung = {};  // as the provider tells it with a single series: see Backend::event_save
  FIELDS(id, account, collection, titel, beginn_ms, ende_ms, ganztaegig, ort, organisator, teilnehmer,
         wiederholung, extensions, nachricht, html)
  DEFAULTED(html)
  bool operator==(const CalendarEvent&) const = default;
};
// Keys of an appointment's extensions that every provider fills.
inline constexpr auto termin_zusage = "zusage";  // the user's answer, or that they have invited the others
inline constexpr auto termin_entfaellt = "entfaellt";    // its organiser has called it off
inline constexpr auto termin_puenktlich = "puenktlich";  // made here to remind exactly at its time
// Of a new one alone: the series whose place it takes, and whose files it gets.
inline constexpr auto termin_vorlage = "vorlage";
// Called off, or declined by the user.
bool findet_nicht_statt(const CalendarEvent& termin);
// It stands for a whole series, also for one whose rule can't be told here.
bool ist_serie(const CalendarEvent& termin);

struct Contact {
  ItemId id;
  AccountId account;
  CollectionId collection;
  std::string display_name;
  std::vector<std::string> emails, phones;
  std::optional<std::string> organization;
  std::optional<Anschrift> address;
  Extensions extensions;
  Wiederkennung wiederkennung;
  FIELDS(id, account, collection, display_name, emails, phones, organization, address, extensions)
  bool operator==(const Contact&) const = default;

  // Of each number, in their order: "geschaeftlich", "mobil", "privat", or "" when nothing says so.
  std::vector<std::string> nummernarten() const;
  void set_nummernarten(const std::vector<std::string>& arten);
};

struct Task {
  TaskId id;
  AccountId account;
  std::string title;
  std::optional<int64_t> due_at;
  bool completed = false;
  std::optional<ItemId> source_message;
  CollectionId collection;
  Extensions extensions;
  Wiederkennung wiederkennung;
  AccountId source_account = {};  // where that message lies; "" in the task's own mailbox
  FIELDS(id, account, title, due_at, completed, source_message, collection, extensions)
  bool operator==(const Task&) const = default;
};

struct Note {
  ItemId id;
  AccountId account;
  CollectionId collection;
  std::string title, body, html;  // body is plain text; html the source or ""
  int64_t created_at = 0, updated_at = 0;
  Wiederkennung wiederkennung;
  std::string fassung = {};  // as the provider tells it with a single one: see Anlauf
  FIELDS(id, account, collection, title, body, html, created_at, updated_at)
  bool operator==(const Note&) const = default;
};

// Whether the folder is the bin or lies in it, at any depth. Providers' parent links may form a circle.
bool im_papierkorb(const std::vector<Folder>& alle, const FolderId& ordner);

// A rule of the server that moves mail from the senders `von` into `ziel`.
struct Regel {
  std::string id, name;
  bool aktiv = false;
  std::vector<std::string> von;
  std::optional<FolderId> ziel;
  FIELDS(id, name, aktiv, von, ziel)
  bool operator==(const Regel&) const = default;
};
struct NeueRegel {
  std::string name, von;  // one sender address
  FolderId ziel;
  FIELDS(name, von, ziel)
};

enum class Abwesenheitsstand { aus, an, geplant };
ENUM_TEXTS(Abwesenheitsstand, aus, an, geplant)
enum class Aussenkreis { niemand, bekannte, alle };
ENUM_TEXTS(Aussenkreis, niemand, bekannte, alle)
struct Abwesenheit {
  std::optional<int64_t> beginn, ende;
  std::string innen, aussen;
  Abwesenheitsstand stand = Abwesenheitsstand::aus;
  Aussenkreis aussenkreis = Aussenkreis::niemand;
  bool operator==(const Abwesenheit&) const = default;
};

enum class PushKind { LongPoll, Poll };
ENUM_TEXTS(PushKind, LongPoll, Poll)
struct Capabilities {
  bool mail = false, calendar = false, contacts = false, tasks = false, notes = false;
  PushKind push = PushKind::Poll;  // LongPoll: watch() really listens
  bool writable = false, rules = false;
  bool ordner_anlegen = false;  // mail folders
  bool ablage_anlegen = false;  // task or note folders
  bool abwesenheit = false, einladungen = false;
  FIELDS(mail, calendar, contacts, tasks, notes, push, writable, rules, ordner_anlegen, ablage_anlegen,
         abwesenheit, einladungen)
};

}  // namespace tamrek_core
