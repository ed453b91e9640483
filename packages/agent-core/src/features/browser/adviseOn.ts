import type { Wording } from "../../ground/model/wording.ts";
import { BrowserCallError } from "./BrowserLine.ts";

/** Adds what the model can do about it. The main process, which words the error, doesn't know the agent's tools. */
export function adviseOn(error: unknown, say: Wording): never {
  const code = error instanceof BrowserCallError && error.code;
  const advice =
    code === "FILE_NEEDED" ? say("browser.askForFile") : code === "PAGE_NOT_FOUND" && say("browser.chooseTab");
  throw advice ? new Error(`${Object(error).message}. ${advice}`, { cause: error }) : error;
}
