import type { PluginAutofillField, PluginAutofillFillIntent, StoreAgentUiState } from "@korvane/protocol";
import { chrome } from "./chrome.ts";
import type { PasskeyStep } from "./passkeySteps.ts";

export interface LoginForm {
  pluginId: string;
  selectors: Record<PluginAutofillField, string>;
}

/** By which a document shows the application that it is the one that asks. */
export interface ProofPair {
  nonce: string;
  challenge: string;
}

/** What the parts of the extension tell each other. No web page can send any of it. */
export type ExtensionMessage =
  | { type: "ask-language" }
  | { type: "ask-state" }
  | { type: "state"; state: StoreAgentUiState | null }
  | { type: "ask-overlay" }
  | { type: "overlay"; label: string | null }
  | { type: "ask-login-forms" }
  | { type: "plugin-login"; operation: "summary" | "fill"; intent: PluginAutofillFillIntent }
  | { type: "hold-proof"; proof: ProofPair }
  | { type: "passkey-step"; step: PasskeyStep }
  | { type: "tabs-reported" };

/** Gives the answer, or nothing when nobody listens. */
export function sendMessage(message: ExtensionMessage): Promise<unknown> {
  return chrome.runtime.sendMessage(message).catch(() => undefined);
}
