import type { BoardTreeDeleteMode } from "@korvane/protocol";
import { useState } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { Radio } from "../../../ui-kit/controls/Radio.tsx";
import { RadioGroup } from "../../../ui-kit/controls/RadioGroup.tsx";
import { Dialog } from "../../../ui-kit/overlays/Dialog.tsx";

interface BoardTreeDeleteDialogProps {
  nodeName: string;
  hasChildren: boolean;
  /** The deletion is under way. */
  isDeleting: boolean;
  onConfirm(mode: BoardTreeDeleteMode): void;
  onClose(): void;
}

/**
 * Asks how much goes with a node that has children. Whatever comes into it meanwhile, the question stays as it was asked: a
 * new choice would move under the pointer, and take the click on "Delete". What comes into an empty one is kept.
 */
export function BoardTreeDeleteDialog(props: BoardTreeDeleteDialogProps) {
  const { nodeName, isDeleting, onConfirm, onClose } = props;
  const { t } = useTranslation("analysis");
  const [hasChildren] = useState(props.hasChildren);
  const [mode, setMode] = useState<BoardTreeDeleteMode>("promote_children");
  return (
    <Dialog
      open
      variant="warning"
      title={hasChildren ? t("deleteConfirmScopeTitle") : t("deleteTitle", { name: nodeName })}
      closeable={!isDeleting}
      closeOnEscape={!isDeleting}
      closeOnOverlayClick={!isDeleting}
      onOpenChange={onClose}
      cancelText={t("cancel")}
      onCancel={() => !isDeleting && onClose()}
      confirmText={t("deleteConfirm")}
      confirmButtonVariant="destructive"
      confirmDisabled={isDeleting}
      onConfirm={() => onConfirm(mode)}
    >
      {t("deleteBody")}
      {hasChildren && (
        <RadioGroup
          aria-label={t("deleteConfirmScopeTitle")}
          className="mt-4 text-foreground"
          value={mode}
          onChange={(value) => setMode(value as BoardTreeDeleteMode)}
        >
          <Radio value="promote_children" className="items-start *:first:mt-0.5">
            {t("deleteOnlyThisPage")}
            <span className="mt-0.5 block text-muted-foreground text-xs">{t("deleteOnlyThisPageDesc")}</span>
          </Radio>
          <Radio value="cascade" className="items-start *:first:mt-0.5">
            {t("deleteWithAllChildren")}
          </Radio>
        </RadioGroup>
      )}
    </Dialog>
  );
}
