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
}

const NO_FRAME: HandoffFrame = {
  loading: false,
  forbidden: false,
  iframeUrl: null,
  handoffStartedAt: null,
  error: null,
};
const LOADING_FRAME: HandoffFrame = { ...NO_FRAME, loading: true };

/** The address for a frame that shows a page of the console, signed in. It is made anew for another company. */
export function useWebAdminHandoffFrame(path: string | null, testTag?: string | null): HandoffFrame {
  const companyId = useAppState(({ session }) => session.companyId);
  const [frame, setFrame] = useState(path ? LOADING_FRAME : NO_FRAME);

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
  }, [path, testTag, companyId]);

  return frame;
}

async function handOff(path: string, testTag: string | null | undefined, startedAt: number): Promise<HandoffFrame> {
  try {
    const iframeUrl = await createHandoffUrl(buildWebAdminPath(path, testTag));
    return { ...NO_FRAME, iframeUrl, handoffStartedAt: startedAt };
  } catch (error) {
    return { ...NO_FRAME, forbidden: error instanceof HttpError && error.status === 403, error };
  }
}

function resultOf({ iframeUrl, forbidden }: HandoffFrame) {
  if (iframeUrl) return "success";
  return forbidden ? "forbidden" : "error";
}
