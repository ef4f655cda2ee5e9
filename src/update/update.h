#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "base/http.h"
#include "base/result.h"
#include "update/minisign.h"

// New versions of the program. The maker's server says which is the newest and where it lies; only the
// maker's signature decides whether it is taken.
namespace tamrek_update {

struct Angebot {
  std::string fassung;
  std::optional<std::string> hinweise;
  std::string paket, signatur;  // the package's address, and the text of its signature
};

class Quelle {
public:
  // `schluessel` is the public key's file as Base64. Fails when one of them is missing or unusable.
  static base::Result<Quelle> einrichten(std::string adresse, std::string_view schluessel);

  // None when there is nothing newer for this system.
  base::Result<std::optional<Angebot>> fragen(const base::http::Client& netz, std::string_view jetzige) const;

  // The new program as it was signed.
  base::Result<std::string> holen(const base::http::Client& netz, const Angebot& angebot) const;

private:
  Quelle(std::string adresse, Pruefschluessel schluessel)
      : adresse_(std::move(adresse)), schluessel_(std::move(schluessel)) {}

  std::string adresse_;
  Pruefschluessel schluessel_;
};

// Says so when the user may not replace this file.
base::Result<void> ersetzbar(const std::filesystem::path& programm);

// Puts the new program in the place of the old one in one step: whenever this is interrupted, one of the two
// is there whole.
base::Result<void> ersetzen(const std::filesystem::path& programm, std::string_view neues);

}  // namespace tamrek_update
