/*
 * Puts, deletes and fetches the Markdown of boards over HTTP, at a path made of an owner and a
 * file name. Writing and removing use the current account as the owner, while reading takes the
 * owner from its caller. All three go through `#call`, which turns a failed request into a refusal
 * but hands any HTTP status back, so that each method decides which statuses it accepts.
 */
import type { CloudCall } from "../../ground/context/CloudClient.ts";
import type { ContextServices } from "../../ground/context/ContextServices.ts";
import { ControlRefusal } from "../../ground/control/ControlPlane.ts";
import { withTimeLimit } from "../../ground/surroundings/withTimeLimit.ts";
import { boardRefusal, refuseIfUnloaded } from "./boardRefusal.ts";

/** An import makes two calls, and has to be answered within a control request's 30 s. */
const CALL_LIMIT_MS = 12_000;

/** The copies of the company's boards that the web console shows. */
export class PublishedBoards {
  /** Null: boards stay on this machine. */
  readonly address: string | null;

  constructor(private readonly services: ContextServices) {
    // `#call` puts its own slash between the parts, so those at the end go: `/bi//` becomes `/bi`.
    this.address = services.surroundings.settings.boardPublishUrl?.replace(/\/+$/, "") ?? null;
  }

  async put(fileName: string, markdown: string, signal?: AbortSignal): Promise<void> {
    if (this.address === null) return;
    const headers = { "Content-Type": "text/markdown; charset=utf-8" };
    const call = { reason: "board_publish", method: "PUT", headers, body: markdown, signal };
    const { ok, status } = await this.#call(this.services.context.accountId, fileName, call);
    if (!ok) throw this.#refusalFor(status);
  }

  async remove(fileName: string): Promise<void> {
    if (this.address === null) return;
    const call = { reason: "board_withdraw", method: "DELETE" };
    const { ok, status } = await this.#call(this.services.context.accountId, fileName, call);
    // A 404 says that no copy is there, which is the state a removal is after, so a repeated
    // removal succeeds.
    if (!ok && status !== 404) throw this.#refusalFor(status);
  }

  /** Undefined when there is no such board. */
  async get(owner: string, fileName: string, signal?: AbortSignal): Promise<string | undefined> {
    if (this.address === null) return undefined;
    const { ok, status, text } = await this.#call(owner, fileName, { reason: "board_import", signal });
    if (!ok && status !== 404) throw this.#refusalFor(status);
    return ok ? text : undefined;
  }

  async #call(owner: string, fileName: string, call: CloudCall) {
    const { cloud, life, store } = this.services;
    const signal = withTimeLimit(CALL_LIMIT_MS, call.signal ?? life);
    try {
      const url = `${this.address}/${encodeURIComponent(owner)}/${encodeURIComponent(fileName)}`;
      const response = await cloud.fetch(url, { ...call, signal });
      // Reading the body can fail or outlast the context just as the request can. So it happens
      // inside the `try`, and before `life` is checked.
      const text = await response.text();
      refuseIfUnloaded(life);
      return { ok: response.ok, status: response.status, text };
    } catch (error) {
      refuseIfUnloaded(life);
      // A refusal already carries its own code and message, and goes on unchanged.
      if (error instanceof ControlRefusal) throw error;
      throw boardRefusal(store, "INVALID_STATE", "boards.consoleUnreachable");
    }
  }

  #refusalFor(status: number): ControlRefusal {
    const code = status === 401 || status === 403 ? "NOT_ALLOWED" : "INVALID_STATE";
    return boardRefusal(this.services.store, code, "boards.consoleRefused", { status });
  }
}
