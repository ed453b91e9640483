import { type DevToolsSession, ignoreDevToolsError } from "../devtools/DevToolsPipe.ts";
import { FILE_PATH_FUNCTION } from "./bridgeWorldTerms.ts";

/**
 * A page has no synchronous way to ask anybody, except by stopping at a breakpoint. Written as text, since a bundler
 * would drop the statement and rename the variables.
 */
export const FILE_PATH_SOURCE = `function ${FILE_PATH_FUNCTION}(file) { let path = ""; debugger; return path; }`;

/** Fills in the path while that function is stopped, and lets every other stop go on at once. */
export function answerFilePaths(page: DevToolsSession): void {
  page.on("Debugger.paused", async ({ callFrames: [frame] }) => {
    // A file that was pasted or made by the page has no path, and the function answers "".
    if (frame?.functionName === FILE_PATH_FUNCTION) await fillIn(page, frame.callFrameId).catch(ignoreDevToolsError);
    page.post("Debugger.resume");
  });
}

async function fillIn(page: DevToolsSession, callFrameId: string): Promise<void> {
  // Page code could give its own function that name, but a file in its hands is one whose path it may ask for anyway.
  const { result } = await page.send("Debugger.evaluateOnCallFrame", {
    callFrameId,
    expression: "file",
    objectGroup: "backtrace",
  });
  const { path } = await page.send("DOM.getFileInfo", { objectId: result.objectId });
  // Awaited: "resume" overtakes other commands, and this path would go to the next file that is asked for.
  await page.send("Debugger.evaluateOnCallFrame", { callFrameId, expression: `path = ${JSON.stringify(path)}` });
}
