import type { ChatSessionStatus } from "@korvane/protocol";
import { useTexts } from "../../../i18n/useTranslation.ts";
import { Pennant } from "../../../ui-kit/brand/Pennant.tsx";
import { cn } from "../../../ui-kit/cn.ts";
import { sessionListTexts } from "./sessionListTexts.ts";

const DOT_COLORS = {
  pending: "bg-gray-400",
  in_progress: "bg-info",
  completed: "bg-success",
  interrupted: "bg-gray-400",
  failed: "bg-destructive",
};

/** A dot, or the pennant for a session that waits: colour alone would not be enough. */
export function SessionStatusMark({ status }: { status: ChatSessionStatus }) {
  const t = useTexts(sessionListTexts);
  return (
    <span role="img" aria-label={t(`status.${status}`)} className="grid w-3 shrink-0 place-items-center">
      {status === "waiting" ? <Pennant /> : <span className={cn("size-2 rounded-full", DOT_COLORS[status])} />}
    </span>
  );
}
