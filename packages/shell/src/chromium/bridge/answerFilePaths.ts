import { randomBytes } from "node:crypto";
import { type DevToolsSession, ignoreDevToolsError } from "../devtools/DevToolsPipe.ts";

/**
 * A page has no synchronous way to ask anybody, except by stopping at a breakpoint. Gives the source of a function that
 * does so, as text since a bundler would drop the statement and rename the variables. Its result is filled in while it
 * is stopped; every other stop goes on at once.
 */
export function answerFilePaths(page: DevToolsSession): string {
  // The scripts of embedded frames stop here too, and must not be able to pass for ours.
  const name = `filePath${randomBytes(16).toString("hex")}`;
  page.on("Debugger.paused", async ({ callFrames: [frame] }) => {
    // A file that was pasted or made by the page has no path, and the function answers "".
    if (frame?.functionName === name) await fillIn(page, frame.callFrameId).catch(ignoreDevToolsError);
    page.post("Debugger.resume");
  });
  return `function ${name}(file) { let path = ""; debugger; return path; }`;
}

async function fillIn(page: DevToolsSession, callFrameId: string): Promise<void> {
  const { result } = await page.send("Debugger.evaluateOnCallFrame", {
    callFrameId,
    expression: "file",
    objectGroup: "backtrace",
  });
  const { path } = await page.send("DOM.getFileInfo", { objectId: result.objectId });
  // Awaited: "resume" overtakes other commands, and this path would go to the next file that is asked for.
  await page.send("Debugger.evaluateOnCallFrame", { callFrameId, expression: `path = ${JSON.stringify(path)}` });
}
