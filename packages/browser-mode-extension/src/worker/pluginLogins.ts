import {
  KORVANE_BROWSER_EXTENSION_ID,
  matchesPluginLoginSurfaceUrl,
  type PluginAutofillFillIntent,
} from "@korvane/protocol";
import { requestServer } from "../browserServer.ts";
import { chrome, type MessageSender } from "../chrome.ts";
import type { LoginForm, ProofPair } from "../messages.ts";
import { readGrant } from "./grant.ts";

/** By nonce, while the application decides. */
const pending = new Map<string, { scope: object; sender: { tabId: number; documentId?: string } }>();

export async function loginFormsAt(url = ""): Promise<LoginForm[]> {
  const { ruleFiles = [] } = (await readGrant()) ?? {};
  return ruleFiles.flatMap((file) => {
    const surfaces = file.enabled ? file.surfaces.filter((surface) => matchesPluginLoginSurfaceUrl(surface, url)) : [];
    return surfaces.map(({ selectors }) => ({ pluginId: file.pluginId, selectors }));
  });
}

/** Who asks is the browser's word, not the content script's. */
export async function askPluginLogin(
  operation: "summary" | "fill",
  { pluginId, field }: PluginAutofillFillIntent,
  { tab, frameId, documentId, origin }: MessageSender,
): Promise<unknown> {
  const grant = await readGrant();
  if (!grant || !tab) return undefined;
  const { scope, bearerToken } = grant;
  const sender = { extensionId: KORVANE_BROWSER_EXTENSION_ID, tabId: tab.id, frameId, documentId, origin };
  const nonce = crypto.randomUUID();
  pending.set(nonce, { scope, sender });
  try {
    const { launchId, authGeneration } = scope;
    const response = await requestServer(`/plugin-autofill/${operation}`, {
      method: "POST",
      headers: { Authorization: `Bearer ${bearerToken}`, "Content-Type": "application/json" },
      body: JSON.stringify({ launchId, authGeneration, pluginId, field, nonce, sender }),
    });
    return await response.json();
  } finally {
    pending.delete(nonce);
  }
}

/** Carries the application's challenge into the document that asked, and into no other. */
export async function probeIntent(proof: ProofPair): Promise<object | null> {
  const request = pending.get(proof.nonce);
  if (!request) return null;
  const { tabId, documentId } = request.sender;
  await chrome.tabs.sendMessage(tabId, { type: "hold-proof", proof }, { documentId });
  return { ...request, challenge: proof.challenge };
}
