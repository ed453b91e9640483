import { useState } from "react";

/**
 * Whether the pointer or the focus has ever been in a row, which gets the handlers for that. What shows only then can wait
 * until then: a menu and a few tooltips take longer to mount than all else in a row. Afterwards they stay, open or not.
 */
export function useReached() {
  const [wasReached, setReached] = useState(false);
  const reach = () => setReached(true);
  return { wasReached, reaching: { onPointerEnter: reach, onFocus: reach } };
}
