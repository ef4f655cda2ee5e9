// The page's description of the commands against the program's own: what one side sends, the other can read.
import { execFileSync, spawnSync } from "node:child_process";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import assert from "node:assert/strict";

const UI = new URL("../../ui", import.meta.url).pathname;

// Where the program says "text" or "number", the page may know the words that can come.
const PRUEFUNG = `
import type { Befehle } from "${UI}/src/befehle";
import type { Programm } from "./programm";

type Weit<T> = unknown extends T ? any
  : T extends string ? string
  : T extends number ? number
  : T extends boolean ? boolean
  : T extends null ? null
  : T extends undefined ? undefined
  : { [K in keyof T]: Weit<T[K]> };
type Argumente<F> = F extends (args: infer A) => unknown ? (unknown extends A ? {} : A) : {};
type Gleich<Gesendet, Gelesen> = [Weit<Gesendet>] extends [Weit<Gelesen>] ? true : { gesendet: Gesendet; gelesen: Gelesen };

type Argumentpaar<K> = K extends keyof Befehle & keyof Programm ? Gleich<Argumente<Befehle[K]>, Argumente<Programm[K]>> : true;
type Antwortpaar<K> = K extends keyof Befehle & keyof Programm ? Gleich<ReturnType<Programm[K]>, ReturnType<Befehle[K]>> : true;
`;

test("the pages and the program agree on every command", () => {
  const ordner = mkdtempSync(join(process.env.BIN, "gestalt-"));
  try {
    const programm = execFileSync(join(process.env.BIN, "tamrek-probe"), ["--types"], { encoding: "utf8" });
    const paare = [...programm.matchAll(/^  (\w+)\(/gm)].map(
      ([, name]) =>
        `export const ${name}: [Argumentpaar<"${name}">, Antwortpaar<"${name}">] = [true, true];\n`,
    );
    assert.ok(paare.length > 100);
    writeFileSync(join(ordner, "programm.ts"), programm);
    writeFileSync(join(ordner, "pruefung.ts"), PRUEFUNG + paare.join(""));
    writeFileSync(
      join(ordner, "tsconfig.json"),
      JSON.stringify({
        extends: `${UI}/tsconfig.json`,
        compilerOptions: {
          noUnusedLocals: false,
          noErrorTruncation: true,
          typeRoots: [`${UI}/node_modules/@types`],
          types: [],
        },
        include: ["*.ts", `${UI}/node_modules/vite/client.d.ts`],
      }),
    );
    const { stdout, status } = spawnSync(`${UI}/node_modules/.bin/tsc`, ["-p", ordner], { encoding: "utf8" });
    assert.equal(status, 0, stdout);
  } finally {
    rmSync(ordner, { recursive: true });
  }
});
