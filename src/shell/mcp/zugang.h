#pragma once

#include <chrono>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "app/recht.h"
#include "base/json.h"
#include "base/record.h"
#include "base/sperre.h"
#include "mcp/server.h"
#include "shell/rahmen/rufer.h"
#include "shell/rahmen/sperren.h"
#include "shell/rahmen/zustand.h"

// The way in for agents on this computer: whether it is open, and what the user allows them.
namespace tamrek::mcp {

struct Konfig {
  bool aktiv = false;
  std::vector<tamrek_app::Recht> rechte;
  std::vector<std::string> automatisch;  // tools that need no question
  FIELDS(aktiv, rechte, automatisch)
  DEFAULTED(automatisch)
};

class Zugang {
public:
  Zugang(AppState& state, uint16_t anschluss) : anschluss(anschluss), state_(state) {}
  ~Zugang();

  const uint16_t anschluss;  // the port on loopback

  void starten();  // as the settings say; what goes wrong is shown with them
  void beenden();  // for the end of the program: all sessions and open questions, the settings stay
  // Ends all sessions and open questions, and begins anew with these settings.
  Result<void> einstellen(const Konfig& neu, bool neuer_schluessel);

  struct Lage {
    Konfig konfig;
    bool laeuft = false;
    std::optional<std::string> fehler;
  };
  Lage lage() const;

  // An agent as a caller of tools. What it was allowed holds until the settings change.
  struct Erlaubnis {
    Rufer rufer;
    std::function<Result<void>()> noch_erlaubt;
  };
  Result<Erlaubnis> erlaubnis(std::string agent) const;

  // Messages that wait for their compose window, by its token. None when too many do.
  std::optional<std::string> vorbereiten(base::Json inhalt);
  std::optional<base::Json> abholen(const std::string& token);

private:
  struct Lauf {
    Konfig konfig;
    std::optional<tamrek_mcp::Server> server;
    std::optional<std::string> fehler;
    uint64_t aenderungen = 0;  // of the settings
  };
  struct Vorbereitet {
    std::chrono::steady_clock::time_point seit;
    base::Json inhalt;
  };

  void schliessen();                     // while `steuerung_` is held
  void klagen(const std::string& text);  // in the main window and with the settings
  Result<std::string> schluessel(bool neu);
  std::string verratenen_ersetzen();  // answers what the user has to know

  AppState& state_;
  std::mutex steuerung_;  // held for a whole change of the settings, taken before the others
  // Switched off while the disk was full: the end of the program tries again, or the next start would open
  // it.
  std::optional<Konfig> ungemerkt_;
  // Never damaged: nothing in them can throw half way.
  mutable base::Sperre<Lauf> lauf_;
  base::Sperre<std::map<std::string, Vorbereitet>> vorbereitete_;
};

}  // namespace tamrek::mcp
