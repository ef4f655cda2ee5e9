import { useState, type PointerEvent } from "react";
import { liesSeite, merkeSeite } from "../grund/seitenspeicher";
import "./Teiler.css";

/** The width of a pane, kept in the page storage. */
export function useBreite(
  schluessel: string,
  sonst: number,
  min: number,
  max: number,
): [number, (b: number) => void] {
  const grenze = (b: number) => Math.round(Math.max(min, Math.min(max, b)));
  const [breite, setBreite] = useState(() => grenze(Number(liesSeite(schluessel, sonst)) || sonst));
  return [
    breite,
    (b) => {
      setBreite(grenze(b));
      merkeSeite(schluessel, grenze(b));
    },
  ];
}

/** The line between two panes; drag it, or move it with the arrow keys. A pane at its right has a negative width. */
export function Teiler({
  breite,
  onBreite,
  name,
}: {
  breite: number;
  onBreite: (b: number) => void;
  name: string;
}) {
  const beginne = (e: PointerEvent<HTMLDivElement>) => {
    const griff = e.currentTarget;
    griff.setPointerCapture(e.pointerId);
    const start = e.clientX - breite;
    const bewege = (m: globalThis.PointerEvent) => onBreite(m.clientX - start);
    griff.addEventListener("pointermove", bewege);
    griff.addEventListener("lostpointercapture", () => griff.removeEventListener("pointermove", bewege), {
      once: true,
    });
  };
  return (
    <div
      className="qd-teiler"
      role="separator"
      aria-orientation="vertical"
      aria-label={name}
      aria-valuenow={Math.abs(breite)}
      tabIndex={0}
      onPointerDown={beginne}
      onKeyDown={(e) => {
        if (e.key === "ArrowLeft") onBreite(breite - 16);
        if (e.key === "ArrowRight") onBreite(breite + 16);
      }}
    />
  );
}
