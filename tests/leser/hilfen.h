#pragma once

#include "app/leser.h"
#include "store/hilfen.h"
#include "store/konten.h"

namespace tamrek_app {

using tamrek_store::Ordner;

// The value, or a failed test with the error's text.
template <class T, class E>
T ok(std::expected<T, E> ergebnis) {
  if (!ergebnis) {
    if constexpr (requires { ergebnis.error().text(); })
      throw std::runtime_error(ergebnis.error().text());
    else
      throw std::runtime_error(ergebnis.error());
  }
  if constexpr (!std::is_void_v<T>) return std::move(*ergebnis);
}
// The error's text, or "" after a success.
template <class T, class E>
std::string klage(const std::expected<T, E>& ergebnis) {
  if (ergebnis) return "";
  if constexpr (requires { ergebnis.error().text(); })
    return ergebnis.error().text();
  else
    return ergebnis.error();
}

// A read view in memory whose main account is "ich@firma.de".
struct LeserTest : testing::Test {
  static constexpr const char* ich = "ich@firma.de";
  Leser leser = ok(Leser::fluechtig());
  tamrek_store::Store& store = leser.store();

  LeserTest() {
    ok(ensure_account(store, ich, "Ich Selbst"));
    ok(set_meta(store, "ms_konto", ich));
  }
  tamrek_core::Message nachricht(std::string id, int64_t received_at, std::string folder = "eingang") {
    tamrek_core::Message message = tamrek_store::nachricht(std::move(id), received_at, std::move(folder));
    message.account = ich;
    return message;
  }
  tamrek_core::Folder ordner(std::string id, std::string name, tamrek_core::FolderRole role,
                             uint32_t total = 0) {
    tamrek_core::Folder folder{.id = std::move(id), .account = ich, .name = std::move(name), .role = role};
    folder.total = total;
    return folder;
  }
};

}  // namespace tamrek_app
