import { type DevToolsSession, ignoreDevToolsError } from "../devtools/DevToolsPipe.ts";

/** Also of what it lies in: for a download, pages make a new frame, in which nobody has ever pressed anything. */
const WAS_PRESSED = `(() => {
  for (let frame = window; frame !== top; frame = frame.parent) {
    try {
      if (frame.navigator.userActivation.hasBeenActive) return true;
    } catch {} // It is another site's.
  }
  return window === top;
})()`;

/** Knows in which embedded pages somebody has pressed anything since they were loaded. */
export class FramePresses {
  readonly #worlds = new Map<string, { host: DevToolsSession; contextId: number }>();

  /** `world` is one that every document of the host has. */
  watch(host: DevToolsSession, world: string): void {
    const forget = (isGone: (contextId: number) => boolean) => {
      for (const [frameId, known] of this.#worlds) {
        if (known.host === host && isGone(known.contextId)) this.#worlds.delete(frameId);
      }
    };
    host.on("Runtime.executionContextCreated", ({ context: { id: contextId, name, auxData } }) => {
      if (name === world && auxData?.frameId) this.#worlds.set(auxData.frameId, { host, contextId });
    });
    host.on("Runtime.executionContextDestroyed", ({ executionContextId }) => forget((id) => id === executionContextId));
    host.on("Runtime.executionContextsCleared", () => forget(() => true));
    host.on("detached", () => forget(() => true));
  }

  /** Our own page counts as pressed. So does a frame that has gone, since nobody can tell any more. */
  async hasAnyIn(frameId: string): Promise<boolean> {
    const world = this.#worlds.get(frameId);
    const question = { expression: WAS_PRESSED, contextId: world?.contextId };
    const answer = await world?.host.send("Runtime.evaluate", question).catch(ignoreDevToolsError);
    return answer?.result.value !== false;
  }
}
