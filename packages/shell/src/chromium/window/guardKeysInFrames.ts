import type { CloseKey } from "../bridge/bridgeWorldTerms.ts";
import type { DevToolsPipe, DevToolsSession } from "../devtools/DevToolsPipe.ts";
import catchWindowKeys from "./catchWindowKeys.page.ts?script";

const WORLD = "frame keys";
const BINDING = "shellCloseKey";

/**
 * A key that is pressed in an embedded page never reaches the page around it, and Chromium would close the whole window
 * for Ctrl+W, and reload it for F5. The frame reloads itself; `tell` is for the close key. `host` is a page or a frame that has not begun to run, with its Page and Runtime domains enabled.
 */
export function guardKeysInFrames(pipe: DevToolsPipe, host: DevToolsSession, tell: (key: CloseKey) => void): void {
  host.on("Runtime.bindingCalled", ({ name, payload }) => {
    if (name === BINDING) tell({ ctrlKey: payload === "ctrl", metaKey: payload === "meta" });
  });
  host.post("Runtime.addBinding", { name: BINDING, executionContextName: WORLD });
  host.post("Page.addScriptToEvaluateOnNewDocument", {
    source: `if (window !== top) ${catchWindowKeys}((modifier) => ${BINDING}(modifier));`,
    worldName: WORLD,
  });

  // A frame of another site lives in another process. It arrives paused, and so do workers.
  pipe.onChildAttached(host, (child, { type }) => {
    if (type === "iframe") {
      for (const domain of ["Runtime", "Page"]) child.post(`${domain}.enable`);
      guardKeysInFrames(pipe, child, tell);
    }
    child.post("Runtime.runIfWaitingForDebugger");
  });
  host.post("Target.setAutoAttach", { autoAttach: true, waitForDebuggerOnStart: true, flatten: true });
}
