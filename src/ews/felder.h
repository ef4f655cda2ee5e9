#pragma once

#include <concepts>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "ews/xml.h"

// The properties of items as requests name them. What an item is read from is declared once, in tables of
// Lesefeld: the request asks for exactly these, and the answer is read through them.
namespace tamrek_ews {

// A property that Exchange keeps, but has no element for.
struct Mapi {
  std::string_view tag = {}, satz = {}, id = {}, name = {}, typ = {};

  xml::Stueck pfad() const;
  std::optional<std::string_view> lesen(const xml::Element& item) const;
  xml::Stueck wert(std::string_view wert) const;  // the element that holds the value
};

inline constexpr Mapi letztes_verb{.tag = "0x1081", .typ = "Integer"};
inline constexpr Mapi flagge{.tag = "0x1090", .typ = "Integer"};
inline constexpr Mapi flaggenfarbe{.tag = "0x1095", .typ = "Integer"};
// PidTagSearchKey: stays when an item is moved, and its copies have it, too.
inline constexpr Mapi suchschluessel{.tag = "0x300B", .typ = "Binary"};
// PidLidCleanGlobalObjectId: the same in an invitation and in all answers to it.
inline constexpr Mapi besprechung{.satz = "Meeting", .id = "35", .typ = "Binary"};
inline constexpr Mapi versteckt{.tag = "0x10F4", .typ = "Boolean"};
inline constexpr Mapi termin_ort{.satz = "Appointment", .id = "33288", .typ = "String"};
inline constexpr Mapi termin_beginn{.satz = "Appointment", .id = "33293", .typ = "SystemTime"};
inline constexpr Mapi termin_ende{.satz = "Appointment", .id = "33294", .typ = "SystemTime"};
inline constexpr Mapi termin_ganztaegig{.satz = "Appointment", .id = "33301", .typ = "Boolean"};
// Marks what was created here, so that no message or invitation goes out twice.
inline constexpr Mapi sendemarke{.satz = "PublicStrings", .name = "TAMREK-Sendemarke", .typ = "String"};

// An appointment that was made here to remind exactly at its time.
inline constexpr Mapi puenktlich{.satz = "PublicStrings", .name = "TAMREK-Puenktlich", .typ = "String"};

// What its guests were told of last, when that came after several changes, or `ungesagtes` when they don't
// know how the appointment is by now.
inline constexpr Mapi mitgeteilt{.satz = "PublicStrings", .name = "TAMREK-Mitgeteilt", .typ = "String"};
inline constexpr std::string_view ungesagtes = "nein";

// A property as a request names it.
class Feld {
public:
  constexpr Feld(const char* uri) : uri_(uri) {}  // "item:Subject"
  constexpr Feld(const char* uri, const char* platz)
      : uri_(uri), platz_(platz) {}  // "contacts:PhoneNumber", "HomePhone"
  constexpr Feld(const Mapi& mapi) : mapi_(&mapi) {}
  xml::Stueck pfad() const;

private:
  std::string_view uri_, platz_;
  const Mapi* mapi_ = nullptr;
};

template <class T>
struct Lesefeld {
  Feld feld;
  void (*lesen)(const xml::Element& item, T& ziel);
};

template <class T>
inline constexpr Lesefeld<T> wiederkennung{suchschluessel, [](const xml::Element& e, T& ziel) {
                                             ziel.wiederkennung = suchschluessel.lesen(e).value_or("");
                                           }};
// What was made here is known by its mark instead: nobody has to list it first. Moves and copies leave that,
// too. Stands behind the field above.
template <class T>
inline constexpr Lesefeld<T> eigene_marke{sendemarke, [](const xml::Element& e, T& ziel) {
                                            if (const auto marke = sendemarke.lesen(e).value_or("");
                                                !marke.empty())
                                              ziel.wiederkennung = marke;
                                          }};

// A new value of a property: the element that holds it, or nothing to delete the property.
struct Feldwert {
  Feld feld;
  xml::Stueck element;
};

// The ItemShape that asks for these fields; `textart` is the form wanted for bodies, "Best" or "Text".
xml::Stueck item_form(std::span<const Feld> felder, std::string_view textart = "");
xml::Stueck ordner_form(std::initializer_list<Feld> felder);
inline xml::Stueck item_form(std::initializer_list<Feld> felder, std::string_view textart = "") {
  return item_form(std::span(felder.begin(), felder.size()), textart);
}
template <class T, size_t N>
xml::Stueck item_form(const Lesefeld<T> (&tabelle)[N], std::string_view textart = "",
                      std::initializer_list<Feld> dazu = {}) {
  std::vector<Feld> felder;
  for (const auto& zeile : tabelle) felder.push_back(zeile.feld);
  felder.insert(felder.end(), dazu);
  return item_form(std::span<const Feld>(felder), textart);
}

template <class T, size_t N>
void lesen(const Lesefeld<T> (&tabelle)[N], const xml::Element& item, T& ziel) {
  for (const auto& zeile : tabelle) zeile.lesen(item, ziel);
}

// An instant from the server; one without a zone is UTC.
std::optional<int64_t> zeit_lesen(std::string_view text);
// The date meant by an instant on a local midnight, as a UTC midnight, whatever the zone.
int64_t tag_lesen(int64_t ms);

}  // namespace tamrek_ews
