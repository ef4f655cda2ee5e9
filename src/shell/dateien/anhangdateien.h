#pragma once

#include <chrono>
#include <cstddef>
#include <filesystem>
#include <functional>
#include <future>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "app/eingaben.h"
#include "base/record.h"
#include "base/result.h"
#include "base/sperre.h"
#include "shell/rahmen/absage.h"
#include "shell/rahmen/sperren.h"
#include "shell/rahmen/zustand.h"

// Attachments as files. Their names and contents come from strangers: a name never decides where something is
// written, and the files belong to the user alone. All errors are German sentences for the user.
namespace tamrek {

// ---- names and kinds (anhangnamen.cpp, inhaltsart.cpp)

std::string anhang_name_saeubern(std::string_view name);  // a single file name, never empty
// The extension when a file of this name runs code on Windows, wherever it is passed on to.
std::optional<std::string_view> gefaehrliche_endung(std::string_view name);
// The extension when the desktop that we run on might start such a file instead of showing it.
std::optional<std::string_view> startende_endung(std::string_view name);
// What the desktop calls a file that it would start instead of showing it, whatever its name says. None for
// others.
std::optional<std::string> startende_art(const std::filesystem::path& datei);
// The cleaned name for a file that the user saves; `ersatz` is taken when the wish is blank.
base::Result<std::string> ablagename(std::string_view wunsch, std::string_view ersatz);

// ---- files

// Writes into a folder that the user chose and answers the path. A file of this name that must not be
// replaced is refused as Grund::schon_da.
Result<std::string> datei_ablegen(const std::string& ordner, const std::string& name, std::string_view inhalt,
                                  bool ueberschreiben);
bool liegt_in(const std::filesystem::path& pfad, const std::filesystem::path& ordner);  // both canonical

// What the page says of an attachment.
struct Anhangwahl {
  std::string id;  // of the message
  tamrek_app::Kontowahl konto;
  std::string anhang, name;
  FIELDS(id, konto, anhang, name)
};

// The content from the provider.
Result<std::string> anhang_holen(AppState& state, const tamrek_app::Kontowahl& konto,
                                 const std::string& nachricht, const std::string& anhang);

// Pressing the button on an attachment already fetches it, in case it is dragged. The click that follows
// takes the same content instead of fetching it once more.
class Anhangholungen {
public:
  base::Result<std::string> gemeinsam(const std::string& schluessel,
                                      const std::function<base::Result<std::string>()>& holen);

private:
  base::Sperre<std::map<std::string, std::shared_future<base::Result<std::string>>>> laufende_;
};

// The folder for attachments that other programs open. Each lies in a compartment of its own below it.
std::filesystem::path anhangablage(const std::filesystem::path& datenverzeichnis);
// Fetches an attachment into its compartment and answers the path: the same one each time, until another
// program writes there.
Result<std::filesystem::path> anhang_ins_fach(AppState& state, const tamrek_app::Kontowahl& konto,
                                              const std::string& nachricht, const std::string& anhang,
                                              std::string_view name);

struct Aufraeumbericht {
  std::vector<std::string> fehler;
  size_t geraeumt = 0, behalten = 0, fremd = 0;
};
// Removes the compartments in which nothing has changed for as long as `grenze`.
Aufraeumbericht anhaenge_aufraeumen(const std::filesystem::path& wurzel, std::chrono::seconds grenze,
                                    std::chrono::system_clock::time_point jetzt);
void anhaenge_aufraeumen_starten(AppState& state);
// What came from this mailbox goes with it, unless another program has written in it since: that exists
// nowhere else.
void anhaenge_vergessen(const std::filesystem::path& datenverzeichnis, const std::string& konto);

}  // namespace tamrek
