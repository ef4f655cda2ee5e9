#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "base/portionen.h"
#include "base/result.h"
#include "core/auftrag.h"
#include "core/fehler.h"
#include "core/modell.h"
#include "ews/felder.h"
#include "ews/uebergang.h"
#include "ews/xml.h"

// One mailbox as a partner in conversation: puts requests into their frame, judges the answers, and offers
// the steps that the operations are made of. `kontext` is the German name of what is being done; it begins
// the text of every failure.
namespace tamrek_ews {

using namespace tamrek_core;

// Versions of the protocol. A server refuses all that are newer than itself.
constexpr std::string_view exchange_2010 = "Exchange2010_SP2", exchange_2013 = "Exchange2013";

// A failure with the server's own code for those who act on it.
struct Fehlschlag {
  Error error;
  std::string code = {};
  operator Error() && { return std::move(error); }
};

// The server's word on one of the things that a request asked for.
struct Meldung {
  const xml::Element* element = nullptr;
  std::optional<Fehlschlag> fehler = {};
};

struct Ergebnis {
  xml::Baum baum;
  std::vector<Meldung> meldungen;
  const xml::Element& erste() const { return *meldungen.front().element; }
};

// An item that was asked for by its id.
struct Posten {
  ItemId id;
  const xml::Element* element = nullptr;
  std::optional<Error> fehler = {};  // why it can't be read
  bool weg() const { return !element && !fehler; }
  // The element of one that nothing can be done without.
  Result<std::reference_wrapper<const xml::Element>> gebraucht(std::string_view kontext) const;
};
struct Stapel {
  xml::Baum baum;
  std::vector<Posten> posten;  // in the order of the ids
};

struct Kennung {
  ItemId id;
  std::string art;  // the item's element name, such as "Contact"
};

// What was created here, found again by its mark.
struct Markiertes {
  size_t ordner;  // which of those that were searched
  ItemId id;
  std::string fassung;   // change key
  bool entwurf = false;  // mail that was never sent
};

// A new item, as CreateItem takes it: with the mark among its properties.
struct Neues {
  std::string_view kontext, name;  // "Termin speichern", "den neuen Termin"
  xml::Stueck ordner, attribute, item;
};

class Dienst {
public:
  Dienst(std::shared_ptr<Uebergang> uebergang, std::string postfach);

  const std::string& postfach() const { return postfach_; }
  Uebergang& uebergang() const { return *uebergang_; }

  // Fails when the request as a whole failed. Each of the `erwartet` messages may still be a failure.
  base::Result<Ergebnis, Fehlschlag> fragen(std::string_view kontext, xml::Stueck anfrage,
                                            size_t erwartet = 1, std::stop_token stop = {},
                                            std::string_view fassung = exchange_2010) const;
  // As fragen(), and the first failed message fails the call.
  base::Result<Ergebnis, Fehlschlag> verlangen(std::string_view kontext, xml::Stueck anfrage,
                                               std::stop_token stop = {},
                                               std::string_view fassung = exchange_2010) const;
  base::Result<Ergebnis, Fehlschlag> beurteilen(std::string_view kontext, Antwort antwort,
                                                size_t erwartet) const;

  // The complete request.
  static std::string umschlag(xml::Stueck anfrage, std::string_view fassung = exchange_2010);

  // Folders: a well-known one of this mailbox, or the one with this id and the well-known one for "".
  xml::Stueck bekannt(std::string_view name) const;
  xml::Stueck ordner(const FolderId& id, std::string_view sonst) const;

  // One GetItem. When one item fails in a way that may pass, or all of several are unreadable, the call
  // fails.
  Result<Stapel> posten(std::string_view kontext, std::span<const ItemId> ids, const xml::Stueck& form) const;
  // For lists: gives each of these that is still there, readable or not, to `tun`.
  Result<void> jeden(std::string_view kontext, std::span<const ItemId> ids, size_t groesse,
                     const xml::Stueck& form, const std::function<Result<void>(const Posten&)>& tun) const;
  // All items of a folder, from a listing in which nothing can slip through between two pages.
  Result<std::vector<Kennung>> kennungen(std::string_view kontext, const xml::Stueck& ordner) const;

  // Both together, for the items of this element name.
  Result<void> jedes(std::string_view kontext, const xml::Stueck& ordner, std::string_view art,
                     size_t groesse, const xml::Stueck& form,
                     const std::function<Result<void>(const Posten&)>& tun) const;

  // The item with this mark: of several one that is no draft, or the one in the last of these folders. A
  // folder that doesn't exist has none. Mail that didn't come over this protocol has no mark, and is known by
  // its Message-ID.
  // `auch_verschlossene`: some of the folders may be closed to the user, and are passed over.
  Result<std::optional<Markiertes>> markiertes(std::string_view kontext, std::string_view marke,
                                               const std::vector<xml::Stueck>& ordner,
                                               std::string_view internet_id = {},
                                               bool auch_verschlossene = false) const;

  // All items in these folders whose field has this value. `sonst`: as in ordner().
  Result<std::vector<Fundort>> suchen(std::string_view kontext, const Feld& feld, std::string_view wert,
                                      std::span<const FolderId> ordner,
                                      std::string_view sonst = "inbox") const;

  // The new item's id; none when the answer names none. `attribute` are those of CreateItem.
  Result<std::optional<ItemId>> erstellen(std::string_view kontext, const xml::Stueck& attribute,
                                          const xml::Stueck& ordner, const xml::Stueck& item) const;
  // Makes no request without values. `art` is the item's element name. With a `stand`, its change key, only
  // what is still the same since.
  Result<std::optional<ItemId>> aendern(std::string_view kontext, const ItemId& id, std::string_view art,
                                        const std::vector<Feldwert>& werte, const xml::Stueck& attribute = {},
                                        std::string_view fassung = exchange_2010,
                                        std::string_view stand = {}) const;
  Result<std::optional<ItemId>> verschieben(std::string_view kontext, const ItemId& id,
                                            const xml::Stueck& ziel) const;
  // Fails when nothing is there.
  Result<void> loeschen(std::string_view kontext, const ItemId& id, std::string_view art,
                        const xml::Stueck& attribute = {}) const;

private:
  // One GetItem, in which each item that the server has looked at costs only itself.
  Result<Stapel> lesen(std::string_view kontext, std::span<const ItemId> ids, const xml::Stueck& form) const;

  std::shared_ptr<Uebergang> uebergang_;
  std::string postfach_;
};

// Calls `tun` with at most `groesse` ids at a time, up to the first failure.
template <class F>
Result<void> in_stapeln(std::span<const ItemId> ids, size_t groesse, F&& tun) {
  for (const auto& stapel : base::portionen(ids, groesse))
    if (Result<void> ergebnis = tun(stapel); !ergebnis) return ergebnis;
  return {};
}

xml::Stueck kennung(std::string_view id);                      // the ItemId element
std::string fassung_von(const xml::Element& item);             // its change key
std::optional<ItemId> neue_kennung(const Ergebnis& ergebnis);  // the first ItemId of the answer
Error als_error(TransportFehler fehler);

// All folders for mail, those in the bin included.
Result<std::vector<FolderId>> mailordner(const Dienst& dienst);

}  // namespace tamrek_ews
