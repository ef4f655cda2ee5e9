import { Knopf } from "../../teile/Knopf";
import { melde } from "../../teile/Meldungen";
import { Leer } from "../../teile/Zustand";
import { postfaecher } from "../../zustand/postfach";
import { zeige } from "../../zustand/weg";
import "./Start.css";

/** In place of a view whose entries only a mailbox can keep. `was` is their plural. */
export function OhnePostfach({ was, symbol }: { was: string; symbol: string }) {
  return (
    <div className="qd-ohne-postfach">
      <Leer symbol={symbol} tat={<Knopf onClick={() => zeige("mail")}>Postfach verbinden</Knopf>}>
        {was} liegen beim Anbieter.
      </Leer>
    </div>
  );
}

/** Says why nothing new can be made there. True when that is so. */
export function fehltPostfach(was: string): boolean {
  if (postfaecher.lies().konten?.length !== 0) return false;
  melde(`${was} liegen beim Anbieter: Dafür braucht es ein verbundenes Postfach.`);
  return true;
}
