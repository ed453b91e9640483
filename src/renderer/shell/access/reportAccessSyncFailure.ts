import { CheckError } from "@korvane/protocol";
import { raceWithTimeout } from "#shared/failures/raceWithTimeout.ts";
import { collectDebugImages, pageReporter } from "../../telemetry/pageReporter.ts";
import type { SessionScope } from "../state/sessionScope.ts";
import type { AccessSyncFailureKind } from "./AccessSyncState.ts";

interface AccessSyncFailure extends SessionScope {
  failureKind: AccessSyncFailureKind;
  occurrenceId: string;
}

const OFFER_TIMEOUT_MS = 1000;

/** A failure during a company switch is the main process's to report; any other is reported here. */
export async function reportAccessSyncFailure(error: Error, failure: AccessSyncFailure): Promise<void> {
  const offer = new AbortController();
  const accepted = await raceWithTimeout(() => offerToCompanySwitch(error, failure, offer.signal), OFFER_TIMEOUT_MS);
  offer.abort();
  if (accepted) return;

  const { accountId, companyId, failureKind, occurrenceId } = failure;
  const isContract = failureKind === "schema";
  pageReporter.report(error, {
    component: "access",
    operation: "access_refresh",
    stage: "auth_me",
    code: isContract ? "SCHEMA_PARSE_FAILED" : "ACCESS_CONTEXT_FAILED",
    kind: isContract ? "contract_failure" : "operation_failure",
    occurrenceId,
    context: {
      ...failure,
      sourceContext: { accountId, companyId },
      schema: "AccessContextResponse",
      ...issuesOf(error),
    },
  });
}

async function offerToCompanySwitch(error: Error, failure: AccessSyncFailure, signal: AbortSignal): Promise<boolean> {
  const attempt = await window.authAPI.getCompanySwitchDiagnostic();
  if (attempt?.accountId !== failure.accountId || attempt.targetCompanyId !== failure.companyId) return false;
  const agent = await window.agentAPI.getContextState();
  if (signal.aborted) return false;
  return window.authAPI.acknowledgeCompanySwitch({
    attemptId: attempt.attemptId,
    companyId: attempt.targetCompanyId,
    contextReady: agent.contextReady,
    generation: agent.contextLifecycleGeneration,
    portConnected: window.agentAPI.getPortHealth().connected,
    accessStatus: "error",
    failureKind: failure.failureKind,
    errorName: error.name,
    errorStack: error.stack,
    errorMessage: error.message,
    debugImages: collectDebugImages(error),
    ...issuesOf(error),
  });
}

function issuesOf(error: Error) {
  return error instanceof CheckError ? { issues: error.issues } : {};
}
