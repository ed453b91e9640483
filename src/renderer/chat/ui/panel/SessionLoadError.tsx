/*
 * Fills the panel when a session couldn't be loaded. It shows the deepest cause with a button to
 * read again, and meanwhile asks whether the session still exists. If it doesn't, the panel offers
 * a new session instead.
 */
import { ChatsIcon } from "@phosphor-icons/react/Chats";
import { WarningCircleIcon } from "@phosphor-icons/react/WarningCircle";
import { useEffect, useState } from "react";
import { chatControlTexts } from "../../../i18n/chatControlTexts.ts";
import { useTexts, useTranslation } from "../../../i18n/useTranslation.ts";
import { sessionExists } from "../../../shell/operations/sessionExists.ts";
import { Button } from "../../../ui-kit/controls/Button.tsx";
import { StatusPanel } from "../../../ui-kit/feedback/StatusPanel.tsx";
import { summarizeErrorCauses } from "./summarizeErrorCauses.ts";

interface SessionLoadErrorProps {
  sessionId: string | null;
  error: unknown;
  onReload(): void;
  onNewSession(): void;
}

/** Once the agent says that the session is gone, reading it again is no longer offered. */
export function SessionLoadError({ sessionId, error, onReload, onNewSession }: SessionLoadErrorProps) {
  const { t } = useTranslation("chat");
  const texts = useTexts(chatControlTexts);
  const { summary, causes } = summarizeErrorCauses(error);
  // False until the answer is in, so the load error shows first and may be replaced a moment
  // later.
  const [isGone, setGone] = useState(false);
  useEffect(() => {
    if (!sessionId) return;
    sessionExists(sessionId).then(
      (exists) => setGone(!exists),
      // Then nobody knows, and the failure stands as it is.
      () => {},
    );
  }, [sessionId]);

  if (isGone) {
    return (
      <StatusPanel role="alert" className="h-full" icon={<ChatsIcon />} title={texts("deletedSession")}>
        <Button variant="outline" size="sm" onClick={() => onNewSession()}>
          {t("chat.newSession")}
        </Button>
      </StatusPanel>
    );
  }
  // The block shows the deepest cause, its title the whole chain. With "Chat query failed" caused
  // by "database is locked", the block reads "database is locked" and the title "Chat query failed
  // ← database is locked". An error without any text gets no block.
  return (
    <StatusPanel
      role="alert"
      className="h-full"
      icon={<WarningCircleIcon className="text-destructive" />}
      title={t("chat.sessionLoadError.title")}
      description={
        <>
          {t("chat.sessionLoadError.description")}
          {summary && (
            <code title={causes.join(" ← ")} className="mt-3 block rounded-md bg-gray-50 px-3 py-2 font-mono text-xs">
              {summary}
            </code>
          )}
        </>
      }
    >
      <Button variant="outline" size="sm" onClick={() => onReload()}>
        {t("chat.sessionLoadError.reload")}
      </Button>
    </StatusPanel>
  );
}
