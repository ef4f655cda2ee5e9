// The pages use what the window's engine has. Debian's Node, in which the tests of their logic run, lacks these methods
// of the language's edition that tsconfig.json allows; anything newer is refused by the check of the types.
const fehlende = {
  toReversed(this: unknown[]) {
    return [...this].reverse();
  },
  toSorted(this: unknown[], vergleiche?: (a: unknown, b: unknown) => number) {
    return [...this].sort(vergleiche);
  },
  toSpliced(this: unknown[], ...was: [number, number, ...unknown[]]) {
    const neu = [...this];
    neu.splice(...was);
    return neu;
  },
  with(this: unknown[], stelle: number, wert: unknown) {
    return Object.assign([...this], { [stelle < 0 ? this.length + stelle : stelle]: wert });
  },
};
for (const [name, value] of Object.entries(fehlende))
  if (!(name in Array.prototype)) Object.defineProperty(Array.prototype, name, { value });
