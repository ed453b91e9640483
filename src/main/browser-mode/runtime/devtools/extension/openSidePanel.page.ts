declare const chrome: {
  sidePanel: { open(place: { windowId: number }): Promise<void> };
  windows: { getLastFocused(filter: { windowTypes: string[] }): Promise<{ id: number }> };
};

/** Runs in a page of the extension, as a user gesture. */
export default async function openSidePanelHere(): Promise<void> {
  const { id: windowId } = await chrome.windows.getLastFocused({ windowTypes: ["normal"] });
  await chrome.sidePanel.open({ windowId });
}
