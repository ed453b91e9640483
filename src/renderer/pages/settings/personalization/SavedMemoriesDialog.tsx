/*
 * Lists the agent's saved memories in a dialog and deletes them one at a time after a
 * confirmation. The id being confirmed is held by the dialog, since it also decides whether Escape
 * may close it, and goes down through the list to the rows, which report back by callbacks.
 * Deleted memories are hidden by a set of ids, and the list that was read stays untouched.
 */
import type { MemoryItem } from "@korvane/protocol";
import { TrashIcon } from "@phosphor-icons/react/Trash";
import { useState } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { FailedState } from "../../../shell/states/FailedState.tsx";
import { LoadingState } from "../../../shell/states/LoadingState.tsx";
import { Button } from "../../../ui-kit/controls/Button.tsx";
import { toast } from "../../../ui-kit/feedback/toast.ts";
import { Dialog } from "../../../ui-kit/overlays/Dialog.tsx";
import { Popover, PopoverContent, PopoverTitle, PopoverTrigger } from "../../../ui-kit/overlays/Popover.tsx";
import { useReading } from "../useReading.ts";
import { deleteMemory, listMemories } from "./agentSettings.ts";

export function SavedMemoriesDialog({ open, onClose }: { open: boolean; onClose(): void }) {
  const { t } = useTranslation("settings");
  /** Of the memory whose deletion is being confirmed. */
  const [pendingId, setPendingId] = useState<string | null>(null);

  function close(): void {
    // This state outlives a closing, so without the reset the dialog could open again with an old
    // confirmation showing.
    setPendingId(null);
    onClose();
  }

  // While a confirmation is open, Escape must not close the dialog around it.
  return (
    <Dialog.Root open={open} closeOnEscape={pendingId === null} onOpenChange={close}>
      <Dialog.Backdrop />
      <Dialog.Popup className="flex max-w-152 flex-col">
        <Dialog.Close aria-label={t("closeSavedMemoriesDialog")} />
        <Dialog.Header>
          <Dialog.Title>{t("savedMemories")}</Dialog.Title>
          <Dialog.Description>{t("savedMemoriesDescription")}</Dialog.Description>
        </Dialog.Header>
        <MemoryList pendingId={pendingId} setPendingId={setPendingId} />
      </Dialog.Popup>
    </Dialog.Root>
  );
}

interface MemoryListProps {
  /**
   * One id for the whole list, so opening a confirmation in one row closes that of another.
   */
  pendingId: string | null;
  setPendingId(id: string | null): void;
}

/** Read whenever the dialog opens. */
function MemoryList({ pendingId, setPendingId }: MemoryListProps) {
  const { t } = useTranslation("settings");
  // The empty default isn't mistaken for an answer: both early returns below come before the list
  // is counted.
  const { value: memories = [], status, retry } = useReading(["memories"], listMemories);
  const [deletedIds, setDeletedIds] = useState<ReadonlySet<string>>(new Set());
  if (status === "failed") return <FailedState title={t("failedToLoadPleaseTryAgain")} onRetry={retry} />;
  if (status !== "read") return <LoadingState text={t("loading")} />;

  /** Gone at once, and back in its place if the agent can't delete it. */
  async function remove(id: string): Promise<void> {
    // The row is about to disappear, and its confirmation with it.
    setPendingId(null);
    // Built from the latest set, as several deletions can be under way. If "a" fails while "b" is
    // still running, "a" is taken out and "b" stays hidden. A new Set is needed for React to
    // notice the change.
    setDeletedIds((ids) => new Set(ids).add(id));
    try {
      // After a success the id stays in the set, because memories still contains the deleted item.
      await deleteMemory(id);
    } catch {
      setDeletedIds((ids) => new Set([...ids].filter((other) => other !== id)));
      toast.error(t("failedToDeleteMemory"));
    }
  }

  const shown = memories.filter(({ id }) => !deletedIds.has(id));
  // Counted after hiding, so deleting the last memory brings up the empty text at once.
  if (shown.length === 0)
    return <p className="py-8 text-center text-muted-foreground text-sm">{t("noSavedMemoriesYet")}</p>;
  return (
    <ul className="-mx-2 max-h-155 overflow-y-auto">
      {shown.map((memory) => (
        <MemoryRow
          key={memory.id}
          memory={memory}
          isPending={memory.id === pendingId}
          onAsk={(isAsking) => setPendingId(isAsking ? memory.id : null)}
          onDelete={() => remove(memory.id)}
        />
      ))}
    </ul>
  );
}

interface MemoryRowProps {
  memory: MemoryItem;
  /** Its deletion is being confirmed. */
  isPending: boolean;
  /**
   * False comes from Cancel as well as from the popover closing by itself.
   */
  onAsk(isAsking: boolean): void;
  onDelete(): void;
}

function MemoryRow({ memory: { content }, isPending, onAsk, onDelete }: MemoryRowProps) {
  const { t } = useTranslation("settings");
  // The popover is controlled: a click on the trigger only calls onAsk, and it opens when
  // isPending comes back true. The trigger is hidden by opacity and not removed, so the keyboard
  // can still reach it, and it stays visible while its popover is open.
  return (
    <li className="group flex items-start gap-2 border-b px-2 py-2 text-sm last:border-b-0 hover:bg-gray-50">
      <p className="wrap-anywhere min-w-0 flex-1 whitespace-pre-wrap py-1">{content}</p>
      <Popover open={isPending} onOpenChange={onAsk}>
        <PopoverTrigger
          render={
            <Button
              variant="ghost"
              size="icon"
              aria-label={t("deleteMemory")}
              className="text-gray-600 opacity-0 focus-visible:opacity-100 group-focus-within:opacity-100 group-hover:opacity-100 data-popup-open:opacity-100"
            />
          }
        >
          <TrashIcon size={16} />
        </PopoverTrigger>
        <PopoverContent align="end">
          <PopoverTitle>{t("deleteMemoryDialogTitle")}</PopoverTitle>
          <p className="text-muted-foreground">{t("deleteMemoryDialogDescription")}</p>
          <div className="mt-1 flex justify-end gap-2">
            <Button variant="outline" size="sm" onClick={() => onAsk(false)}>
              {t("cancel")}
            </Button>
            <Button variant="destructive" size="sm" onClick={onDelete}>
              {t("delete")}
            </Button>
          </div>
        </PopoverContent>
      </Popover>
    </li>
  );
}
