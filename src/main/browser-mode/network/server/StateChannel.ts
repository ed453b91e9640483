import type { ServerResponse } from "node:http";
import type { RuntimeStateEvent, StoreAgentUiState } from "@korvane/protocol";

const PING_INTERVAL_MS = 30_000;

/** Each browser's latest state, and the event streams that follow it. Keys are runtime store keys. */
export class StateChannel {
  private readonly states = new Map<string, StoreAgentUiState>();
  private readonly streams = new Map<ServerResponse, { storeId: string; pings: NodeJS.Timeout }>();

  get(storeId: string): StoreAgentUiState | null {
    return this.states.get(storeId) ?? null;
  }

  push(storeId: string, state: StoreAgentUiState): void {
    this.states.set(storeId, state);
    for (const stream of this.streamsOf(storeId)) stream.write(frame(state));
  }

  clear(storeId: string): void {
    this.states.delete(storeId);
    for (const stream of this.streamsOf(storeId)) {
      this.forget(stream);
      stream.end(frame(null));
    }
  }

  follow(storeId: string, stream: ServerResponse): void {
    const state = this.get(storeId);
    if (state) stream.write(frame(state));
    const pings = setInterval(() => stream.write(": ping\n\n"), PING_INTERVAL_MS).unref();
    this.streams.set(stream, { storeId, pings });
    stream.once("close", () => this.forget(stream));
  }

  private streamsOf(storeId: string): ServerResponse[] {
    return [...this.streams].flatMap(([stream, followed]) => (followed.storeId === storeId ? [stream] : []));
  }

  private forget(stream: ServerResponse): void {
    clearInterval(this.streams.get(stream)?.pings);
    this.streams.delete(stream);
  }
}

function frame(state: StoreAgentUiState | null): string {
  return `data: ${JSON.stringify({ type: "state", state } satisfies RuntimeStateEvent)}\n\n`;
}
