import { rmSync } from "node:fs";
import { join } from "node:path";
import { replaceFileSync } from "@korvane/files";
import type { AgentHttpConfig } from "#shared/agent/agentStates.ts";
import type { BrowserServer } from "../browser-mode/network/server/BrowserServer.ts";
import type { HostSurroundings } from "./HostSurroundings.ts";
import type { Sidecar } from "./langGraphSidecar.ts";
import { logFailureOf } from "./logFailureOf.ts";

export interface ListenerAnnouncerOptions extends Pick<HostSurroundings, "getReadyContext" | "log"> {
  korvaneHome: string;
  browserMode: { browserServer: Pick<BrowserServer, "setChatConfig" | "clearChatConfig"> };
  /** Null unless it is enabled. */
  sidecar: Sidecar | null;
}

/**
 * Tells the browser server and the sidecar where the agent's HTTP listener is. The sidecar learns it from a file,
 * which is written and removed synchronously, so that a slow write can't bring back the token of a dead agent.
 */
export class ListenerAnnouncer {
  private readonly descriptorPath: string;

  constructor(private readonly options: ListenerAnnouncerOptions) {
    this.descriptorPath = join(options.korvaneHome, "dev", "langgraph-agent-http.json");
  }

  announce(config: AgentHttpConfig): void {
    const message = "[agent-setup] failed to write langgraph agent descriptor:";
    void logFailureOf(() => this.handOver(config), this.options.log, message);
  }

  withdraw(): void {
    this.options.browserMode.browserServer.clearChatConfig();
    this.removeDescriptor();
  }

  removeDescriptor(): void {
    try {
      rmSync(this.descriptorPath, { force: true });
    } catch (error) {
      this.options.log.error("[agent-setup] failed to clear langgraph agent descriptor:", error);
    }
  }

  private async handOver(config: AgentHttpConfig): Promise<void> {
    const { browserMode, sidecar, getReadyContext, log } = this.options;
    browserMode.browserServer.setChatConfig({ chatServerPort: config.port, chatToken: config.token });
    log.info("[agent-setup] setChatConfig done");
    // The file holds the token, so it exists only for the one reader that it has.
    if (!sidecar) return;
    replaceFileSync(this.descriptorPath, JSON.stringify(config), { mode: 0o600 });
    await sidecar.syncContext(getReadyContext());
    sidecar.start();
  }
}
