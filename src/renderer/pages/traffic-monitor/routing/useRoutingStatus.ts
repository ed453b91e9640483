import { isEqual } from "es-toolkit";
import { useEffect, useState } from "react";
import type { MonitoredRoutingStatus } from "#shared/browser-mode/routingMonitorRecords.ts";

interface RoutingState {
  status: MonitoredRoutingStatus | null;
  /** A request of this window has failed, under the scope that still holds. */
  hasFailed: boolean;
}

/** Answers and pushes may overtake each other; their sequence decides. */
export function useRoutingStatus(): RoutingState & { refresh(): void } {
  const [state, setState] = useState<RoutingState>({ status: null, hasFailed: false });

  useEffect(() => {
    function take(status: MonitoredRoutingStatus) {
      setState((held) => {
        if (held.status && status.sequence < held.status.sequence) return held;
        return { status, hasFailed: held.hasFailed && isEqual(status.scope, held.status?.scope ?? null) };
      });
    }
    const stop = window.browserModeAPI.onTrafficRoutingStatus(take);
    window.browserModeAPI
      .getTrafficRoutingStatus()
      .then(take, () => setState((held) => (held.status ? held : { ...held, hasFailed: true })));
    return stop;
  }, []);

  function refresh() {
    const scope = state.status?.scope;
    setState((held) => ({ ...held, hasFailed: false }));
    window.browserModeAPI
      .refreshTrafficRouting()
      .catch(() => setState((held) => (isEqual(held.status?.scope, scope) ? { ...held, hasFailed: true } : held)));
  }

  return { ...state, refresh };
}
