import { useState } from "react";
import { useTexts } from "../../../i18n/useTranslation.ts";
import { getSessionScope } from "../../../shell/state/sessionScope.ts";
import { toast } from "../../../ui-kit/feedback/toast.ts";
import { useLatest } from "../../../ui-kit/useLatest.ts";
import type { SessionHistoryPanelProps } from "../../../workbench/frame/regionSlots.ts";
import { chatTelemetry } from "../../chatTelemetry.ts";
import { useChatTransport } from "../../runtime/ChatProvider.tsx";
import {
  useArchiveSessionMutation,
  useDeleteSessionMutation,
  useRenameSessionMutation,
  useUnarchiveSessionMutation,
} from "../../runtime/queries/sessionListMutations.ts";
import type { SessionListItem } from "../../runtime/transport/normalizeListings.ts";
import { forgetCardDrafts } from "../cards/useCardDraft.ts";
import { getComposerDraftStore } from "../composer/drafts/getComposerDraftStore.ts";
import { usePrepareVisit } from "../panel/usePressedVisit.ts";
import { sessionListTexts } from "./sessionListTexts.ts";

export interface SessionActions {
  /** At the press, some time before the click. */
  prepare(sessionId: string): void;
  select(sessionId: string): void;
  rename(sessionId: string, title: string): void;
  setArchived(sessionId: string, archived: boolean): void;
  askToDelete(session: SessionListItem): void;
}

type Host = Pick<SessionHistoryPanelProps, "onSelectSession" | "onRenameSession" | "onDeleteSession">;

/** What a row can do; always the same object. The list shows a change at once, the host hears once the agent has it. */
export function useSessionActions(host: Host, askToDelete: SessionActions["askToDelete"]) {
  const transport = useChatTransport();
  const latest = useLatest({
    host,
    askToDelete,
    t: useTexts(sessionListTexts),
    prepare: usePrepareVisit(),
    rename: useRenameSessionMutation(transport).mutateAsync,
    archive: useArchiveSessionMutation(transport).mutateAsync,
    unarchive: useUnarchiveSessionMutation(transport).mutateAsync,
    remove: useDeleteSessionMutation(transport).mutateAsync,
  });

  const [actions] = useState(() => {
    const tell = (failure: `${"rename" | "archive" | "unarchive" | "delete"}Failed`) => () =>
      toast.error(latest.current.t(failure));
    return {
      prepare: (sessionId: string) => void latest.current.prepare(sessionId),
      select: (sessionId: string) => latest.current.host.onSelectSession(sessionId),
      askToDelete: (session: SessionListItem) => latest.current.askToDelete(session),
      rename(sessionId: string, title: string) {
        const onRenamed = () => latest.current.host.onRenameSession(sessionId, title);
        latest.current.rename({ sessionId, title }).then(onRenamed, tell("renameFailed"));
      },
      setArchived(sessionId: string, archived: boolean) {
        const onArchived = () =>
          chatTelemetry.track({ name: "session_archived", properties: { sessionId, archiveSource: "session_menu" } });
        if (archived) latest.current.archive({ sessionId }).then(onArchived, tell("archiveFailed"));
        else latest.current.unarchive({ sessionId }).catch(tell("unarchiveFailed"));
      },
      remove(sessionId: string) {
        latest.current.remove({ sessionId }).then(() => {
          chatTelemetry.track({ name: "session_deleted", properties: { sessionId, deleteSource: "session_menu" } });
          latest.current.host.onDeleteSession(sessionId);
          forgetDraft(sessionId);
        }, tell("deleteFailed"));
      },
    };
  });
  return actions;
}

/** What was being written in a session goes with it. */
function forgetDraft(sessionId: string): void {
  const scope = getSessionScope();
  if (scope) getComposerDraftStore()?.stage(scope, `session:${sessionId}`, null);
  forgetCardDrafts(sessionId);
}
