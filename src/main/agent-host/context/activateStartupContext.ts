import { type AppContext, isSameContext } from "@korvane/protocol";
import { activates } from "#shared/agent/activates.ts";
import { IpcChannels } from "#shared/channels/IpcChannels.ts";
import type { FailureReport } from "#shared/failures/FailureReporter.ts";
import type { HostSurroundings } from "../HostSurroundings.ts";
import type { AgentStart } from "../process/AgentReadyHandshake.ts";
import type { SupervisorClient } from "../requests/SupervisorClient.ts";
import type { ContextReadiness } from "./ContextReadiness.ts";

export interface StartupActivationOptions extends HostSurroundings {
  client: Pick<SupervisorClient, "switchContext">;
  readiness: Pick<ContextReadiness, "updateToken">;
  getReadyAccessToken(): string | null;
  /** Resolves when no sign-in, switch or sign-out is under way. */
  whenSessionSettled(): Promise<void>;
  isShuttingDown(): boolean;
  /** False once the process that this start is about has ended. */
  isRunning(): boolean;
}

const STARTUP = { component: "agent", operation: "startup" };
const CONTEXT_FAILED = { ...STARTUP, stage: "context_activation", code: "AGENT_STARTUP_CONTEXT_FAILED" };
const TOKEN_FAILED = { ...STARTUP, stage: "token_sync", code: "AGENT_STARTUP_TOKEN_FAILED" };

/** Brings an agent that has just started to the signed-in user's context, then tells the windows that it is up. */
export async function activateStartupContext(start: AgentStart, options: StartupActivationOptions): Promise<void> {
  const { getReadyContext, whenSessionSettled, isShuttingDown, isRunning, broadcast, now } = options;
  // A change of the session talks to the agent too. In the middle of one, this would lead the agent back.
  const mayGoOn = () => whenSessionSettled().then(() => isRunning() && !isShuttingDown());
  if (!(await mayGoOn())) return;
  const context = getReadyContext();
  if (context) {
    const isStillWanted = async () => (await mayGoOn()) && isSameContext(getReadyContext(), context);
    if (!(await loadContext(context, start, options)) || !(await isStillWanted())) return;
    if (!(await bindToken(context, start, options)) || !(await isStillWanted())) return;
  }
  broadcast(IpcChannels.AGENT_GATEWAY, { type: "ready", ...start, ts: now() }, { quiet: true });
}

async function loadContext(expectedContext: AppContext, start: AgentStart, options: StartupActivationOptions) {
  try {
    const activation = await options.client.switchContext({ ...expectedContext, reason: "desktop.startup" });
    if (activates(activation, expectedContext)) return true;
    const error = new Error("Agent startup context activation did not succeed");
    const context = { expectedContext, activation, pid: start.pid };
    const report = { ...CONTEXT_FAILED, kind: "state_failure", context };
    return fail("switchContext did not activate ready context", error, report, options);
  } catch (error) {
    return fail("switchContext failed:", error, { ...CONTEXT_FAILED, context: { expectedContext, ...start } }, options);
  }
}

async function bindToken(expectedContext: AppContext, { pid }: AgentStart, options: StartupActivationOptions) {
  const accessToken = options.getReadyAccessToken();
  // The session sends one as soon as it has it.
  if (!accessToken) return true;
  try {
    const { status } = await options.readiness.updateToken({ accessToken, expectedContext });
    if (status === "updated") return true;
    const error = new Error("Agent startup token was not bound to its context");
    const report = { ...TOKEN_FAILED, kind: "state_failure", context: { expectedContext, status, pid } };
    return fail("updateToken did not bind ready context", error, report, options);
  } catch (error) {
    return fail("updateToken failed:", error, { ...TOKEN_FAILED, context: { expectedContext, pid } }, options);
  }
}

function fail(what: string, error: unknown, report: FailureReport, options: StartupActivationOptions): false {
  // A shutdown rejects whatever waits for the agent; that is no failure of the start.
  if (options.isShuttingDown()) return false;
  options.log.error(`[agent-setup] ${what}`, error);
  options.reporter.report(error, report);
  return false;
}
