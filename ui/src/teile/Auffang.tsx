import { Component, type ErrorInfo, type ReactNode } from "react";
import { Knopf } from "./Knopf";
import { Leer } from "./Zustand";

/** Shows a way on when a view fails, in place of an empty window. */
export class Auffang extends Component<{ children: ReactNode }, { gescheitert: boolean }> {
  override state = { gescheitert: false };

  static getDerivedStateFromError() {
    return { gescheitert: true };
  }

  override componentDidCatch(fehler: unknown, wo: ErrorInfo) {
    console.error(fehler, wo.componentStack);
  }

  override render() {
    if (!this.state.gescheitert) return this.props.children;
    return (
      <Leer
        symbol="warning-circle"
        tat={
          <Knopf art="haupt" onClick={() => location.reload()}>
            Neu laden
          </Knopf>
        }
      >
        Diese Ansicht liess sich nicht zeigen. Geschriebenes ist gesichert.
      </Leer>
    );
  }
}
