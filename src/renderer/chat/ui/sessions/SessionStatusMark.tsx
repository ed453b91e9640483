import { useTexts } from "../../../i18n/useTranslation.ts";
import { Pennant } from "../../../ui-kit/brand/Pennant.tsx";
import { cn } from "../../../ui-kit/cn.ts";
import type { SessionListItem } from "../../runtime/transport/normalizeListings.ts";
import { sessionListTexts } from "./sessionListTexts.ts";

const DOT_COLORS = {
  pending: "bg-gray-400",
  in_progress: "bg-info",
  completed: "bg-success",
  interrupted: "bg-gray-400",
  failed: "bg-destructive",
};

/** A dot, or the pennant for a session that waits: colour alone would not be enough. */
export function SessionStatusMark({ session }: { session: SessionListItem }) {
  const status = session.awaitsPlanDecision && session.status === "completed" ? "waiting" : session.status;
  const t = useTexts(sessionListTexts);
  return (
    <span role="img" aria-label={t(`status.${status}`)} className="grid w-3 shrink-0 place-items-center">
      {status === "waiting" ? <Pennant /> : <span className={cn("size-2 rounded-full", DOT_COLORS[status])} />}
    </span>
  );
}
