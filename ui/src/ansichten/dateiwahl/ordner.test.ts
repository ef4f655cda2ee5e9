import { expect, test } from "vitest";
import { wegZu } from "./ordner";

test("a path names the folders that lead there", () => {
  expect(wegZu("/home/anna/Pläne")).toEqual([
    { name: "/", pfad: "/" },
    { name: "home", pfad: "/home" },
    { name: "anna", pfad: "/home/anna" },
    { name: "Pläne", pfad: "/home/anna/Pläne" },
  ]);
  expect(wegZu("/")).toEqual([{ name: "/", pfad: "/" }]);
  expect(wegZu("/home/").map((o) => o.name)).toEqual(["/", "home"]);
  expect(wegZu("C:\\Daten").map((o) => o.pfad)).toEqual(["C:", "C:\\Daten"]);
});
