/*
 * Gives the strip its layout from the store's state, the observed width and the measured tags.
 * Each result becomes the previous layout of the next, so that hidden tabs return in order and
 * only with room to spare.
 */
import { isEqual } from "es-toolkit";
import { type RefObject, useCallback, useLayoutEffect, useMemo, useRef } from "react";
import { useObservedWidth } from "../../../ui-kit/useObservedWidth.ts";
import { useWorkspaceTabsStore } from "../../tabs/useWorkspaceTabsStore.ts";
import { groupTagLabel } from "../groupTagLabel.ts";
import { layOutTabStrip, type PaddedStripLayout } from "./layOutTabStrip.ts";
import { useTagWidths } from "./useTagWidths.ts";

/** No layout until the strip has been measured; then the same object for as long as nothing in it changes. */
export function useTabStripLayout(strip: RefObject<HTMLElement | null>) {
  const state = useWorkspaceTabsStore();
  const stripWidth = useObservedWidth(strip);
  const widthOfLabel = useTagWidths(strip);
  const { groupsByKey } = state;
  const tagWidthOf = useCallback(
    (key: string) => widthOfLabel(groupTagLabel(groupsByKey[key])),
    [widthOfLabel, groupsByKey],
  );

  const shown = useRef<PaddedStripLayout>(undefined);
  const layout = useMemo(() => {
    const next = stripWidth === undefined ? undefined : layOutTabStrip(state, stripWidth, tagWidthOf, shown.current);
    return isEqual(next, shown.current) ? shown.current : next;
  }, [state, stripWidth, tagWidthOf]);
  // Written after the commit and not while rendering, so a render that React throws away can't
  // change the overflow stack that the next one starts from.
  useLayoutEffect(() => {
    shown.current = layout;
  }, [layout]);
  return { layout, tagWidthOf };
}
