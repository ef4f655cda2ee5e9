#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "base/record.h"
#include "dokument/warnung.h"

// What the readers make of a file, in the form in which the user interface shows it.
namespace tamrek_dokument {

// ---- text documents

struct Lauf {  // text of one look
  std::string text;
  bool fett = false, kursiv = false, unterstrichen = false, durchgestrichen = false;
  FIELDS(text, fett, kursiv, unterstrichen, durchgestrichen)
};

struct Absatzstil {
  enum class Art { standard, ueberschrift, liste, zitat } art = Art::standard;
  uint8_t stufe = 0;  // of a heading from 1 to 6, of a list item from 0 to 8
  bool nummeriert = false;

  void write_json(std::string& out) const;
};

struct Absatz {
  Absatzstil stil;
  std::vector<Lauf> laeufe;
  FIELDS(stil, laeufe)
};

struct Zelle {
  std::vector<Absatz> absaetze;
  FIELDS(absaetze)
};

struct Tabelle {
  std::vector<std::vector<Zelle>> zeilen;
  FIELDS(zeilen)
};

struct Block {
  std::variant<Absatz, Tabelle> inhalt;

  void write_json(std::string& out) const;
};

struct Dokument {
  std::vector<Block> bloecke;
  std::vector<Warnung> warnungen;
  FIELDS(bloecke, warnungen)
};

// ---- workbooks

struct Feld {
  std::string text;  // as shown
  bool zahl = false, formel = false;
  FIELDS(text, zahl, formel)
};

using Zeile = std::vector<std::optional<Feld>>;  // none: a gap that isn't filled

struct Blatt {
  std::string name;
  std::vector<Zeile> zeilen;
  FIELDS(name, zeilen)
};

struct Mappe {
  std::vector<Blatt> blaetter;
  std::vector<Warnung> warnungen;
  FIELDS(blaetter, warnungen)
};

// ---- the others; `daten` is the whole file in base64, `art` its media type

struct Klartext {
  std::string text, kodierung;
  std::vector<Warnung> warnungen;
  FIELDS(text, kodierung, warnungen)
};

struct Pdf {
  std::string daten;
  uint64_t bytes = 0;
  FIELDS(daten, bytes)
};

struct Bild {
  std::string art, daten;
  uint64_t bytes = 0;
  FIELDS(art, daten, bytes)
};

struct Video {
  std::string art, daten;
  uint64_t bytes = 0;
  std::string url;  // where it is played from instead of `daten`
  FIELDS(art, daten, bytes, url)
};

// ---- any file

struct Ansicht {
  std::string name;
  std::variant<Dokument, Mappe, Klartext, Bild, Pdf, Video> inhalt;

  void write_json(std::string& out) const;
};

// What a document or a workbook says, for somebody who reads a text: a line for each paragraph and each row,
// with bars between the cells. "" of anything else.
std::string als_text(const Ansicht& ansicht);

}  // namespace tamrek_dokument
