import { randomUUID } from "node:crypto";
import type { ParentPort } from "@korvane/shell/helper";
import type { TurnModel } from "../ground/model/TurnModel.ts";
import { AgentLog } from "../ground/surroundings/AgentLog.ts";
import { type AgentSettings, readAgentSettings } from "../ground/surroundings/agentSettings.ts";
import { keepEarlyMessages } from "../ground/surroundings/keepEarlyMessages.ts";
import type { ReadWorkbook } from "../ground/surroundings/Surroundings.ts";
import { AgentProcess } from "../process/AgentProcess.ts";
import { createSurroundings } from "../process/createSurroundings.ts";
import { createStandIns } from "../scripted/createStandIns.ts";

export interface TestAgentOptions extends Partial<AgentSettings> {
  home: string;
  model?: TurnModel;
  readWorkbook?: ReadWorkbook;
  clock?: () => number;
  newId?: () => string;
  /** The agent has ended itself. With the in-memory shell: `(code) => shell.test.exitHelper("korvane-agent", code)`. */
  onExit?: (code: number) => unknown;
}

export interface AgentInThisProcess {
  /** A helper script for the in-memory shell. Each start ends the agent before it, as a kill would. */
  script(parent: ParentPort): Promise<void>;
  /** Call it before removing the home. Throws the first bug that the agent met. */
  kill(): void;
}

/** The gateway's own code without a process around it. Pauses take no time unless `speed` says so. */
export function agentInThisProcess(options: TestAgentOptions): AgentInThisProcess {
  const { clock: now = Date.now, newId = randomUUID, model, readWorkbook, onExit, ...given } = options;
  const settings = { ...readAgentSettings({ KORVANE_HOME: given.home }), speed: 0, isScripted: true, ...given };
  const defects: unknown[] = [];
  let agent: AgentProcess | undefined;
  return {
    script(parent) {
      agent?.abandon();
      const exit = (code: number) => {
        started.abandon();
        if (agent === started) onExit?.(code);
      };
      const log = new AgentLog(settings.home, now);
      const outside = {
        settings,
        log,
        model,
        readWorkbook,
        now,
        newId,
        exit,
        reportDefect: (error: unknown) => defects.push(error),
      };
      const standIns = settings.isScripted ? createStandIns(settings) : undefined;
      const surroundings = createSurroundings(outside);
      const started: AgentProcess = new AgentProcess(keepEarlyMessages(parent), surroundings, standIns);
      agent = started;
      return started.start();
    },
    kill() {
      agent?.abandon();
      if (defects.length > 0) throw defects[0];
    },
  };
}
