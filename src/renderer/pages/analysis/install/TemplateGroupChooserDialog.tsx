/*
 * Lets the user name a new board and pick its group in a tree that can be edited on the spot. The
 * group in force is derived from the user's choice and the loaded tree, and creating or deleting a
 * group through useBoardTreeEditing changes that choice. The button and the Enter key both end in
 * confirm, which checks the state before onConfirm is called. The dialog does not close after
 * that; its owner decides when it goes.
 */
import { PlusIcon } from "@phosphor-icons/react/Plus";
import { useId, useState } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { useLastingState } from "../../../shell/state/lastingState.tsx";
import { Button } from "../../../ui-kit/controls/Button.tsx";
import { Field, FieldLabel } from "../../../ui-kit/controls/Field.tsx";
import { Textarea } from "../../../ui-kit/controls/Textarea.tsx";
import { toast } from "../../../ui-kit/feedback/toast.ts";
import { isComposingKey } from "../../../ui-kit/isComposingKey.ts";
import { Dialog } from "../../../ui-kit/overlays/Dialog.tsx";
import { useDashboardTree } from "../service/analysisQueries.ts";
import { BOARD_TREE_MAX_DEPTH } from "../service/boardTree.ts";
import { BoardTreeGroupInput, BoardTreeRow } from "../tree/BoardTreeRow.tsx";
import { useBoardTreeEditing } from "../tree/useBoardTreeEditing.tsx";

interface TemplateGroupChooserDialogProps {
  defaultName: string;
  isInstalling: boolean;
  /**
   * The name arrives trimmed and not empty. The id is null when no group is chosen, which the
   * caller has to be ready for.
   */
  onConfirm(name: string, parentNodeId: string | null): void;
  onClose(): void;
}

/** Asks what a new board is to be called and where it goes. Groups can be made and put in order on the way. */
export function TemplateGroupChooserDialog(props: TemplateGroupChooserDialogProps) {
  const { defaultName, isInstalling, onConfirm, onClose } = props;
  const { t } = useTranslation("analysis");
  const nodes = useDashboardTree().data?.tree.nodes ?? [];
  const nameId = useId();
  // The default is only the starting text. Typed or pasted line breaks become spaces in onChange,
  // so the name stays on one line however tall the field grows.
  const [name, setName] = useLastingState("new-board-name", defaultName);
  // Undefined means that the user has not chosen yet; null means that there is deliberately no
  // group. The next line treats the two differently.
  const [chosenId, setChosenId] = useState<string | null>();
  // Until a choice is made the first node of the tree is the target, even if the tree arrives
  // after the dialog has opened. With an empty tree the target is null.
  const targetId = chosenId === undefined ? (nodes[0]?.nodeId ?? null) : chosenId;
  const { editing, dialog } = useBoardTreeEditing(nodes, {
    // A group made here becomes the target at once, as it was probably made for this board.
    onCreated: ({ nodeId }) => setChosenId(nodeId),
    // Compares with the target in force, so deleting the preselected first group counts too. Null
    // is set and not undefined, or the target would jump to the first remaining group unasked.
    onDeleted: ({ nodeIds }) => nodeIds.includes(targetId ?? "") && setChosenId(null),
  });

  function confirm() {
    // A press here has ended the naming of a group. The board may be meant for it, so it is made and chosen first.
    if (editing.newGroupParentId !== undefined) return;
    // A name of spaces alone brings a warning and leaves the dialog open for another try.
    if (name.trim()) onConfirm(name.trim(), targetId);
    else toast.warning(t("pleaseEnterName"));
  }

  // Handed to each row of the tree, so the marked row and the target sent by confirm come from the
  // same value.
  const view = {
    selectedNodeId: targetId,
    disabledDepth: BOARD_TREE_MAX_DEPTH,
    largeText: true,
    onNodeOpen: ({ nodeId }: { nodeId: string }) => setChosenId(nodeId),
    editing,
  };
  return (
    <Dialog
      open
      title={t("installTemplate")}
      className="max-w-147.5"
      closeable
      closeOnOverlayClick
      onOpenChange={onClose}
    >
      <div className="flex flex-col gap-5 pt-2 text-foreground">
        <Field>
          <FieldLabel htmlFor={nameId}>{t("nameLabel")}</FieldLabel>
          {/* It grows: others may have written the name. */}
          <Textarea
            id={nameId}
            value={name}
            rows={1}
            resizable={false}
            className="field-sizing-content min-h-9 py-1.75"
            placeholder={t("namePlaceholder")}
            onChange={({ target }) => setName(target.value.replace(/[\r\n]+/g, " "))}
            onKeyDown={(event) => {
              // An Enter that ends the composing of a character, as in Chinese or Japanese input,
              // belongs to the input method and must not confirm the dialog.
              if (event.key !== "Enter" || isComposingKey(event)) return;
              // Else the same press goes on to the button that gets the focus back, and opens this again.
              event.preventDefault();
              // The key does not pass through the confirm button, so the button's loading state
              // cannot stop it. Without this check a second Enter would start another install.
              if (!isInstalling) confirm();
            }}
          />
        </Field>
        <ul aria-label={t("selectGroup")} className="surface-frame max-h-60 overflow-y-auto rounded-md border p-1.5">
          {nodes.map((node) => (
            <BoardTreeRow key={node.nodeId} node={node} depth={0} view={view} />
          ))}
          {editing.newGroupParentId === null && <BoardTreeGroupInput depth={0} onDone={editing.finishNewGroup} />}
          {nodes.length === 0 && editing.newGroupParentId === undefined && (
            <li className="px-2 py-1 text-muted-foreground text-sm">{t("rootGroup")}</li>
          )}
        </ul>
      </div>
      {dialog}
      <Dialog.Footer>
        <Button variant="outline" className="mr-auto" onClick={() => editing.startNewGroup(null)}>
          <PlusIcon size={16} />
          {t("newGroup")}
        </Button>
        <Button variant="outline" onClick={onClose}>
          {t("cancel")}
        </Button>
        <Button loading={isInstalling} onClick={confirm}>
          {t(isInstalling ? "installing" : "confirm")}
        </Button>
      </Dialog.Footer>
    </Dialog>
  );
}
