#pragma once

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>
#include <map>
#include <string>

#include "base/bytes.h"
#include "base/testordner.h"
#include "base/unicode.h"
#include "plugin/lager.h"
#include "server/dateien.h"

// Packages as their authors make them, and a store in a folder of its own.
namespace tamrek_plugin {

struct Paket {
  std::string kennung = "kunden", fassung = "1.0";
  std::string weiteres = R"("art": "editor", "schema": "plugkunden", "einstieg": "index.html")";
  std::map<std::string, std::string> dateien{{"index.html", "<HEAD></HEAD>Kunden"}};
  std::vector<std::pair<std::string, std::string>> dazu{};  // not in the list of checksums

  std::string liste() const {
    std::string text;
    for (const auto& [name, inhalt] : dateien) text += base::hex(base::sha256(inhalt)) + "  " + name + "\n";
    return text;
  }
  std::string manifest() const {
    return R"({"kennung": ")" + kennung + R"(", "name": "Kundenakte", "fassung": ")" + fassung +
           R"(", "vertrag": 2, "pruefsumme": "sha256:)" + base::hex(base::sha256(liste())) + "\", " +
           weiteres + "}";
  }
  std::string zip() const {
    std::vector<std::pair<std::string, std::string>> alle{{"plugin.json", manifest()},
                                                          {"dateien.sha256", liste()}};
    alle.insert(alle.end(), dateien.begin(), dateien.end());
    alle.insert(alle.end(), dazu.begin(), dazu.end());
    return server::zip(alle);
  }
};

inline const std::string mit_seite =
    R"("schema": "plugkunden", "einstieg": "index.html", "rechte": ["mail-lesen"], "ui": {"vertrag": 1,
       "beitraege": [{"id": "a", "ort": "sidebar", "titel": "Kunden", "icon": "users", "seite": "index.html"}]})";

class ImLager : public testing::Test {
protected:
  std::filesystem::path datei(const std::string& inhalt) const {
    const auto pfad = ordner / "paket.zip";
    std::ofstream(pfad, std::ios::binary) << inhalt;
    return pfad;
  }
  tamrek_app::Result<Eingespielt> einspielen(const Paket& paket) {
    return lager().einspielen(datei(paket.zip()));
  }
  Lager& lager() {
    if (!lager_) lager_.emplace(ordner / "plugins");
    return *lager_;
  }

  const Testordner eigener;
  const std::filesystem::path& ordner = eigener.pfad;

private:
  std::optional<Lager> lager_;
};

}  // namespace tamrek_plugin
