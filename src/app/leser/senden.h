#pragma once

#include "app/eingaben.h"
#include "app/fehler.h"

namespace tamrek_store {
class Store;
}

// Sending and saving drafts: the finished message goes into the outbox. `konto` is trimmed.
namespace tamrek_app {

using tamrek_store::Store;

struct EntwurfVermerkDto;
struct Vorgaenger;  // app/dto/sendung.h
struct NeueSendung;

// An error when the letter that its window calls so is in the outbox, or was sent.
Result<void> noch_ungesendet(Store& store, std::string_view kennung,
                             const std::optional<Vorgaenger>& entwurf);
Result<bool> eingereiht(Store& store, std::string_view kennung, bool senden);
// Of the job that sends or saves it, "" when there is none.
Result<std::string> briefmarke(Store& store, std::string_view kennung, bool senden);
Result<void> empfaenger_pruefen(const NeueSendung& sendung, bool senden);
Result<std::string> senden_voll(Store& store, const Kontowahl& konto, NeueSendung sendung, int64_t now);
Result<std::string> entwurf_speichern(Store& store, const Kontowahl& konto, NeueSendung sendung, int64_t now);
// To be called before the job `marke` is discarded: a letter that its server refuses becomes a draft, in
// place of the one that it went on with.
Result<void> abgelehntes_behalten(Store& store, std::string_view marke, int64_t now);

// The answer that was prepared for a message is kept with it until the message is answered.
inline constexpr std::string_view entwurf_art = "entwurf";
// `entwurf`: as which the answer was saved in the mailbox, too.
Result<void> entwurf_vermerken(Store& store, const Kontowahl& konto, std::string_view id,
                               std::string_view betreff, std::string_view text, int64_t now,
                               std::string_view entwurf = "");
Result<std::optional<EntwurfVermerkDto>> entwurf_vermerk(Store& store, const Kontowahl& konto,
                                                         std::string_view id);
Result<std::vector<std::string>> entwuerfe_vorhanden(Store& store, const Kontowahl& konto,
                                                     std::string_view folder);

}  // namespace tamrek_app
