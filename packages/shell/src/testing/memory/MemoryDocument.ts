import type { BridgeScript } from "../../api/bridge.ts";
import type { Sender } from "../../api/channels.ts";
import type { Platform } from "../../api/platform.ts";
import { BridgeConnection } from "../../messaging/BridgeConnection.ts";
import type { ChannelTable } from "../../messaging/ChannelTable.ts";
import { PageConnection } from "../../messaging/PageConnection.ts";
import { invokeMember } from "../invokeMember.ts";
import { later } from "./later.ts";

/** One load of a page: a bridge script that runs in the test's process, and its line to the main process. */
export class MemoryDocument {
  readonly connection: PageConnection;
  readonly #bridge: BridgeConnection;
  readonly #exposed: Record<string, object> = {};
  readonly #heard = new Map<string, unknown[]>();
  readonly #onGone = new Set<(error: Error) => void>();
  #heldBack: (() => void)[] | undefined;
  #isGone = false;

  constructor(channels: ChannelTable, sender: () => Sender) {
    this.connection = new PageConnection(channels, sender, (line) => this.#inPage(() => this.#bridge.receive(line)));
    this.#bridge = new BridgeConnection((line) => later(() => this.connection.receive(line)));
  }

  run(script: BridgeScript, platform: Platform): void {
    const { request, send, listen } = this.#bridge;
    script({
      platform,
      request,
      send,
      listen,
      expose: (name, api) => {
        this.#exposed[name] = api;
      },
      // A test gives a file its place on disk by adding a `path` to it.
      getFilePath: (file) => ("path" in file && typeof file.path === "string" ? file.path : ""),
    });
  }

  /** Calls an exposed function, or reads an exposed value. */
  call(member: string, args: unknown[]): Promise<unknown> {
    return new Promise((resolve, reject) => {
      this.#onGone.add(reject);
      this.#inPage(() => {
        this.#invoke(member, args)
          .then(resolve, reject)
          .finally(() => this.#onGone.delete(reject));
      });
    });
  }

  async heard(member: string): Promise<unknown[]> {
    const known = this.#heard.get(member);
    if (known) return [...known];
    const payloads: unknown[] = [];
    this.#heard.set(member, payloads);
    await this.#invoke(member, [(payload: unknown) => payloads.push(payload)]);
    return [...payloads];
  }

  /** Nothing reaches the page until the returned function is called. */
  freeze(): () => void {
    this.#heldBack ??= [];
    return () => {
      const steps = this.#heldBack ?? [];
      this.#heldBack = undefined;
      for (const step of steps) this.#inPage(step);
    };
  }

  unload(): void {
    this.#isGone = true;
    this.connection.close();
    for (const reject of this.#onGone) reject(new Error("The page went away before the call was answered."));
  }

  #inPage(step: () => void): void {
    if (this.#heldBack) this.#heldBack.push(step);
    else later(() => this.#isGone || step());
  }

  async #invoke(member: string, args: unknown[]): Promise<unknown> {
    return invokeMember(this.#exposed, member, args);
  }
}
