import { lazy, Suspense } from "react";
import { useSpeicher } from "../../grund/speicher";
import { editor } from "./formular";

// Most windows never need the form.
const Termineditor = lazy(() => import("./Termineditor"));

/** Where the form for appointments appears in a window. */
export function Editorort() {
  const offen = useSpeicher(editor, (e) => e !== null);
  return (
    offen && (
      <Suspense>
        <Termineditor />
      </Suspense>
    )
  );
}
