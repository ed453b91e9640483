import { useEffect, useId, useState } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { Input } from "../../../ui-kit/controls/Input.tsx";
import { useInPlaceEdit } from "../../../ui-kit/controls/useInPlaceEdit.ts";

interface SessionTitleFieldProps {
  title: string;
  /** Without a new title, nothing is to change. */
  onDone(result: { newTitle?: string; byKey: boolean }): void;
}

const MAX_TITLE_LENGTH = 100;

export function SessionTitleField({ title, onDone }: SessionTitleFieldProps) {
  const { t } = useTranslation("chat");
  const [typed, setTyped] = useState<string>();
  const text = typed ?? title;
  const errorId = useId();
  const trimmed = text.trim();
  const tooLong = trimmed.length > MAX_TITLE_LENGTH;
  const { field } = useInPlaceEdit(({ keeps, byKey }) => {
    onDone({ newTitle: keeps && trimmed && trimmed !== title ? trimmed : undefined, byKey });
  }, !tooLong);
  // The agent may name the session meanwhile. What somebody has begun to type stays.
  useEffect(() => {
    if (typed === undefined) field.ref.current?.setSelectionRange(0, title.length);
  }, [typed, title, field.ref]);

  return (
    <div className="min-w-0 flex-1">
      <Input
        value={text}
        error={tooLong}
        aria-label={t("session.menu.rename")}
        aria-describedby={tooLong ? errorId : undefined}
        fieldClassName="h-7 px-1.5"
        onChange={({ target }) => setTyped(target.value)}
        {...field}
      />
      {tooLong && (
        <p id={errorId} role="alert" className="mt-1 text-destructive text-xs">
          {t("session.rename.tooLong")}
        </p>
      )}
    </div>
  );
}
