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

inline constexpr std::pair<std::string_view, size_t> fuer_seiten[] = {
    {"favoriten", favoriten},
    {"signaturlogo", signaturlogo},
    {"rueckmeldungstitel", rueckmeldungstitel},
    {"schreibvorlage", schreibvorlage},
    {"chatnachricht", chatnachricht},
    {"kontaktadressen", kontaktadressen},
};

}  // namespace tamrek_core::grenzen
