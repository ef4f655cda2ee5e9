import { Children, useEffect, useRef, useState, type HTMLAttributes, type ReactElement } from "react";

interface PlaetzeEigenschaften extends HTMLAttributes<HTMLElement> {
  als: "ul" | "div" | "section";
}

/** They stand where they stood before; what has gone leaves its room, and what is new comes behind its neighbour. */
function halte(alte: readonly ReactElement[], neue: readonly ReactElement[]): ReactElement[] {
  const jetzige = new Map(neue.map((n) => [n.key, n]));
  const stehen = alte.map((a) => jetzige.get(a.key) ?? a);
  const bekannte = new Set(alte.map((a) => a.key));
  neue.forEach((n, i) => {
    if (!bekannte.has(n.key)) stehen.splice(i && stehen.indexOf(neue[i - 1]!) + 1, 0, n);
  });
  return stehen;
}

/**
 * Elements that keep their places as long as the mouse is among them: whoever takes out one after the other finds the
 * next where they saw it. Whoever goes on with the keys doesn't need that.
 */
export function Plaetze({ als, children, ...rest }: PlaetzeEigenschaften) {
  const Art = als as "div";
  const ort = useRef<HTMLDivElement>(null);
  const mausHier = useRef(false);
  const stehen = useRef<readonly ReactElement[]>([]);
  const [, ordne] = useState({});
  useEffect(() => {
    const merke = (e: Event) => {
      const vorher = mausHier.current;
      const wo = e.type === "pointerout" ? (e as PointerEvent).relatedTarget : e.target;
      mausHier.current = e.type !== "keydown" && ort.current?.contains(wo as Node | null) === true;
      if (vorher && !mausHier.current) ordne({});
    };
    const wann = ["pointerover", "pointerout", "pointerdown", "keydown"];
    for (const w of wann) addEventListener(w, merke, true);
    return () => wann.forEach((w) => removeEventListener(w, merke, true));
  }, []);

  const neue = Children.toArray(children) as ReactElement[];
  stehen.current = mausHier.current ? halte(stehen.current, neue) : neue;
  const da = new Set(neue);
  return (
    <Art {...rest} ref={ort}>
      {stehen.current.map((e) =>
        da.has(e) ? (
          e
        ) : (
          <div key={`fort ${e.key}`} inert style={{ display: "contents", visibility: "hidden" }}>
            {e}
          </div>
        ),
      )}
    </Art>
  );
}
