import { expect, test, vi } from "vitest";
import { beginntMit } from "../../grund/haltemarke";
import { ertraegliches } from "./ertragen";

test("a text that its window ended with comes back simpler each time, and a new letter as it always does", () => {
  let seite = 0;
  const uhr = vi.spyOn(performance, "timeOrigin", "get").mockImplementation(() => seite);
  const nachdem = (html: string) => {
    beginntMit(html);
    seite++;
    return ertraegliches(html);
  };
  const zitat = (bild: string) =>
    `<p>Ja</p><blockquote data-qd-zitat=""><table><tbody><tr><td>${bild}a</td></tr></tbody></table></blockquote>`;
  expect(nachdem(zitat(""))).toBe("<p>Ja<br>a</p>");
  const ohneBild = nachdem(zitat('<img src="https://a.example/b.png" alt="Kran">'));
  expect(ohneBild).toBe(zitat("[Kran]"));
  expect(nachdem(ohneBild)).toBe("<p>Ja<br>[Kran]a</p>");

  const neu =
    '<p></p><div data-qd-zitat="signatur"><table><tbody><tr><td>Anna</td></tr></tbody></table></div>';
  expect(nachdem(neu)).toBe(neu);
  uhr.mockRestore();
});
