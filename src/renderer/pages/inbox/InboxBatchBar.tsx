/*
 * Renders the bar that selects and ignores messages in bulk. The parent holds the picked ids; from
 * them and the displayed rows each render works out anew which messages an action would reach. If
 * an intervention is among them a dialog asks first, otherwise the press acts at once.
 */
import { useState } from "react";
import { useTranslation } from "../../i18n/useTranslation.ts";
import { Button } from "../../ui-kit/controls/Button.tsx";
import { Checkbox } from "../../ui-kit/controls/Checkbox.tsx";
import { Dialog } from "../../ui-kit/overlays/Dialog.tsx";
import { type InboxListItem, isIntervention, needsAction } from "./InboxListItem.ts";
import type { InboxActions } from "./inboxActions.ts";

interface InboxBatchBarProps {
  displayed: InboxListItem[];
  selection: ReadonlySet<string>;
  onSelect(ids: string[]): void;
  actions: InboxActions;
}

export function InboxBatchBar({ displayed, selection, onSelect, actions }: InboxBatchBarProps) {
  const { t } = useTranslation("inbox");
  const [isAsking, setAsking] = useState(false);
  const selectable = displayed.filter(needsAction);
  // A picked id whose row is no longer displayed, or no longer needs action, drops out here, so
  // neither way of ignoring touches it.
  const chosen = selectable.filter(({ id }) => selection.has(id));
  // With nothing to select both lengths are 0, and without the first test the box would be ticked
  // on an empty list.
  const isAllChosen = chosen.length > 0 && chosen.length === selectable.length;
  // Only decides whether to ask and fills in the question; confirming ignores all of `chosen`, not
  // just these.
  const waitingCount = chosen.filter(({ type }) => isIntervention(type)).length;

  return (
    <div className="flex items-center gap-4 border-border border-t px-6 py-3 text-sm">
      <Checkbox
        checked={isAllChosen}
        indeterminate={!isAllChosen}
        onChange={() => onSelect(isAllChosen ? [] : selectable.map(({ id }) => id))}
      >
        {t("batchSelectAll")}
      </Checkbox>
      <span className="flex-1 text-muted-foreground">{t("batchSelectedCount", { count: selection.size })}</span>
      <Button onClick={() => (waitingCount > 0 ? setAsking(true) : actions.ignoreAll(chosen))}>
        {t("batchIgnore")}
      </Button>
      <Dialog
        variant="warning"
        open={isAsking}
        onOpenChange={setAsking}
        title={t("confirmIgnoreTitle")}
        confirmText={t("confirmAction")}
        cancelText={t("cancelAction")}
        onCancel={() => setAsking(false)}
        onConfirm={() => {
          setAsking(false);
          void actions.ignoreAllConfirmed(chosen);
        }}
      >
        {t("confirmIgnoreBody", { count: waitingCount })}
      </Dialog>
    </div>
  );
}
