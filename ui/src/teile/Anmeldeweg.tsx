import { Ablehnung } from "../aufruf";
import { Knopf } from "./Knopf";

/** Asks for a valid sign-in of an account; null in windows that can't. */
let neuAnmelden: ((konto: string) => unknown) | null = null;
export function setzeAnmeldeweg(tu: typeof neuAnmelden): void {
  neuAnmelden = tu;
}

/**
 * Signing in again, where something failed for that. For dialogues: they lie over the notice that offers it to
 * everybody else.
 */
export function Anmeldeweg({ fehler }: { fehler: unknown }) {
  const konto = fehler instanceof Ablehnung && fehler.klage.grund === "anmeldung" && fehler.konto;
  return (
    konto &&
    neuAnmelden && (
      <p className="qd-anmeldeweg">
        <Knopf klein onClick={() => void neuAnmelden?.(konto)}>
          Neu anmelden
        </Knopf>
      </p>
    )
  );
}
