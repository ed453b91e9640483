import type { TextKey, Wording } from "../../ground/model/wording.ts";
import { BrowserCallError } from "./BrowserLine.ts";

const ADVICE: Partial<Record<string, TextKey>> = {
  FILE_NEEDED: "browser.askForFile",
  PAGE_NOT_FOUND: "browser.chooseTab",
  LEADS_AWAY: "browser.openBeside",
};

/** Adds what the model can do about it. The main process, which words the error, doesn't know the agent's tools. */
export function adviseOn(error: unknown, say: Wording): never {
  const advice = error instanceof BrowserCallError && ADVICE[error.code];
  throw advice ? new Error(`${Object(error).message}. ${say(advice)}`, { cause: error }) : error;
}
