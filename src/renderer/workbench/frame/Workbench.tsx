import { isSameContext } from "@korvane/protocol";
import { memo, useCallback, useEffect, useRef, useState } from "react";
import { LinkedFileOpener } from "../../markdown/linkedFileContexts.ts";
import { useReadyScope, useSessionScope } from "../../shell/state/sessionScope.ts";
import { stopAll } from "../../shell/stopAll.ts";
import { useAssistantPanelStore } from "../assistant/useAssistantPanelStore.ts";
import { openFilePreview, showFileOpenFailure } from "../open/openFilePreview.ts";
import { openTab } from "../open/openTab.ts";
import { WorkspaceRegion } from "../workspace/WorkspaceRegion.tsx";
import { AssistantHistoryPanel } from "./AssistantHistoryPanel.tsx";
import { AssistantRegion } from "./AssistantRegion.tsx";
import { inRegionBoundary } from "./inRegionBoundary.tsx";
import { NavigationRegion } from "./NavigationRegion.tsx";
import { WorkbenchLayoutGrid } from "./WorkbenchLayoutGrid.tsx";

const Navigation = memo(inRegionBoundary("navigation", NavigationRegion));
const Workspace = memo(inRegionBoundary("workspace", WorkspaceRegion));
const Assistant = memo(inRegionBoundary("assistant", AssistantRegion));
const History = memo(inRegionBoundary("history", AssistantHistoryPanel));

/** The signed-in window: navigation, pages, chat and session list. Every new agent context mounts it anew. */
export function Workbench() {
  const scope = useSessionScope();
  const scopeKey = scope ? `${scope.accountId}:${scope.companyId}` : "default";
  const [sessionTitles, setSessionTitles] = useState<Record<string, string>>({});
  const renameSession = useCallback(
    (sessionId: string, title: string) => setSessionTitles((titles) => ({ ...titles, [sessionId]: title })),
    [],
  );
  useAssistantReset();
  useEffect(followOpenRequests, []);

  return (
    <LinkedFileOpener value={openLinkedFile}>
      <WorkbenchLayoutGrid
        renderers={{
          navigation: (region) => <Navigation {...region} />,
          workspace: () => <Workspace />,
          assistant: (region) => <Assistant {...region} sessionTitles={sessionTitles} />,
          history: (region) => <History key={scopeKey} {...region} onRenameSession={renameSession} />,
        }}
      />
    </LinkedFileOpener>
  );
}

/** Named as the origin, the chat's link can show a program in its folder, but not start it. */
function openLinkedFile(path: string): void {
  openFilePreview({ path, workspaceOrigin: { type: "file", openedBy: "chat" } }).catch(showFileOpenFailure);
}

/** No chat of one company shows in the next. A context that is merely lost for a while changes nothing here. */
function useAssistantReset(): void {
  const scope = useReadyScope();
  const lastScope = useRef(scope);
  useEffect(() => {
    if (!scope) return;
    if (lastScope.current && !isSameContext(lastScope.current, scope))
      useAssistantPanelStore.getState().resetForNewContext();
    lastScope.current = scope;
  }, [scope]);
}

/** What the main process asks to be shown. */
function followOpenRequests(): () => void {
  return stopAll(
    window.desktopAPI.onFilePreviewOpen((path) => void openFilePreview({ path }).catch(showFileOpenFailure)),
    window.desktopAPI.onPlanOpen((plan) => {
      const fromDocument = { markdown: "", editable: true, readSessionPlanDocument: true, documentReadRevision: 0 };
      void openTab({ kind: "plan", params: { ...plan, ...fromDocument } });
    }),
  );
}
