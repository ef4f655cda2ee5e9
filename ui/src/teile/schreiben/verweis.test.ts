import { expect, it } from "vitest";
import { zielVon } from "./verweis";

it.each([
  ["a.example/b", "https://a.example/b"],
  ["localhost:8080", "https://localhost:8080"],
  ["eva@a.example", "mailto:eva@a.example"],
  ["tel:030123", "tel:030123"],
  [String.raw`\\srv02\Vertrieb\Angebot 1#2.docx`, "file://srv02/Vertrieb/Angebot%201%232.docx"],
  [String.raw`C:\Ablage\a.txt`, "file:///C:/Ablage/a.txt"],
  ["file://srv02/a", "file://srv02/a"],
  ["javascript:x()", null],
  ["smb://srv02/a", null],
])("the typed address %s leads to %s", (text, ziel) => expect(zielVon(text)).toBe(ziel));
