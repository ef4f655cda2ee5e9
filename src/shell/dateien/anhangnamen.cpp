#include <algorithm>
#include <array>
#include <span>

#include "base/result.h"
#include "base/unicode.h"
#include "shell/dateien/anhangdateien.h"

namespace tamrek {
namespace {

// What file names cannot hold somewhere, and what makes a name look like another one on the screen.
bool ist_verboten(char32_t c) {
  return c < 0x20 || (c >= 0x7F && c <= 0x9F) || std::u32string_view(U"\"*/:<>?\\|").contains(c) ||
         base::turns_text(c);
}

// Windows takes these for devices, whatever the extension.
bool ist_geraet(std::string_view name) {
  const std::string stamm = base::lower_ascii(base::trim(name.substr(0, name.find('.'))));
  if (stamm.size() == 4 && (stamm.starts_with("com") || stamm.starts_with("lpt")))
    return stamm[3] >= '1' && stamm[3] <= '9';
  return stamm == "con" || stamm == "prn" || stamm == "aux" || stamm == "nul";
}

// File systems take 255 bytes, some of which the mark of origin needs. The extension stays.
std::string gekuerzt(std::string_view name) {
  constexpr size_t hoechstens = 200, laengste_endung = 20;
  if (name.size() <= hoechstens) return std::string(name);
  std::string_view endung = name.substr(std::min(name.rfind('.'), name.size()));
  if (endung.size() > laengste_endung) endung = "";
  size_t ende = hoechstens - endung.size();
  while ((name[ende] & 0xC0) == 0x80) --ende;  // no half characters
  return std::string(name.substr(0, ende)) + std::string(endung);
}

std::optional<std::string_view> endung_aus(std::string_view name,
                                           std::span<const std::string_view> endungen) {
  // Windows drops blanks and dots at the end of a name when it makes the file.
  while (name.ends_with('.') || base::trim_end(name).size() < name.size())
    name = name.ends_with('.') ? name.substr(0, name.size() - 1) : base::trim_end(name);
  const size_t punkt = name.rfind('.');
  if (punkt == name.npos) return std::nullopt;
  const auto gefunden = std::ranges::find(endungen, base::lower_ascii(name.substr(punkt + 1)));
  return gefunden == endungen.end() ? std::nullopt : std::optional(*gefunden);
}

}  // namespace

std::string anhang_name_saeubern(std::string_view name) {
  std::string sauber;
  for (size_t i = 0; i < name.size();) {
    const char32_t c = base::next_char(name, i);
    base::append_char(sauber, ist_verboten(c) ? U'_' : c);
  }
  std::string_view rest = base::trim(sauber);
  rest.remove_prefix(std::min(rest.find_first_not_of('.'), rest.size()));
  rest = rest.substr(0, rest.find_last_not_of('.') + 1);
  if (rest.empty()) return "Anhang";
  return (ist_geraet(rest) ? "_" : "") + gekuerzt(rest);
}

std::optional<std::string_view> gefaehrliche_endung(std::string_view name) {
  static constexpr auto endungen = std::to_array<std::string_view>(
      {"exe", "com",    "scr",  "pif", "bat",         "cmd",    "vbs", "vbe", "js",  "jse", "wsf", "wsh",
       "ps1", "ps1xml", "psc1", "msi", "msp",         "mst",    "hta", "cpl", "msc", "jar", "reg", "lnk",
       "url", "inf",    "scf",  "chm", "application", "gadget", "vb",  "ws",  "sct", "shb"});
  return endung_aus(name, endungen);
}

std::optional<std::string_view> startende_endung(std::string_view name) {
  static constexpr auto endungen = std::to_array<std::string_view>(
      {"desktop",  "sh",      "run",     "appimage", "deb", "rpm",  "flatpakref", "snap",  // Linux
       "app",      "command", "tool",    "terminal", "pkg", "mpkg", "scpt",       "applescript",
       "workflow",  // macOS
       "action",   "fileloc", "inetloc", "webloc"});
  if (const auto gefaehrlich = gefaehrliche_endung(name)) return gefaehrlich;
  return endung_aus(name, endungen);
}

base::Result<std::string> ablagename(std::string_view wunsch, std::string_view ersatz) {
  std::string name = anhang_name_saeubern(base::blank(wunsch) ? ersatz : wunsch);
  if (const auto endung = gefaehrliche_endung(name))
    return std::unexpected("„" + name + "“ traegt die Endung " + std::string(*endung) +
                           " — solche Dateien legt QXV Vemra nicht an.");
  return name;
}

}  // namespace tamrek
