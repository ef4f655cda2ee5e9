import { useState, type DragEvent } from "react";
import { verlaesst } from "../../grund/verlassen";
import { melde } from "../../teile/Meldungen";
import type { Menueeintrag } from "../../teile/Menue";
import { haelfte, umstellmenue, type Ablageziel, type Umstellen } from "./umstellen";
import { gezogen, ziehe, type Gezogen } from "./ziehen";

/** What a folder does with something that is dragged over it. */
export interface Aufnahme {
  /** Why it can't come here. Whoever drops it all the same is told. */
  warumNicht: string | null;
  nimm: () => unknown;
}

interface Ordnerangaben {
  id: string;
  name: string;
  /** The rows among which this one can be put in order, itself included. */
  geschwister: readonly string[];
  stelleUm?: Umstellen;
  /** Null for what doesn't concern it. */
  aufnahme: (g: Gezogen) => Aufnahme | null;
}

/** Dropping on a folder, of whatever kind it is, and putting folders in order. */
export function useAblegen({ id, name, geschwister, stelleUm, aufnahme }: Ordnerangaben) {
  const [ziel, setZiel] = useState<Ablageziel>(null);
  const nachbar = (g: Gezogen | null) =>
    stelleUm && g?.art === "ordner" && g.id !== id && g.geschwister[0] === geschwister[0] ? g : null;
  return {
    ziel,
    sortierbar: Boolean(stelleUm),
    umstellen: (): Menueeintrag[] => (stelleUm ? umstellmenue(geschwister, id, stelleUm) : []),
    ziehbar: {
      onDragStart: (e: DragEvent) => ziehe(e, { art: "ordner", id, geschwister }, name),
      onDragOver: (e: DragEvent) => {
        const g = gezogen();
        const kommt = g && aufnahme(g);
        if (kommt) setZiel(kommt.warumNicht ? "nicht" : "hinein");
        else if (nachbar(g)) setZiel(haelfte(e));
        else return;
        e.preventDefault();
      },
      onDragLeave: (e: DragEvent) => verlaesst(e) && setZiel(null),
      onDrop: (e: DragEvent) => {
        e.preventDefault();
        const g = gezogen();
        const kommt = g && aufnahme(g);
        if (kommt?.warumNicht) melde(kommt.warumNicht);
        else if (kommt) void kommt.nimm();
        else if (nachbar(g)) stelleUm!(nachbar(g)!.id, id, haelfte(e) === "dahinter");
        setZiel(null);
      },
    },
  };
}
