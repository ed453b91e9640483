declare const chrome: {
  debugger: { getTargets(): Promise<{ id: string; tabId?: number }[]> };
  sidePanel: { open(place: { windowId: number }): Promise<void> };
  tabs: { query(filter: { active: boolean; windowId: number }): Promise<{ id: number }[]> };
  windows: { getLastFocused(filter: { windowTypes: string[] }): Promise<{ id: number; focused: boolean }> };
};

/** Runs in a page of the extension, as a user gesture. Gives the page in front, if its window has the keyboard. */
export default async function openSidePanelHere(): Promise<string | undefined> {
  const findWindow = () => chrome.windows.getLastFocused({ windowTypes: ["normal"] });
  await chrome.sidePanel.open({ windowId: (await findWindow()).id });
  const { id: windowId, focused } = await findWindow();
  if (!focused) return undefined;
  const [tab] = await chrome.tabs.query({ active: true, windowId });
  return (await chrome.debugger.getTargets()).find(({ tabId }) => tabId === tab?.id)?.id;
}
