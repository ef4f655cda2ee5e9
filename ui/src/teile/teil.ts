import { createElement, lazy, Suspense, useLayoutEffect, useState, type ComponentType } from "react";
import { halteTasten, mitDenTasten } from "./fenster";

type Modul<M> = () => Promise<M>;

const geladen = new Map<Modul<unknown>, unknown>();

/** Fetches the parts before anybody needs them. What can't be fetched says so when it is shown. */
export function ladeVor(module: readonly Modul<unknown>[]): void {
  for (const modul of module) void hole(modul).catch(() => {});
}

async function hole<M>(modul: Modul<M>): Promise<M> {
  const inhalt = await modul();
  geladen.set(modul, inhalt);
  return inhalt;
}

/** Does something with a part, at once when it is there: the next key belongs to what `tu` opens. */
export function mit<M>(modul: Modul<M>, tu: (inhalt: M) => unknown): unknown {
  const da = geladen.get(modul) as M | undefined;
  return da ? tu(da) : mitDenTasten(() => hole(modul)).then(tu);
}

/** Stands where a part will be: whoever goes there types on at once. */
function Kommt() {
  useLayoutEffect(halteTasten, []);
  return null;
}

/**
 * A part of the page that is fetched when it is first shown. If it is there already it stands at once: `lazy`
 * alone would keep the first showing back for a third of a second.
 */
export function teil<M, N extends keyof M>(modul: Modul<M>, name: N): ComponentType {
  const Spaeter = lazy(async () => ({ default: (await hole(modul))[name] as ComponentType }));
  return function Teil() {
    const [Inhalt] = useState(
      () => ((geladen.get(modul) as M | undefined)?.[name] as ComponentType | undefined) ?? Spaeter,
    );
    return createElement(Suspense, { fallback: createElement(Kommt) }, createElement(Inhalt));
  };
}
