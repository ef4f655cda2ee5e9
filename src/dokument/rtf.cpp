#include "dokument/rtf.h"

#include <algorithm>
#include <charconv>
#include <optional>

#include "dokument/medien.h"

namespace tamrek_dokument::rtf {
namespace {

// The same picture once more, for older programs, and what stands before the entries of lists.
constexpr std::string_view uebergangene[] = {"nonshppict", "shprslt", "listpicture"};

bool ist_buchstabe(char zeichen) {
  return (zeichen >= 'a' && zeichen <= 'z') || (zeichen >= 'A' && zeichen <= 'Z');
}

int hexziffer(char zeichen) {
  if (zeichen >= '0' && zeichen <= '9') return zeichen - '0';
  if (zeichen >= 'a' && zeichen <= 'f') return zeichen - 'a' + 10;
  if (zeichen >= 'A' && zeichen <= 'F') return zeichen - 'A' + 10;
  return -1;
}

class Leser {
public:
  explicit Leser(std::string_view text) : rest_(text) {}

  std::vector<std::string> lesen() {
    while (!rest_.empty()) {
      const char zeichen = rest_.front();
      rest_.remove_prefix(1);
      if (zeichen == '{')
        ++tiefe_;
      else if (zeichen == '}')
        gruppe_zu();
      else if (zeichen == '\\')
        wort();
      else if (bild_ == tiefe_)
        ziffer(zeichen);
    }
    return std::move(bilder_);
  }

private:
  void gruppe_zu() {
    if (tiefe_ == 0) return;
    if (bild_ == tiefe_) {
      const auto art = bild::art_aus_bytes(bytes_);
      bilder_.push_back(art ? std::move(bytes_) : "");
      bytes_.clear();
      bild_ = 0;
    }
    if (uebergeht_ == tiefe_) uebergeht_ = 0;
    --tiefe_;
  }

  void wort() {
    const auto ende = std::ranges::find_if_not(rest_, ist_buchstabe);
    const std::string_view name(rest_.begin(), ende);
    // Otherwise it is a sign, such as "\{".
    rest_.remove_prefix(std::min(rest_.size(), std::max<size_t>(name.size(), 1)));
    if (name.empty()) return;
    if (rest_.starts_with('-')) rest_.remove_prefix(1);
    size_t zahl = 0;
    const auto [nach, fehler] = std::from_chars(rest_.data(), rest_.data() + rest_.size(), zahl);
    if (fehler == std::errc()) rest_.remove_prefix(static_cast<size_t>(nach - rest_.data()));
    if (rest_.starts_with(' ')) rest_.remove_prefix(1);
    if (name == "bin") {
      const std::string_view roh = rest_.substr(0, zahl);
      if (bild_ == tiefe_ && bild_ > 0) bytes_ += roh;
      rest_.remove_prefix(roh.size());
    } else if (uebergeht_ == 0 && std::ranges::find(uebergangene, name) != std::end(uebergangene)) {
      uebergeht_ = tiefe_;
    } else if (name == "pict" && uebergeht_ == 0 && bild_ == 0) {
      bild_ = tiefe_;
      halbes_.reset();
    }
  }

  void ziffer(char zeichen) {
    const int wert = hexziffer(zeichen);
    if (bild_ == 0 || wert < 0) return;
    if (halbes_) bytes_ += static_cast<char>(*halbes_ << 4 | wert);
    halbes_ = halbes_ ? std::nullopt : std::optional(wert);
  }

  std::string_view rest_;
  size_t tiefe_ = 0;
  size_t bild_ = 0, uebergeht_ = 0;  // the depths of such groups; 0 outside
  std::string bytes_;
  std::optional<int> halbes_;
  std::vector<std::string> bilder_;
};

}  // namespace

std::vector<std::string> bilder(std::string_view text) {
  return Leser(text).lesen();
}

}  // namespace tamrek_dokument::rtf
