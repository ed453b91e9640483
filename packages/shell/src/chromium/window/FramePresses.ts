import type { DevToolsSession } from "../devtools/DevToolsPipe.ts";

/** Is called in a frame when somebody has pressed something there: once for each document is enough. */
export const PRESS = "shellPress";

/** Knows in which embedded pages somebody has pressed anything. */
export class FramePresses {
  /** Also of frames that have gone: for a download, pages make a new one and take it away at once. */
  readonly #parents = new Map<string, string>();
  readonly #pressed = new Set<string>();

  /** `world` is the one in which each document of the host has the binding. */
  watch(host: DevToolsSession, world: string): void {
    const frameOf = new Map<number, string>();
    host.on("Page.frameAttached", ({ frameId, parentFrameId }) => this.#parents.set(frameId, parentFrameId));
    host.on("Runtime.executionContextCreated", ({ context: { id, name, auxData } }) => {
      if (name === world && auxData?.frameId) frameOf.set(id, auxData.frameId);
    });
    host.on("Runtime.bindingCalled", ({ name, executionContextId }) => {
      const pressed = name === PRESS && frameOf.get(executionContextId);
      if (pressed) for (const frameId of this.#withParents(pressed)) this.#pressed.add(frameId);
    });
  }

  /** Our own page, which lies in no other, counts as pressed. */
  hasAnyIn(frameId: string): boolean {
    const embedded = this.#withParents(frameId).slice(0, -1);
    return embedded.length === 0 || embedded.some((id) => this.#pressed.has(id));
  }

  #withParents(frameId: string): string[] {
    const parent = this.#parents.get(frameId);
    return parent ? [frameId, ...this.#withParents(parent)] : [frameId];
  }
}
