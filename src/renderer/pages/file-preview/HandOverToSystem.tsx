import { leaveToSystem } from "../../workbench/open/openFilePreview.ts";
import { workspaceTabs } from "../../workbench/tabs/useWorkspaceTabsStore.ts";
import { FilePreviewFailure } from "./FilePreviewFailure.tsx";
import { useAnswer } from "./useAnswer.ts";

/** For a file that no tab can show. Its tab closes only once the system has taken it. */
export function HandOverToSystem({ path }: { path: string }) {
  const answer = useAnswer(handOver, path);
  return answer.state === "failed" && <FilePreviewFailure path={path} message={answer.message} />;
}

async function handOver(path: string): Promise<void> {
  const { tabs, closeTab } = workspaceTabs();
  const tab = tabs.find(({ kind, payload }) => kind === "file-preview" && Object(payload).path === path);
  // A link may have opened it before the file was there.
  await leaveToSystem(path, Object(tab?.payload).isByLink);
  if (tab) closeTab(tab.id);
}
