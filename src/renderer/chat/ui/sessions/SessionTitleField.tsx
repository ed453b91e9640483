import { type KeyboardEvent, useEffect, useId, useRef, useState } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { Input } from "../../../ui-kit/controls/Input.tsx";

interface SessionTitleFieldProps {
  title: string;
  /** Without a new title, nothing is to change. */
  onDone(result: { newTitle?: string; byKey: boolean }): void;
}

const MAX_TITLE_LENGTH = 100;

export function SessionTitleField({ title, onDone }: SessionTitleFieldProps) {
  const { t } = useTranslation("chat");
  const [text, setText] = useState(title);
  const input = useRef<HTMLInputElement>(null);
  const hasEnded = useRef(false);
  const errorId = useId();
  const trimmed = text.trim();
  const tooLong = trimmed.length > MAX_TITLE_LENGTH;

  // A frame later, since the menu that has just closed first gives the focus back.
  useEffect(() => {
    const frame = requestAnimationFrame(() => {
      input.current?.focus();
      input.current?.select();
    });
    return () => cancelAnimationFrame(frame);
  }, []);

  function end(newTitle: string, byKey: boolean) {
    // A field that a key has ended loses the focus as well.
    if (hasEnded.current) return;
    hasEnded.current = true;
    onDone({ newTitle: newTitle && newTitle !== title ? newTitle : undefined, byKey });
  }

  function onKeyDown(event: KeyboardEvent) {
    if (event.key !== "Enter" && event.key !== "Escape") return;
    event.preventDefault();
    if (event.key === "Escape") end(title, true);
    else if (!tooLong) end(trimmed, true);
  }

  return (
    <div className="min-w-0 flex-1">
      <Input
        ref={input}
        value={text}
        error={tooLong}
        aria-label={t("session.menu.rename")}
        aria-describedby={tooLong ? errorId : undefined}
        fieldClassName="h-7 px-1.5"
        onChange={({ target }) => setText(target.value)}
        onKeyDown={onKeyDown}
        onBlur={() => !tooLong && end(trimmed, false)}
      />
      {tooLong && (
        <p id={errorId} role="alert" className="mt-1 text-destructive text-xs">
          {t("session.rename.tooLong")}
        </p>
      )}
    </div>
  );
}
