import { type AppContext, isPlainObject, type RendererPortMessage } from "@korvane/protocol";
import type { Port } from "@korvane/shell/helper";
import { ControlPlane } from "../control/ControlPlane.ts";
import type { Surroundings } from "../process/Surroundings.ts";
import type { CompanyStore } from "../store/CompanyStore.ts";
import { WindowPort } from "./WindowPort.ts";

/** One account and company while it is loaded: builds its services and serves the windows' ports. */
export class ServedContext {
  readonly runtimeInstanceId: string;
  /** For calls to the cloud services. */
  accessToken: string | null = null;
  readonly runningSessionCount = 0;
  readonly #ports = new Map<number, WindowPort>();
  readonly #control: ControlPlane;

  constructor(
    readonly context: AppContext,
    private readonly store: CompanyStore,
    private readonly surroundings: Surroundings,
  ) {
    this.runtimeInstanceId = surroundings.newId();
    this.#control = new ControlPlane({}, surroundings);
  }

  attach(window: RendererPortMessage, port: Port): void {
    const attached = new WindowPort(window, port, this.surroundings);
    this.#ports.get(window.windowId)?.close();
    this.#ports.set(window.windowId, attached);
    attached.listen(
      (message) => {
        if (isPlainObject(message) && message.event === "control.request") void this.#control.serve(attached, message);
      },
      () => this.#ports.delete(window.windowId),
    );
  }

  close(_reason: string): void {
    this.store.close();
  }

  abandon(): void {
    for (const port of this.#ports.values()) port.close();
    this.store.abandon();
  }
}
