import { check, PluginAutofillBootstrap } from "@korvane/protocol";
import { chrome } from "../chrome.ts";

const GRANT_KEY = "korvane.grant";

/** Keeps the launch's grant for the credential routes, out of the content scripts' reach. Null takes it back. */
export async function acceptGrant(bootstrap: unknown): Promise<boolean> {
  const grant = check(PluginAutofillBootstrap.nullable(), bootstrap);
  if (grant.ok) await chrome.storage.session.set({ [GRANT_KEY]: grant.value });
  return grant.ok;
}

export async function readGrant(): Promise<PluginAutofillBootstrap | null | undefined> {
  return (await chrome.storage.session.get<PluginAutofillBootstrap | null>(GRANT_KEY))[GRANT_KEY];
}
