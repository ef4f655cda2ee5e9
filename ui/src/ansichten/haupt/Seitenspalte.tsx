import { Suspense, useEffect, useState, type ReactNode } from "react";
import { klassen } from "../../grund/text";
import "./Seitenspalte.css";

/** The side bar of a view. */
export function Seitenspalte({ faltet, children }: { faltet?: boolean; children: ReactNode }) {
  // While something is dragged the browser does not say where the pointer hovers.
  const [gezogen, setGezogen] = useState(false);
  useEffect(() => {
    if (!gezogen) return;
    const ende = () => setGezogen(false);
    addEventListener("dragend", ende);
    return () => removeEventListener("dragend", ende);
  }, [gezogen]);
  return (
    <aside
      className={klassen("qd-seite", faltet && "qd-faltet", gezogen && "qd-offen")}
      onDragEnter={() => setGezogen(true)}
      onDragLeave={(e) => !e.currentTarget.contains(e.relatedTarget as Node | null) && setGezogen(false)}
    >
      <div className="qd-seite-inhalt">
        <Suspense>{children}</Suspense>
      </div>
    </aside>
  );
}
