import type { ReactNode } from "react";
import "./Flaeche.css";

/**
 * Fills the element around it, which has a size and a position of its own. What changes inside moves nothing outside:
 * only this part of the window is laid out and painted again.
 */
export function Flaeche({ children }: { children: ReactNode }) {
  return (
    <div className="qd-flaeche">
      {/* The browser looks beyond the element whose own children change, but not beyond the one around it. */}
      <div>{children}</div>
    </div>
  );
}
