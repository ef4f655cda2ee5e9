#include "fenster/webkit/zwischenablage.h"

#include <gtk/gtk.h>

#include <chrono>
#include <future>
#include <memory>
#include <string_view>
#include <utility>

#include "base/try.h"
#include "base/unicode.h"

namespace fenster {
namespace {

constexpr size_t hoechstens = 25 << 20;  // more than a letter can carry
// Rich Text has each byte of a picture as two letters, and the whole picture once more, unpacked.
constexpr size_t hoechstens_text = 200 << 20;
constexpr std::chrono::seconds geduld(10);

struct Inhalt {
  std::string art, bytes;
};
struct Lesevorgang {
  std::promise<base::Result<Inhalt>> fertig;
  size_t hoechstens;
  Inhalt inhalt;
};

void stueck_lesen(GInputStream* strom, std::unique_ptr<Lesevorgang> vorgang);

void stueck_gelesen(GObject* quelle, GAsyncResult* ergebnis, gpointer daten) {
  std::unique_ptr<Lesevorgang> vorgang(static_cast<Lesevorgang*>(daten));
  auto* strom = G_INPUT_STREAM(quelle);
  std::string& bytes = vorgang->inhalt.bytes;
  GError* fehler = nullptr;
  GBytes* stueck = g_input_stream_read_bytes_finish(strom, ergebnis, &fehler);
  if (!stueck) {
    vorgang->fertig.set_value(std::unexpected(fehler->message));
    g_error_free(fehler);
    return g_object_unref(strom);
  }
  gsize laenge = 0;
  const void* anfang = g_bytes_get_data(stueck, &laenge);
  if (laenge > 0) bytes.append(static_cast<const char*>(anfang), laenge);
  g_bytes_unref(stueck);
  if (laenge > 0 && bytes.size() <= vorgang->hoechstens) return stueck_lesen(strom, std::move(vorgang));
  g_object_unref(strom);
  if (laenge > 0)
    vorgang->fertig.set_value(std::unexpected("In der Zwischenablage liegen mehr als " +
                                              std::to_string(vorgang->hoechstens >> 20) + " MB."));
  else
    vorgang->fertig.set_value(std::move(vorgang->inhalt));
}

void stueck_lesen(GInputStream* strom, std::unique_ptr<Lesevorgang> vorgang) {
  // As GTK itself does. Asked for much more at once, it never answers when the content comes in pieces.
  constexpr gsize stueck = 8192;
  g_input_stream_read_bytes_async(strom, stueck, G_PRIORITY_DEFAULT, nullptr, stueck_gelesen,
                                  vorgang.release());
}

// The first of these kinds that is there; `arten` ends with null. With none of them the content is empty.
base::Result<Inhalt> lesen(const Posten& posten, std::vector<const char*> arten,
                           size_t groesse = hoechstens) {
  auto* vorgang = new Lesevorgang{.fertig = {}, .hoechstens = groesse, .inhalt = {}};
  auto inhalt = vorgang->fertig.get_future();
  const auto beginnen = [arten = std::move(arten), vorgang]() mutable {
    gdk_clipboard_read_async(
        gdk_display_get_clipboard(gdk_display_get_default()), arten.data(), G_PRIORITY_DEFAULT, nullptr,
        [](GObject* ablage, GAsyncResult* ergebnis, gpointer daten) {
          std::unique_ptr<Lesevorgang> angefangen(static_cast<Lesevorgang*>(daten));
          const char* art = nullptr;
          GInputStream* strom = gdk_clipboard_read_finish(GDK_CLIPBOARD(ablage), ergebnis, &art, nullptr);
          if (!strom) return angefangen->fertig.set_value(Inhalt{});
          angefangen->inhalt.art = art;
          stueck_lesen(strom, std::move(angefangen));
        },
        vorgang);
  };
  if (!posten(beginnen)) {
    delete vorgang;
    return std::unexpected("QXV Vemra wird gerade beendet.");
  }
  // The program that something was copied from has to hand it over, and may be stuck.
  if (inhalt.wait_for(geduld) != std::future_status::ready)
    return std::unexpected("Das Programm, aus dem du kopiert hast, antwortet nicht.");
  return inhalt.get();
}

// Those of a list of addresses that are files. Some file managers put "copy" or "cut" before theirs.
std::vector<std::string> dateien_in(std::string_view liste) {
  std::vector<std::string> alle;
  for (const std::string_view zeile : base::split(liste, '\n')) {
    const std::string adresse(base::trim(zeile));
    if (!adresse.contains("://") || adresse.starts_with("http")) continue;
    GFile* datei = g_file_new_for_uri(adresse.c_str());
    // Those on a network drive have one, too.
    if (char* pfad = g_file_get_path(datei)) {
      alle.emplace_back(pfad);
      g_free(pfad);
    }
    g_object_unref(datei);
  }
  return alle;
}

}  // namespace

base::Result<Zwischenablage> zwischenablage_lesen(const Posten& posten) {
  const Inhalt liste = TRY(lesen(posten, {"text/uri-list", "x-special/gnome-copied-files", nullptr}));
  if (auto dateien = dateien_in(liste.bytes); !dateien.empty())
    return Zwischenablage{std::move(dateien), "", ""};
  Inhalt bild =
      TRY(lesen(posten, {"image/png", "image/jpeg", "image/webp", "image/gif", "image/bmp", nullptr}));
  return Zwischenablage{{}, std::move(bild.art), std::move(bild.bytes)};
}

base::Result<std::string> kopierten_text_lesen(const Posten& posten, Textart art) {
  const auto arten = art == Textart::html
                         ? std::vector<const char*>{"text/html", nullptr}
                         : std::vector<const char*>{"text/rtf", "application/rtf", "text/richtext", nullptr};
  return TRY(lesen(posten, arten, hoechstens_text)).bytes;
}

}  // namespace fenster
