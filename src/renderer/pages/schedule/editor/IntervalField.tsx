import { useRef, useState } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { Input } from "../../../ui-kit/controls/Input.tsx";
import { toast } from "../../../ui-kit/feedback/toast.ts";
import { useOutsidePress } from "../../../ui-kit/useOutsidePress.ts";

const MOST_HOURS = 12;

export function IntervalField({ every, onChange }: { every: number; onChange(every: number): void }) {
  const { t } = useTranslation("schedule");
  const field = useRef<HTMLInputElement>(null);
  /** While it is being typed; otherwise the value shows. `before` is what holds when it can't be had, such as "24". */
  const [typed, setTyped] = useState<{ text: string; before: number }>();

  function type(text: string) {
    const { before } = typed ?? { before: every };
    setTyped({ text, before });
    onChange(hoursIn(text) ?? before);
  }

  function leave() {
    if (typed && !hoursIn(typed.text)) toast.error(t("intervalHoursRangeError"));
    setTyped(undefined);
  }
  // A control that is pressed, such as the one that saves the task, leaves the cursor in the field.
  useOutsidePress(field, leave);

  return (
    <div className="flex items-center gap-2">
      <Input
        ref={field}
        type="number"
        min={1}
        max={MOST_HOURS}
        aria-label={t("hours")}
        className="w-20"
        value={typed?.text ?? every}
        onChange={({ target }) => type(target.value)}
        onBlur={leave}
      />
      {t("hours")}
    </div>
  );
}

function hoursIn(text: string): number | null {
  const hours = Number.parseInt(text, 10);
  return hours >= 1 && hours <= MOST_HOURS ? hours : null;
}
