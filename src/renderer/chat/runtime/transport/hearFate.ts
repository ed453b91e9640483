import type { ChatErrorMessage } from "@korvane/protocol";
import type { ChatTransport } from "./ChatTransport.ts";

interface Fate {
  onTaken?(): void;
  onRefused?(error: ChatErrorMessage["error"]): void;
}

/** A request's first event or its refusal tells what has become of it, whoever is on screen then. */
export function hearFate(
  transport: Pick<ChatTransport, "onChatEvent" | "onChatError">,
  requestId: string,
  { onTaken, onRefused }: Fate,
): void {
  const stops = [
    transport.onChatEvent((event) => {
      if (event.requestId !== requestId) return;
      stop();
      onTaken?.();
    }),
    transport.onChatError((refusal) => {
      if (refusal.requestId !== requestId) return;
      stop();
      onRefused?.(refusal.error);
    }),
  ];
  const stop = () => {
    for (const stopListening of stops) stopListening();
  };
}
