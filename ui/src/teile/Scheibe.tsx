import "./Scheibe.css";

const FARBEN = 8;

/** The initials of a person on a disc whose colour belongs to the name. */
export function Scheibe({
  kuerzel,
  name,
  gross = false,
}: {
  kuerzel: string;
  name: string;
  gross?: boolean;
}) {
  let summe = 0;
  for (const z of name) summe = (summe * 31 + z.codePointAt(0)!) >>> 0;
  return (
    <span
      className={gross ? "qd-scheibe qd-scheibe-gross" : "qd-scheibe"}
      data-farbe={summe % FARBEN}
      aria-hidden="true"
    >
      {kuerzel}
    </span>
  );
}
