import type { DevToolsSession } from "../devtools/DevToolsPipe.ts";

const BINDING = "shellPressed";

/** Once for each document. `document.open()` takes away all listeners. */
const TELL_OF_PRESS = `if (window !== top) {
  let hasTold = false;
  const tell = ({ isTrusted }) => {
    if (isTrusted && !hasTold) ${BINDING}("");
    hasTold ||= isTrusted;
  };
  const listen = () => {
    for (const type of ["pointerdown", "keydown"]) addEventListener(type, tell, true);
  };
  listen();
  new MutationObserver(listen).observe(document, { childList: true });
}`;

/** Knows in which embedded pages somebody has pressed anything. */
export class FramePresses {
  /** Also of frames that have gone: for a download, pages make a new one and take it away at once. */
  readonly #parents = new Map<string, string>();
  readonly #pressed = new Set<string>();

  /** `world` is one that every document of the host has. */
  watch(host: DevToolsSession, world: string): void {
    const frameOf = new Map<number, string>();
    host.on("Page.frameAttached", ({ frameId, parentFrameId }) => this.#parents.set(frameId, parentFrameId));
    host.on("Runtime.executionContextCreated", ({ context: { id, name, auxData } }) => {
      if (name === world && auxData?.frameId) frameOf.set(id, auxData.frameId);
    });
    host.on("Runtime.bindingCalled", ({ name, executionContextId }) => {
      const pressed = name === BINDING && frameOf.get(executionContextId);
      if (pressed) for (const frameId of this.#withParents(pressed)) this.#pressed.add(frameId);
    });
    host.post("Runtime.addBinding", { name: BINDING, executionContextName: world });
    host.post("Page.addScriptToEvaluateOnNewDocument", { source: TELL_OF_PRESS, worldName: world });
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
