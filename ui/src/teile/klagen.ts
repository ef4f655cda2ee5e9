// What a field says that keeps its form from being sent. The engine would say it in the language of the desktop.

type Eingabe = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement;

const grenze = (feld: Eingabe, name: "min" | "max") => feld.getAttribute(name);

const KLAGEN: [keyof ValidityState, (feld: Eingabe) => string][] = [
  [
    "valueMissing",
    (feld) => (feld instanceof HTMLSelectElement ? "Wähl etwas aus." : "Füll dieses Feld aus."),
  ],
  ["badInput", () => "Hier steht eine Zahl."],
  [
    "typeMismatch",
    (feld) =>
      feld.type === "email" ? "Das ist keine E-Mail-Adresse." : "Das ist keine vollständige Webadresse.",
  ],
  ["rangeUnderflow", (feld) => `Mindestens ${grenze(feld, "min")}.`],
  ["rangeOverflow", (feld) => `Höchstens ${grenze(feld, "max")}.`],
  ["stepMismatch", () => "Hier steht eine ganze Zahl."],
  ["patternMismatch", (feld) => feld.title || "So passt es hier nicht."],
];

export function sprichDeutsch() {
  document.addEventListener(
    "invalid",
    ({ target }) => {
      const feld = target as Eingabe;
      if (feld.validity.customError) return; // says it itself
      feld.setCustomValidity(KLAGEN.find(([was]) => feld.validity[was])?.[1](feld) ?? "");
      const erledigt = () => {
        feld.setCustomValidity("");
        for (const wann of ["input", "blur"]) feld.removeEventListener(wann, erledigt);
      };
      for (const wann of ["input", "blur"]) feld.addEventListener(wann, erledigt);
    },
    true,
  );
}
