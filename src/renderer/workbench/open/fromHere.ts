import { type OpenTabOptions, workspaceTabs } from "../tabs/useWorkspaceTabsStore.ts";

/**
 * For a tab that can open only when an answer has come. Called then, the returned function lets it open behind if the user
 * has gone on to another page meanwhile.
 */
export function fromHere(): () => OpenTabOptions {
  const { activeTabId } = workspaceTabs();
  return () => ({ activate: workspaceTabs().activeTabId === activeTabId });
}
