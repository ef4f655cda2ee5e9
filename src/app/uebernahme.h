#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "app/dto/sendung.h"
#include "app/eingaben.h"
#include "app/fehler.h"
#include "base/grund.h"
#include "base/sperre.h"

namespace tamrek_app {

struct AnhangDto;
struct UebernahmeStandDto;

// Attachments on their way into messages that are being written. The content of a forwarded message's
// attachments lies at the provider only, so it is collected here while the user writes. A takeover has a mark
// by which the compose window knows it; it lives until the window gives it up, for 12 hours at most, and only
// in memory.
//
// Any thread may call any operation at any time; none of them waits for a provider. The errors are sentences
// for the user.
class Uebernahmen {
public:
  // What a worker has to collect.
  struct Auftrag {
    std::string nachricht;
    std::optional<std::string> konto;
    bool liste_fehlt = false;  // first of all, which attachments there are
  };
  struct Offener {
    std::string id, name;
  };

  // ---- for the compose window. `jetzt` is the current time. The first two answer the new mark.
  Result<std::string> anlegen(const Kontowahl& konto, const std::string& nachricht,
                              const std::vector<AnhangDto>& anhaenge, bool liste_fehlt, int64_t jetzt);
  Result<std::string> aus_datei(std::string name, std::string art, std::string inhalt, int64_t jetzt);
  Result<UebernahmeStandDto> stand(const std::string& marke);
  Result<uint32_t> erneut(const std::string& marke);  // how much a worker has to do again
  Result<void> verwerfen(const std::string& marke, const std::string& anhang);
  // All attachments that the user has not left out; refuses as long as one of them is missing.
  Result<std::vector<mime::NeuerAnhang>> abholen(const std::string& marke);
  void freigeben(const std::string& marke);

  // ---- for the workers; several may serve one takeover
  Result<Auftrag> auftrag(const std::string& marke);
  Result<void> liste_nachtragen(const std::string& marke, const std::vector<AnhangDto>& anhaenge);
  Result<void> liste_gescheitert(const std::string& marke, const base::Klage& klage);
  Result<std::optional<Offener>> naechster_offener(const std::string& marke);  // hands out each one once
  Result<void> eingetroffen(const std::string& marke, const std::string& anhang, std::string art,
                            std::string inhalt);
  Result<void> gescheitert(const std::string& marke, const std::string& anhang, const base::Klage& klage);

private:
  enum class Zustand { offen, holt, bereit, fehler, verworfen };
  struct Posten {
    std::string id, name, art;
    uint64_t groesse = 0;
    Zustand zustand = Zustand::offen;
    std::string inhalt{};                // when bereit
    std::optional<base::Klage> klage{};  // when fehler

    void setzen(Zustand neu, std::string neuer_inhalt, std::optional<base::Klage> neue_klage);
  };
  struct Vorrat {
    std::string nachricht;
    std::optional<std::string> konto;
    int64_t angelegt = 0;
    bool liste_fehlt = false;
    std::vector<Posten> posten{};

    void nachtragen(const std::vector<AnhangDto>& anhaenge);
  };
  using Tabelle = std::map<std::string, Vorrat>;

  Result<std::string> aufnehmen(const std::string& quelle, Vorrat vorrat);
  // Lets `tun` work with the takeover, or with one attachment of it, while nobody else can.
  template <class F>
  auto mit(const std::string& marke, F tun) -> decltype(tun(std::declval<Vorrat&>()));
  template <class F>
  Result<void> mit_posten(const std::string& marke, const std::string& anhang, F tun);

  base::Sperre<Tabelle> tabelle_;
};

}  // namespace tamrek_app
