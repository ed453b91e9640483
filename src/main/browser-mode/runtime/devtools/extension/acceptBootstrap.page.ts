import { KORVANE_BROWSER_EXTENSION_ID } from "@korvane/protocol";

declare const chrome: { runtime?: { id?: string } } | undefined;
declare const __korvanePluginAutofillBootstrap__: ((bootstrap: unknown) => unknown) | undefined;

/** Runs in the extension's worker. The bootstrap holds a token, which no other extension may get. */
export default function acceptBootstrap(bootstrap: unknown): unknown {
  if (typeof chrome === "undefined" || chrome.runtime?.id !== KORVANE_BROWSER_EXTENSION_ID) return false;
  return typeof __korvanePluginAutofillBootstrap__ === "function" && __korvanePluginAutofillBootstrap__(bootstrap);
}
