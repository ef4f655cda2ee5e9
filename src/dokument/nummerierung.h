#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <optional>
#include <string>

#include "dokument/grenzen.h"
#include "dokument/paket.h"

namespace tamrek_dokument::docx {

// The numbers that a Word document counts before its paragraphs: "2.", "§ 3", "b)". They stand in no text, so
// they are counted here while the paragraphs are read in their order.
class Nummerierung {
public:
  struct Stelle {
    std::optional<uint32_t> liste;  // 0: none, whatever the paragraph's style says
    std::optional<uint32_t> ebene;  // from 0
  };
  struct Zeichen {
    enum class Art { nummer, punkt, nichts } art = Art::nichts;
    std::string text{};  // of a number
    uint32_t ebene = 0;
  };

  // What can't be read there is not numbered.
  static Nummerierung lesen(Paket& paket, const Grenzen& grenzen);

  // Counts a paragraph. None when the document doesn't say what it is.
  std::optional<Zeichen> weiter(Stelle eigene, const std::string& stil);

private:
  static constexpr uint32_t ebenen = 9;
  struct Ebene {
    std::string format = "decimal", text, stil;
    uint32_t anfang = 1;
  };
  struct Vorlage {
    std::array<Ebene, ebenen> je_ebene;
    std::array<std::optional<uint32_t>, ebenen> zaehler;  // lists of one template count on together
  };
  struct Liste {
    uint32_t vorlage = 0;
    std::array<std::optional<uint32_t>, ebenen> neu_ab;  // until they are used for the first time
  };
  struct Stil {
    Stelle stelle;
    std::string grundlage;
  };

  Result<void> listen_lesen(std::string teil, const Grenzen& grenzen);
  Result<void> stile_lesen(std::string teil, const Grenzen& grenzen);
  Stelle stelle_aus(const std::string& stil) const;
  static std::string text_aus(const Vorlage& vorlage, uint32_t ebene);

  std::map<uint32_t, Vorlage> vorlagen_;
  std::map<uint32_t, Liste> listen_;
  std::map<std::string, Stil> stile_;
};

}  // namespace tamrek_dokument::docx
