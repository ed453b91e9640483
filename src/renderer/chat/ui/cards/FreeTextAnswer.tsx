import { PencilSimpleIcon } from "@phosphor-icons/react/PencilSimple";
import { useState } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { Button } from "../../../ui-kit/controls/Button.tsx";
import { Textarea } from "../../../ui-kit/controls/Textarea.tsx";
import { isPasted } from "../isPasted.ts";
import { type DraftAnswer, isTooLong } from "./clarificationAnswers.ts";

interface FreeTextAnswerProps {
  cardId: string;
  draft: DraftAnswer;
  onChange(written: Pick<DraftAnswer, "freeText" | "isPasted">): void;
}

/**
 * "Custom", and the field that it opens. Left empty, it stays open: if it closed, an option would come to lie where it was,
 * and be chosen by whoever has copied the answer elsewhere and clicks back into the field.
 */
export function FreeTextAnswer({ cardId, draft, onChange }: FreeTextAnswerProps) {
  const { t } = useTranslation("chat");
  // A field that is open because the user has paged back to it leaves the focus on the pager.
  const [openedHere, setOpenedHere] = useState(false);
  const errorId = `clarification-${cardId}-free-text-error`;
  const tooLong = isTooLong(draft);

  function open() {
    setOpenedHere(true);
    onChange({ freeText: "" });
  }

  if (draft.freeText === null) {
    return (
      <Button variant="ghost" className="mr-auto -ml-3.5 text-gray-600" onClick={open}>
        <PencilSimpleIcon size={16} />
        {t("clarification.custom")}
      </Button>
    );
  }
  return (
    <div className="w-full">
      <Textarea
        growing
        // It gets the focus that nothing else has, also while it is empty.
        data-own-answer=""
        autoFocus={openedHere}
        value={draft.freeText}
        placeholder={t("clarification.typeAnswer")}
        aria-label={t("clarification.custom")}
        aria-describedby={tooLong ? errorId : undefined}
        error={tooLong}
        onChange={({ target, nativeEvent }) => onChange({ freeText: target.value, isPasted: isPasted(nativeEvent) })}
      />
      {tooLong && (
        <p id={errorId} role="alert" className="mt-2 text-destructive text-xs">
          {t("clarification.tooLong")}
        </p>
      )}
    </div>
  );
}
