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

struct Lesevorgang {
  Anfrage anfrage;
  Antworter antworter;
  Schema bedienen;
};

void gelesen(GObject* strom, GAsyncResult* ergebnis, gpointer daten) {
  const std::unique_ptr<Lesevorgang> vorgang(static_cast<Lesevorgang*>(daten));
  GError* fehler = nullptr;
  if (g_output_stream_splice_finish(G_OUTPUT_STREAM(strom), ergebnis, &fehler) < 0) {
    g_error_free(fehler);  // the page gets status 500 when the vorgang goes
    return;
  }
  auto* speicher = G_MEMORY_OUTPUT_STREAM(strom);
  vorgang->anfrage.koerper.assign(static_cast<const char*>(g_memory_output_stream_get_data(speicher)),
                                  g_memory_output_stream_get_data_size(speicher));
  vorgang->bedienen(std::move(vorgang->anfrage), vorgang->antworter);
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
  GInputStream* koerper = webkit_uri_scheme_request_get_http_body(anfrage);
  if (!koerper) return bedienen(std::move(unsere), antworter);
  GOutputStream* speicher = g_memory_output_stream_new_resizable();
  g_output_stream_splice_async(speicher, koerper, G_OUTPUT_STREAM_SPLICE_CLOSE_TARGET, G_PRIORITY_DEFAULT,
                               nullptr, gelesen, new Lesevorgang{std::move(unsere), antworter, bedienen});
  g_object_unref(speicher);
  g_object_unref(koerper);
}

}  // namespace fenster
