import type { ComponentProps } from "react";
import { useJawort } from "./jawort";
import { Knopf } from "./Knopf";

/** Answers what somebody else has asked. */
export function Antwortknopf({
  onClick,
  ...rest
}: Omit<ComponentProps<typeof Knopf>, "onClick"> & { onClick: () => unknown }) {
  const { knopf } = useJawort(onClick);
  return <Knopf {...rest} {...knopf} />;
}
