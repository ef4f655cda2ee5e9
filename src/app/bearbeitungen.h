#pragma once

#include <cstdint>
#include <deque>
#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "app/eingaben.h"
#include "app/fehler.h"
#include "base/record.h"
#include "base/sperre.h"

namespace tamrek_app {

struct BearbeitungStandDto {
  std::string schluessel, name, art;
  bool gespeichert = false;  // in the editor
  uint64_t groesse = 0;
  std::optional<std::string> nachricht, konto;
  bool gesichert = false;             // would be there again after a crash
  std::optional<std::string> quelle;  // the same for all documents that were opened from one place
  std::optional<std::string> pfad;    // of the user's own file
  FIELDS(schluessel, name, art, gespeichert, groesse, nachricht, konto, gesichert, quelle, pfad)
};

// The documents that are open in the editor. What the editor has saved is kept on disk until the user has put
// it into a folder, sent it or discarded it: neither a closed window nor the end of the program loses it.
// Documents that nobody has changed live in memory only, and give way to newer ones.
//
// Any thread may call any operation at any time. The errors are sentences for the user.
class Bearbeitungen {
public:
  static constexpr uint64_t dokument_hoechstens = 60 << 20;

  struct Dokument {
    std::string name, art, inhalt;  // art: the media type
    uint64_t fassung = 0;           // how often it has been saved
  };
  // Where a document comes from: an attachment, a file, or neither when it is new.
  struct Herkunft {
    std::optional<std::string> nachricht{}, konto{}, anhang{}, pfad{};
  };

  // Takes up what an earlier run has left in the folder. `geaendert` hears of every document that is saved,
  // put away, sent or discarded.
  Bearbeitungen(std::filesystem::path ordner, std::function<void()> geaendert);

  // Answers the key by which the editor's window knows the document.
  Result<std::string> beginnen(Dokument dokument, Herkunft herkunft, int64_t jetzt);
  Result<BearbeitungStandDto> stand(const std::string& schluessel) const;
  std::vector<BearbeitungStandDto> offene() const;  // saved, but put nowhere yet; the oldest first

  // ---- for the editor
  Result<Dokument> quelle(const std::string& schluessel) const;  // as it was saved last
  Result<void> ergebnis_ablegen(const std::string& schluessel, std::string inhalt);

  // What didn't fit on the disk when it was saved: there may be room now. For the end of the program.
  void nachsichern();

  // ---- what becomes of the saved document
  Result<Dokument> ergebnis(const std::string& schluessel) const;
  void abgelegt(const std::string& schluessel, Dokument dokument, std::string pfad);
  // Whether the user's file has another content than the document knows of. Asked again, it knows this one.
  bool fremd_geaendert(const std::string& schluessel, std::string_view auf_platte);
  // Lets `anhaengen` put it into a new message and answers the mark that it gives. The document stays on disk
  // until that message is on its way.
  Result<std::string> abschliessen(const std::string& schluessel,
                                   const std::function<Result<std::string>(Dokument)>& anhaengen);
  void versandt(const std::string& marke);
  void zurueckgeben(const std::string& marke);  // the message was given up
  void verwerfen(const std::string& schluessel);

private:
  struct Angaben {
    std::string name, art;
    std::optional<std::string> nachricht, konto;
    int64_t angelegt = 0;
    std::optional<std::string> anhang{}, pfad{};
    std::optional<std::string> summe{};  // of the file at `pfad`, when it was read or written last
    FIELDS(name, art, nachricht, konto, angelegt, anhang, pfad, summe)
  };
  struct Sitzung {
    Angaben angaben;
    uint64_t groesse = 0;
    std::shared_ptr<const std::string> inhalt{};  // none: lies on disk
    uint64_t fassung = 0;
    bool abgelegt = false;
    std::string uebergeben{};  // mark of the message that has it

    bool schutzlos() const { return fassung == 0 || abgelegt; }
  };
  enum class Grund { abgelaufen, verdraengt };
  struct Tabelle {
    std::map<std::string, Sitzung> sitzungen;
    struct Weggeraeumt {
      std::string schluessel;
      Grund grund;
      Angaben angaben;
    };
    std::deque<Weggeraeumt> weggeraeumt;
  };

  std::filesystem::path datei(const std::string& schluessel) const { return ordner_ / schluessel; }
  void wiederfinden();
  bool sichern(const std::string& schluessel, const Angaben& angaben, const std::string& inhalt) const;
  Result<std::string> inhalt_von(const std::string& schluessel, const Sitzung& sitzung) const;
  static BearbeitungStandDto als_dto(const std::string& schluessel, const Sitzung& sitzung);
  // A copy of the session; only a large content is shared.
  Result<Sitzung> finden(const std::string& schluessel) const;
  // Its window may still be open and the user at work in it.
  void wiederbeleben(const std::string& schluessel);
  void platz_schaffen(Tabelle& tabelle, uint64_t bytes, int64_t jetzt);
  template <class F>
  void mit_marke(const std::string& marke, F tun);

  const std::filesystem::path ordner_;
  const std::function<void()> geaendert_;
  std::mutex aendern_;  // taken before the table, for as long as a change takes that writes to disk
  mutable base::Sperre<Tabelle> tabelle_;
};

}  // namespace tamrek_app
