import { useState } from "react";
import { befehle } from "../../befehle";
import { useLaden } from "../../grund/laden";
import { klassen } from "../../grund/text";
import { Ikone } from "../../teile/Ikone";
import { Leiste } from "../../teile/Zustand";
import { zuExchange } from "./verbindungslauf";
import { VerbindenExchange } from "./VerbindenExchange";
import { VerbindenMicrosoft } from "./VerbindenMicrosoft";

const WEGE = [
  { id: "microsoft", name: "Microsoft 365", text: "Anmelden im Browser", ikone: "cloud" },
  { id: "exchange", name: "Exchange", text: "Server der eigenen Firma", ikone: "hard-drives" },
] as const;

/** The two ways to connect an account, at the first start and in the settings. */
export function Verbinden() {
  const [gewaehlt, setWeg] = useState<(typeof WEGE)[number]["id"] | null>(() =>
    zuExchange.lauf.lies().wartet ? "exchange" : null,
  );
  const { wert: hindernis } = useLaden("microsoft", befehle.microsoft_hindernis);
  const weg = gewaehlt ?? (hindernis ? "exchange" : "microsoft");
  return (
    <div className="qd-verbinden">
      <div className="qd-wege" role="tablist" aria-label="Art des Postfachs">
        {WEGE.map((w) => (
          <button
            key={w.id}
            type="button"
            role="tab"
            aria-selected={w.id === weg}
            className={klassen(w.id === weg && "qd-an")}
            onClick={() => setWeg(w.id)}
          >
            <Ikone name={w.ikone} />
            <span>
              {w.name}
              <small>{w.text}</small>
            </span>
          </button>
        ))}
      </div>
      {weg === "exchange" ? (
        <VerbindenExchange />
      ) : hindernis ? (
        <Leiste>{hindernis}</Leiste>
      ) : (
        <VerbindenMicrosoft />
      )}
    </div>
  );
}
