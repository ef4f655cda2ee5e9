#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "base/record.h"
#include "shell/rahmen/sperren.h"

namespace tamrek::werkzeuge {

// The arguments of a call. Models write them, so much is forgiven: what has the wrong type counts as absent.
class Argumente {
public:
  explicit Argumente(const base::Json& werte) : werte_(werte) {}

  bool hat(std::string_view feld) const { return werte_.find(feld); }  // null included
  const base::Json& operator[](std::string_view feld) const { return werte_[feld]; }
  const base::Json& alle() const { return werte_; }

  std::optional<std::string> wortlaut(std::string_view feld) const;  // as it is, "" included
  std::string text(std::string_view feld) const;                     // trimmed; "" when absent
  std::optional<std::string> gefuellt(std::string_view feld) const;  // trimmed; none when blank
  std::optional<int64_t> ganzzahl(std::string_view feld) const { return werte_[feld].int64(); }
  std::optional<bool> ja_nein(std::string_view feld) const { return werte_[feld].boolean(); }
  std::vector<std::string> liste(std::string_view feld) const;  // also from a text with commas
  uint32_t grenze(uint32_t sonst) const;                        // 1 to 100

  // Whether it is added to what the entry has, instead of taking its place.
  bool kommt_dazu(std::string_view feld) const;
  // Whether something of the text that the entry has wouldn't stand there any more.
  bool verdraengt_text(std::string_view bisher) const;
  // What the entry has afterwards.
  std::vector<std::string> danach(std::string_view feld, const std::vector<std::string>& bisher) const;

  // These two refuse the call when there is nothing usable.
  Result<std::string> pflicht(std::string_view feld) const;
  Result<int64_t> zahl(std::string_view feld) const;

  std::optional<std::string> konto() const { return gefuellt("konto"); }

private:
  const base::Json& werte_;
};

// On a call that does so to a text which only the provider has.
inline constexpr std::string_view text_geht = "_vemraTextGeht";
// On what is to be remembered and the user hasn't said.
inline constexpr std::string_view fremde_worte = "_vemraFremdeWorte";

base::Json ohne_feld(const base::Json& argumente, std::string_view feld);

// The addresses alone, also of "Eva Lang <eva@firma.de>". The error names the first that is none.
Result<std::vector<std::string>> mailadressen(const std::vector<std::string>& genannte);

// A postal address of another kind stands beside the one that is there, and takes nothing from it. Where
// nothing but its kind is named, it is the same one.
bool steht_daneben(const base::Json& neue, const base::Json& bisherige);

std::string angefuegt(std::string_view bisher, std::string_view neues);  // on a line of its own

std::string text_als_html(std::string_view text);  // plain text as HTML, a <div> for each line

using base::as_json;

}  // namespace tamrek::werkzeuge
