import { useCallback, useEffect, useState } from "react";
import type { ProjectFolderEntry } from "#shared/localData/storedEntries.ts";
import type { SessionScope } from "../../shell/state/sessionScope.ts";

const NO_FOLDERS: ProjectFolderEntry[] = [];

/** The project folders that were used last in this company, newest first. Give it `useReadyScope()`. */
export function useProjectHistory(scope: SessionScope | null) {
  const [loaded, setLoaded] = useState<{ scope: SessionScope; folders: ProjectFolderEntry[] }>();

  const load = useCallback(async () => {
    if (scope) setLoaded({ scope, folders: await window.chatProjectHistoryAPI.list(scope.accountId, scope.companyId) });
  }, [scope]);
  useEffect(() => void load().catch(warn), [load]);

  const recordUsage = useCallback(
    ({ path, name }: { path: string; name: string }) => {
      if (scope)
        window.chatProjectHistoryAPI.record(scope.accountId, scope.companyId, path, name).then(load).catch(warn);
    },
    [scope, load],
  );
  return { history: loaded?.scope === scope ? loaded.folders : NO_FOLDERS, recordUsage };
}

/** The list is a convenience: the folder can still be picked without it. */
function warn(error: unknown): void {
  console.warn("[workbench] Failed to update the recent project folders", error);
}
