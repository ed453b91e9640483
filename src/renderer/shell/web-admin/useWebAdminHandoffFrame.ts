import { useEffect, useState } from "react";
import { trackTelemetryEvent } from "../../telemetry/trackTelemetryEvent.ts";
import { HttpError } from "../http/apiErrors.ts";
import { useLastingState } from "../state/lastingState.tsx";
import { useAppState } from "../state/useAppStateStore.ts";
import { hasConsoleFrame } from "./consoleFrames.ts";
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
 * The address for a frame that shows a page of the console, signed in. It is made anew for another company, but not
 * when an agent restart mounts the pages anew: by `name` the page finds its frame again. Another `version` says that the
 * console has another page there by now. What has failed is tried again by `retry`, and whenever `openedAt` tells that the
 * user has opened the page once more.
 */
export function useWebAdminHandoffFrame(
  name: string,
  path: string | null,
  { openedAt, version }: { openedAt?: number; version?: number } = {},
): HandoffFrame {
  const companyId = useAppState(({ session }) => session.companyId);
  const request = path && companyId ? JSON.stringify([path, companyId, version]) : null;
  const [made, setMade] = useLastingState<{ request: string | null; frame: HandoffOutcome }>(`console-page:${name}`, {
    request: null,
    frame: path ? LOADING_FRAME : NO_FRAME,
  });
  const [lostUrl] = useState(() => (hasConsoleFrame(made.frame.iframeUrl ?? "") ? null : made.frame.iframeUrl));
  const frame = lostUrl && made.frame.iframeUrl === lostUrl ? LOADING_FRAME : made.frame;
  const [attempt, setAttempt] = useState({ count: 0, openedAt });
  const retry = () => setAttempt({ count: attempt.count + 1, openedAt });
  if (openedAt !== attempt.openedAt) setAttempt({ count: attempt.count + (frame.error ? 1 : 0), openedAt });

  // biome-ignore lint/correctness/useExhaustiveDependencies: another request or attempt is the reason
  useEffect(() => {
    const setFrame = (next: HandoffOutcome) => setMade({ request, frame: next });
    if (!path || !request) return setFrame(NO_FRAME);
    if (frame.iframeUrl && made.request === request) return;
    let isSuperseded = false;
    const startedAt = performance.now();
    setFrame(LOADING_FRAME);
    void handOff(path, startedAt).then((next) => {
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
  }, [request, attempt.count]);

  return { ...frame, retry };
}

async function handOff(path: string, startedAt: number): Promise<HandoffOutcome> {
  try {
    const iframeUrl = await createHandoffUrl(buildWebAdminPath(path));
    return { ...NO_FRAME, iframeUrl, handoffStartedAt: startedAt };
  } catch (error) {
    return { ...NO_FRAME, forbidden: error instanceof HttpError && error.status === 403, error };
  }
}

function resultOf({ iframeUrl, forbidden }: HandoffOutcome) {
  if (iframeUrl) return "success";
  return forbidden ? "forbidden" : "error";
}
