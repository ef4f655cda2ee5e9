import { useState } from "react";
import { Ikone } from "../../teile/Ikone";
import { klassen } from "../../grund/text";
import { zuExchange } from "./verbindungslauf";
import { VerbindenExchange } from "./VerbindenExchange";
import { VerbindenMicrosoft } from "./VerbindenMicrosoft";

const WEGE = [
  { id: "microsoft", name: "Microsoft 365", text: "Anmelden im Browser", ikone: "cloud" },
  { id: "exchange", name: "Exchange", text: "Server der eigenen Firma", ikone: "hard-drives" },
] as const;

/** The two ways to connect an account, at the first start and in the settings. */
export function Verbinden() {
  const [weg, setWeg] = useState<(typeof WEGE)[number]["id"]>(() =>
    zuExchange.lauf.lies().wartet ? "exchange" : "microsoft",
  );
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
      {weg === "microsoft" ? <VerbindenMicrosoft /> : <VerbindenExchange />}
    </div>
  );
}
