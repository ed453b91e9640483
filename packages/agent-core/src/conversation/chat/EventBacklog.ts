import type { ChatEventMessage } from "@korvane/protocol";

const KEPT_EVENTS = 5_000;

/** A session's latest envelopes, for a reader that has missed some. */
export class EventBacklog {
  #entries: { envelope: ChatEventMessage; text?: { whole: string }; textLength?: number }[] = [];
  /** Every piece of text repeats its message's whole text. Kept like that, a long answer would take its square. */
  #latestText = { messageId: "", whole: "" };

  add(envelope: ChatEventMessage): void {
    const { event } = envelope;
    if (event.type === "TEXT_MESSAGE_CONTENT") {
      if (this.#latestText.messageId !== event.messageId) this.#latestText = { messageId: event.messageId, whole: "" };
      this.#latestText.whole = event.content;
      const bare = { ...envelope, event: { ...event, content: "" } };
      this.#entries.push({ envelope: bare, text: this.#latestText, textLength: event.content.length });
    } else this.#entries.push({ envelope });
    if (this.#entries.length > KEPT_EVENTS) this.#entries.shift();
  }

  /** Undefined when that many aren't kept. */
  last(count: number): ChatEventMessage[] | undefined {
    if (count < 0 || count > this.#entries.length) return undefined;
    return this.#entries.slice(this.#entries.length - count).map(({ envelope, text, textLength }) => {
      if (envelope.event.type !== "TEXT_MESSAGE_CONTENT" || !text) return envelope;
      return { ...envelope, event: { ...envelope.event, content: text.whole.slice(0, textLength) } };
    });
  }

  clear(): void {
    this.#entries = [];
  }
}
