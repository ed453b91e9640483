/*
 * Draws a button that opens a waiting card's full content in a tab, or nothing if there is none to
 * open.
 */
import type { WaitingCard } from "@korvane/protocol";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { Button } from "../../../ui-kit/controls/Button.tsx";
import { openApprovalTab } from "./chatTabs.ts";

interface ViewApprovalButtonProps {
  sessionId: string | null;
  waitingId: string;
  card: WaitingCard;
}

/** Only an operation on a store has more to show than its card does. */
export function ViewApprovalButton({ sessionId, waitingId, card }: ViewApprovalButtonProps) {
  const { t } = useTranslation("common");
  // A waiting id such as "tool-action:7" passes. Empty content is ruled out here because
  // openApprovalTab would open nothing for it.
  if (!sessionId || !waitingId.startsWith("tool-action:") || !card.content?.length) return null;
  return (
    <Button variant="ghost" className="text-gray-600" onClick={() => openApprovalTab(sessionId, waitingId, card)}>
      {t("approvalViewFull")}
    </Button>
  );
}
