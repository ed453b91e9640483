import type { MouseEvent } from "react";

type Click = Pick<MouseEvent, "detail">;

/** For what takes itself away, as a tab does: the second click hits the next one. Whoever goes on clicking means that, too. */
export const endsDoubleClick = ({ detail }: Click): boolean => detail === 2;

/** For what makes room for something unread, as a card does: no further click in a row can mean that. */
export const isRepeatedClick = ({ detail }: Click): boolean => detail > 1;
