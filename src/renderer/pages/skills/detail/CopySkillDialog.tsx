/*
 * Asks for a name and copies a skill under it. The button and the Enter key both lead to confirm,
 * which checks the text, sends the copy and, once that is made, closes the dialog and opens the
 * copy's own tab. After a failure the dialog stays open with the typed name.
 */
import { useId, useState } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { Field, FieldError, FieldLabel } from "../../../ui-kit/controls/Field.tsx";
import { Input } from "../../../ui-kit/controls/Input.tsx";
import { isComposingKey } from "../../../ui-kit/isComposingKey.ts";
import { Dialog } from "../../../ui-kit/overlays/Dialog.tsx";
import type { SkillItem } from "../model/SkillItem.ts";
import { openSkillDetailTab, personalCopyName, showSkillError, validateSkillName } from "../service/skillActions.ts";
import { useCopySkillAsPersonal } from "../service/skillQueries.ts";

export function CopySkillDialog({ skill, onClose }: { skill: SkillItem; onClose(): void }) {
  const { t } = useTranslation("skills");
  const fieldId = useId();
  // The suggested name is only the first value: a later change of the skill doesn't overwrite what
  // was typed.
  const [text, setText] = useState(personalCopyName(skill.name));
  const [problem, setProblem] = useState<string>();
  const copy = useCopySkillAsPersonal();

  function confirm() {
    const found = validateSkillName(text);
    setProblem(found);
    // Enter can come again while a copy is being made, and must not start a second one.
    if (found || copy.isPending) return;
    const { controlSource: source, name, skillPath } = skill;
    copy.mutateAsync({ source, name, skillPath, targetName: text.trim() }).then((made) => {
      onClose();
      // The tab is opened by the name in the answer, not by the typed text.
      openSkillDetailTab({ name: made.name, title: made.name });
    }, showSkillError);
  }

  return (
    <Dialog
      open
      title={t("copy")}
      onOpenChange={onClose}
      cancelText={t("cancel")}
      onCancel={onClose}
      confirmText={t("createCopy")}
      onConfirm={confirm}
    >
      <p className="wrap-anywhere mb-4 text-muted-foreground">{t("copySkillDescription", { title: skill.title })}</p>
      <Field>
        <FieldLabel htmlFor={fieldId}>{t("copyName")}</FieldLabel>
        <Input
          id={fieldId}
          value={text}
          aria-invalid={problem !== undefined}
          onChange={({ target }) => {
            setText(target.value);
            // A problem belongs to the text that was checked, so it goes with the next change.
            setProblem(undefined);
          }}
          onKeyDown={(event) => event.key === "Enter" && !isComposingKey(event) && confirm()}
        />
        <FieldError>{problem}</FieldError>
      </Field>
    </Dialog>
  );
}
