import { useEffect, useState } from "react";
import { trackTelemetryEvent } from "../../telemetry/trackTelemetryEvent.ts";
import { HttpError } from "../http/apiErrors.ts";
import { useAppState } from "../state/useAppStateStore.ts";
import { buildWebAdminPath, createHandoffUrl } from "./webAdminHandoff.ts";

/** Neither loading nor with an address: it was refused, has failed, or there is no path. */
interface FrameState {
  loading: boolean;
  forbidden: boolean;
  /** For any other reason than a refusal. Another attempt may succeed. */
  failed: boolean;
  iframeUrl: string | null;
  /** On the clock of `performance.now()`. */
  handoffStartedAt: number | null;
  error: unknown;
}

export interface HandoffFrame extends FrameState {
  retry(): void;
}

const NO_FRAME: FrameState = {
  loading: false,
  forbidden: false,
  failed: false,
  iframeUrl: null,
  handoffStartedAt: null,
  error: null,
};
const LOADING_FRAME: FrameState = { ...NO_FRAME, loading: true };

/** The address for a frame that shows a page of the console, signed in. It is made anew for another company. */
export function useWebAdminHandoffFrame(path: string | null, testTag?: string | null): HandoffFrame {
  const companyId = useAppState(({ session }) => session.companyId);
  const [frame, setFrame] = useState(path ? LOADING_FRAME : NO_FRAME);
  const [attempt, setAttempt] = useState(0);

  // biome-ignore lint/correctness/useExhaustiveDependencies: each attempt makes the address anew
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
  }, [path, testTag, companyId, attempt]);

  return { ...frame, retry: () => setAttempt(attempt + 1) };
}

async function handOff(path: string, testTag: string | null | undefined, startedAt: number): Promise<FrameState> {
  try {
    const iframeUrl = await createHandoffUrl(buildWebAdminPath(path, testTag));
    return { ...NO_FRAME, iframeUrl, handoffStartedAt: startedAt };
  } catch (error) {
    const forbidden = error instanceof HttpError && error.status === 403;
    return { ...NO_FRAME, forbidden, failed: !forbidden, error };
  }
}

function resultOf({ iframeUrl, forbidden }: FrameState) {
  if (iframeUrl) return "success";
  return forbidden ? "forbidden" : "error";
}
