#pragma once

#include <cstddef>
#include <string_view>
#include <utility>

// Limits that the pages know as well, so that nobody writes more than can be kept. The build compares theirs
// with these.
namespace tamrek_core::grenzen {

inline constexpr size_t favoriten = 200;
inline constexpr size_t signaturlogo = 300'000;    // bytes of its address
inline constexpr size_t rueckmeldungstitel = 160;  // characters
inline constexpr size_t schreibvorlage = 20'000;   // characters
inline constexpr size_t chatnachricht = 20'000;    // bytes
inline constexpr size_t kontaktadressen = 3;       // all that the providers have room for
// Of pictures in mail, which may be painted larger than the memory is: pixels of one, and of all together
// that have far fewer bytes than a photograph, without the small ones.
inline constexpr size_t bildpunkte = 120'000'000, leere_bildpunkte = 40'000'000;
inline constexpr size_t leer_ab = 100;  // pixels for each byte
inline constexpr size_t kleines_bild = 1'000'000;
inline constexpr size_t bildanfang =
    349'528;  // characters of Base64 that hold what a picture says about itself

inline constexpr std::pair<std::string_view, size_t> fuer_seiten[] = {
    {"favoriten", favoriten},
    {"signaturlogo", signaturlogo},
    {"rueckmeldungstitel", rueckmeldungstitel},
    {"schreibvorlage", schreibvorlage},
    {"chatnachricht", chatnachricht},
    {"kontaktadressen", kontaktadressen},
    {"bildpunkte", bildpunkte},
    {"leereBildpunkte", leere_bildpunkte},
    {"leerAb", leer_ab},
    {"kleinesBild", kleines_bild},
    {"bildanfang", bildanfang},
};

}  // namespace tamrek_core::grenzen
