import { useQuery } from "@tanstack/react-query";
import { useTranslation } from "../../../../i18n/useTranslation.ts";
import { Button } from "../../../../ui-kit/controls/Button.tsx";
import type { ChatTransport } from "../../../runtime/transport/ChatTransport.ts";
import { TurnActionSummary } from "./TurnActionSummary.tsx";
import { turnActionExecutionsQuery } from "./turnActionExecutionsQuery.ts";

export interface TurnActionResultsCardProps {
  transport: ChatTransport;
  sessionId: string;
  turnId: string;
  /** False while the conversation isn't shown: nothing is asked then. */
  isActive?: boolean;
  onOpen?: (turn: { sessionId: string; turnId: string }) => void;
}

/** Below a turn that carried out operations. Nothing while it loads, or when the turn recorded none. */
export function TurnActionResultsCard({
  transport,
  sessionId,
  turnId,
  isActive = true,
  onOpen,
}: TurnActionResultsCardProps) {
  const { t } = useTranslation("chat");
  const options = turnActionExecutionsQuery(transport, sessionId, turnId);
  const { data, isError, errorUpdateCount, isFetching, refetch } = useQuery({
    ...options,
    enabled: isActive && options.enabled,
  });

  // A query without data forgets its error while it tries again; the row stays for that time.
  if (isError || (!data && errorUpdateCount > 0)) {
    return (
      <div role="status" className="flex items-center justify-between gap-2 text-muted-foreground text-sm">
        {t("actions.loadFailed")}
        <Button size="sm" variant="outline" loading={isFetching} onClick={() => refetch()}>
          {t("actions.retry")}
        </Button>
      </div>
    );
  }
  if (!data?.summary.totalCount) return null;
  return (
    <section
      aria-label={t("actions.results")}
      className="surface-sheet flex items-center gap-3 rounded-lg p-3 shadow-xs"
    >
      <TurnActionSummary summary={data.summary} />
      {onOpen && (
        <Button size="sm" variant="outline" onClick={() => onOpen({ sessionId, turnId })}>
          {t("actions.view")}
        </Button>
      )}
    </section>
  );
}
