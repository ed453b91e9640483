/*
 * Holds the scrolling box and lays a button over it while the badge store counts pending messages.
 * A press notes the reader's place, waits for the list to take the new rows in, restores that
 * place and then glides to the top.
 */
import { ArrowUpIcon } from "@phosphor-icons/react/ArrowUp";
import { type ReactNode, useRef } from "react";
import { useTranslation } from "../../i18n/useTranslation.ts";
import { useInboxBadgeStore } from "../../shell/inbox/useInboxBadgeStore.ts";
import { Button } from "../../ui-kit/controls/Button.tsx";

/** New messages wait behind a button, so that the list never moves under the reader's eyes. */
export function InboxScrollArea({
  takeNewMessages,
  children,
}: {
  takeNewMessages(): Promise<void>;
  children: ReactNode;
}) {
  const { t } = useTranslation("inbox");
  const pendingCount = useInboxBadgeStore((badge) => badge.pendingCount);
  const scroller = useRef<HTMLDivElement>(null);

  async function showNewMessages() {
    const area = scroller.current;
    if (!area) return;
    // Measured from the bottom, because new rows come in above. At height 1000 and scrollTop 200
    // this is 800; if the height grows to 1400, scrollTop becomes 600 and the same rows stay in
    // view.
    const fromEnd = area.scrollHeight - area.scrollTop;
    await takeNewMessages();
    // The rows are drawn by then, but not yet painted.
    requestAnimationFrame(() => {
      area.scrollTop = area.scrollHeight - fromEnd;
      // A frame later, so that the restored place is painted before the glide starts from it.
      requestAnimationFrame(() => area.scrollTo({ top: 0, behavior: "smooth" }));
    });
  }

  return (
    <div className="relative min-h-0 flex-1">
      {pendingCount > 0 && (
        <Button size="sm" className="absolute top-3 left-1/2 z-2 -translate-x-1/2 shadow-md" onClick={showNewMessages}>
          <ArrowUpIcon weight="bold" />
          {t("newMessages", { count: pendingCount })}
        </Button>
      )}
      <div ref={scroller} className="h-full overflow-y-auto">
        {children}
      </div>
    </div>
  );
}
