import { union, xor } from "es-toolkit";
import { useState } from "react";

/** Which rows of a list are open. Some open by themselves when they arrive, and again whenever the list changes. */
export function useOpenRows(list: unknown, selfOpeningIds: string[]) {
  const [{ openIds, seenList }, setState] = useState<{ openIds: string[]; seenList: unknown }>({
    openIds: [],
    seenList: undefined,
  });
  // Not in an effect, after which they would be seen closed first.
  if (list !== seenList) setState({ openIds: union(openIds, selfOpeningIds), seenList: list });
  return {
    isOpen: (id: string) => openIds.includes(id),
    toggle: (id: string) => setState({ openIds: xor(openIds, [id]), seenList }),
  };
}
