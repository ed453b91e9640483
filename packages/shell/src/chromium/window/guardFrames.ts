import { PAGE_ORIGIN } from "../../pageOrigin.ts";
import type { CloseKey } from "../bridge/bridgeWorldTerms.ts";
import type { DevToolsPipe, DevToolsSession } from "../devtools/DevToolsPipe.ts";
import type { PreviewWish } from "../previewWish.ts";
import catchWindowKeys from "./catchWindowKeys.page.ts?script";
import { type FramePresses, PRESS } from "./FramePresses.ts";
import watchPreview from "./watchPreview.page.ts?script";

const WORLD = "frame guard";
const CLOSE_KEY = "shellCloseKey";
const REFUSAL = "shellRefusal";

export interface FrameOwner {
  previewOrigin: string;
  /** What a frame posts to the window's page when somebody presses in it. */
  pressMark: string;
  presses: FramePresses;
  onCloseKey(key: CloseKey): void;
  onPreviewWish(wish: PreviewWish): void;
}

/**
 * A key that is pressed in an embedded page never reaches the page around it, and Chromium would close the whole window
 * for Ctrl+W, and reload it for F5. The frame reloads itself; the owner is told of the close key, and of what a preview
 * wanted from elsewhere. `host` is a page or a frame that has not begun to run, with its Page and Runtime domains enabled.
 */
export function guardFrames(pipe: DevToolsPipe, host: DevToolsSession, owner: FrameOwner): void {
  const previews = `${owner.previewOrigin}/`;
  owner.presses.watch(host, WORLD);
  host.on("Runtime.bindingCalled", ({ name, payload }) => {
    if (name === CLOSE_KEY) owner.onCloseKey({ ctrlKey: payload === "ctrl", metaKey: payload === "meta" });
    if (name === REFUSAL) owner.onPreviewWish({ type: "content" });
  });
  for (const name of [CLOSE_KEY, REFUSAL, PRESS])
    host.post("Runtime.addBinding", { name, executionContextName: WORLD });
  host.post("Page.addScriptToEvaluateOnNewDocument", {
    source: `if (window !== top) {
      let isPressed = false;
      const tellOfPress = () => {
        top.postMessage("${owner.pressMark}", "${PAGE_ORIGIN}");
        if (!isPressed) ${PRESS}("");
        isPressed = true;
      };
      ${catchWindowKeys}((modifier) => ${CLOSE_KEY}(modifier), tellOfPress);
      const previews = ${JSON.stringify(previews)};
      // Of all that a window embeds, only previews are sandboxed. What lies in one may have any address.
      if ([origin, ...location.ancestorOrigins].at(-2) === "null") ${watchPreview}(previews, () => ${REFUSAL}(""));
    }`,
    worldName: WORLD,
  });

  // A frame of another site lives in another process. It arrives paused, and so do workers.
  pipe.onChildAttached(host, (child, { type }) => {
    if (type === "iframe") {
      for (const domain of ["Runtime", "Page"]) child.post(`${domain}.enable`);
      guardFrames(pipe, child, owner);
      hearWishes(child, previews, owner);
    }
    child.post("Runtime.runIfWaitingForDebugger");
  });
  host.post("Target.setAutoAttach", { autoAttach: true, waitForDebuggerOnStart: true, flatten: true });
}

/** Where a preview wants to go. The browser tells it even when it refuses. */
function hearWishes(frame: DevToolsSession, previews: string, { presses, onPreviewWish }: FrameOwner): void {
  let preview: string | undefined;
  const leadsAway = (url: string) => preview && /^(https?|mailto):/.test(url) && !url.startsWith(previews);
  const isBeside = (url: string) => preview && url.startsWith(previews);
  frame.on("Page.frameNavigated", ({ frame: { id, url } }) => {
    if (url.startsWith(previews)) preview ??= id;
  });
  frame.on("Page.windowOpen", ({ url, userGesture }) => {
    if (userGesture && (leadsAway(url) || isBeside(url))) onPreviewWish({ type: "link", url });
  });
  frame.on("Page.frameRequestedNavigation", ({ frameId, url }) => {
    // What lies in it, such as a map, is content. Loaded again, one that nobody has pressed would only go there again.
    const isDeparture = frameId === preview && presses.hasAnyIn(frameId);
    if (isDeparture && (leadsAway(url) || isBeside(url))) onPreviewWish({ type: "departure", url });
    else if (leadsAway(url)) onPreviewWish({ type: "content" });
  });
}
