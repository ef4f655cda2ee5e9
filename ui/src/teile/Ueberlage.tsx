import { useEffect, useRef, type MouseEvent, type ReactNode } from "react";
import { createPortal } from "react-dom";
import { useFokusrueckgabe } from "../grund/fokus";
import { klassen } from "../grund/text";
import { Fokuskreis } from "./Fokuskreis";
import "./Ueberlage.css";

/** Whether the pointer is beside a modal dialogue. A click on its scroll bar or padding names it, too. */
export function daneben({ target, currentTarget, clientX: x, clientY: y }: MouseEvent): boolean {
  const r = currentTarget.getBoundingClientRect();
  return target === currentTarget && (x < r.left || x > r.right || y < r.top || y > r.bottom);
}

/** Something over the window that has to be closed before one goes on. `data-fokus` has the focus first. */
export function Ueberlage({
  name,
  klasse,
  breite,
  onSchliessen,
  children,
}: {
  name: string;
  klasse: string;
  breite?: number;
  /** Esc and a click beside it. */
  onSchliessen: () => void;
  children: ReactNode;
}) {
  const dialog = useRef<HTMLDialogElement>(null);
  useFokusrueckgabe(dialog);
  useEffect(() => {
    const d = dialog.current;
    d?.showModal();
    d?.querySelector<HTMLElement>("[data-fokus]")?.focus();
  }, []);

  // In the body, so that no style of the place it is opened from reaches it.
  return createPortal(
    <dialog
      ref={dialog}
      className={klassen("qd-ueberlage", klasse)}
      aria-label={name}
      style={{ width: breite }}
      onCancel={(e) => {
        e.preventDefault();
        onSchliessen();
      }}
      // Keys in here are not for the lists behind it.
      onKeyDown={(e) => e.stopPropagation()}
      onPointerDown={(e) => {
        if (daneben(e)) onSchliessen();
      }}
      // It would take the keys from the question that the click has brought.
      onMouseDown={(e) => {
        if (daneben(e)) e.preventDefault();
      }}
    >
      <Fokuskreis>{children}</Fokuskreis>
    </dialog>,
    document.body,
  );
}
