import { randomUUID } from "node:crypto";
import type { AppContext } from "@korvane/protocol";
import type { StandIns } from "./features/StandIns.ts";
import { AgentLog } from "./ground/surroundings/AgentLog.ts";
import { type AgentSettings, readAgentSettings } from "./ground/surroundings/agentSettings.ts";
import type { ParentLine } from "./ground/surroundings/keepEarlyMessages.ts";
import type { ReadWorkbook } from "./ground/surroundings/Surroundings.ts";
import { AgentProcess } from "./process/AgentProcess.ts";
import { createSurroundings } from "./process/createSurroundings.ts";
import { EmbeddedAgent } from "./process/EmbeddedAgent.ts";

export type { ReadWorkbook } from "./ground/surroundings/Surroundings.ts";
export type { EmbeddedAgent, TurnOutcome } from "./process/EmbeddedAgent.ts";

/** The host leaves the agent stopped after 0 and 1, and restarts it after any other code. */
const STATE_IN_DOUBT = 70;

export interface FailureSink {
  capture(error: unknown): void;
  flush(): Promise<unknown>;
}

/** The agent within another process, which runs its turns itself. It uses that process's environment, but this home. */
export async function embedAgent(parent: ParentLine, context: AppContext, home: string): Promise<EmbeddedAgent> {
  const settings = { ...readAgentSettings(process.env), home };
  const log = new AgentLog(home, Date.now);
  const reportDefect = (error: unknown) => log.failure("unexpected error", error);
  const outside = { settings, log, reportDefect, now: Date.now, newId: randomUUID, exit: process.exit };
  return new EmbeddedAgent(parent, createSurroundings(outside), await loadStandIns(settings), context);
}

/** Makes this process the agent. Resolves once it takes requests; only a failed start rejects. */
export async function runGateway(
  parent: ParentLine,
  failures: FailureSink,
  readWorkbook?: ReadWorkbook,
): Promise<void> {
  const settings = readAgentSettings(process.env);
  const log = new AgentLog(settings.home, Date.now);
  const reportDefect = (error: unknown) => {
    log.failure("unexpected error", error);
    failures.capture(error);
  };
  const outside = { readWorkbook, settings, log, reportDefect, now: Date.now, newId: randomUUID, exit: process.exit };
  const agent = new AgentProcess(parent, createSurroundings(outside), await loadStandIns(settings));
  await agent.start();

  // Rejections that nobody handles arrive here too.
  process.on("uncaughtException", (error) => {
    reportDefect(error);
    agent.abandon();
    void failures.flush().finally(() => process.exit(STATE_IN_DOUBT));
  });
  // The main process may vanish without a word; the shell then ends this one.
  process.on("exit", (code) => {
    if (code === 0) agent.close();
  });
}

async function loadStandIns(settings: AgentSettings): Promise<StandIns | undefined> {
  if (!settings.isScripted) return undefined;
  // A file of its own in the build, which a release leaves out.
  return (await import("./scripted/createStandIns.ts")).createStandIns(settings);
}
