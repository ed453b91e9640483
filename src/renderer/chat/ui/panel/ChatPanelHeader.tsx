import { ArrowLineRightIcon } from "@phosphor-icons/react/ArrowLineRight";
import { ListIcon } from "@phosphor-icons/react/List";
import { NotePencilIcon } from "@phosphor-icons/react/NotePencil";
import { type ReactNode, useRef } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { cn } from "../../../ui-kit/cn.ts";
import { Tooltip } from "../../../ui-kit/overlays/Tooltip.tsx";
import { useIsCut } from "../../../ui-kit/useIsCut.ts";
import { ChatHeaderIconButton } from "./ChatHeaderIconButton.tsx";

export interface ChatPanelHeaderProps {
  title: string;
  /** In a window without a title bar of the system's, the header moves the window. */
  draggable?: boolean;
  /** Pixels to keep free for the window's own buttons. */
  titlebarSafeAreaRight?: number;
  /** While the session list is open, the two buttons that lead to other sessions give way. */
  historyOpen?: boolean;
  rightActions?: ReactNode;
  /** The "Chat history" button with its popover. */
  recentSessions?: ReactNode;
  onNewSession(): void;
  onToggleHistoryPanel?(): void;
  onClose?(): void;
}

export function ChatPanelHeader(props: ChatPanelHeaderProps) {
  const { title, draggable, titlebarSafeAreaRight = 0, historyOpen, rightActions, recentSessions } = props;
  const { onNewSession, onToggleHistoryPanel, onClose } = props;
  const { t } = useTranslation("chat");
  return (
    <header
      className={cn(
        "flex h-10.5 shrink-0 items-center gap-1 border-border border-b px-2",
        draggable && "window-drag-region",
      )}
      style={titlebarSafeAreaRight > 0 ? { paddingRight: 12 + titlebarSafeAreaRight } : undefined}
    >
      <ChatHeaderIconButton label={t("chat.newSession")} icon={NotePencilIcon} onClick={() => onNewSession()} />
      <div className="flex min-w-0 flex-1 justify-center px-2">
        <HeaderTitle title={title} />
      </div>
      <div className="flex gap-1 [app-region:no-drag]">
        {rightActions}
        {!historyOpen && recentSessions}
        {!historyOpen && onToggleHistoryPanel && (
          <ChatHeaderIconButton label={t("chat.sessionList")} icon={ListIcon} onClick={() => onToggleHistoryPanel()} />
        )}
        {onClose && (
          <ChatHeaderIconButton label={t("chat.closeChat")} icon={ArrowLineRightIcon} onClick={() => onClose()} />
        )}
      </div>
    </header>
  );
}

/** A title that is cut shows whole under the pointer. */
function HeaderTitle({ title }: { title: string }) {
  const heading = useRef<HTMLHeadingElement>(null);
  const isCut = useIsCut(heading, title);
  return (
    <Tooltip content={isCut && title} placement="bottom">
      <h2
        ref={heading}
        className={cn("truncate font-medium text-sm [app-region:no-drag]", !isCut && "pointer-events-none")}
      >
        {title}
      </h2>
    </Tooltip>
  );
}
