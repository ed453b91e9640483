/*
 * Turns the outcome of bringing a new agent into its context into either a ready broadcast or a
 * logged and reported failure. An outcome that is neither done nor failed causes neither, so the
 * windows hear nothing of it from here. For a failure, the stage picks the code and the texts, and
 * the class of the error decides whether the agent's own answer goes into the report.
 */
import { AgentRefusedError } from "#shared/agent/agentErrors.ts";
import { IpcChannels } from "#shared/channels/IpcChannels.ts";
import type { KeeperOutcome } from "../../auth/session/AgentContextKeeper.ts";
import type { HostSurroundings } from "../HostSurroundings.ts";
import type { AgentStart } from "../process/AgentReadyHandshake.ts";

const FAILURES = {
  context: {
    report: { stage: "context_activation", code: "AGENT_STARTUP_CONTEXT_FAILED" },
    failed: "switchContext failed:",
    refused: "switchContext did not activate ready context",
    refusal: "Agent startup context activation did not succeed",
  },
  token: {
    report: { stage: "token_sync", code: "AGENT_STARTUP_TOKEN_FAILED" },
    failed: "updateToken failed:",
    refused: "updateToken did not bind ready context",
    refusal: "Agent startup token was not bound to its context",
  },
};

/** Tells the windows that a new agent is up and in its context, or the failure reporter why it didn't get there. */
export function announceStart(start: AgentStart, outcome: KeeperOutcome, surroundings: HostSurroundings): void {
  const { getReadyContext, broadcast, log, reporter, now } = surroundings;
  if (outcome.status === "done") {
    broadcast(IpcChannels.AGENT_GATEWAY, { type: "ready", ...start, ts: now() }, { quiet: true });
  }
  if (outcome.status !== "failed") return;

  const { stage, error } = outcome;
  const { report, failed, refused, refusal } = FAILURES[stage];
  const about = { component: "agent", operation: "startup", ...report };
  // The context is read now, when the failure is reported, so it can differ from the one that the
  // agent was asked to take.
  const context = { expectedContext: getReadyContext(), ...start };
  if (error instanceof AgentRefusedError) {
    // The context stage keeps the agent's whole answer in the report, the token stage only the
    // status in it.
    const evidence = stage === "context" ? { activation: error.answer } : { status: error.answer.status };
    log.error(`[agent-setup] ${refused}`, error);
    reporter.report(new Error(refusal), { ...about, kind: "state_failure", context: { ...context, ...evidence } });
  } else {
    log.error(`[agent-setup] ${failed}`, error);
    reporter.report(error, { ...about, context });
  }
}
