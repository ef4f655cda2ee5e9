/** An icon of the Phosphor font by its name, such as "paper-plane-tilt". */
export function Ikone({ name, gefuellt = false }: { name: string; gefuellt?: boolean }) {
  return <i className={gefuellt ? `ph-fill ph-${name}` : `ph ph-${name}`} aria-hidden="true" />;
}
