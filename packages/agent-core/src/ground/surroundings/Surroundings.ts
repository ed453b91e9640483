import type { TurnModel } from "../model/TurnModel.ts";
import type { AgentLog } from "./AgentLog.ts";
import type { AgentSettings } from "./agentSettings.ts";
import type { PlayedFaults } from "./PlayedFaults.ts";

/** Gives the cells of a workbook as text, from that character on. Its sheets' sizes are in rows and columns. */
export type ReadWorkbook = (
  path: string,
  piece: { offset: number; length: number },
  signal: AbortSignal,
) => Promise<{ sheets: { name: string; rows: number; columns: number }[]; content: string; isWhole: boolean }>;

/** What differs between the real process and a test. */
export interface Outside {
  settings: AgentSettings;
  log: AgentLog;
  /** Answers instead of the one that the settings choose. */
  model?: TurnModel;
  readWorkbook?: ReadWorkbook;
  now(): number;
  newId(): string;
  exit(code: number): void;
  /** A bug that the agent survives: the asker gets an error, and we get this. */
  reportDefect(error: unknown): void;
}

export interface Surroundings extends Outside {
  faults: PlayedFaults;
  timestamp(): string;
  /** Scaled by the speed setting. Rejects when the signal aborts. */
  pause(ms: number, signal?: AbortSignal): Promise<void>;
}
