#include <gio/gio.h>

#include <algorithm>
#include <array>
#include <fstream>
#include <memory>

#include "shell/dateien/anhangdateien.h"

namespace tamrek {
namespace {

using Text = std::unique_ptr<char, decltype(&g_free)>;

bool startet(const char* art) {
  // Those below them in the desktop's own order of types count as well.
  static constexpr auto arten = std::to_array<const char*>({
      "application/x-executable",
      "application/x-sharedlib",  // many programs are one
      "application/x-ms-dos-executable",
      "application/vnd.microsoft.portable-executable",
      "application/x-msdownload",
      "application/x-msi",
      "application/x-bat",
      "application/x-ms-shortcut",
      "application/x-mswinurl",
      "application/x-java",
      "application/x-java-archive",
      "application/x-java-jnlp-file",
      "application/x-desktop",
      "application/x-shellscript",
      "application/vnd.appimage",
      "application/x-iso9660-appimage",
      "application/vnd.debian.binary-package",
      "application/x-rpm",
      "application/vnd.flatpak",
      "application/vnd.flatpak.ref",
      "application/vnd.flatpak.repo",
      "application/vnd.snap",
      "application/x-pef-executable",
      "text/vbscript",
      "text/x-ms-regedit",
  });
  return std::ranges::any_of(arten, [&](const char* jede) { return g_content_type_is_a(art, jede); });
}

}  // namespace

std::optional<std::string> startende_art(const std::filesystem::path& datei) {
  // As much as the desktop looks at.
  std::string inhalt(size_t{16} * 1024, '\0');
  std::ifstream strom(datei, std::ios::binary);
  strom.read(inhalt.data(), static_cast<std::streamsize>(inhalt.size()));
  inhalt.resize(static_cast<size_t>(strom.gcount()));
  const auto* bytes = reinterpret_cast<const guchar*>(inhalt.data());
  // Some desktops go by name and content, others by the content alone.
  for (const char* name : {datei.c_str(), static_cast<const char*>(nullptr)}) {
    const Text art(g_content_type_guess(name, bytes, inhalt.size(), nullptr), g_free);
    if (startet(art.get())) return Text(g_content_type_get_description(art.get()), g_free).get();
  }
  return std::nullopt;
}

}  // namespace tamrek
