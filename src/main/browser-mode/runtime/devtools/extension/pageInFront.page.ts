declare const chrome: {
  debugger: { getTargets(): Promise<{ id: string; tabId?: number }[]> };
  tabs: { query(filter: { active: boolean; windowId: number }): Promise<{ id: number }[]> };
  windows: { getLastFocused(filter: { windowTypes: string[] }): Promise<{ id: number; focused: boolean }> };
};

/** Runs in a page of the extension. Gives the page in front, if its window has the keyboard. */
export default async function pageInFront(): Promise<string | undefined> {
  const { id: windowId, focused } = await chrome.windows.getLastFocused({ windowTypes: ["normal"] });
  if (!focused) return undefined;
  const [tab] = await chrome.tabs.query({ active: true, windowId });
  return (await chrome.debugger.getTargets()).find(({ tabId }) => tabId === tab?.id)?.id;
}
