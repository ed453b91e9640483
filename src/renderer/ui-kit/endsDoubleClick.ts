import type { MouseEvent } from "react";

/** Where the first click removes something, this one hits what comes next. Whoever goes on clicking means it. */
export const endsDoubleClick = ({ detail }: Pick<MouseEvent, "detail">): boolean => detail === 2;
