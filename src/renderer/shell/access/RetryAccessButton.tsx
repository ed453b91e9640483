import { useIsFetching } from "@tanstack/react-query";
import { delay } from "es-toolkit";
import { useEffect } from "react";
import { backoffMs } from "#shared/backoffMs.ts";
import { useTranslation } from "../../i18n/useTranslation.ts";
import { Button } from "../../ui-kit/controls/Button.tsx";
import { queryClient } from "../operations/queryClient.ts";
import { IDENTITY_ME_KEY } from "./accessContextQuery.ts";

const BACKOFF = { baseMs: 1000, capMs: 60_000 };

/** Asks for the access context again: when pressed, and by itself for as long as it is on screen. */
export function RetryAccessButton() {
  const { t } = useTranslation("common");
  const isAsking = useIsFetching({ queryKey: IDENTITY_ME_KEY }) > 0;

  useEffect(() => {
    const onScreen = new AbortController();
    // Only the abort can reject: a failed refetch is the query's news.
    keepAsking(onScreen.signal).catch(() => {});
    return () => onScreen.abort();
  }, []);

  return (
    <Button loading={isAsking} onClick={askAgain}>
      {t("retry")}
    </Button>
  );
}

async function keepAsking(signal: AbortSignal): Promise<void> {
  for (let attempt = 0; !signal.aborted; attempt++) {
    await delay(backoffMs(attempt, BACKOFF), { signal });
    await askAgain();
  }
}

function askAgain(): Promise<void> {
  return queryClient.refetchQueries({ queryKey: IDENTITY_ME_KEY, type: "active" });
}
