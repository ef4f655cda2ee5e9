import { useEffect, useRef } from "react";
import { befehle } from "../../befehle";
import type { Dokumentansicht } from "../../typenDienste";
import { alsBytes } from "../../grund/bytes";

type Filmdaten = Extract<Dokumentansicht, { art: "video" }>["video"];

/** Plays a film from the program's own address, or from memory when it came with a message. */
export function Film({ video, onKlage }: { video: Filmdaten; onKlage: (text: string) => void }) {
  const platz = useRef<HTMLDivElement>(null);
  const klage = useRef(onKlage);
  klage.current = onKlage;
  useEffect(() => {
    const adresse = video.url || URL.createObjectURL(new Blob([alsBytes(video.daten)], { type: video.art }));
    const film = document.createElement("video");
    film.controls = true;
    film.tabIndex = 0;
    film.autoplay = true;
    film.preload = "metadata"; // else all of it is copied into memory
    film.onerror = () => klage.current("Dieser Film lässt sich hier nicht abspielen.");
    film.src = adresse;
    platz.current!.append(film);
    film.focus();
    const sperre = () => {
      if (video.url) void befehle.medien_sperren({ url: video.url }).catch(() => undefined);
      else URL.revokeObjectURL(adresse);
    };
    addEventListener("pagehide", sperre);
    return () => {
      removeEventListener("pagehide", sperre);
      // Without all of this it goes on loading.
      film.onerror = null;
      film.pause();
      film.removeAttribute("src");
      film.load();
      film.remove();
      sperre();
    };
  }, [video]);
  return <div ref={platz} className="qd-film" />;
}
