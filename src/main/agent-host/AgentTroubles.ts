import { findStorageTrouble } from "@korvane/files";
import { isEqual } from "es-toolkit";
import { AgentSilentError } from "#shared/agent/agentErrors.ts";
import type { AgentTrouble } from "#shared/agent/agentStates.ts";
import { IpcChannels } from "#shared/channels/IpcChannels.ts";
import { errorMessage } from "#shared/errorMessage.ts";
import type { KeeperOutcome } from "../auth/session/AgentContextKeeper.ts";
import type { HostSurroundings } from "./HostSurroundings.ts";
import type { AgentSupervisorState } from "./process/AgentSupervisor.ts";

/** Why the agent doesn't serve, whenever that won't pass within a moment. The windows hear of each change. */
export class AgentTroubles {
  private trouble: AgentTrouble | null = null;

  constructor(private readonly options: Pick<HostSurroundings, "broadcast" | "log"> & { korvaneHome: string }) {}

  get current(): AgentTrouble | null {
    return this.trouble;
  }

  /** `lastWords` is what the process wrote to its standard error. A crash is no trouble: a restart follows. */
  followProcess(event: AgentSupervisorState, lastWords: string[]): void {
    const detail = lastWords.findLast((line) => /^\S.*Error\b/.test(line)) ?? "";
    if (event.state === "degraded") this.blameDiskOr("degraded", detail);
    else if (event.state === "stopped" && event.graceful) this.blameDiskOr("exited", detail);
  }

  /** One that never gets ready is started again for ever, and would never be told of otherwise. */
  noteSilence(): void {
    this.set({ kind: "unresponsive", detail: "" });
  }

  followContext(outcome: KeeperOutcome): void {
    if (outcome.status !== "failed") this.clear();
    else if (outcome.error instanceof AgentSilentError) this.noteSilence();
    else this.blameDiskOr("load-failed", errorMessage(outcome.error));
  }

  clear(): void {
    this.set(null);
  }

  private blameDiskOr(kind: AgentTrouble["kind"], detail: string): void {
    const { korvaneHome } = this.options;
    const ofDisk = findStorageTrouble(korvaneHome);
    this.set(ofDisk ? { kind: ofDisk, detail: korvaneHome } : { kind, detail });
  }

  private set(trouble: AgentTrouble | null): void {
    if (isEqual(trouble, this.trouble)) return;
    this.trouble = trouble;
    if (trouble) this.options.log.warn("[agent-setup] the agent is unavailable:", trouble);
    this.options.broadcast(IpcChannels.AGENT_TROUBLE, trouble);
  }
}
