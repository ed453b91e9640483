import type { ChatTurnMode } from "@korvane/protocol";
import { useCallback, useEffect, useId } from "react";
import { useComposerModes } from "../../runtime/ChatRuntimeProvider.tsx";

/**
 * Plan mode belongs to its session and outlasts the visit. A new session takes it along when it gets its id. With
 * `sharesDraft`, a new session leaves its mode to the next one, as it does its words.
 */
export function useRequestedMode(sessionId: string | null, sharesDraft: boolean) {
  const { modes, setMode, clearModes, migrateMode } = useComposerModes();
  const ownId = useId();
  const draftKey = `draft:${sharesDraft ? "new" : ownId}`;
  const key = sessionId ? `session:${sessionId}` : draftKey;
  useEffect(() => migrateMode(draftKey, key), [migrateMode, draftKey, key]);

  const setRequestedMode = useCallback(
    (mode?: ChatTurnMode | null) => (mode ? setMode(key, mode) : clearModes([key, draftKey])),
    [setMode, clearModes, key, draftKey],
  );
  return { requestedMode: modes.get(key) ?? modes.get(draftKey), setRequestedMode };
}
