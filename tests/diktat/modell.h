#pragma once

#include <filesystem>
#include <map>
#include <string>
#include <vector>

#include "diktat/hoerer.h"

// Small models of random weights, written as the real ones are.
namespace diktat_test {

struct Tensor {
  std::vector<size_t> form;
  std::vector<double> werte;  // as exactly as the file holds them
};

struct Masse {
  size_t tonlagen = 80, breite = 32, koepfe = 2, innen = 64;
  size_t hoerschichten = 2, schreibschichten = 2, plaetze = 40, wortschatz = 27;

  std::vector<std::pair<std::string, std::vector<size_t>>> formen() const;  // of all tensors, by their names
  std::string konfiguration(const std::vector<size_t>& unterdrueckt) const;
};

struct Modell {
  explicit Modell(size_t tonlagen = 80, std::string zahl = "F32", unsigned saat = 1);

  tamrek_diktat::Modellpfade schreiben(const std::filesystem::path& ordner) const;
  std::string gewichte() const;

  // As the list of pieces goes on: the words, then the signs.
  static const std::vector<std::pair<std::string, std::string>>&
  worte();  // as the file spells them; their text
  static const std::vector<std::string>& zeichen();
  static unsigned nummer(const std::string& zeichen);
  static std::string tokenizer(const std::vector<std::string>& ohne = {});

  Masse masse;
  std::vector<size_t> unterdrueckt = {3, 7};
  std::string zahl;
  std::map<std::string, Tensor> tensoren;
};

void datei(const std::filesystem::path& pfad, const std::string& inhalt);

std::vector<float> ton(double sekunden);  // something to hear, the same each time

}  // namespace diktat_test
