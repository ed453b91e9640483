import { useTranslation } from "../../../i18n/useTranslation.ts";
import { Input } from "../../../ui-kit/controls/Input.tsx";

interface IntervalFieldProps {
  every: number;
  onChange(every: number): void;
  /** What was typed and can't be had, such as "24". */
  unreadable: string | undefined;
  onUnreadable(text: string): void;
}

const MOST_HOURS = 12;

export function IntervalField({ every, onChange, unreadable, onUnreadable }: IntervalFieldProps) {
  const { t } = useTranslation("schedule");

  function type(text: string) {
    const hours = Number.parseInt(text, 10);
    if (hours >= 1 && hours <= MOST_HOURS) onChange(hours);
    else onUnreadable(text);
  }

  return (
    <div className="flex items-center gap-2">
      <Input
        type="number"
        min={1}
        max={MOST_HOURS}
        aria-label={t("hours")}
        className="w-20"
        value={unreadable ?? every}
        error={unreadable !== undefined}
        onChange={({ target }) => type(target.value)}
      />
      {t("hours")}
    </div>
  );
}
