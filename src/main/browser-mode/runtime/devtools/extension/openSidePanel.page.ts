declare const chrome: {
  windows: { getLastFocused(filter: { windowTypes: string[] }): Promise<{ id: number; focused: boolean }> };
  sidePanel: { open(place: { windowId: number }): Promise<void> };
};

/** Runs in a page of the extension, as a user gesture. Tells whether the window has the keyboard. */
export default async function openSidePanelHere(): Promise<boolean> {
  const { id: windowId, focused } = await chrome.windows.getLastFocused({ windowTypes: ["normal"] });
  await chrome.sidePanel.open({ windowId });
  return focused;
}
