#pragma once

#include "app/eingaben.h"
#include "app/fehler.h"

namespace tamrek_core {
struct Signaturkontakt;  // core/signaturkontakt.h
}
namespace tamrek_store {
class Store;
}

// The user's signatures.
namespace tamrek_app {

using tamrek_store::Store;

struct SignaturAbgleichDto;
struct SignaturAngabenDto;
struct SignaturDto;

Result<std::vector<SignaturDto>> signaturen(Store& store);
Result<void> signaturen_setzen(Store& store, const std::vector<SignaturDto>& liste);
Result<SignaturAngabenDto> signatur_angaben(Store& store);
Result<void> signatur_angaben_setzen(Store& store, const SignaturAngabenDto& angaben);
// `konto` is trimmed; `id` names the received message, or is empty.
Result<SignaturAbgleichDto> signaturkontakt_abgleich(Store& store, const Kontowahl& konto,
                                                     std::string_view id,
                                                     const tamrek_core::Signaturkontakt& kontakt);

}  // namespace tamrek_app
