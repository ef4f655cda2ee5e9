#include "fenster/webkit/leinwand.h"

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <memory>
#include <optional>
#include <vector>

#include "fenster/webkit/grundansicht.h"

namespace fenster {
namespace {

// So small that a tile stays in the processor's cache while it is painted and compared.
constexpr int kachel_breite = 128;
constexpr int kachel_hoehe = 64;

struct Loeschen {
  void operator()(GskRenderNode* knoten) const { gsk_render_node_unref(knoten); }
  void operator()(cairo_surface_t* flaeche) const { cairo_surface_destroy(flaeche); }
  void operator()(cairo_t* stift) const { cairo_destroy(stift); }
};
using Knoten = std::unique_ptr<GskRenderNode, Loeschen>;
using Flaeche = std::unique_ptr<cairo_surface_t, Loeschen>;
using Stift = std::unique_ptr<cairo_t, Loeschen>;

struct Kachel {
  Knoten knoten;
  cairo_surface_t* inhalt = nullptr;   // belongs to the node
  std::optional<std::uint32_t> farbe;  // of a tile without content
};

std::size_t laenge(cairo_surface_t* flaeche) {
  return static_cast<std::size_t>(cairo_image_surface_get_stride(flaeche)) *
         static_cast<std::size_t>(cairo_image_surface_get_height(flaeche));
}

bool gleich(cairo_surface_t* a, cairo_surface_t* b) {
  return std::memcmp(cairo_image_surface_get_data(a), cairo_image_surface_get_data(b), laenge(a)) == 0;
}

// The colour of all points, 0xRRGGBB with a byte before it that means nothing.
std::optional<std::uint32_t> einzige_farbe(cairo_surface_t* flaeche) {
  const unsigned char* punkte = cairo_image_surface_get_data(flaeche);
  std::uint32_t farbe = 0;
  if (std::memcmp(punkte, punkte + sizeof farbe, laenge(flaeche) - sizeof farbe) != 0) return {};
  std::memcpy(&farbe, punkte, sizeof farbe);
  return farbe;
}

class Mosaik {
public:
  void zeige(GskRenderNode* bild, int breite, int hoehe, int massstab, GtkSnapshot* ziel) {
    if (breite != breite_ || hoehe != hoehe_ || massstab != massstab_) {
      kacheln_.clear();
      entwurf_.reset();
      breite_ = breite, hoehe_ = hoehe, massstab_ = massstab;
    }
    std::size_t nummer = 0;
    for (int y = 0; y < hoehe; y += kachel_hoehe)
      for (int x = 0; x < breite; x += kachel_breite) {
        if (nummer == kacheln_.size()) kacheln_.emplace_back();
        Kachel& kachel = kacheln_[nummer++];
        male(bild, x, y);
        // GTK draws only the nodes that it hasn't drawn before.
        if (const auto farbe = einzige_farbe(entwurf_.get())) {
          if (kachel.farbe != farbe) faerbe(kachel, *farbe, x, y);
        } else if (!kachel.inhalt || !gleich(kachel.inhalt, entwurf_.get())) {
          erneuere(kachel, x, y);
        }
        gtk_snapshot_append_node(ziel, kachel.knoten.get());
      }
  }

private:
  void male(GskRenderNode* bild, int x, int y) {
    if (!entwurf_) {
      entwurf_.reset(cairo_image_surface_create(CAIRO_FORMAT_RGB24, kachel_breite * massstab_,
                                                kachel_hoehe * massstab_));
      cairo_surface_set_device_scale(entwurf_.get(), massstab_, massstab_);
    }
    const Stift stift(cairo_create(entwurf_.get()));
    cairo_set_source_rgb(stift.get(), 1, 1, 1);
    cairo_paint(stift.get());
    cairo_translate(stift.get(), -x, -y);
    gsk_render_node_draw(bild, stift.get());
    cairo_surface_flush(entwurf_.get());
  }

  Stift leere(Kachel& kachel, int x, int y) const {
    const auto links = static_cast<float>(x), oben = static_cast<float>(y);
    const graphene_rect_t ort =
        GRAPHENE_RECT_INIT(links, oben, static_cast<float>(std::min(kachel_breite, breite_ - x)),
                           static_cast<float>(std::min(kachel_hoehe, hoehe_ - y)));
    kachel = {.knoten = Knoten(gsk_cairo_node_new(&ort))};
    return Stift(gsk_cairo_node_get_draw_context(kachel.knoten.get()));
  }

  // Every other tile of a window is empty paper. It needs no picture.
  void faerbe(Kachel& kachel, std::uint32_t farbe, int x, int y) const {
    const Stift stift = leere(kachel, x, y);
    const auto anteil = [farbe](int stelle) { return (farbe >> stelle & 0xff) / 255.0; };
    cairo_set_source_rgb(stift.get(), anteil(16), anteil(8), anteil(0));
    cairo_paint(stift.get());
    kachel.farbe = farbe;
  }

  void erneuere(Kachel& kachel, int x, int y) {
    {
      const Stift stift = leere(kachel, x, y);
      kachel.inhalt = entwurf_.get();
      cairo_set_source_surface(stift.get(), kachel.inhalt, x, y);
      cairo_paint(stift.get());
    }
    // The drawing refers to the tile. Were the tile to go first, it would be copied.
    static const cairo_user_data_key_t schluessel{};
    cairo_surface_set_user_data(
        gsk_cairo_node_get_surface(kachel.knoten.get()), &schluessel, entwurf_.release(),
        [](void* flaeche) { cairo_surface_destroy(static_cast<cairo_surface_t*>(flaeche)); });
  }

  int breite_ = 0, hoehe_ = 0, massstab_ = 0;
  std::vector<Kachel> kacheln_;
  Flaeche entwurf_;  // the next tile
};

struct Leinwand {
  WebKitWebView oben;
  Mosaik* mosaik;
};
struct Leinwandklasse {
  WebKitWebViewClass oben;
};

GtkWidgetClass* elternklasse = nullptr;

void zeichnen(GtkWidget* ansicht, GtkSnapshot* ziel) {
  GtkSnapshot* ganzes = gtk_snapshot_new();
  elternklasse->snapshot(ansicht, ganzes);
  const Knoten bild(gtk_snapshot_free_to_node(ganzes));
  if (bild)
    reinterpret_cast<Leinwand*>(ansicht)->mosaik->zeige(bild.get(), gtk_widget_get_width(ansicht),
                                                        gtk_widget_get_height(ansicht),
                                                        gtk_widget_get_scale_factor(ansicht), ziel);
}

}  // namespace

GType leinwand_type() {
  static const GType type = g_type_register_static_simple(
      grundansicht_type(), "TamrekLeinwand", sizeof(Leinwandklasse),
      [](gpointer klasse, gpointer) {
        elternklasse = GTK_WIDGET_CLASS(g_type_class_peek_parent(klasse));
        GTK_WIDGET_CLASS(klasse)->snapshot = zeichnen;
        G_OBJECT_CLASS(klasse)->finalize = [](GObject* ansicht) {
          delete reinterpret_cast<Leinwand*>(ansicht)->mosaik;
          G_OBJECT_CLASS(elternklasse)->finalize(ansicht);
        };
      },
      sizeof(Leinwand),
      [](GTypeInstance* ansicht, gpointer) { reinterpret_cast<Leinwand*>(ansicht)->mosaik = new Mosaik; },
      GTypeFlags(0));
  return type;
}

}  // namespace fenster
