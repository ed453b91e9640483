import { useCallback } from "react";
import { useChatRuntimeRegistry } from "./ChatRuntimeProvider.tsx";

export interface RequestSession {
  sessionId: string | null;
  active: boolean;
}

/** Follows a request until its session is known. The function gives nothing for a request that no runtime has. */
export function useObserveRequestSession() {
  const registry = useChatRuntimeRegistry();
  return useCallback(
    (requestId: string, onChange: (session: RequestSession) => void): (() => void) | undefined => {
      const runtime = registry.getRuntimeByRequestId(requestId);
      if (!runtime) return undefined;
      const report = () => {
        const { sessionId, activeRequestId } = runtime.getSnapshot();
        if (sessionId) stop();
        onChange({ sessionId, active: activeRequestId !== null });
      };
      const stop = runtime.subscribe(report);
      report();
      return stop;
    },
    [registry],
  );
}
