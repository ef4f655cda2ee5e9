import { expect, it, vi } from "vitest";
import { mitInnerenStilen } from "./stile";

class Blatt {
  cssRules: CSSRuleList = [] as unknown as CSSRuleList;
  replaceSync(css: string): void {
    const stil = document.createElement("style");
    stil.textContent = css;
    document.head.append(stil);
    this.cssRules = stil.sheet!.cssRules;
  }
}

it("a long rule for all cells leaves room for those that hide something", () => {
  vi.stubGlobal("CSSStyleSheet", Blatt);
  vi.stubGlobal("matchMedia", () => ({ matches: true }));
  const lang = `td{font-family:${"Schrift,".repeat(60)}serif}`;
  const viele = Array.from({ length: 1600 }, (_, i) => `.a${i}{color:red}`).join("");
  const zeilen = '<tr><td>Miete <b class="weg">9</b></td></tr>';
  for (const html of [
    `<style>${lang}.weg{display:none}</style><table>${zeilen.repeat(4000)}</table>`,
    `<style>${viele}.weg{display:none}</style><table>${zeilen}</table>`,
  ])
    expect(mitInnerenStilen(html)).toContain('<b class="weg" style="display: none; ">9');
});
