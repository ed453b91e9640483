import { use } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { useToday } from "../../../ui-kit/date/useToday.ts";
import { formatMessageSentTime } from "./formatMessageSentTime.ts";
import { ThreadContext } from "./ThreadContext.ts";

/** Nothing for an instant that is missing or isn't one. */
export function SentTime({ instant }: { instant: number | undefined }) {
  const { t, language } = useTranslation("chat");
  const { timeZone } = use(ThreadContext);
  // A chat may stay open for days, and its rows aren't drawn again.
  useToday();
  if (instant === undefined || !Number.isFinite(instant)) return null;
  return (
    <time dateTime={new Date(instant).toISOString()} className="shrink-0 text-gray-500 text-xs">
      {formatMessageSentTime(instant, { now: Date.now(), language, yesterday: t("date.yesterday"), timeZone })}
    </time>
  );
}
