#include <algorithm>
#include <map>

#include "app/api.h"
#include "app/einbetter.h"
#include "app/leser/dto.h"
#include "base/try.h"
#include "base/unicode.h"
#include "search/vektorindex.h"
#include "store/einbettung.h"
#include "store/konten.h"
#include "store/nachrichten_lesen.h"
#include "store/ordner.h"
#include "store/postausgang.h"
#include "store/suche.h"

// The search for mail that means the same without using the same words.
namespace tamrek_app {

using tamrek_core::FolderRole;

namespace {

bool passt(const tamrek_store::Suchfilter& filter, const tamrek_store::MessageRow& mail) {
  return (filter.folder.empty() || mail.folder == filter.folder) &&
         (!filter.von_ms || mail.received_at >= *filter.von_ms) &&
         (!filter.bis_ms || mail.received_at < *filter.bis_ms) &&
         (!filter.nur_anhang || mail.has_attachments) &&
         (filter.von_adresse.empty() || base::equal_ignoring_ascii_case(mail.from_email, filter.von_adresse));
}

// The first of them that may be shown, at most `grenze`.
Result<std::vector<SuchtrefferDto>> passende(tamrek_store::Store& store,
                                             const std::vector<tamrek_search::Hit>& nahe,
                                             const tamrek_store::Suchfilter& filter, uint64_t grenze) {
  const auto konten = TRY(accounts(store));
  std::map<std::string, std::vector<tamrek_core::Folder>> ordner_von;
  std::vector<SuchtrefferDto> treffer;
  for (const auto& [key, aehnlichkeit] : nahe) {
    if (treffer.size() == grenze) break;
    const size_t trenner = key.find('/');
    const std::string account = key.substr(0, trenner);
    if ((!filter.account.empty() && account != filter.account) || !std::ranges::count(konten, account))
      continue;
    auto zeile = TRY(message_row(store, account, std::string_view(key).substr(trenner + 1)));
    if (!zeile || !passt(filter, *zeile)) continue;

    auto bekannt = ordner_von.find(account);
    if (bekannt == ordner_von.end())
      bekannt = ordner_von.emplace(account, TRY(mail_folders(store, account))).first;
    const auto seiner = std::ranges::find(bekannt->second, zeile->folder, &tamrek_core::Folder::id);
    const bool benannt = seiner != bekannt->second.end();
    if (benannt && (seiner->role == FolderRole::trash || seiner->role == FolderRole::junk)) continue;

    treffer.push_back(treffer_dto({.account = account,
                                   .id = std::move(zeile->id),
                                   .folder = std::move(zeile->folder),
                                   .folder_name = benannt ? seiner->name : "",
                                   .subject = std::move(zeile->subject),
                                   .from_name = std::move(zeile->from_name),
                                   .from_email = std::move(zeile->from_email),
                                   .empfaenger = std::move(zeile->empfaenger),
                                   .received_at = zeile->received_at,
                                   .is_read = zeile->is_read,
                                   .anlass = std::move(zeile->anlass),
                                   .has_attachments = zeile->has_attachments}));
    treffer.back().quelle = "bedeutung";
  }
  return treffer;
}

}  // namespace

Result<std::shared_ptr<Einbetter>> Api::frage_einbetter() {
  const auto offen = TRY(embed_pending(store(), 1));
  // The built-in vectors know words, not meanings: with them everything would be related to everything.
  if (vektoren()->anzahl() == 0 || !offen.empty()) return nullptr;
  return einbetter_;
}

// Every model has its own idea of how alike two texts are that have nothing to do with each other. So it is
// asked how near words come that mean nothing; a hit has to be nearer than that by a tenth of the rest.
const std::vector<std::string>& unsinnsworte() {
  static const std::vector<std::string> worte = {"Quorlimbe", "Zwenfrotz Bilgurm", "Mogrundelwaft"};
  return worte;
}

Result<std::vector<SuchtrefferDto>> Api::bedeutung_suchen(
    tamrek_store::Store& store, const tamrek_search::Vektorindex& vektoren, const std::vector<float>& frage,
    const std::vector<std::vector<float>>& unsinn, const tamrek_store::Suchfilter& filter, uint64_t grenze) {
  float zufall = 0;
  for (const std::vector<float>& wort : unsinn)
    for (const auto& [key, aehnlichkeit] : TRY(vektoren.suchen(wort, 1)))
      zufall = std::max(zufall, aehnlichkeit);
  const float mindestens = zufall + (1 - zufall) / 10;

  // The index knows nothing of accounts and folders. When they leave too little over, more is asked for.
  constexpr uint64_t weitester_kreis = 2048;
  const uint64_t hoechstens = std::min(weitester_kreis, vektoren.anzahl());
  for (uint64_t k = std::min(hoechstens, 4 * grenze);; k = std::min(hoechstens, 4 * k)) {
    auto nahe = TRY(vektoren.suchen(frage, k));  // the nearest first
    const size_t alle = nahe.size();
    std::erase_if(nahe, [&](const tamrek_search::Hit& hit) { return hit.score < mindestens; });
    // Made anew each time: a wider search may order the near ones differently.
    auto treffer = TRY(passende(store, nahe, filter, grenze));
    if (treffer.size() == grenze || nahe.size() < alle || k == hoechstens) return treffer;
  }
}

}  // namespace tamrek_app
