declare const chrome: { storage?: { session?: { set(entries: object): Promise<void> } } } | undefined;

/** Runs in an extension's worker. False while that has no storage. */
export default async function storeSessionEntry(key: string, value: unknown): Promise<boolean> {
  if (typeof chrome === "undefined" || !chrome.storage?.session) return false;
  await chrome.storage.session.set({ [key]: value });
  return true;
}
