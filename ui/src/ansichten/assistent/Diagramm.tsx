import type { Diagramm as Angaben } from "./bloecke";

const B = 320;
const H = 110;

function Linie({ werte }: { werte: number[] }) {
  const unten = Math.min(0, ...werte);
  const oben = Math.max(0, ...werte);
  const hoehe = oben - unten || 1;
  const x = (i: number) => (werte.length === 1 ? B / 2 : 6 + (i * (B - 12)) / (werte.length - 1));
  const y = (w: number) => 6 + ((oben - w) / hoehe) * (H - 12);
  return (
    <svg viewBox={`0 0 ${B} ${H}`} aria-hidden="true">
      <line x1="0" x2={B} y1={y(0)} y2={y(0)} className="qd-diagramm-null" />
      <polyline points={werte.map((w, i) => `${x(i)},${y(w)}`).join(" ")} />
      {werte.map((w, i) => (
        <circle key={i} cx={x(i)} cy={y(w)} r="3" />
      ))}
    </svg>
  );
}

/** One series. Every value also stands there as text. */
export function Diagramm({ art, titel, einheit, werte }: Angaben) {
  const zahlen = werte.map((w) => w.wert);
  const unten = Math.min(0, ...zahlen);
  const breite = Math.max(0, ...zahlen) - unten || 1;
  return (
    <figure className={`qd-diagramm qd-diagramm-${art}`}>
      {titel && <figcaption>{titel}</figcaption>}
      {art === "linie" && <Linie werte={zahlen} />}
      <ul>
        {werte.map(({ name, wert }, i) => (
          <li key={i}>
            <span className="qd-diagramm-name" title={name}>
              {name}
            </span>
            {art === "balken" && (
              <span className="qd-diagramm-bahn">
                <span
                  style={{
                    left: `${((Math.min(0, wert) - unten) / breite) * 100}%`,
                    width: `${(Math.abs(wert) / breite) * 100}%`,
                  }}
                />
              </span>
            )}
            <span className="qd-diagramm-wert">
              {wert.toLocaleString("de-DE", { maximumFractionDigits: 2 })}
              {einheit && ` ${einheit}`}
            </span>
          </li>
        ))}
      </ul>
    </figure>
  );
}
