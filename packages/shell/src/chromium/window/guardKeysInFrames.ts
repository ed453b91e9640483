import { PAGE_ORIGIN } from "../../pageOrigin.ts";
import type { CloseKey } from "../bridge/bridgeWorldTerms.ts";
import type { DevToolsPipe, DevToolsSession } from "../devtools/DevToolsPipe.ts";
import catchWindowKeys from "./catchWindowKeys.page.ts?script";
import type { FramePresses } from "./FramePresses.ts";

const WORLD = "frame keys";
const BINDING = "shellCloseKey";

/**
 * A key that is pressed in an embedded page never reaches the page around it, and Chromium would close the whole window
 * for Ctrl+W, and reload it for F5. The frame reloads itself; `tell` is for the close key. Of any press the frame posts
 * `pressMark`. `host` is a page or a frame that has not begun to run, with its Page and Runtime domains enabled.
 */
export function guardKeysInFrames(
  pipe: DevToolsPipe,
  host: DevToolsSession,
  { presses, pressMark, tell }: { presses: FramePresses; pressMark: string; tell(key: CloseKey): void },
): void {
  presses.watch(host, WORLD);
  host.on("Runtime.bindingCalled", ({ name, payload }) => {
    if (name === BINDING) tell({ ctrlKey: payload === "ctrl", metaKey: payload === "meta" });
  });
  host.post("Runtime.addBinding", { name: BINDING, executionContextName: WORLD });
  const tellOfPress = `() => top.postMessage("${pressMark}", "${PAGE_ORIGIN}")`;
  host.post("Page.addScriptToEvaluateOnNewDocument", {
    source: `if (window !== top) ${catchWindowKeys}((modifier) => ${BINDING}(modifier), ${tellOfPress});`,
    worldName: WORLD,
  });

  // A frame of another site lives in another process. It arrives paused, and so do workers.
  pipe.onChildAttached(host, (child, { type }) => {
    if (type === "iframe") {
      for (const domain of ["Runtime", "Page"]) child.post(`${domain}.enable`);
      guardKeysInFrames(pipe, child, { presses, pressMark, tell });
    }
    child.post("Runtime.runIfWaitingForDebugger");
  });
  host.post("Target.setAutoAttach", { autoAttach: true, waitForDebuggerOnStart: true, flatten: true });
}
