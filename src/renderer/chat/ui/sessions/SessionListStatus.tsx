import { useTexts, useTranslation } from "../../../i18n/useTranslation.ts";
import { Spinner } from "../../../ui-kit/brand/Spinner.tsx";
import { Button } from "../../../ui-kit/controls/Button.tsx";
import { useDelayedFlag } from "../../../ui-kit/feedback/useDelayedFlag.ts";
import { sessionListTexts } from "./sessionListTexts.ts";
import type { useListedSessions } from "./useListedSessions.ts";

const LOADING_DELAY_MS = 400;

/** Follows the rows while a page is on its way, or when one didn't come. */
export function SessionListStatus({ query }: Pick<ReturnType<typeof useListedSessions>, "query">) {
  const { t } = useTranslation("chat");
  const texts = useTexts(sessionListTexts);
  const isLoading = useDelayedFlag(query.isPending || query.isFetchingNextPage, LOADING_DELAY_MS);

  if (query.isError) {
    return (
      <div role="alert" className="flex flex-col items-center gap-2 px-2.5 py-4 text-center text-muted-foreground">
        {texts("loadFailed")}
        <Button variant="outline" size="sm" loading={query.isFetching} onClick={() => query.refetch()}>
          {t("common:retry")}
        </Button>
      </div>
    );
  }
  return (
    isLoading && (
      <p role="status" className="flex items-center justify-center gap-2 py-4 text-muted-foreground">
        <Spinner size={14} />
        {t("session.loading")}
      </p>
    )
  );
}
