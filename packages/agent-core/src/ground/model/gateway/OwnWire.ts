import { createParser } from "eventsource-parser";
import { parsed } from "./parsed.ts";

/** A question as most services take it. */
export interface CompletionRequest {
  model: string;
  /** The instructions come first. */
  messages: CompletionMessage[];
  /** None in a question beside the conversation. */
  tools?: { function: { name: string; description: string; parameters: unknown } }[];
  /** The same for a session's requests, so that they find what was kept of those before. Only /responses knows it. */
  prompt_cache_key?: string;
}

export interface CompletionMessage {
  role: string;
  content: string | CompletionPiece[];
  tool_call_id?: string;
  tool_calls?: { id: string; function: { name: string; arguments: string } }[];
  /** Each holds only where it stood in the answer, which is its index. */
  reasoning_details?: { index?: number }[];
}

export interface CompletionPiece {
  text?: string;
  image_url?: { url: string };
}

/** Of a maker whose models do more there than in completions. They are asked the same, and answer in the same words. */
export interface OwnWire {
  path: string;
  /** `takes`: whether the model hasn't refused a wish. */
  bodyOf(request: CompletionRequest, takes: (wish: string) => boolean): object;
  /** What an event says, as one of a streamed completion. */
  eventOf(event: object): object | undefined;
}

export async function* answerOn({ eventOf }: OwnWire, stream: AsyncIterable<string>): AsyncIterable<string> {
  const events: string[] = [];
  const parser = createParser({ onEvent: ({ data }) => events.push(data) });
  let received = "";
  let isStream = false;
  for await (const text of stream) {
    parser.feed(text);
    isStream ||= events.length > 0;
    if (!isStream) received += text;
    for (const data of events.splice(0)) {
      const event = eventOf(Object(parsed(data)));
      if (event) yield `data: ${JSON.stringify(event)}\n\n`;
    }
  }
  // Such as a website's page.
  if (!isStream) yield received;
}

export const saying = (delta: object) => ({ choices: [{ delta }] });
