#include "fenster/webkit/ansicht.h"

#include <algorithm>
#include <array>
#include <filesystem>
#include <memory>
#include <string_view>

#include "base/json.h"
#include "fenster/webkit/ablage.h"
#include "fenster/webkit/ersatzkarte.h"
#include "fenster/webkit/grundansicht.h"
#include "fenster/webkit/kurzhinweise.h"
#include "fenster/webkit/leinwand.h"
#include "fenster/webkit/reihenfolge.h"
#include "fenster/webkit/tasten.h"

namespace fenster {
namespace {

constexpr const char* label_schluessel = "tamrek-label";

bool ist_eigene_seite(const char* adresse) {
  return adresse && std::string_view(adresse).starts_with(std::string(eigener_ursprung) + "/");
}

// Frames and the page itself ask here alike; only the response tells them apart. The window itself shows own
// pages only, a frame in it whatever else the page's content-security policy admits.
gboolean entscheiden(WebKitWebView* ansicht, WebKitPolicyDecision* entscheidung, WebKitPolicyDecisionType art,
                     gpointer) {
  if (art == WEBKIT_POLICY_DECISION_TYPE_RESPONSE) {
    auto* antwort = WEBKIT_RESPONSE_POLICY_DECISION(entscheidung);
    const char* adresse = webkit_uri_request_get_uri(webkit_response_policy_decision_get_request(antwort));
    // In a frame of somebody else's page an own one would let the user click commands unseen.
    const bool ganz_oben = webkit_response_policy_decision_is_main_frame_main_resource(antwort);
    if (ganz_oben != ist_eigene_seite(adresse))
      webkit_policy_decision_ignore(entscheidung);
    else if (!webkit_response_policy_decision_is_mime_type_supported(antwort))
      webkit_policy_decision_ignore(entscheidung);  // it would become a download
    else
      webkit_policy_decision_use(entscheidung);
    return TRUE;
  }

  auto* navigation = WEBKIT_NAVIGATION_POLICY_DECISION(entscheidung);
  auto* aktion = webkit_navigation_policy_decision_get_navigation_action(navigation);
  const char* adresse = webkit_uri_request_get_uri(webkit_navigation_action_get_request(aktion));
  const std::string_view schema = std::string_view(adresse).substr(0, std::string_view(adresse).find(':'));
  const bool nach_draussen =
      schema == "http" || schema == "https" || schema == "mailto" || schema == "tel" || schema == "file";
  const bool zurueck_zum_vorrat =
      webkit_navigation_action_get_navigation_type(aktion) == WEBKIT_NAVIGATION_TYPE_BACK_FORWARD &&
      std::string_view(adresse).ends_with(vorratsseite);
  if (art == WEBKIT_POLICY_DECISION_TYPE_NEW_WINDOW_ACTION) {
    if (webkit_navigation_action_is_user_gesture(aktion)) ereignis_melden(ansicht, "qd-link", adresse);
    webkit_policy_decision_ignore(entscheidung);
  } else if (nach_draussen || zurueck_zum_vorrat) {
    webkit_policy_decision_ignore(entscheidung);
  } else {
    webkit_policy_decision_use(entscheidung);
  }
  return TRUE;
}

// Dictation needs the microphone. Frames get it only when the page hands it on to them, which it never does.
gboolean erlaubnis(WebKitWebView* ansicht, WebKitPermissionRequest* bitte, gpointer) {
  bool erlaubt = false;
  if (ist_eigene_seite(webkit_web_view_get_uri(ansicht))) {
    if (WEBKIT_IS_USER_MEDIA_PERMISSION_REQUEST(bitte)) {
      auto* medien = WEBKIT_USER_MEDIA_PERMISSION_REQUEST(bitte);
      erlaubt = webkit_user_media_permission_is_for_audio_device(medien) &&
                !webkit_user_media_permission_is_for_video_device(medien) &&
                !webkit_user_media_permission_is_for_display_device(medien);
    } else {
      erlaubt = WEBKIT_IS_DEVICE_INFO_PERMISSION_REQUEST(bitte);
    }
  }
  if (erlaubt)
    webkit_permission_request_allow(bitte);
  else
    webkit_permission_request_deny(bitte);
  return TRUE;
}

// Only what edits text: the others would leave the page, or load it anew and lose what the user wrote.
gboolean kontextmenue(WebKitWebView*, WebKitContextMenu* menue, WebKitHitTestResult*, gpointer) {
  GList* eintraege = g_list_copy(webkit_context_menu_get_items(menue));
  for (GList* zeiger = eintraege; zeiger; zeiger = zeiger->next) {
    auto* eintrag = WEBKIT_CONTEXT_MENU_ITEM(zeiger->data);
    switch (webkit_context_menu_item_get_stock_action(eintrag)) {
      case WEBKIT_CONTEXT_MENU_ACTION_OPEN_LINK:
      case WEBKIT_CONTEXT_MENU_ACTION_OPEN_LINK_IN_NEW_WINDOW:
      case WEBKIT_CONTEXT_MENU_ACTION_DOWNLOAD_LINK_TO_DISK:
      case WEBKIT_CONTEXT_MENU_ACTION_OPEN_IMAGE_IN_NEW_WINDOW:
      case WEBKIT_CONTEXT_MENU_ACTION_DOWNLOAD_IMAGE_TO_DISK:
      case WEBKIT_CONTEXT_MENU_ACTION_OPEN_FRAME_IN_NEW_WINDOW:
      case WEBKIT_CONTEXT_MENU_ACTION_GO_BACK:
      case WEBKIT_CONTEXT_MENU_ACTION_GO_FORWARD:
      case WEBKIT_CONTEXT_MENU_ACTION_STOP:
      case WEBKIT_CONTEXT_MENU_ACTION_RELOAD:
      case WEBKIT_CONTEXT_MENU_ACTION_DOWNLOAD_VIDEO_TO_DISK:
      case WEBKIT_CONTEXT_MENU_ACTION_DOWNLOAD_AUDIO_TO_DISK:
      case WEBKIT_CONTEXT_MENU_ACTION_OPEN_VIDEO_IN_NEW_WINDOW:
      case WEBKIT_CONTEXT_MENU_ACTION_OPEN_AUDIO_IN_NEW_WINDOW:
        webkit_context_menu_remove(menue, eintrag);
        break;
      default:
        break;
    }
  }
  g_list_free(eintraege);
  return webkit_context_menu_get_n_items(menue) == 0;
}

// The page comes again at once. One whose process ends while it loads would go on like that as fast as the
// machine can, so from the second time on it has to wait.
void abgestuerzt(WebKitWebView* ansicht, WebKitWebProcessTerminationReason, gpointer) {
  constexpr const char* zuletzt = "tamrek-abgestuerzt";  // seconds
  constexpr guint kurz = 10;
  attrappe_wegnehmen();
  const auto jetzt = static_cast<guint>(g_get_monotonic_time() / G_USEC_PER_SEC);
  const guint vorher = GPOINTER_TO_UINT(g_object_get_data(G_OBJECT(ansicht), zuletzt));
  g_object_set_data(G_OBJECT(ansicht), zuletzt, GUINT_TO_POINTER(jetzt));
  if (vorher == 0 || jetzt - vorher > kurz) return webkit_web_view_reload(ansicht);
  auto* spaeter = new GWeakRef;
  g_weak_ref_init(spaeter, ansicht);
  g_timeout_add_seconds_full(
      G_PRIORITY_DEFAULT, kurz / 2,
      [](gpointer daten) -> gboolean {
        if (auto* noch_da = static_cast<WebKitWebView*>(g_weak_ref_get(static_cast<GWeakRef*>(daten)))) {
          webkit_web_view_reload(noch_da);
          g_object_unref(noch_da);
        }
        return G_SOURCE_REMOVE;
      },
      spaeter,
      [](gpointer daten) {
        g_weak_ref_clear(static_cast<GWeakRef*>(daten));
        delete static_cast<GWeakRef*>(daten);
      });
}

constexpr std::array<std::string_view, 4> unerwuenscht = {
    // The content-security policy says nothing about connections that a page only announces. To name a
    // host is enough to tell its owner something.
    "LinkPreconnect", "LinkPreconnectEarlyHints", "LinkDNSPrefetch",
    // A screen that shows more than 60 pictures a second gets them when a list is scrolled.
    "PreferPageRenderingUpdatesNear60FPS"};

void merkmale_abstellen(WebKitSettings* einstellungen) {
  WebKitFeatureList* alle = webkit_settings_get_all_features();
  for (gsize i = 0; i < webkit_feature_list_get_length(alle); ++i) {
    WebKitFeature* eines = webkit_feature_list_get(alle, i);
    if (std::ranges::count(unerwuenscht, std::string_view(webkit_feature_get_identifier(eines))) > 0)
      webkit_settings_set_feature_enabled(einstellungen, eines, FALSE);
  }
  webkit_feature_list_unref(alle);
}

}  // namespace

bool hat_grafikkarte() {
  std::error_code egal;
  for (const auto& geraet : std::filesystem::directory_iterator("/dev/dri", egal))
    if (geraet.path().filename().string().starts_with("render")) return true;
  return false;
}

WebKitWebView* ansicht(WebKitWebContext* kontext, WebKitNetworkSession* sitzung, const std::string& label,
                       WebKitWebView* neben) {
  // A film begins by itself, also when fetching it took longer than the click on it counts.
  WebKitWebsitePolicies* regeln =
      webkit_website_policies_new_with_policies("autoplay", WEBKIT_AUTOPLAY_ALLOW, nullptr);
  const GType art = hat_grafikkarte() ? grundansicht_type() : leinwand_type();
  auto* ansicht =
      WEBKIT_WEB_VIEW(neben ? g_object_new(art, "related-view", neben, "website-policies", regeln, nullptr)
                            : g_object_new(art, "web-context", kontext, "network-session", sitzung,
                                           "website-policies", regeln, nullptr));
  g_object_unref(regeln);
  umbenennen(ansicht, label);
  WebKitSettings* einstellungen = webkit_web_view_get_settings(ansicht);
  webkit_settings_set_enable_media_stream(einstellungen, TRUE);
  merkmale_abstellen(einstellungen);
  if (!hat_grafikkarte())
    webkit_settings_set_hardware_acceleration_policy(einstellungen,
                                                     WEBKIT_HARDWARE_ACCELERATION_POLICY_NEVER);
  webkit_settings_set_enable_back_forward_navigation_gestures(einstellungen, FALSE);
#ifndef NDEBUG  // they may quote what the user reads
  webkit_settings_set_enable_write_console_messages_to_stdout(einstellungen, TRUE);
#endif
  g_signal_connect(ansicht, "decide-policy", G_CALLBACK(entscheiden), nullptr);
  g_signal_connect(ansicht, "permission-request", G_CALLBACK(erlaubnis), nullptr);
  g_signal_connect(ansicht, "context-menu", G_CALLBACK(kontextmenue), nullptr);
  g_signal_connect(ansicht, "web-process-terminated", G_CALLBACK(abgestuerzt), nullptr);
  ablage_einrichten(ansicht);
  menuetaste_freigeben(ansicht);
  reihenfolge_halten(ansicht);
  kurzhinweise_nach_klick_halten(ansicht);
  return ansicht;
}

void ereignis_melden(WebKitWebView* ansicht, std::string_view name, std::string_view detail) {
  std::string skript = "document.dispatchEvent(new CustomEvent('" + std::string(name) + "', {detail: ";
  base::write_json_text(skript, detail);
  skript += "}))";
  webkit_web_view_evaluate_javascript(ansicht, skript.c_str(), static_cast<gssize>(skript.size()), nullptr,
                                      nullptr, nullptr, nullptr, nullptr);
}

void seite_wechseln(WebKitWebView* ansicht, const std::string& seite, void (*fertig)(WebKitWebView*)) {
  // The page leaves two promises with the event: that it is about to be drawn, and that it is.
  std::string skript = "const e = new CustomEvent('qd-fenster', {cancelable: true, detail: {seite: ";
  base::write_json_text(skript, seite);
  skript += "}}); if (document.dispatchEvent(e)) return; await e.detail.";
  // Without a graphics card a window that comes waits for its page. So it can come while that is being drawn.
  skript += hat_grafikkarte() ? "steht" : "kommt";
  // It tells by an exception. For a value WebKit would have to start a script engine in this process first.
  static constexpr std::string_view bereit = "qd-bereit";
  skript.append("; throw '").append(bereit).append("';");
  struct Wechsel {
    std::string adresse;
    void (*fertig)(WebKitWebView*);
  };
  webkit_web_view_call_async_javascript_function(
      ansicht, skript.c_str(), static_cast<gssize>(skript.size()), nullptr, nullptr, nullptr, nullptr,
      [](GObject* quelle, GAsyncResult* ergebnis, gpointer daten) {
        const std::unique_ptr<Wechsel> wechsel(static_cast<Wechsel*>(daten));
        auto* hier = WEBKIT_WEB_VIEW(quelle);
        GError* ausnahme = nullptr;
        JSCValue* wert = webkit_web_view_call_async_javascript_function_finish(hier, ergebnis, &ausnahme);
        if (!ausnahme || !std::string_view(ausnahme->message).contains(bereit))
          webkit_web_view_load_uri(hier, wechsel->adresse.c_str());
        g_clear_error(&ausnahme);
        g_clear_object(&wert);
        wechsel->fertig(hier);
      },
      new Wechsel{std::string(eigener_ursprung) + "/" + seite, fertig});
}

void umbenennen(WebKitWebView* ansicht, const std::string& label) {
  g_object_set_data_full(G_OBJECT(ansicht), label_schluessel, new std::string(label),
                         [](gpointer text) { delete static_cast<std::string*>(text); });
}

const std::string& label_von(WebKitWebView* ansicht) {
  static const std::string keines;
  const void* label = ansicht ? g_object_get_data(G_OBJECT(ansicht), label_schluessel) : nullptr;
  return label ? *static_cast<const std::string*>(label) : keines;
}

}  // namespace fenster
