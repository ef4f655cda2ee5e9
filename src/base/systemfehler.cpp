#include "base/systemfehler.h"

#include <algorithm>
#include <cerrno>

namespace base {
namespace {

struct Wortlaut {
  int nummer;
  const char* text;
};

constexpr const char* fehlt = "Die Datei oder der Ordner ist nicht da";
constexpr const char* verboten = "Dafür fehlt die Berechtigung";
constexpr const char* belegt = "Ein anderes Programm benutzt es gerade";
constexpr const char* zu_viele = "Es sind zu viele Dateien offen";
constexpr const char* getrennt = "Der Datenträger ist nicht mehr verbunden";

constexpr Wortlaut woerter[] = {
    {EACCES, verboten},
    {EPERM, verboten},
    {ENOENT, fehlt},
    {ENOSPC, "Der Datenträger ist voll"},
    {EDQUOT, "Der Platz, den du auf dem Datenträger hast, ist aufgebraucht"},
    {EROFS, "Der Datenträger ist schreibgeschützt"},
    {EIO, "Der Datenträger hat einen Fehler gemeldet"},
    {EFBIG, "Die Datei ist für diesen Datenträger zu groß"},
    {ENODEV, getrennt},
    {ENXIO, getrennt},
    {ENOTCONN, getrennt},
    {ESTALE, getrennt},
    {EHOSTDOWN, getrennt},
    {EHOSTUNREACH, getrennt},
    {ETIMEDOUT, getrennt},
    {EXDEV, "Es liegt auf einem anderen Datenträger"},
    {EEXIST, "Dort liegt schon etwas mit diesem Namen"},
    {EISDIR, "Das ist ein Ordner"},
    {ENOTDIR, "Im Pfad steht eine Datei, wo ein Ordner sein müsste"},
    {ENOTEMPTY, "Der Ordner ist nicht leer"},
    {ENAMETOOLONG, "Der Name ist zu lang"},
    {ELOOP, "Die Verknüpfung führt im Kreis"},
    {EBUSY, belegt},
    {ETXTBSY, belegt},
    {EMFILE, zu_viele},
    {ENFILE, zu_viele},
    {ENOMEM, "Der Arbeitsspeicher reicht nicht"},
    {EADDRINUSE, "Der Anschluss ist schon belegt"},
};

}  // namespace

std::string systemfehler(int nummer) {
  if (nummer == 0) return "Das System nennt keinen Grund";
  const auto* wort = std::ranges::find(woerter, nummer, &Wortlaut::nummer);
  return wort != std::end(woerter) ? wort->text : "Das System meldet Fehler " + std::to_string(nummer);
}

std::string systemfehler(const std::error_code& fehler) {
  return systemfehler(fehler.default_error_condition().value());
}

std::string systemfehler() {
  return systemfehler(errno);
}

}  // namespace base
