import { ClockIcon } from "@phosphor-icons/react/Clock";
import { range } from "es-toolkit";
import { type KeyboardEvent, type ReactNode, type RefObject, useRef, useState } from "react";
import { useTexts } from "../../../i18n/useTranslation.ts";
import { cn } from "../../../ui-kit/cn.ts";
import { Button } from "../../../ui-kit/controls/Button.tsx";
import { Input } from "../../../ui-kit/controls/Input.tsx";
import { POPUP_CARD } from "../../../ui-kit/overlays/popupCard.ts";
import { useOutsidePress } from "../../../ui-kit/useOutsidePress.ts";
import { scheduleTexts } from "../scheduleTexts.ts";
import { TimeColumn, twoDigits } from "./TimeColumn.tsx";

interface TimeOfDayPickerProps {
  /** Like "08:05". */
  value: string;
  onChange(value: string): void;
  /** What was typed and can't be read as a time. */
  unreadable: string | undefined;
  onUnreadable(text: string | undefined): void;
}

const HOURS = range(24);
const MINUTES = range(0, 60, 5);

const toTime = (hour: number, minute: number) => `${twoDigits(hour)}:${twoDigits(minute)}`;

/** A field for any minute, and a list for the usual ones. */
export function TimeOfDayPicker({ value, onChange, unreadable, onUnreadable }: TimeOfDayPickerProps) {
  const texts = useTexts(scheduleTexts);
  const box = useRef<HTMLDivElement>(null);
  const [isOpen, setOpen] = useState(false);
  /** While it is being typed, or was left unreadable; otherwise the value shows. */
  const [typed, setTyped] = useState(unreadable);
  const [hour = 8, minute = 0] = value.split(":").map(Number);

  function type(text: string) {
    setTyped(text);
    const time = timeIn(text);
    if (time) onChange(time);
    else onUnreadable(text.trim() || undefined);
  }

  function pick(time: string) {
    setTyped(undefined);
    onChange(time);
  }

  function showValue() {
    if (timeIn(typed) || !typed?.trim()) setTyped(undefined);
  }

  function dismiss() {
    setOpen(false);
    showValue();
  }

  function closeByKey(event: KeyboardEvent) {
    if (event.key !== "Escape" || !isOpen) return;
    // What lies around it stays open.
    event.stopPropagation();
    setOpen(false);
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it follows the focus and the keys of the field and its list
    <div
      ref={box}
      className="relative"
      onKeyDown={closeByKey}
      onBlur={({ currentTarget, relatedTarget }) => !currentTarget.contains(relatedTarget) && setOpen(false)}
    >
      <Input
        aria-label={texts("timeOfDay")}
        placeholder="HH:MM"
        value={typed ?? value}
        error={Boolean(typed) && !timeIn(typed)}
        onClick={() => setOpen(true)}
        onChange={({ target }) => type(target.value)}
        onBlur={showValue}
        suffix={
          <Button
            variant="ghost"
            size="icon"
            aria-label={texts("chooseTime")}
            aria-expanded={isOpen}
            className="-mr-2 text-gray-600"
            onClick={() => setOpen(!isOpen)}
          >
            <ClockIcon aria-hidden size={16} />
          </Button>
        }
      />
      {isOpen && (
        <TimeLists box={box} onDismiss={dismiss}>
          <TimeColumn
            label={texts("hour")}
            values={HOURS}
            current={hour}
            firstInView={Math.max(hour - 1, 0)}
            onPick={(next) => pick(toTime(next, minute))}
          />
          <TimeColumn
            label={texts("minute")}
            values={MINUTES}
            current={minute}
            firstInView={Math.max(MINUTES.findIndex((it) => it >= minute) - 1, 0)}
            onPick={(next) => {
              pick(toTime(hour, next));
              setOpen(false);
            }}
          />
        </TimeLists>
      )}
    </div>
  );
}

interface TimeListsProps {
  box: RefObject<HTMLElement | null>;
  onDismiss(): void;
  children: ReactNode;
}

function TimeLists({ box, onDismiss, children }: TimeListsProps) {
  useOutsidePress(box, onDismiss);
  return (
    <div
      // The field keeps the focus.
      onMouseDown={(event) => event.preventDefault()}
      role="none"
      className={cn(POPUP_CARD, "absolute bottom-full left-0 z-1 mb-1 flex w-45 gap-1 p-1")}
    >
      {children}
    </div>
  );
}

/** The time that a text such as "7:05" stands for, also with the colon and digits of a Chinese input method. */
function timeIn(text = ""): string | null {
  const [, hour, minute] = /^(\d{1,2}):(\d{2})$/.exec(text.normalize("NFKC").trim()) ?? [];
  return hour && minute && Number(hour) < 24 && Number(minute) < 60 ? toTime(Number(hour), Number(minute)) : null;
}
