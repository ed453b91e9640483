import { isSameContext } from "@korvane/protocol";
import { useEffect, useSyncExternalStore } from "react";
import { useSessionScope } from "../state/sessionScope.ts";
import { useAppState } from "../state/useAppStateStore.ts";
import { usePushedValue } from "./usePushedValue.ts";

/** Tells the main process how far the page is in the new company, until it calls the switch done. */
export function CompanySwitchAcknowledger() {
  const { authAPI, agentAPI } = window;
  const [attempt] = usePushedValue(authAPI.getCompanySwitchDiagnostic, authAPI.onCompanySwitchDiagnostic);
  const portConnected = useSyncExternalStore(agentAPI.onPortHealthChanged, () => agentAPI.getPortHealth().connected);
  const scope = useSessionScope();
  const hasAccess = useAppState(({ access }) => access.status === "ready");
  const contextReady = useAppState((appState) => appState.contextReady);
  const isOurs = attempt?.accountId === scope?.accountId && attempt?.targetCompanyId === scope?.companyId;
  const { attemptId, stage } = (isOurs && hasAccess && attempt) || {};

  useEffect(() => {
    if (!scope || !attemptId || !stage) return;
    let isOutdated = false;
    const acknowledge = async () => {
      const agent = await window.agentAPI.getContextState();
      if (isOutdated || !isSameContext(agent.agentContext, scope)) return;
      await window.authAPI.acknowledgeCompanySwitch({
        attemptId,
        companyId: scope.companyId,
        contextReady: contextReady && agent.contextReady,
        generation: agent.contextLifecycleGeneration,
        portConnected,
        accessStatus: "ready",
      });
    };
    // This is only a diagnostic, and the main process notices by itself when it stays away.
    acknowledge().catch(() => {});
    return () => {
      isOutdated = true;
    };
  }, [scope, attemptId, stage, contextReady, portConnected]);

  return null;
}
