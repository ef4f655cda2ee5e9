// tamrek-zwischenablage: another program, in which somebody has copied something.
//   tamrek-zwischenablage TYPE FILE [TYPE FILE…]
// offers what is in the files under these types and says "true" then. It ends when something else is copied,
// or with its input.
#include <glib-unix.h>
#include <gtk/gtk.h>

#include <cstdio>
#include <vector>

int main(int argc, char** argv) {
  if (argc < 3 || argc % 2 == 0 || !gtk_init_check()) return 2;
  std::vector<GdkContentProvider*> arten;
  for (int i = 1; i < argc; i += 2) {
    char* inhalt = nullptr;
    gsize laenge = 0;
    if (!g_file_get_contents(argv[i + 1], &inhalt, &laenge, nullptr)) return 2;
    GBytes* bytes = g_bytes_new_take(inhalt, laenge);
    arten.push_back(gdk_content_provider_new_for_bytes(argv[i], bytes));
    g_bytes_unref(bytes);
  }
  GdkClipboard* ablage = gdk_display_get_clipboard(gdk_display_get_default());
  if (!gdk_clipboard_set_content(ablage, gdk_content_provider_new_union(arten.data(), arten.size())))
    return 2;
  std::puts("true");
  std::fflush(stdout);
  bool weiter = true;
  g_unix_fd_add(
      0, G_IO_HUP, [](int, GIOCondition, gpointer w) -> gboolean { return *static_cast<bool*>(w) = false; },
      &weiter);
  while (weiter && gdk_clipboard_is_local(ablage)) g_main_context_iteration(nullptr, TRUE);
}
