import { type MouseEvent, useRef } from "react";

type Click = Pick<MouseEvent, "detail">;

/** For what takes itself away, as a tab does: the second click hits the next one. Whoever goes on clicking means that, too. */
export const endsDoubleClick = ({ detail }: Click): boolean => detail === 2;

/** For what makes room for something unread, as a card does: no further click in a row can mean that. */
export const isRepeatedClick = ({ detail }: Click): boolean => detail > 1;

/**
 * For what appears under the pointer and may delete, as a dialog does. Until it has had a first click of its own, those in a
 * row with the one that has opened it do nothing there. The handler is for the element around all of it.
 */
export function useOwnClicks(): (click: MouseEvent) => void {
  const hasOwn = useRef(false);
  return (click) => {
    hasOwn.current ||= !isRepeatedClick(click);
    if (hasOwn.current) return;
    click.preventDefault();
    click.stopPropagation();
  };
}
