#pragma once

#include <optional>

#include "base/record.h"
#include "core/modell.h"

// Accounts and their settings as the user interface sees them.
namespace tamrek_app {

struct KontoDto {
  std::string adresse;  // the account's id
  std::string name;
  uint32_t ordner = 0, nachrichten = 0;
  bool verbunden = false;                         // the current main account
  std::string protokoll;                          // core/postfachart.h
  bool geteilt = false;                           // by somebody else
  std::optional<std::string> haupt;               // of a shared mailbox: the account that it goes with
  bool notizordner = false;                       // Microsoft 365 keeps all notes in one
  std::optional<tamrek_core::Capabilities> kann;  // none until it is attached for the first time
  FIELDS(adresse, name, ordner, nachrichten, verbunden, protokoll, geteilt, haupt, notizordner, kann)
};

// What removing an account would lose.
struct VerlustDto {
  std::string konto;
  uint32_t notizen = 0, aufgaben = 0;
  bool notizenBeimAnbieter = false, aufgabenBeimAnbieter = false;  // the provider keeps them as well
  uint32_t notizenNurHier = 0, aufgabenNurHier = 0;                // these are gone then
  uint64_t ungesendet = 0;           // mail and drafts that still wait in the outbox
  std::optional<std::string> haupt;  // of a shared mailbox: the account that it goes with
  FIELDS(konto, notizen, aufgaben, notizenBeimAnbieter, aufgabenBeimAnbieter, notizenNurHier, aufgabenNurHier,
         ungesendet, haupt)

  bool endgueltig() const { return notizenNurHier || aufgabenNurHier || ungesendet; }
};

struct MeldungKontoDto {
  std::string adresse, name;
  bool an = true;  // new mail of this account is announced
  FIELDS(adresse, name, an)
};

struct KategorieDto {
  std::string name, farbe;
  bool gewaehlt = false;  // the user chose the colour
  FIELDS(name, farbe, gewaehlt)
};

struct BestandDto {
  uint64_t kontakte = 0, termine = 0, aufgabenOffen = 0, aufgabenUeberfaellig = 0, notizen = 0;
  FIELDS(kontakte, termine, aufgabenOffen, aufgabenUeberfaellig, notizen)
};

// Out of office.
struct AbwesenheitDto {
  std::string stand;  // "aus", "an", "geplant"
  std::optional<int64_t> vonMs, bisMs;
  std::string innen, aussen;
  std::string aussenkreis;  // "niemand", "bekannte", "alle"
  FIELDS(stand, vonMs, bisMs, innen, aussen, aussenkreis)
};

}  // namespace tamrek_app
