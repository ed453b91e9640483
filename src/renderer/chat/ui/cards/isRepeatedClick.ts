import type { MouseEvent } from "react";

/** The second click of a double click lands on the next card, which nobody has read yet. */
export const isRepeatedClick = ({ detail }: MouseEvent) => detail > 1;
