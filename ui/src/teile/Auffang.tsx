import { Component, type ErrorInfo, type ReactNode } from "react";
import { befehle } from "../befehle";
import { Knopf } from "./Knopf";
import { Leer } from "./Zustand";

interface Eigenschaften {
  /** What to say in the place of a part of a view; null: nothing. Without it the whole view has failed. */
  text?: string | null;
  children: ReactNode;
}

/** Shows a way on when a view fails, in place of an empty window. */
export class Auffang extends Component<Eigenschaften, { gescheitert: boolean }> {
  override state = { gescheitert: false };

  static getDerivedStateFromError() {
    return { gescheitert: true };
  }

  override componentDidCatch(fehler: unknown, wo: ErrorInfo) {
    console.error(fehler, wo.componentStack);
    // Its message may quote what was to be shown, so the log gets only the kind and the place.
    const art = fehler instanceof Error ? fehler.name : typeof fehler;
    void befehle.protokoll_marke({ text: `Seite: ${art}${wo.componentStack ?? ""}` }).catch(() => undefined);
  }

  override render() {
    if (!this.state.gescheitert) return this.props.children;
    if (this.props.text === null) return null;
    if (this.props.text) return <Leer symbol="warning-circle">{this.props.text}</Leer>;
    return (
      <Leer
        symbol="warning-circle"
        tat={
          <Knopf art="haupt" onClick={() => location.reload()}>
            Neu laden
          </Knopf>
        }
      >
        Diese Ansicht ließ sich nicht zeigen. Geschriebenes ist gesichert.
      </Leer>
    );
  }
}
