// How a tab's button and its panel name each other, and how a menu finds what it hangs from.
export const tabButtonId = (tabId: string) => `workspace-tab-${tabId}`;
export const tabPanelId = (tabId: string) => `workspace-tab-panel-${tabId}`;
export const groupTagId = (groupKey: string) => `workspace-group-${groupKey}`;
