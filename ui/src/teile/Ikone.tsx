/**
 * An icon of the Phosphor font by its name, such as "paper-plane-tilt". The source has to name it as a whole: the
 * style sheet holds no others.
 */
export function Ikone({ name, gefuellt = false }: { name: string; gefuellt?: boolean }) {
  return <i className={gefuellt ? `ph-fill ph-${name}` : `ph ph-${name}`} aria-hidden="true" />;
}
