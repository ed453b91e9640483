import type { BiModuleSnapshot } from "@korvane/protocol";

/** What a board's page tells its script. */
export interface BoardFrameSetup {
  /** The only origin that the script talks to. */
  applicationOrigin: string;
  /** How the board treats the application: all but "ready" play a board that can't hand over a card. */
  manner: "ready" | "loading" | "old" | "silent";
  title: string;
  capabilities: readonly string[];
  modules: BiModuleSnapshot[];
}
