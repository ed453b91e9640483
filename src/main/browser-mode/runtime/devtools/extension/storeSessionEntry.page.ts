declare const chrome: { storage?: { session?: { set(entries: object): Promise<void> } } } | undefined;

/** Runs in an extension's worker. */
export default async function storeSessionEntry(key: string, value: unknown): Promise<void> {
  if (typeof chrome !== "undefined") await chrome.storage?.session?.set({ [key]: value });
}
