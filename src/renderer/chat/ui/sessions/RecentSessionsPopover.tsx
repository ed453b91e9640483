/*
 * Shows a short list of recent sessions in a popover below the chat header, with a button that
 * leads to the full list. The popover component holds the open state and closes itself after
 * either choice, while the list inside fetches, orders and cuts the sessions. Pressing a row
 * already prepares the visit that the click then opens.
 */
import { ClockCounterClockwiseIcon } from "@phosphor-icons/react/ClockCounterClockwise";
import { useRef, useState } from "react";
import { useTexts, useTranslation } from "../../../i18n/useTranslation.ts";
import { Button } from "../../../ui-kit/controls/Button.tsx";
import { byKeyboard } from "../../../ui-kit/cursorInText.ts";
import { Popover, PopoverContent, PopoverTrigger } from "../../../ui-kit/overlays/Popover.tsx";
import { ChatHeaderIconButton } from "../panel/ChatHeaderIconButton.tsx";
import { usePrepareVisit } from "../panel/usePressedVisit.ts";
import { SessionListStatus } from "./SessionListStatus.tsx";
import { SessionStatusMark } from "./SessionStatusMark.tsx";
import { formatSessionTime, groupSessionsByDate, SESSION_GROUPS } from "./sessionDates.ts";
import { sessionListTexts } from "./sessionListTexts.ts";
import { useListedSessions } from "./useListedSessions.ts";

interface RecentSessionsProps {
  /**
   * With null, no row is marked as the current one.
   */
  currentSessionId: string | null;
  onSelectSession(sessionId: string): void;
}

const MAX_RECENT_SESSIONS = 10;

interface RecentSessionsPopoverProps extends RecentSessionsProps {
  /** The chat may go while this is open, as when the window gets narrow. */
  visible: boolean;
  onShowAllSessions(): void;
}

/** The header's "Chat history": the last few sessions, and the way to all of them. */
export function RecentSessionsPopover(props: RecentSessionsPopoverProps) {
  const { currentSessionId, visible, onSelectSession, onShowAllSessions } = props;
  const { t } = useTranslation("chat");
  const [open, setOpen] = useState(false);
  // Serves to find the header around the button: the popover is anchored to that whole header
  // instead of the small button. Outside a header the anchor is null.
  const trigger = useRef<HTMLButtonElement>(null);
  // Setting state while drawing makes React draw again at once, before the open popover could be
  // painted without its chat. The check for open ends this after one round. As the state itself is
  // reset, the popover stays closed when the chat comes back.
  if (open && !visible) setOpen(false);
  return (
    <Popover open={open} onOpenChange={setOpen}>
      <PopoverTrigger
        ref={trigger}
        render={<ChatHeaderIconButton label={t("chat.chatHistory")} icon={ClockCounterClockwiseIcon} />}
      />
      <PopoverContent
        anchor={() => trigger.current?.closest("header") ?? null}
        align="end"
        alignOffset={8}
        sideOffset={0}
        aria-label={t("chat.chatHistory")}
        className="max-h-(--available-height) w-70 gap-0 p-0 text-sm"
        initialFocus={byKeyboard}
      >
        <RecentSessionsList
          currentSessionId={currentSessionId}
          onSelectSession={(sessionId) => {
            onSelectSession(sessionId);
            setOpen(false);
          }}
        />
        <div className="border-border border-t p-1">
          <Button
            variant="ghost"
            fullWidth
            className="text-primary"
            onClick={() => {
              onShowAllSessions();
              setOpen(false);
            }}
          >
            {t("chat.viewAll")}
          </Button>
        </div>
      </PopoverContent>
    </Popover>
  );
}

function RecentSessionsList({ currentSessionId, onSelectSession }: RecentSessionsProps) {
  const { t } = useTranslation("chat");
  const texts = useTexts(sessionListTexts);
  // Called when the pointer goes down, so the preparation gains the time until the click. Keyboard
  // users skip it and go straight to the selection.
  const prepareVisit = usePrepareVisit();
  const { query, sessions } = useListedSessions({ archived: false });
  // Grouping here serves the order: today's sessions come before this week's, and those before the
  // earlier ones, so that the cut takes from the end.
  const { today, thisWeek, earlier } = groupSessionsByDate(sessions);
  const recent = [...today, ...thisWeek, ...earlier].slice(0, MAX_RECENT_SESSIONS);
  // Grouped anew, since the cut may have shortened or emptied a group. With 6 sessions of today, 7
  // of this week and 5 earlier ones, 6 and 4 remain, and the last group's heading is left out. The
  // text for an empty list also waits for the query's success, so that loading or a failure isn't
  // taken for having no sessions.
  const groups = groupSessionsByDate(recent);
  return (
    <div className="min-h-10 overflow-y-auto p-1">
      {SESSION_GROUPS.filter(({ id }) => groups[id].length > 0).map(({ id, titleKey }) => (
        <section key={id}>
          <h3 className="px-2.5 pt-2 pb-1 font-medium text-gray-600 text-xs">{t(titleKey)}</h3>
          {groups[id].map((session) => (
            <button
              key={session.sessionId}
              type="button"
              aria-current={session.sessionId === currentSessionId || undefined}
              className="focus-ring focus-visible:-outline-offset-3! flex h-9 w-full items-center gap-2.5 rounded-md px-2.5 text-left hover:bg-gray-50 aria-[current]:bg-gray-100 aria-[current]:font-medium"
              onPointerDown={() => void prepareVisit(session.sessionId)}
              onClick={() => onSelectSession(session.sessionId)}
            >
              <SessionStatusMark session={session} />
              <span className="min-w-0 flex-1 truncate">{session.title}</span>
              <time dateTime={session.updatedAt} className="font-normal text-gray-600 text-xs">
                {formatSessionTime(session.updatedAt)}
              </time>
            </button>
          ))}
        </section>
      ))}
      <SessionListStatus query={query} />
      {query.isSuccess && recent.length === 0 && (
        <p className="py-6 text-center text-muted-foreground">{texts("empty")}</p>
      )}
    </div>
  );
}
