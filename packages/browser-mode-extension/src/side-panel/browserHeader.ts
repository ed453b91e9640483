import { DIRECT_RUNTIME_KEY, type StoreAgentUiState } from "@korvane/protocol";
import { chrome } from "../chrome.ts";
import { element } from "../element.ts";
import { getRuntime } from "../getRuntime.ts";
import { type ExtensionMessage, sendMessage } from "../messages.ts";
import type { Texts } from "../texts.ts";

/** Whose browser this is, and whether the agent is at work in it. */
export function browserHeader(texts: Texts): HTMLElement {
  const title = element("h1", { className: "line" }, "Korvane");
  const details = element("small", {});
  const agentLine = element("p", { className: "notice", role: "status" });

  function show(state: StoreAgentUiState | null): void {
    agentLine.textContent = state?.mode === "busy" ? texts.agentAtWork : "";
    if (!state?.proxyDetails) return;
    const { platform, location, ip } = state.proxyDetails;
    title.textContent = state.title;
    details.textContent = [platform, location, ip].filter(Boolean).join(" · ");
  }

  async function nameBrowser(): Promise<void> {
    if ((await getRuntime()).storeId === DIRECT_RUNTIME_KEY) {
      title.textContent = texts.standardBrowser;
      details.textContent = texts.noStore;
    }
  }

  // The list of pages says so when the application doesn't answer.
  nameBrowser().catch(console.warn);
  chrome.runtime.onMessage.addListener((received) => {
    const message = received as ExtensionMessage;
    if (message.type === "state") show(message.state);
  });
  void sendMessage({ type: "ask-state" }).then((state) => show((state ?? null) as StoreAgentUiState | null));
  return element("header", { className: "stack" }, element("div", {}, title, details), agentLine);
}
