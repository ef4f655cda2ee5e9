#include <libsoup/soup.h>

#include "fenster/webkit/ablage.h"
#include "fenster/webkit/ansicht.h"

namespace fenster {
namespace {

GInputStream* im_speicher(std::string text) {
  auto* inhalt = new std::string(std::move(text));
  GBytes* bytes = g_bytes_new_with_free_func(
      inhalt->data(), inhalt->size(), [](gpointer t) { delete static_cast<std::string*>(t); }, inhalt);
  GInputStream* strom = g_memory_input_stream_new_from_bytes(bytes);
  g_bytes_unref(bytes);
  return strom;
}

void beantworten(WebKitURISchemeRequest* anfrage, Antwort antwort, Stroeme& stroeme) {
  GInputStream* strom = antwort.strom ? stroeme.senden(std::move(antwort.strom)) : nullptr;
  gint64 laenge = -1;
  if (!strom) {
    laenge = static_cast<gint64>(antwort.koerper.size());
    strom = im_speicher(std::move(antwort.koerper));
  }
  WebKitURISchemeResponse* fertig = webkit_uri_scheme_response_new(strom, laenge);
  webkit_uri_scheme_response_set_status(fertig, static_cast<guint>(antwort.status), nullptr);
  SoupMessageHeaders* kopf = soup_message_headers_new(SOUP_MESSAGE_HEADERS_RESPONSE);
  for (const auto& [name, wert] : antwort.kopf) {
    soup_message_headers_append(kopf, name.c_str(), wert.c_str());
    if (g_ascii_strcasecmp(name.c_str(), "Content-Type") == 0)
      webkit_uri_scheme_response_set_content_type(fertig, wert.c_str());
  }
  webkit_uri_scheme_response_set_http_headers(fertig, kopf);
  webkit_uri_scheme_request_finish_with_response(anfrage, fertig);
  g_object_unref(fertig);
  g_object_unref(strom);
}

// At once: what is read piece by piece is overtaken by shorter calls, and the page means them in its order.
// It lies in memory, so nothing waits.
bool koerper_lesen(WebKitURISchemeRequest* anfrage, std::string& koerper) {
  GInputStream* strom = webkit_uri_scheme_request_get_http_body(anfrage);
  if (!strom) return true;
  GOutputStream* speicher = g_memory_output_stream_new_resizable();
  const bool gelesen =
      g_output_stream_splice(speicher, strom, G_OUTPUT_STREAM_SPLICE_CLOSE_TARGET, nullptr, nullptr) >= 0;
  auto* inhalt = G_MEMORY_OUTPUT_STREAM(speicher);
  koerper.assign(static_cast<const char*>(g_memory_output_stream_get_data(inhalt)),
                 g_memory_output_stream_get_data_size(inhalt));
  g_object_unref(speicher);
  g_object_unref(strom);
  return gelesen;
}

}  // namespace

void schema_bedienen(WebKitURISchemeRequest* anfrage, const Schema& bedienen, const Posten& posten,
                     Stroeme& stroeme) {
  if (ablage_bedienen(anfrage)) return;
  Anfrage unsere;
  unsere.methode = webkit_uri_scheme_request_get_http_method(anfrage);
  unsere.fenster = label_von(webkit_uri_scheme_request_get_web_view(anfrage));
  // The path is cut out of the address, since WebKit's own accessor decodes it.
  std::string_view adresse = webkit_uri_scheme_request_get_uri(anfrage);
  adresse = adresse.substr(0, adresse.find('#'));
  if (const size_t frage = adresse.find('?'); frage != std::string_view::npos) {
    unsere.query = adresse.substr(frage + 1);
    adresse = adresse.substr(0, frage);
  }
  const size_t wirt = adresse.find("://");
  const size_t pfad = wirt == std::string_view::npos ? wirt : adresse.find('/', wirt + 3);
  unsere.pfad = pfad == std::string_view::npos ? "/" : adresse.substr(pfad);
  if (SoupMessageHeaders* kopf = webkit_uri_scheme_request_get_http_headers(anfrage))
    soup_message_headers_foreach(
        kopf,
        [](const char* name, const char* wert, gpointer ziel) {
          static_cast<Kopfzeilen*>(ziel)->emplace_back(name, wert);
        },
        &unsere.kopf);

  g_object_ref(anfrage);
  const Antworter antworter([anfrage, posten, &stroeme](Antwort antwort) {
    posten([anfrage, antwort = std::move(antwort), &stroeme]() mutable {
      beantworten(anfrage, std::move(antwort), stroeme);
      g_object_unref(anfrage);
    });
  });
  // Without an answer the page gets status 500.
  if (koerper_lesen(anfrage, unsere.koerper)) bedienen(std::move(unsere), antworter);
}

}  // namespace fenster
