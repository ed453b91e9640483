import { useEffect } from "react";
import { translate } from "../../i18n/i18n.ts";
import { toast } from "../../ui-kit/feedback/toast.ts";
import { endSignIn } from "../sign-in/signInFlow.ts";
import { getAppState, useAppState, useAppStateStore } from "../state/useAppStateStore.ts";
import { useCompanySwitchStore } from "../state/useCompanySwitchStore.ts";
import { useWorkbenchStatus } from "../state/workbenchStatus.ts";
import { isAwaitingFirstContext } from "./ColdStartMask.tsx";

const SIGN_IN_TIMEOUT_MS = 30_000;
const AGENT_READY_TIMEOUT_MS = 15_000;
const COMPANY_SWITCH_TIMEOUT_MS = 30_000;

/** Ends a sign-in, a cold start or a company switch that takes too long. */
export function useStartupTimeouts(): void {
  const switchTarget = useCompanySwitchStore((store) => store.switchingTargetCompanyId);
  useTimeLimit(useWorkbenchStatus().kind === "signing-in", SIGN_IN_TIMEOUT_MS, giveUpSignIn);
  useTimeLimit(useAppState(isAwaitingFirstContext), AGENT_READY_TIMEOUT_MS, giveUpColdStart);
  useTimeLimit(switchTarget, COMPANY_SWITCH_TIMEOUT_MS, giveUpCompanySwitch);
}

/** The time runs while there is something to wait for, and anew when that becomes something else. */
function useTimeLimit(awaited: string | boolean | null, limitMs: number, giveUp: () => void): void {
  useEffect(() => {
    if (!awaited) return;
    const timer = setTimeout(giveUp, limitMs);
    return () => clearTimeout(timer);
  }, [awaited, limitMs, giveUp]);
}

function giveUpSignIn(): void {
  endSignIn("idle");
  // A committed session only waits for the word on access, which has a time limit and screens of its own.
  if (!getAppState().session.authenticated) toast.error(translate("loginFailedPleaseSignInAgain"));
}

function giveUpColdStart(): void {
  useAppStateStore.getState().dismissColdStartMask();
  if (!getAppState().agentTrouble) toast.warning(translate("agentDisconnectedAttemptingReconnect"));
}

function giveUpCompanySwitch(): void {
  useCompanySwitchStore.getState().failSwitch(translate("switchCompanyFailed"));
}
