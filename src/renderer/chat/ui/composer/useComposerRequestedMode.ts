import { useState } from "react";
import { useLatest } from "../../../ui-kit/useLatest.ts";
import type { ChatComposerProps } from "./ChatComposerProps.ts";

/** Plan mode, held by the host if that wants to. Sending doesn't end it. */
export function useComposerRequestedMode({ requestedMode: hostMode, onRequestedModeChange }: ChatComposerProps) {
  const [ownMode, setOwnMode] = useState<"plan">();
  const requestedMode = onRequestedModeChange ? hostMode : ownMode;
  /** Up to date before the next drawing, for a send or a draft in the same moment. */
  const latestMode = useLatest(requestedMode);

  function setRequestedMode(mode: "plan" | undefined): void {
    latestMode.current = mode;
    (onRequestedModeChange ?? setOwnMode)(mode);
  }

  return { requestedMode, latestMode, setRequestedMode };
}
