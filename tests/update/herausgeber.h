#pragma once

#include <stdlib.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <stdexcept>
#include <string>

#include "base/bytes.h"
#include "base/testordner.h"
#include "server/ordner.h"
#include "server/zertifikat.h"

// Whoever publishes new versions: has the keys, and a server for what they sign.
class Herausgeber {
public:
  Herausgeber() {
    std::filesystem::create_directory(angebot());
    schluesselpaar("schluessel");
  }
  Herausgeber(const Herausgeber&) = delete;

  void schluesselpaar(const std::string& name) const {
    ausfuehren("minisign -G -W -f -s '" + pfad(name) + "' -p '" + pfad(name) + ".pub' >/dev/null");
  }
  // As the program is built with it.
  std::string oeffentlich() const { return base::base64_encode(lesen(pfad("schluessel") + ".pub")); }

  // Answers the file that the running programs will fetch: `programm`, and which version it is.
  std::filesystem::path herausgeben(const std::string& fassung, const std::string& programm,
                                    const std::string& schluessel = "schluessel") const {
    std::ofstream(ordner / "programm", std::ios::binary)
        << programm << "\n# tamrek-fassung:" << fassung << "\n";
    signieren(ordner / "programm", schluessel);
    for (const auto& datei : std::filesystem::directory_iterator(angebot()))
      if (const std::string name = datei.path().filename();
          name.starts_with("tamrek-" + fassung + "-") && !name.ends_with(".minisig"))
        return datei;
    throw std::runtime_error("nothing was published");
  }
  void signieren(const std::filesystem::path& programm, const std::string& schluessel = "schluessel") const {
    ausfuehren(SCRIPTS "/update-packen '" + programm.string() + "' " + server.url() + " '" +
               pfad(schluessel) + "' '" + angebot().string() + "' 'Mehr Ruhe.' >/dev/null");
  }

  std::filesystem::path angebot() const { return ordner / "angebot"; }
  std::string manifest() const { return server.url() + "/update.json"; }

  static std::string lesen(const std::filesystem::path& datei) {
    std::ifstream strom(datei, std::ios::binary);
    return {std::istreambuf_iterator(strom), {}};
  }

  const Testordner eigener;
  const std::filesystem::path& ordner = eigener.pfad;
  server::HttpServer server{std::make_shared<server::FolderService>(ordner / "angebot"), /*tls=*/true};

private:
  std::string pfad(const std::string& name) const { return (ordner / name).string(); }
  static void ausfuehren(const std::string& befehl) {
    if (std::system(befehl.c_str()) != 0) throw std::runtime_error("failed: " + befehl);
  }
};
