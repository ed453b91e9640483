import { useTexts, useTranslation } from "../../../i18n/useTranslation.ts";
import { LoadingState } from "../../../shell/states/LoadingState.tsx";
import { Button } from "../../../ui-kit/controls/Button.tsx";
import { sessionListTexts } from "./sessionListTexts.ts";
import type { useListedSessions } from "./useListedSessions.ts";

/** Follows the rows while a page is on its way, or when one didn't come. */
export function SessionListStatus({ query }: Pick<ReturnType<typeof useListedSessions>, "query">) {
  const { t } = useTranslation("chat");
  const texts = useTexts(sessionListTexts);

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
  const isLoading = query.isPending || query.isFetchingNextPage;
  return isLoading && <LoadingState text={t("session.loading")} className="py-4" />;
}
