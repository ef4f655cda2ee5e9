import { createContext, useContext, type ReactNode } from "react";
import { createPortal } from "react-dom";
import { Knopf, Symbolknopf } from "../../teile/Knopf";

/** The place in the viewer's head for what belongs to one kind of document. */
export const Werkzeugort = createContext<HTMLElement | null>(null);

export function Werkzeuge({ children }: { children: ReactNode }) {
  const ort = useContext(Werkzeugort);
  return ort && createPortal(children, ort);
}

export const KLEINSTER = 0.1;
export const GROESSTER = 5;
const STUFEN = [0.1, 0.25, 0.33, 0.5, 0.67, 0.75, 0.9, 1, 1.1, 1.25, 1.5, 1.75, 2, 2.5, 3, 4, 5];

/** The next round step from here. */
export function stufe(zoom: number, richtung: 1 | -1): number {
  const naechste =
    richtung > 0 ? STUFEN.find((s) => s > zoom * 1.01) : STUFEN.findLast((s) => s < zoom * 0.99);
  return naechste ?? (richtung > 0 ? GROESSTER : KLEINSTER);
}

export function Zoom({
  zoom,
  onZoom,
  eingepasst,
  onEinpassen,
}: {
  zoom: number;
  onZoom: (zoom: number) => void;
  eingepasst: boolean;
  onEinpassen: () => void;
}) {
  return (
    <>
      <Symbolknopf symbol="minus" titel="Kleiner" onClick={() => onZoom(stufe(zoom, -1))} />
      <Knopf art="leise" klein title="Originalgröße" className="qd-zoom" onClick={() => onZoom(1)}>
        {Math.round(zoom * 100)} %
      </Knopf>
      <Symbolknopf symbol="plus" titel="Größer" onClick={() => onZoom(stufe(zoom, 1))} />
      <Symbolknopf symbol="arrows-out" titel="Einpassen" an={eingepasst} onClick={onEinpassen} />
    </>
  );
}
