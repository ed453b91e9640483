import { CAPTURING_ATTRIBUTE } from "@korvane/protocol";
import { chrome } from "../chrome.ts";
import { element } from "../element.ts";
import { type ExtensionMessage, sendMessage } from "../messages.ts";

// Important, so that no rule of the page can make it catch a click.
const STYLE = `
:host {
  all: initial !important;
  position: fixed !important;
  inset: 0 !important;
  z-index: 2147483647 !important;
  pointer-events: none !important;
  box-shadow: inset 0 0 0 3px #758ce2, inset 0 0 32px #758ce266 !important;
}
:host-context([${CAPTURING_ATTRIBUTE}]) { display: none !important; }
@media print { :host { display: none !important; } }
p {
  position: absolute;
  inset: auto 16px 20px;
  width: fit-content;
  margin: 0 auto;
  padding: 8px 16px;
  border-radius: 18px;
  background: #171b18;
  color: #fff;
  font: 500 13px / 20px system-ui, "PingFang SC", "Microsoft YaHei UI", "Noto Sans CJK SC", sans-serif;
}`;

/** Frames the page while the agent works in this browser. Clicks go through, the person's and the agent's. */
export function followAgentOverlay(): void {
  let overlay: HTMLElement | undefined;
  function show(label: unknown): void {
    overlay?.remove();
    overlay = typeof label === "string" ? document.documentElement.appendChild(createOverlay(label)) : undefined;
  }
  const catchUp = () => sendMessage({ type: "ask-overlay" }).then(show);

  chrome.runtime.onMessage.addListener((received) => {
    const message = received as ExtensionMessage;
    if (message.type === "overlay") show(message.label);
  });
  // A page that comes back from the history has heard nothing meanwhile.
  addEventListener("pageshow", ({ persisted }) => persisted && catchUp());
  void catchUp();
}

function createOverlay(label: string): HTMLElement {
  const host = element("div", { id: "__kv_agent_overlay__" });
  // Closed: a marketplace is to see the store's language only.
  const root = host.attachShadow({ mode: "closed" });
  root.append(element("style", {}, STYLE), element("p", { role: "status" }, label));
  return host;
}
