/*
 * Draws one session in the history list, either as a button with a menu of actions or, while it is
 * being renamed, as a title field. Whether it is being renamed is the row's own state; everything
 * that changes the session goes out through the actions it is given. Ending the renaming by key
 * brings the focus back to the row, which takes a fixed order of steps.
 */
import { ArchiveIcon } from "@phosphor-icons/react/Archive";
import { BoxArrowUpIcon } from "@phosphor-icons/react/BoxArrowUp";
import { DotsThreeIcon } from "@phosphor-icons/react/DotsThree";
import { PencilSimpleIcon } from "@phosphor-icons/react/PencilSimple";
import { TrashIcon } from "@phosphor-icons/react/Trash";
import { memo, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { cn } from "../../../ui-kit/cn.ts";
import { IconButton } from "../../../ui-kit/controls/IconButton.tsx";
import { useToday } from "../../../ui-kit/date/useToday.ts";
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from "../../../ui-kit/overlays/DropdownMenu.tsx";
import type { SessionListItem } from "../../runtime/transport/normalizeListings.ts";
import { SessionStatusMark } from "./SessionStatusMark.tsx";
import { SessionTitleField } from "./SessionTitleField.tsx";
import { formatSessionTime } from "./sessionDates.ts";
import type { SessionActions } from "./useSessionActions.ts";

interface SessionHistoryItemProps {
  session: SessionListItem;
  isActive: boolean;
  actions: SessionActions;
}

/**
 * With memo, a row is drawn again for new props only when the session, isActive or the actions
 * object is a different one. An actions object made anew on each drawing of the list would undo
 * that.
 */
export const SessionHistoryItem = memo(function SessionHistoryItem(props: SessionHistoryItemProps) {
  const { session, isActive, actions } = props;
  const { sessionId, title, archived, updatedAt } = session;
  const { t } = useTranslation("chat");
  const [isRenaming, setRenaming] = useState(false);
  // Attached only in the normal form of the row, so it is null during renaming.
  const row = useRef<HTMLLIElement>(null);
  // The result isn't used: what the call can bring is a new drawing, without which memo would
  // leave an old time label standing.
  useToday();
  // False for an inactive row, so that the normal form can fall back to its hover look.
  const activeLook = isActive && "surface-sheet font-medium shadow-xs";

  // This early return has to stay below all the hooks, as React needs them called in the same
  // order on each drawing.
  if (isRenaming) {
    return (
      <li className={cn("flex items-start gap-1 rounded-md py-1 pr-1 pl-2.5 *:first:h-7", activeLook)}>
        <SessionStatusMark session={session} />
        <SessionTitleField
          title={title}
          onDone={({ newTitle, byKey }) => {
            // No new title means that there is nothing to send; the field closes either way.
            if (newTitle) actions.rename(sessionId, newTitle);
            // When no key ended it, the focus may already be somewhere else and must not be pulled
            // back.
            if (!byKey) return setRenaming(false);
            // The state has to be applied at once: the ref is filled again only when the normal
            // row is drawn, and until then the focus call below would find null.
            flushSync(() => setRenaming(false));
            // Not its button, which a space would press.
            row.current?.focus();
          }}
        />
      </li>
    );
  }
  // A tabIndex of -1 lets code focus the row without adding a stop for the Tab key. The menu
  // button lies beside the row's main button, not inside it, so using it doesn't also select the
  // session. An archived session can't be renamed until it is unarchived.
  return (
    <li
      ref={row}
      tabIndex={-1}
      className={cn("group/row relative rounded-md outline-none", activeLook || "text-gray-700 hover:bg-gray-50")}
    >
      <button
        type="button"
        title={title}
        aria-current={isActive || undefined}
        className="focus-ring focus-visible:-outline-offset-3! flex h-9 w-full items-center gap-2.5 rounded-md px-2.5 text-left"
        onPointerDown={() => !isActive && actions.prepare(sessionId)}
        onClick={() => actions.select(sessionId)}
      >
        <SessionStatusMark session={session} />
        <span className="min-w-0 flex-1 truncate">{title}</span>
        <time
          dateTime={updatedAt}
          className="font-normal text-gray-600 text-xs group-hover/row:opacity-0 group-has-focus-visible/row:opacity-0 group-has-data-popup-open/row:opacity-0"
        >
          {formatSessionTime(updatedAt)}
        </time>
      </button>
      <DropdownMenu modal={false}>
        <DropdownMenuTrigger
          render={
            <IconButton
              label={t("session.sessionOptions")}
              className="absolute top-1 right-1 opacity-0 hover:bg-gray-100 group-hover/row:opacity-100 group-has-focus-visible/row:opacity-100 data-popup-open:opacity-100"
            >
              <DotsThreeIcon size={16} weight="bold" />
            </IconButton>
          }
        />
        <DropdownMenuContent align="end">
          {!archived && (
            <DropdownMenuItem onClick={() => setRenaming(true)}>
              <PencilSimpleIcon />
              {t("session.menu.rename")}
            </DropdownMenuItem>
          )}
          <DropdownMenuItem onClick={() => actions.setArchived(sessionId, !archived)}>
            {archived ? <BoxArrowUpIcon /> : <ArchiveIcon />}
            {t(archived ? "session.menu.unarchive" : "session.menu.archive")}
          </DropdownMenuItem>
          <DropdownMenuItem
            variant="destructive"
            className="text-destructive"
            onClick={() => actions.askToDelete(session)}
          >
            <TrashIcon />
            {t("session.menu.delete")}
          </DropdownMenuItem>
        </DropdownMenuContent>
      </DropdownMenu>
    </li>
  );
});
