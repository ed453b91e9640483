/*
 * Listens to the supervisor's two event streams and turns what arrives into failure reports, stage
 * marks and broadcasts to the pages. A state event matters only when the state is degraded. A
 * gateway event is staged and broadcast whatever its type, and a crash is reported before that.
 * Both reports carry the last output of the process, read from the supervisor when the event
 * arrives and cut to a bounded length.
 */
import { IpcChannels } from "#shared/channels/IpcChannels.ts";
import type { HostSurroundings } from "../HostSurroundings.ts";
import type { AgentSupervisor } from "./AgentSupervisor.ts";

export const AGENT_LIFECYCLE = { component: "agent", operation: "lifecycle" };
const MAX_REPORTED_OUTPUT_LENGTH = 8000;

/** Tells the windows and the failure reporter what becomes of the agent process, to its very end. */
export function reportAgentLifecycle(supervisor: AgentSupervisor, surroundings: HostSurroundings): void {
  const { broadcast, reporter, companySwitchDiagnostics, now } = surroundings;
  function lastOutput() {
    const { stderrTail, stdoutTail } = supervisor.getProcessDiagnostics();
    return { stderrTail: joinForReport(stderrTail), stdoutTail: joinForReport(stdoutTail) };
  }

  supervisor.onState((event) => {
    if (event.state !== "degraded") return;
    reporter.report(new Error("Agent restart limit exceeded"), {
      ...AGENT_LIFECYCLE,
      stage: "degraded",
      code: "AGENT_DEGRADED",
      kind: "state_failure",
      context: { ...event, ...lastOutput() },
    });
    broadcast(IpcChannels.AGENT_DEGRADED, { reason: event.reason });
  });

  supervisor.onGatewayEvent((event) => {
    if (event.type === "crashed") {
      const spawnedAt = supervisor.getSpawnedAt();
      const switchAttempt = companySwitchDiagnostics.current();
      reporter.report(new Error("Agent process exited unexpectedly"), {
        ...AGENT_LIFECYCLE,
        stage: "process_exit",
        code: "AGENT_PROCESS_LOST",
        kind: "process_loss",
        context: { ...event, spawnedAt, uptimeMs: now() - spawnedAt, switchAttempt, ...lastOutput() },
      });
    }
    reporter.stage({ ...AGENT_LIFECYCLE, stage: event.type, code: "AGENT_LIFECYCLE", context: event });
    broadcast(IpcChannels.AGENT_GATEWAY, event, { quiet: true });
  });
}

function joinForReport(lines: string[]): string {
  const text = lines.join("\n");
  // Cuts from the front, because the end of the output is nearest to the failure. With 8,500
  // characters `dropped` is 500: the text from index 500 on is kept, and the marker line comes on
  // top of those 8,000.
  const dropped = text.length - MAX_REPORTED_OUTPUT_LENGTH;
  return dropped > 0 ? `…[truncated ${dropped} chars]\n${text.slice(dropped)}` : text;
}
