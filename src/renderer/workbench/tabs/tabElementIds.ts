/** What ties a tab's button to its panel. */
export const tabButtonId = (tabId: string) => `workspace-tab-${tabId}`;
export const tabPanelId = (tabId: string) => `workspace-tab-panel-${tabId}`;
