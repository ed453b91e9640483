declare const chrome: { storage?: { session?: { set(entries: object): Promise<void> } } } | undefined;

/** Runs in an extension's worker. False while that is starting: it answers before it has the extensions' interface. */
export default async function storeSessionEntries(entries: object): Promise<boolean> {
  if (typeof chrome === "undefined" || !chrome.storage?.session) return false;
  await chrome.storage.session.set(entries);
  return true;
}
