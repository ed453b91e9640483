import type { ChatEventMessage } from "@korvane/protocol";
import { ChatRuntimeRegistry } from "./ChatRuntimeRegistry.ts";
import { createPlayedTransport } from "./playedTransport.fixture.ts";

/** The benchmark's part in the window: milliseconds to parse one session's events, and to fold them. */
export default function timeFolding(sessionId: string, lines: string[]) {
  const start = performance.now();
  // Fresh objects each time, as they come from the port: no string has been hashed yet.
  const envelopes = lines.map((line): ChatEventMessage => JSON.parse(line));
  const parseMs = performance.now() - start;

  const transport = createPlayedTransport();
  const registry = new ChatRuntimeRegistry(transport);
  const runtime = registry.getOrCreateSessionRuntime(sessionId);
  runtime.subscribe(() => {});
  runtime.events.onChatEvent(() => {});
  const foldStart = performance.now();
  transport.deliver(...envelopes);
  // Writes what the log has gathered, so that it counts too.
  registry.dispose();
  return { parseMs, foldMs: performance.now() - foldStart };
}
