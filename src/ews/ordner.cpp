#include <algorithm>
#include <unordered_map>

#include "base/try.h"
#include "base/unicode.h"
#include "ews/dienst.h"
#include "ews/ews.h"

namespace tamrek_ews {

namespace {

constexpr std::string_view lesen_kontext = "Ordner lesen", anlegen_kontext = "Ordner anlegen",
                           leeren_kontext = "Ordner leeren", loeschen_kontext = "Ordner löschen";

// Far more than a mailbox holds; only a faulty server reaches it.
constexpr size_t hoechstens_ordner = 100'000;

struct Eintrag {
  std::string id, eltern, name, klasse;
  uint32_t gesamt = 0, ungelesen = 0;
  bool versteckt = false, suche = false;
};

struct Ordnerliste {
  std::vector<Eintrag> ordner;                                // in server order
  std::unordered_map<std::string, size_t> stellen;            // by id
  std::unordered_map<std::string, std::string_view> bekannt;  // id → well-known name

  std::string_view rolle(const std::string& id) const {
    const auto name = bekannt.find(id);
    return name == bekannt.end() ? std::string_view() : name->second;
  }
  const Eintrag* eltern(const Eintrag& ordner) const {
    const auto stelle = stellen.find(ordner.eltern);
    return stelle == stellen.end() ? nullptr : &this->ordner[stelle->second];
  }
  bool im_papierkorb(const Eintrag& ordner) const {
    const Eintrag* oben = &ordner;
    for (size_t tiefe = 0; oben && tiefe <= this->ordner.size(); ++tiefe, oben = eltern(*oben))
      if (rolle(oben->eltern) == "deleteditems") return true;
    return false;
  }
};

std::unexpected<Error> zu_viele() {
  return std::unexpected(
      Error::protocol("Das Postfach hat mehr als 100.000 Ordner oder zyklische Ordnerverweise."));
}

uint32_t anzahl(const xml::Element& element) {
  return base::parse_u32(element.text()).value_or(0);
}

Result<Ordnerliste> ordnerliste(const Dienst& dienst, std::stop_token stop = {}) {
  Ordnerliste liste;
  const xml::Stueck form = ordner_form({"folder:DisplayName", "folder:ParentFolderId", "folder:FolderClass",
                                        "folder:TotalCount", "folder:UnreadCount", versteckt});
  for (size_t gelesen = 0, letzte = 0; !letzte;) {
    const Ergebnis ergebnis = TRY(dienst.verlangen(
        lesen_kontext,
        xml::stueck(
            R"(<m:FindFolder Traversal="Deep">{}<m:IndexedPageFolderView MaxEntriesReturned="500")"
            R"( Offset="{}" BasePoint="Beginning"/><m:ParentFolderIds>{}</m:ParentFolderIds></m:FindFolder>)",
            form, gelesen, dienst.bekannt("msgfolderroot")),
        stop));
    const xml::Element& seite = ergebnis.erste().kind("RootFolder");
    const size_t vorher = liste.ordner.size();
    for (const xml::Element* ordner : seite.kind("Folders").kinder()) {
      ++gelesen;
      Eintrag eintrag{
          .id = std::string(ordner->kind("FolderId").attribut("Id")),
          .eltern = std::string(ordner->kind("ParentFolderId").attribut("Id")),
          .name = std::string(ordner->kind("DisplayName").text()),
          .klasse = std::string(ordner->kind("FolderClass").text()),
          .gesamt = anzahl(ordner->kind("TotalCount")),
          .ungelesen = anzahl(ordner->kind("UnreadCount")),
          .versteckt = versteckt.lesen(*ordner) == "true",
          .suche = ordner->name() == "SearchFolder",
      };
      if (!eintrag.id.empty() && liste.stellen.try_emplace(eintrag.id, liste.ordner.size()).second)
        liste.ordner.push_back(std::move(eintrag));
    }
    letzte = seite.attribut("IncludesLastItemInRange") == "true";
    if (liste.ordner.size() > hoechstens_ordner || (!letzte && liste.ordner.size() == vorher))
      return zu_viele();
  }

  constexpr std::string_view namen[] = {"inbox",     "drafts",   "sentitems", "deleteditems",
                                        "junkemail", "contacts", "tasks",     "notes"};
  xml::Stueck gefragt;
  for (std::string_view name : namen) gefragt += dienst.bekannt(name);
  const Ergebnis ergebnis = TRY(dienst.fragen(
      lesen_kontext,
      xml::stueck("<m:GetFolder>{}<m:FolderIds>{}</m:FolderIds></m:GetFolder>", ordner_form({}), gefragt),
      std::size(namen), stop));
  for (size_t i = 0; i < std::size(namen); ++i) {
    const Meldung& meldung = ergebnis.meldungen[i];
    if (!meldung.fehler) {
      liste.bekannt.emplace(meldung.element->nachkomme("FolderId").attribut("Id"), namen[i]);
    } else if (const Error& error = meldung.fehler->error; error.retry() || error.kind() == ErrorKind::Auth) {
      return std::unexpected(error);  // the folder may exist all the same
    }
  }

  std::erase_if(liste.ordner, [](const Eintrag& ordner) { return ordner.versteckt; });
  liste.stellen.clear();
  for (size_t i = 0; i < liste.ordner.size(); ++i) liste.stellen.emplace(liste.ordner[i].id, i);
  return liste;
}

bool ist_mailordner(const Eintrag& ordner) {
  return !ordner.suche &&
         (ordner.klasse.empty() || ordner.klasse == "IPF.Note" || ordner.klasse.starts_with("IPF.Note."));
}

FolderRole rolle(std::string_view bekannt) {
  if (bekannt == "inbox") return FolderRole::inbox;
  if (bekannt == "drafts") return FolderRole::drafts;
  if (bekannt == "sentitems") return FolderRole::sent;
  if (bekannt == "deleteditems") return FolderRole::trash;
  if (bekannt == "junkemail") return FolderRole::junk;
  return FolderRole::other;
}

// What Exchange calls the folders of a Sammlung, and the user what lies in them.
struct Ordnerart {
  std::string_view bekannt, element, klasse, einzahl, mehrzahl;  // the well-known one; of others; of entries
};
constexpr Ordnerart ordnerarten[] = {{"contacts", "ContactsFolder", "IPF.Contact", "Kontakt", "Kontakte"},
                                     {"tasks", "TasksFolder", "IPF.Task", "Aufgabe", "Aufgaben"},
                                     {"notes", "Folder", "IPF.StickyNote", "Notiz", "Notizen"}};

const Ordnerart& ordnerart(Sammlung art) {
  return ordnerarten[static_cast<size_t>(art)];
}

// `art` and `klasse` are the element and the class of the new folder. Only the plain element needs one.
Result<FolderId> ordner_anlegen(const Dienst& dienst, std::string_view name, const xml::Stueck& eltern,
                                std::string_view art, std::string_view klasse) {
  if (name.empty()) return std::unexpected(Error::other("Ein Ordner braucht einen Namen."));
  const Ergebnis ergebnis = TRY(dienst.verlangen(
      anlegen_kontext,
      xml::stueck("<m:CreateFolder><m:ParentFolderId>{}</m:ParentFolderId><m:Folders><t:{}>{}"
                  "<t:DisplayName>{}</t:DisplayName></t:{}></m:Folders></m:CreateFolder>",
                  eltern, art,
                  art == "Folder" ? xml::stueck("<t:FolderClass>{}</t:FolderClass>", klasse) : xml::Stueck(),
                  name, art)));
  FolderId id(ergebnis.erste().nachkomme("FolderId").attribut("Id"));
  if (id.empty())
    return std::unexpected(Error::protocol(
        "Ordner anlegen: Exchange hat geantwortet, aber ohne Kennung fuer den neuen Ordner."));
  return id;
}

// Notes which lists others have a right to. Where the server doesn't tell, they may have one.
Result<void> geteilte_erkennen(const Dienst& dienst, std::vector<Sammelordner>& listen) {
  xml::Stueck gefragt;
  for (const Sammelordner& liste : listen) gefragt += xml::stueck(R"(<t:FolderId Id="{}"/>)", liste.id);
  const auto rechte = dienst.fragen(lesen_kontext,
                                    xml::stueck("<m:GetFolder>{}<m:FolderIds>{}</m:FolderIds></m:GetFolder>",
                                                ordner_form({"folder:PermissionSet"}), gefragt),
                                    listen.size());
  if (!rechte && rechte.error().error.unbeantwortet()) return std::unexpected(rechte.error().error);
  const auto hat_recht = [&](const xml::Element* jeder) {
    return jeder->kind("PermissionLevel").text() != "None" &&
           !base::equal_ignoring_ascii_case(jeder->kind("UserId/PrimarySmtpAddress").text(),
                                            dienst.postfach());
  };
  for (size_t i = 0; i < listen.size(); ++i)
    listen[i].geteilt =
        !rechte || rechte->meldungen[i].fehler ||
        std::ranges::any_of(rechte->meldungen[i].element->nachkomme("Permissions").kinder(), hat_recht);
  return {};
}

}  // namespace

Result<std::vector<FolderId>> mailordner(const Dienst& dienst) {
  const Ordnerliste liste = TRY(ordnerliste(dienst));
  std::vector<FolderId> ids;
  for (const Eintrag& ordner : liste.ordner)
    if (ist_mailordner(ordner)) ids.push_back(ordner.id);
  return ids;
}

Result<std::vector<Folder>> EwsBackend::folders(std::stop_token stop) {
  auto gelesen = ordnerliste(*dienst_, stop);
  if (stop.stop_requested()) return std::unexpected(Error::abgebrochen());
  const Ordnerliste liste = TRY(std::move(gelesen));

  std::vector<Folder> ergebnis;
  std::vector<char> fertig(liste.ordner.size());
  std::vector<const Eintrag*> kette;
  bool archiv = false;
  for (const Eintrag& ordner : liste.ordner) {
    // Parents first: the way up to the first folder that is already listed, then down again.
    for (const Eintrag* oben = &ordner; oben && ist_mailordner(*oben) && !fertig[oben - liste.ordner.data()];
         oben = liste.eltern(*oben)) {
      if (kette.size() > liste.ordner.size()) return zu_viele();
      kette.push_back(oben);
    }
    for (; !kette.empty(); kette.pop_back()) {
      const Eintrag& naechster = *kette.back();
      fertig[&naechster - liste.ordner.data()] = true;
      const Eintrag* eltern = liste.eltern(naechster);
      Folder& neu = ergebnis.emplace_back();
      neu.id = naechster.id;
      neu.account = dienst_->postfach();
      neu.name = naechster.name;
      if (eltern && ist_mailordner(*eltern)) neu.parent = eltern->id;
      neu.role = rolle(liste.rolle(naechster.id));
      neu.total = naechster.gesamt;
      neu.unread = naechster.ungelesen;
      if (const std::string name = base::lower(naechster.name); !archiv && !neu.parent &&
                                                                neu.role == FolderRole::other &&
                                                                (name == "archive" || name == "archiv")) {
        neu.role = FolderRole::archive;
        archiv = true;
      }
    }
  }
  return ergebnis;
}

// Asks only about one that is new.
Result<bool> EwsBackend::hat_ordner(const FolderId& ordner) {
  if (ordner_.lock_trotzdem()->contains(ordner)) return true;
  std::unordered_set<FolderId> alle;
  for (Eintrag& jeder : TRY(ordnerliste(*dienst_)).ordner) alle.insert(std::move(jeder.id));
  const bool da = alle.contains(ordner);
  *ordner_.lock_trotzdem() = std::move(alle);
  return da;
}

Result<FolderId> EwsBackend::folder_parent(const FolderId& folder) {
  const Ergebnis ergebnis = TRY(dienst_->verlangen(
      lesen_kontext,
      xml::stueck(R"(<m:GetFolder>{}<m:FolderIds><t:FolderId Id="{}"/></m:FolderIds></m:GetFolder>)",
                  ordner_form({"folder:ParentFolderId"}), folder)));
  return FolderId(ergebnis.erste().nachkomme("ParentFolderId").attribut("Id"));
}

Result<void> EwsBackend::folder_empty(const FolderId& folder) {
  TRY(dienst_->verlangen(leeren_kontext,
                         xml::stueck(R"(<m:EmptyFolder DeleteType="HardDelete" DeleteSubFolders="true">)"
                                     R"(<m:FolderIds><t:FolderId Id="{}"/></m:FolderIds></m:EmptyFolder>)",
                                     folder)));
  return {};
}

Result<Folder> EwsBackend::folder_create(const std::string& name, const std::optional<FolderId>& parent,
                                         const Neuanlage& anlage) {
  Folder ordner;
  ordner.name = base::trim(name);
  ordner.account = dienst_->postfach();
  if (parent && !parent->empty()) ordner.parent = parent;
  return *TRY(zweifel_.einmal(
      anlage, [&] { return ordner_wie(ordner.name, ordner.parent); },
      [&]() -> Result<std::optional<Folder>> {
        ordner.id = TRY(ordner_anlegen(*dienst_, ordner.name,
                                       dienst_->ordner(ordner.parent.value_or(""), "msgfolderroot"), "Folder",
                                       "IPF.Note"));
        return ordner;
      }));
}

Result<std::vector<Sammelordner>> EwsBackend::collections(Sammlung art) {
  const Ordnerliste liste = TRY(ordnerliste(*dienst_));
  std::vector<Sammelordner> gefunden;
  for (const Eintrag& ordner : liste.ordner)
    if (ordner.klasse == ordnerart(art).klasse && !liste.im_papierkorb(ordner))
      gefunden.push_back(
          {ordner.id, dienst_->postfach(), ordner.name, liste.rolle(ordner.id) == ordnerart(art).bekannt});
  std::ranges::stable_partition(gefunden, &Sammelordner::standard);
  if (art == Sammlung::aufgaben && !gefunden.empty()) TRY(geteilte_erkennen(*dienst_, gefunden));
  return gefunden;
}

Result<Sammelordner> EwsBackend::collection_create(Sammlung art, const std::string& name,
                                                   const Neuanlage& anlage) {
  const Ordnerart& wie = ordnerart(art);
  const std::string getrimmt(base::trim(name));
  return *TRY(zweifel_.einmal(
      anlage, [&] { return sammelordner_wie(getrimmt, art); },
      [&]() -> Result<std::optional<Sammelordner>> {
        return Sammelordner{
            TRY(ordner_anlegen(*dienst_, getrimmt, dienst_->bekannt(wie.bekannt), wie.element, wie.klasse)),
            dienst_->postfach(), getrimmt, false};
      }));
}

Result<void> EwsBackend::collection_delete(Sammlung art, const CollectionId& folder) {
  const xml::Stueck ordner = xml::stueck(R"(<m:FolderIds><t:FolderId Id="{}"/></m:FolderIds>)", folder);
  const Ergebnis ergebnis = TRY(dienst_->verlangen(
      loeschen_kontext, xml::stueck("<m:GetFolder>{}{}</m:GetFolder>",
                                    ordner_form({"folder:TotalCount", "folder:ChildFolderCount"}), ordner)));
  if (const uint32_t inhalt = anzahl(ergebnis.erste().nachkomme("TotalCount")))
    return std::unexpected(
        Error::other("Der Ordner ist nicht leer — es " + std::string(inhalt == 1 ? "liegt" : "liegen") +
                     " noch " + std::to_string(inhalt) + " " +
                     std::string(inhalt == 1 ? ordnerart(art).einzahl : ordnerart(art).mehrzahl) +
                     " darin. Raeume ihn erst leer."));
  if (anzahl(ergebnis.erste().nachkomme("ChildFolderCount")))
    return std::unexpected(Error::other("Der Ordner hat noch Unterordner. Raeume ihn erst leer."));
  TRY(dienst_->verlangen(
      loeschen_kontext,
      xml::stueck(R"(<m:DeleteFolder DeleteType="MoveToDeletedItems">{}</m:DeleteFolder>)", ordner)));
  return {};
}

}  // namespace tamrek_ews
