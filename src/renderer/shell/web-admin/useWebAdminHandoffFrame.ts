import { useEffect, useState } from "react";
import { trackTelemetryEvent } from "../../telemetry/trackTelemetryEvent.ts";
import { HttpError } from "../http/apiErrors.ts";
import { useAppState } from "../state/useAppStateStore.ts";
import { buildWebAdminPath, createHandoffUrl } from "./webAdminHandoff.ts";

/** Neither loading nor with an address: the handoff has failed, or there is no path. */
export interface HandoffFrame {
  loading: boolean;
  forbidden: boolean;
  iframeUrl: string | null;
  /** On the clock of `performance.now()`. */
  handoffStartedAt: number | null;
  error: unknown;
  retry(): void;
}

type HandoffOutcome = Omit<HandoffFrame, "retry">;

const NO_FRAME: HandoffOutcome = {
  loading: false,
  forbidden: false,
  iframeUrl: null,
  handoffStartedAt: null,
  error: null,
};
const LOADING_FRAME: HandoffOutcome = { ...NO_FRAME, loading: true };

/**
 * The address for a frame that shows a page of the console, signed in. It is made anew for another company. What has
 * failed is tried again by `retry`, and whenever `openedAt` tells that the user has opened the page once more.
 */
export function useWebAdminHandoffFrame(
  path: string | null,
  { testTag, openedAt }: { testTag?: string | null; openedAt?: number } = {},
): HandoffFrame {
  const companyId = useAppState(({ session }) => session.companyId);
  const [frame, setFrame] = useState(path ? LOADING_FRAME : NO_FRAME);
  const [attempt, setAttempt] = useState({ count: 0, openedAt });
  const retry = () => setAttempt({ count: attempt.count + 1, openedAt });
  if (openedAt !== attempt.openedAt) setAttempt({ count: attempt.count + (frame.error ? 1 : 0), openedAt });

  // biome-ignore lint/correctness/useExhaustiveDependencies: another attempt is the reason, not an input
  useEffect(() => {
    if (!path || !companyId) return setFrame(NO_FRAME);
    let isSuperseded = false;
    const startedAt = performance.now();
    setFrame(LOADING_FRAME);
    void handOff(path, testTag, startedAt).then((next) => {
      if (isSuperseded) return;
      setFrame(next);
      trackTelemetryEvent("desktop_handoff_session_created", {
        duration_ms: Math.round(performance.now() - startedAt),
        result: resultOf(next),
      });
    });
    return () => {
      isSuperseded = true;
    };
  }, [path, testTag, companyId, attempt.count]);

  return { ...frame, retry };
}

async function handOff(path: string, testTag: string | null | undefined, startedAt: number): Promise<HandoffOutcome> {
  try {
    const iframeUrl = await createHandoffUrl(buildWebAdminPath(path, testTag));
    return { ...NO_FRAME, iframeUrl, handoffStartedAt: startedAt };
  } catch (error) {
    return { ...NO_FRAME, forbidden: error instanceof HttpError && error.status === 403, error };
  }
}

function resultOf({ iframeUrl, forbidden }: HandoffOutcome) {
  if (iframeUrl) return "success";
  return forbidden ? "forbidden" : "error";
}
