import type { ReactNode } from "react";

/** Particulars that few need: closed at first. */
export function Falte({ titel, offen, children }: { titel: string; offen?: boolean; children: ReactNode }) {
  return (
    <details
      className="qd-falte"
      open={offen || undefined}
      // A field in here that needs another look must be seen.
      onInvalidCapture={(e) => {
        e.currentTarget.open = true;
      }}
    >
      <summary>{titel}</summary>
      <div>{children}</div>
    </details>
  );
}
