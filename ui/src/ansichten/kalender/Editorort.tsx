import { useSpeicher } from "../../grund/speicher";
import { teil } from "../../teile/teil";
import { editor } from "./formular";

// Most windows never need the form.
export const termineditor = () => import("./Termineditor");
const Termineditor = teil(termineditor, "default");

/** Where the form for appointments appears in a window. */
export function Editorort() {
  const offen = useSpeicher(editor, (e) => e !== null);
  return offen && <Termineditor />;
}
