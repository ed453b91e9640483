/*
 * Lays a framed section with a title bar and a close button over the nearest positioned ancestor,
 * and draws its children below the bar. It holds no state: the close button only calls back, and
 * the owner has to stop drawing it.
 */
import { XIcon } from "@phosphor-icons/react/X";
import type { ReactNode } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { IconButton } from "../../../ui-kit/controls/IconButton.tsx";
import { useFocusReturn } from "../../../ui-kit/useFocusReturn.ts";
import { SubAgentIcon } from "../thread/sub-agents/SubAgentIcon.tsx";

interface SubAgentSessionOverlayProps {
  title: string;
  iconIndex: number;
  onClose(): void;
  children: ReactNode;
}

/** A child session, laid over its parent's conversation. */
export function SubAgentSessionOverlay({ title, iconIndex, onClose, children }: SubAgentSessionOverlayProps) {
  const { t } = useTranslation("chat");
  useFocusReturn();
  // The close button takes the focus on mounting through autoFocus, so the keyboard starts inside
  // the overlay and not in the conversation beneath.
  return (
    <div className="absolute inset-0 z-10 flex bg-frame/70 px-6 pt-5 pb-6">
      <section aria-label={title} className="surface-frame flex min-w-0 flex-1 flex-col rounded-lg shadow-md">
        <header className="flex h-10.5 shrink-0 items-center gap-2 border-border border-b pr-2 pl-4">
          <SubAgentIcon iconIndex={iconIndex} size={20} />
          <h2 className="min-w-0 flex-1 truncate font-medium text-sm">{title}</h2>
          <IconButton autoFocus label={t("subagent.close")} onClick={() => onClose()}>
            <XIcon size={16} />
          </IconButton>
        </header>
        {children}
      </section>
    </div>
  );
}
