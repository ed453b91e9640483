import { useEffect } from "react";
import { openWithSystem } from "../../files/openWithSystem.ts";
import { workspaceTabs } from "../../workbench/tabs/useWorkspaceTabsStore.ts";
import { FilePreviewFailure } from "./FilePreviewFailure.tsx";
import { useAnswer } from "./useAnswer.ts";

/** For a file that no tab can show. Its tab closes only once the system has taken it. */
export function HandOverToSystem({ path, tabPath }: { path: string; tabPath: string }) {
  const answer = useAnswer(openWithSystem, path);
  const isTaken = answer.state === "answered";
  useEffect(() => {
    if (isTaken) closeTabOf(tabPath);
  }, [isTaken, tabPath]);
  return answer.state === "failed" && <FilePreviewFailure path={path} message={answer.message} />;
}

function closeTabOf(path: string): void {
  const { tabs, closeTab } = workspaceTabs();
  const tab = tabs.find(({ kind, payload }) => kind === "file-preview" && Object(payload).path === path);
  if (tab) closeTab(tab.id);
}
