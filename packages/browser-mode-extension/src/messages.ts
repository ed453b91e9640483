import { chrome } from "./chrome.ts";

/** What the parts of the extension tell each other. No web page can send any of it. */
export type ExtensionMessage =
  | { type: "page-id"; pageId: string }
  | { type: "open-side-panel" }
  | { type: "ask-language" }
  | { type: "ask-overlay" }
  | { type: "overlay"; label: string | null }
  | { type: "tabs-reported" };

/** Gives the answer, or nothing when nobody listens. */
export function sendMessage(message: ExtensionMessage): Promise<unknown> {
  return chrome.runtime.sendMessage(message).catch(() => undefined);
}
