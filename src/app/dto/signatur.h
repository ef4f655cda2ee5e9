#pragma once

#include "app/dto/ablage.h"

// The user's signatures, and what a received one says about its sender.
namespace tamrek_app {

struct SignaturDto {
  std::string name, html;
  std::optional<std::string> konto;                // none: for every account
  bool standard = false, standardAntwort = false;  // preselected for new messages; for replies and forwards
  FIELDS(name, html, konto, standard, standardAntwort)
  DEFAULTED(standard, standardAntwort)
};

// What the user interface makes a signature from.
struct SignaturAngabenDto {
  std::string name, rolle, firma, email, telefon, mobil, webseite, strasse, plz, ort;
  bool pflicht = false;  // with the company's mandatory particulars, which follow
  std::string sitz, gericht, hrnummer, geschaeftsfuehrer, aufsichtsrat, ustid;
  std::string farbe, logo;                                          // "#rrggbb"; data URL
  uint32_t logoHoehe = 0, logoBreiteNatur = 0, logoHoeheNatur = 0;  // pixels
  FIELDS(name, rolle, firma, email, telefon, mobil, webseite, strasse, plz, ort, pflicht, sitz, gericht,
         hrnummer, geschaeftsfuehrer, aufsichtsrat, ustid, farbe, logo, logoHoehe, logoBreiteNatur,
         logoHoeheNatur)
  static constexpr bool may_be_missing(std::string_view) { return true; }
};

enum class Feldlage { neu, vorhanden, kein };  // the contact lacks it; has it; has no field for it
ENUM_TEXTS(Feldlage, neu, vorhanden, kein)

// A field of a received signature beside what the sender's contact holds.
struct SignaturFeldDto {
  std::string schluessel, wert, vorhanden;
  Feldlage lage = Feldlage::neu;
  FIELDS(schluessel, wert, vorhanden, lage)
};

struct SignaturAbgleichDto {
  std::optional<KontaktDto> kontakt;
  std::vector<SignaturFeldDto> felder;
  FIELDS(kontakt, felder)
};

struct KontaktUebernahmeDto {
  bool angelegt = false;
  KontaktDto kontakt;
  std::vector<std::string> ergaenzt, uebergangen;
  FIELDS(angelegt, kontakt, ergaenzt, uebergangen)
};

}  // namespace tamrek_app
